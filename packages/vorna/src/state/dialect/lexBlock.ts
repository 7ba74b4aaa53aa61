import { Lexer, Marked } from 'marked'
import { readEmptyItems } from './emptyItems'
import { footnoteExtension } from './footnote'
import { getFrontMatterInfo } from './frontMatter'
import { mathExtension } from './math'
import { expandMarkerTabs, restoreSourceText } from './sourceText'
import { compatibleTaskList } from './taskList'
import type { BlockToken } from './tokens'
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

/** Markdown as block tokens. Inline Markdown stays text, written as in the source. */
export function lexBlock(markdown: string, options: IDialectOptions = {}): BlockToken[] {
  const { footnote, math, isGitlabCompatibilityEnabled, frontMatter } = { ...DIALECT_DEFAULTS, ...options }
  const text = markdown.includes('\r') ? markdown.replace(/\r\n?/g, '\n') : markdown
  const { token, src } = frontMatter ? getFrontMatterInfo(text) : { token: null, src: text }

  // Any block extension takes the lexer off its fast path, so only those come in that the text can need.
  const marked = new Marked()
  const starts: string[] = []
  if (math && src.includes('$\n')) {
    marked.use(mathExtension())
    starts.push('\\$\\$(?:\\n|$)')
  }
  if (footnote && src.includes('[^')) {
    marked.use(footnoteExtension())
    starts.push('\\[\\^[^\\^\\[\\]\\s]+\\]:')
  }
  const lexer = new Lexer({ ...marked.defaults })
  if (starts.length > 0) endBlocksAt(lexer, starts.join('|'), src)

  const copy = expandMarkerTabs(src)
  const lexed = lexer.blockTokens(copy, []) as BlockToken[]
  restoreSourceText(lexed, src, copy)
  const tokens = compatibleTaskList(readEmptyItems(lexed))
  const visit = walkTokens({ math, isGitlabCompatibilityEnabled })
  visitAll(tokens, visit)
  return token ? [token, ...tokens] : tokens
}

/**
 * Where a block of the engine's own begins, a list or quote around the paragraph above ends and that paragraph is no
 * heading, whatever follows. The lexer knows this of its own blocks alone, and has no hook for it but its patterns.
 */
function endBlocksAt({ tokenizer }: Lexer, starts: string, src: string): void {
  const { block, other } = tokenizer.rules
  // By the width of the indent, as the lexer itself does it: wider ones make no difference.
  const patterns = [1, 2, 3, 4].map((indent) => {
    const { source, flags } = other.htmlBeginRegex(indent)
    return new RegExp(`${source}|^ {0,${indent - 1}}(?:${starts})`, flags)
  })
  const htmlBeginRegex = (indent: number) => patterns[Math.min(Math.max(indent, 1), 4) - 1]!
  tokenizer.rules = { ...tokenizer.rules, other: { ...other, htmlBeginRegex } }
  // Block patterns of one's own take the lexer off its fast path too, and few documents need them.
  if (!new RegExp(`[^\\n]\\n {0,3}(?:${starts})`).test(src)) return
  const stopping = ({ source }: RegExp) => new RegExp(source.replaceAll('\\n(?!', `\\n(?! {0,3}(?:${starts})|`))
  const { blockquote, lheading, lheadingAfterDef } = block
  tokenizer.rules.block = {
    ...block,
    blockquote: stopping(blockquote),
    lheading: stopping(lheading),
    lheadingAfterDef: stopping(lheadingAfterDef),
  }
}

function visitAll(tokens: readonly BlockToken[], visit: (token: BlockToken) => void): void {
  for (const token of tokens) {
    visit(token)
    if (token.type === 'list') for (const item of token.items) visitAll(item.tokens, visit)
    else if (token.type === 'blockquote' || token.type === 'footnote') visitAll(token.tokens, visit)
  }
}
