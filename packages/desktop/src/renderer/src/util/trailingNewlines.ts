/*
 * Fits the end of a text to its document's rule: 0 strips line feeds and carriage returns, 1 asks
 * for a final newline, another value changes nothing.
 */
import type { TrailingNewline } from '../../../common/records'

const LINE_FEED = 10
const CARRIAGE_RETURN = 13

function trimTrailingNewlines(text: string): string {
  let end = text.length
  while (end > 0 && (text.charCodeAt(end - 1) === LINE_FEED || text.charCodeAt(end - 1) === CARRIAGE_RETURN)) end--
  return text.slice(0, end)
}

/** What a document's rule makes of the end of its text. */
export function adjustTrailingNewlines(text: string | null | undefined, rule: TrailingNewline): string {
  if (!text) return ''
  if (rule === 0) return trimTrailingNewlines(text)
  if (rule !== 1) return text
  const length = text.length
  // "a\r\n" returns here with its carriage return, while a lone "\n" goes on and becomes empty.
  if (text.charCodeAt(length - 1) === LINE_FEED && length > 1 && text.charCodeAt(length - 2) !== LINE_FEED) return text
  const trimmed = trimTrailingNewlines(text)
  return trimmed === '' ? '' : `${trimmed}\n`
}
