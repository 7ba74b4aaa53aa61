import { CJK_REG, type InlineRules, PUNCTUATION_REG, UNICODE_WHITESPACE_REG } from './rules'

const isWhitespace = (char: string) => UNICODE_WHITESPACE_REG.test(char)
const isPunctuation = (char: string) => PUNCTUATION_REG.test(char)
/** CJK text is written without spaces, so its characters bound a word like white space does. */
const isBoundary = (char: string) => isWhitespace(char) || isPunctuation(char) || CJK_REG.test(char)

/** The last whole character: a surrogate pair is one. */
export function lastCodePointChar(text: string): string {
  return /[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(-2)) ? text.slice(-2) : text.slice(-1)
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
  const run = text.length - text.replace(symbol === '_' ? /^_+/ : /^\*+/, '').length
  const next = codePointCharAt(text, run) ?? ''
  if (isWhitespace(next)) return false
  if (isPunctuation(next) && !isBoundary(previous)) return false
  return symbol !== '_' || isBoundary(previous)
}

/** `length` is that of the whole candidate at the start of `text`. */
export function canCloseEmphasis(text: string, length: number, marker: string): boolean {
  const inside = text.slice(0, length - marker.length)
  const previous = lastCodePointChar(inside.replace(marker.startsWith('_') ? /_+$/ : /\*+$/, '') || inside)
  const next = codePointCharAt(text, length) ?? '\n'
  if (isWhitespace(previous)) return false
  if (isPunctuation(previous) && !isBoundary(next)) return false
  return !marker.startsWith('_') || isBoundary(next)
}

/**
 * In "**a***b*" the markers of two emphases meet, where the patterns see only one. Gives the length of the first one,
 * or null when they are right.
 */
export function findMeeting(text: string, marker: string, rules: InlineRules): number | null {
  const runs = marker.startsWith('_') ? /_+/g : /\*+/g
  runs.lastIndex = marker.length
  // Markers inside that are still to be closed.
  let open = 0
  for (let run = runs.exec(text); run; run = runs.exec(text)) {
    const { length } = run[0]
    if (run.index === marker.length || /\s/.test(text.charAt(run.index - 1))) {
      open += length
      continue
    }
    if (length < open + marker.length) {
      open -= length
      if (open < 0) return null
      continue
    }
    const end = run.index + open + marker.length
    const following = text.slice(end)
    const isMet = /^[*_]/.test(following) && (rules.strong.test(following) || rules.em.test(following))
    return isMet ? end : null
  }
  return null
}
