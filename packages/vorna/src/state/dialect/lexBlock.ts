import { Marked } from 'marked'
import { createLexer } from './createLexer'
import { readEmptyItems } from './emptyItems'
import { footnoteExtension } from './footnote'
import { getFrontMatterInfo } from './frontMatter'
import { mathExtension } from './math'
import { expandMarkerTabs, restoreSourceText } from './sourceText'
import { compatibleTaskList } from './taskList'
import { type BlockToken, isHolder } from './tokens'
import { walkTokens } from './walkTokens'

/** Which parts of the dialect are read. A caller's record lies over the defaults. */
export interface IDialectOptions {
  footnote?: boolean
  math?: boolean
  isGitlabCompatibilityEnabled?: boolean
  frontMatter?: boolean
  superSubScript?: boolean
}

export const DIALECT_DEFAULTS: Readonly<Required<IDialectOptions>> = {
  footnote: false,
  math: true,
  isGitlabCompatibilityEnabled: true,
  frontMatter: true,
  superSubScript: true,
}

/** How each formula ends that is a block, and some that are not. */
const CLOSED_FORMULA = /\$[ \t]*(?:\{[^{}\n]*\}[ \t]*)?$/m

/** Markdown as block tokens. Inline Markdown stays text, written as in the source. */
export function lexBlock(markdown: string, options: IDialectOptions = {}): BlockToken[] {
  const { footnote, math, isGitlabCompatibilityEnabled, frontMatter } = { ...DIALECT_DEFAULTS, ...options }
  const lines = markdown.includes('\r') ? markdown.replace(/\r\n?/g, '\n') : markdown
  // The lexer knows some blocks by the end of their line.
  const text = lines.endsWith('\n') ? lines : `${lines}\n`
  const { token, src } = frontMatter ? getFrontMatterInfo(text) : { token: null, src: text }

  // Any block extension takes the lexer off its fast path, so only those come in that the text can need.
  const blocks = { math: math && CLOSED_FORMULA.test(src), footnote: footnote && src.includes('[^') }
  const marked = new Marked()
  if (blocks.math) marked.use(mathExtension())
  if (blocks.footnote) marked.use(footnoteExtension())
  const lexer = createLexer(marked.defaults, blocks, src)

  const copy = expandMarkerTabs(src)
  const lexed = lexer.blockTokens(copy, []) as BlockToken[]
  restoreSourceText(lexed, src, copy)
  const tokens = compatibleTaskList(readEmptyItems(lexed))
  const visit = walkTokens({ math, isGitlabCompatibilityEnabled })
  visitAll(tokens, visit)
  return token ? [token, ...tokens] : tokens
}

function visitAll(tokens: readonly BlockToken[], visit: (token: BlockToken) => void): void {
  for (const token of tokens) {
    visit(token)
    if (token.type === 'list') for (const item of token.items) visitAll(item.tokens, visit)
    else if (isHolder(token)) visitAll(token.tokens, visit)
  }
}
