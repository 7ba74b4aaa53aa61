import { Lexer, type MarkedOptions } from 'marked'

/** How a line begins that starts a block of the engine's own. */
const STARTS = { math: '\\$\\$(?:\\n|$)', footnote: '\\[\\^[^\\^\\[\\]\\s]+\\]:' }

/** A lexer for one text. `blocks` are the engine's own block extensions among the options. */
export function createLexer(
  options: MarkedOptions,
  blocks: { math?: boolean; footnote?: boolean },
  src: string,
): Lexer<string, string> {
  const lexer = new Lexer<string, string>({ ...options, extensions: uncounted(options.extensions) })
  const starts = [blocks.math && STARTS.math, blocks.footnote && STARTS.footnote].filter(Boolean)
  if (starts.length > 0) endBlocksAt(lexer, starts.join('|'), src)
  if (/(?:\\|<\/?\w+)\n[ \t>]*\n/.test(src)) endAtBlankLines(lexer)
  return lexer
}

/**
 * Below an empty item the lexer reads ahead to see whether text goes on, but not where it counts extensions for blocks.
 * The engine's own stand that, so it finds none to count: a formula elsewhere changes nothing about a list.
 */
function uncounted(extensions: MarkedOptions['extensions']): MarkedOptions['extensions'] {
  const hide = (list: readonly unknown[] = []) =>
    ({ some: list.some.bind(list), forEach: list.forEach.bind(list) }) as never
  return extensions && { ...extensions, block: hide(extensions.block), startBlock: hide(extensions.startBlock) }
}

/** A line's end that belongs to a backslash or a tag is one all the same: the lexer misses the empty line below it. */
function endAtBlankLines({ tokenizer }: Lexer<string, string>): void {
  const { block } = tokenizer.rules
  const def = new RegExp(block.def.source.replace('\\\\[\\s\\S]', '\\\\[^\\n]|\\\\(?=\\n)'))
  const html = new RegExp(block.html.source.replace('[ \\t]+|\\n|', '[ \\t]+|(?=\\n)|'), block.html.flags)
  tokenizer.rules = { ...tokenizer.rules, block: { ...block, def, html } }
}

/**
 * Where a block of the engine's own begins, a list or quote around the paragraph above ends and that paragraph is no
 * heading, whatever follows. The lexer knows this of its own blocks alone, and has no hook for it but its patterns.
 */
function endBlocksAt({ tokenizer }: Lexer<string, string>, starts: string, src: string): void {
  const { block, other } = tokenizer.rules
  // By the width of the indent, as the lexer itself does it: wider ones make no difference.
  const patterns = [1, 2, 3, 4].map((indent) => {
    const { source, flags } = other.htmlBeginRegex(indent)
    return new RegExp(`${source}|^ {0,${indent - 1}}(?:${starts})`, flags)
  })
  const htmlBeginRegex = (indent: number) => patterns[Math.min(Math.max(indent, 1), 4) - 1]!
  tokenizer.rules = { ...tokenizer.rules, other: { ...other, htmlBeginRegex } }
  // Block patterns of one's own take the lexer off its fast path too, and few documents need them.
  if (!new RegExp(`[^\\n]\\n[ \\t>]*(?:${starts})`).test(src)) return
  const stopping = ({ source }: RegExp) => new RegExp(source.replaceAll('\\n(?!', `\\n(?! {0,3}(?:${starts})|`))
  const { blockquote, lheading, lheadingAfterDef } = block
  tokenizer.rules.block = {
    ...block,
    blockquote: stopping(blockquote),
    lheading: stopping(lheading),
    lheadingAfterDef: stopping(lheadingAfterDef),
  }
}
