import type { MarkedExtension, Tokens } from 'marked'
import { escapeHTML } from '../../utils/text'
import { paragraphStart } from './paragraphStart'

const DEFINITION = /^\[\^([^^[\]\s]+)(?<!\\)\]:[ \t]*/
const BLANK = /^[ \t]*$/
const INDENTED = /^(?: {4}| {0,3}\t)/
const FENCE = /^(?:`{3}|~{3})/

/**
 * Where the definition ends. Indented lines belong to it, after empty lines too. A line that is not indented
 * only continues a paragraph: an empty line, another definition or the start of another block ends it.
 */
function endOfDefinition(src: string, contentStart: number, isBlockStart: (line: string) => boolean): number {
  const isFenced = FENCE.test(src.slice(contentStart, contentStart + 3))
  let end = src.indexOf('\n')
  let lineStart = end + 1
  let afterBlank = false
  while (end >= 0 && lineStart > 0 && lineStart < src.length) {
    const newline = src.indexOf('\n', lineStart)
    const lineEnd = newline < 0 ? src.length : newline
    const line = src.slice(lineStart, lineEnd)
    if (BLANK.test(line)) {
      afterBlank = true
    } else {
      if (!INDENTED.test(line) && (afterBlank || DEFINITION.test(line) || (!isFenced && isBlockStart(line)))) return end
      afterBlank = false
      end = lineEnd
    }
    lineStart = lineEnd + 1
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
          if (!src.startsWith('[^')) return
          const definition = DEFINITION.exec(src)
          if (!definition) return
          const { lexer } = this
          const contentStart = definition[0].length
          const { lheadingLineInterrupt } = lexer.tokenizer.rules.other
          const end = endOfDefinition(src, contentStart, (line) => lheadingLineInterrupt.test(line))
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
    ],
  }
}

/**
 * Every line after the label's loses one indent, and no more: the rest is the text's own. Empty lines lose it
 * too, or code in a footnote would gain it at each save.
 */
function footnoteBody(content: string): string {
  return content.replace(/\n(?: {4}| {0,3}\t| {1,3}(?=\n|$))/g, '\n').replace(/^\n+/, '')
}
