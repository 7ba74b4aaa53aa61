import { BLOCK_LIKE } from './dialect/sourceText'
import { trimStart } from './trim'

/** What else can be read as more than text: the box of a task, an address, signs that make a break with an item's marker. */
const MARKED = /\[(?:[ xX]\](?=[ \t]|$)|[^\]]+\]:)|[*_]{2}[ \t]*$/
const SUSPICIOUS = new RegExp(`^[ \\t]*(?:${BLOCK_LIKE.source.slice(1)}|${MARKED.source})`, 'm')

/** An underline has no escape of its own, and is none so far in. */
const escaped = (line: string) =>
  /^\s*=/.test(line) ? `    ${trimStart(line)}` : trimStart(line).replace(/^(?=\D)|(?<=^\d+)(?=\D)/, '\\')

/**
 * A text with the backslashes that it needs to be read as such: `isRead` tells whether it is, in the place where it stands.
 */
export function plainText(text: string, isRead: (text: string) => boolean): string {
  if (!SUSPICIOUS.test(text) || isRead(text)) return text
  const plain: string[] = []
  for (const line of text.split('\n')) {
    // What makes a block of a line is the line itself, or the one above it.
    const above = plain.length > 1 ? ['x', ...plain.slice(-1)] : plain
    const isPlain = !SUSPICIOUS.test(line) || isRead([...above, line].join('\n'))
    plain.push(isPlain ? line : escaped(line))
  }
  return plain.join('\n')
}

/** Behind the last words of a text, the backslash of a line break would be one. Alone it is all that was typed. */
export function withoutLastBreak(text: string): string {
  const words = text.replace(/(?<!\\)((?:\\\\)*)\\(?=\n[ \t\n]*$)/, '$1')
  return trimStart(words) ? words : text
}
