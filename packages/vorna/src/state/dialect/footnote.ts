import type { MarkedExtension, Tokens } from 'marked'
import { escapeHTML } from '../../utils/text'
import { paragraphStart } from './paragraphStart'

const DEFINITION = /^ {0,3}\[\^([^^[\]\s]+)(?<!\\)\]:[ \t]*/
const BLANK = /^[ \t]*$/
const INDENTED = /^(?: {4}| {0,3}\t)/
const FENCE = /^(?:`{3}|~{3})/
/** No text goes on with an item, whatever its number, unless it could be a line of that text's own block. */
const ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?:[ \t]|$)/
/** Code, headings, fences, breaks and table rows: nothing that a later line could continue. */
const CLOSED_LINE = /^(?: {4}| {0,3}(?:\t|#{1,6}(?:[ \t]|$)|`{3}|~{3}|\||([-*_])(?:[ \t]*\1){2,}[ \t]*$))/

/**
 * Where the definition ends. Indented lines belong to it, after empty lines too. A line that is not indented
 * can only continue a paragraph: an empty line, another definition or the start of another block ends it.
 */
function endOfDefinition(src: string, contentStart: number, isBlockStart: (line: string) => boolean): number {
  const isFenced = FENCE.test(src.slice(contentStart, contentStart + 3))
  const firstNewline = src.indexOf('\n')
  if (firstNewline < 0) return src.length
  let before = src.slice(contentStart, firstNewline)
  let end = firstNewline
  let isAfterBlank = false
  for (let start = end + 1; start < src.length; ) {
    const newline = src.indexOf('\n', start)
    const lineEnd = newline < 0 ? src.length : newline
    const line = src.slice(start, lineEnd)
    start = lineEnd + 1
    if (BLANK.test(line)) {
      isAfterBlank = true
      continue
    }
    if (!INDENTED.test(line)) {
      if (isAfterBlank || DEFINITION.test(line)) return end
      // A fence right behind the label is taken as it is meant, with its code indented or not.
      if (!isFenced && (CLOSED_LINE.test(before) || isBlockStart(line))) return end
    }
    before = line.replace(INDENTED, '')
    isAfterBlank = false
    end = lineEnd
  }
  return src.length
}

/** Footnote definitions as blocks that hold blocks. */
export function footnoteExtension(): MarkedExtension {
  return {
    extensions: [
      {
        name: 'footnote',
        level: 'block',
        childTokens: ['tokens'],
        start: paragraphStart((rest) => DEFINITION.test(rest)),
        tokenizer(src) {
          const definition = DEFINITION.exec(src)
          if (!definition) return
          const { lexer } = this
          const contentStart = definition[0].length
          const { lheadingLineInterrupt } = lexer.tokenizer.rules.other
          const end = endOfDefinition(src, contentStart, (line) => ITEM.test(line) || lheadingLineInterrupt.test(line))
          const raw = src.slice(0, end)
          const text = footnoteBody(raw.slice(contentStart))
          const token: Tokens.Generic = { type: 'footnote', raw, identifier: definition[1], tokens: [] }
          if (text) {
            // Inside a list item the lexer would otherwise read the body's paragraphs as the item's own text.
            const { top } = lexer.state
            lexer.state.top = true
            token.tokens = lexer.blockTokens(text, [])
            lexer.state.top = top
          }
          return token
        },
        renderer({ identifier, tokens }) {
          const body = this.parser.parse(tokens ?? [])
          return `<div class="footnote-block" data-identifier="${escapeHTML(String(identifier))}">${body}</div>\n`
        },
      },
      {
        // Otherwise it would look like a reference in the HTML.
        name: 'escapedFootnote',
        level: 'inline',
        tokenizer: (src) => (src.startsWith('\\[^') ? { type: 'escapedFootnote', raw: '\\[' } : undefined),
        renderer: () => '&#91;',
      },
    ],
  }
}

/**
 * Every line after the label's loses one indent, and no more: the rest is the text's own. Empty lines lose it
 * too, or code in a footnote would gain it at each save.
 */
function footnoteBody(content: string): string {
  return content.replace(/\n(?: {4}| {0,3}\t| {1,3}(?=\n|$))/g, '\n')
}
