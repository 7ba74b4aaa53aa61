import { CJK_REG, PUNCTUATION_REG, UNICODE_WHITESPACE_REG } from './rules'

/** A very long text asks about tens of thousands of characters, most of them the same few. */
function classOf(pattern: RegExp): (char: string) => boolean {
  const common = Array.from({ length: 128 }, (_, code) => pattern.test(String.fromCharCode(code)))
  return (char) => (char.length === 1 ? common[char.charCodeAt(0)] : undefined) ?? pattern.test(char)
}

export const isWhitespace = classOf(UNICODE_WHITESPACE_REG)
export const isPunctuation = classOf(PUNCTUATION_REG)
/** CJK text is written without spaces, so its characters bound a word like white space does. */
export const isBoundary = (char: string) => isWhitespace(char) || isPunctuation(char) || CJK_REG.test(char)

/** The last whole character: a surrogate pair is one. */
export function lastCodePointChar(text: string): string {
  const isPair = (text.codePointAt(text.length - 2) ?? 0) > 0xffff
  return text.slice(isPair ? -2 : -1)
}

/** The whole character that begins at a UTF-16 unit; nothing at or past the end. */
export function codePointCharAt(text: string, index: number): string | undefined {
  const point = text.codePointAt(index)
  return point === undefined ? undefined : String.fromCodePoint(point)
}

/** `before` is the plain text since the last token: right after a token, anything may open. */
export function canOpenEmphasis(text: string, marker: string, before: string): boolean {
  const symbol = marker.charAt(0)
  if (before.endsWith(symbol)) return false
  const previous = lastCodePointChar(before) || '\n'
  // "***" is one run, whatever it opens.
  let run = 0
  while (text.charAt(run) === symbol) run++
  const next = codePointCharAt(text, run) ?? ''
  if (isWhitespace(next)) return false
  if (isPunctuation(next) && !isBoundary(previous)) return false
  return symbol !== '_' || isBoundary(previous)
}

/** `length` is that of the whole candidate at the start of `text`. */
export function canCloseEmphasis(text: string, length: number, marker: string): boolean {
  const symbol = marker.charAt(0)
  const inside = length - marker.length
  let end = inside
  while (end > 0 && text.charAt(end - 1) === symbol) end--
  const previous = lastCodePointChar(text.slice(0, end || inside))
  const next = codePointCharAt(text, length) ?? '\n'
  if (isWhitespace(previous)) return false
  if (isPunctuation(previous) && !isBoundary(next)) return false
  return symbol !== '_' || isBoundary(next)
}
