import type { IHighlight, IInlineToken } from '../types'

export interface ITokenizerSettings {
  highlights?: IHighlight[]
  hasBeginRules?: boolean
  /** Only the keys count: the known reference labels, in lower case. */
  labels?: ReadonlyMap<string, unknown>
  options?: { superSubScript?: boolean; footnote?: boolean }
}

/** The inline tokens of one block's text. */
export function tokenizer(_text: string, _settings: ITokenizerSettings = {}): IInlineToken[] {
  throw new Error('soon')
}
/** The Markdown of a token list; with `rebuildWrappers` from edited children. */
export function generator(_tokens: IInlineToken[], _rebuildWrappers = false): string {
  throw new Error('soon')
}
/** What a reader sees of a token list. */
export function tokensToPlainText(_tokens: IInlineToken[]): string {
  throw new Error('soon')
}
