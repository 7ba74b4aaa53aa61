import type { LineEnding, TrailingNewline } from '../../common/records'

const ENDS: Readonly<Record<LineEnding, string>> = { lf: '\n', crlf: '\r\n', cr: '\r' }

/** A lone carriage return is a character like any other, unless the text has no other breaks. */
export function convertLineEndings(text: string, lineEnding: LineEnding): string {
  const end = ENDS[lineEnding]
  // Most texts have these already, and going through a long one line by line takes its time.
  if (end === '\n' && !text.includes('\r')) return text
  return hasOnlyReturns(text) ? text.replaceAll('\r', end) : text.replace(/\r?\n/g, end)
}

/** As some programs wrote them twenty years ago. */
const hasOnlyReturns = (text: string): boolean => text.includes('\r') && !text.includes('\n')

interface LineEndings {
  /** What a break in this text looks like; undefined when there is none, or both kinds. */
  lineEnding: LineEnding | undefined
  isMixed: boolean
}

/** A line feed that begins a longer text tells nothing, unless it is all there is to go by. */
export function findLineEndings(text: string): LineEndings {
  if (hasOnlyReturns(text)) return { lineEnding: 'cr', isMixed: false }
  const hasLf = /[^\r]\n/.test(text) || text === '\n'
  const hasCrlf = text.includes('\r\n')
  if (hasLf && hasCrlf) return { lineEnding: undefined, isMixed: true }
  if (hasCrlf) return { lineEnding: 'crlf', isMixed: false }
  return { lineEnding: hasLf || text.startsWith('\n') ? 'lf' : undefined, isMixed: false }
}

/** The rule that a text with LF endings follows by itself. */
export function findTrailingNewline(text: string): TrailingNewline {
  if (text === '') return 3
  if (text.endsWith('\n\n')) return 2
  return text.endsWith('\n') ? 1 : 0
}
