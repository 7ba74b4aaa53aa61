/**
 * Only spaces, tabs and line ends are padding in Markdown: `String.trim` would also take the ideographic
 * spaces that begin a Chinese paragraph, and the no-break spaces that hold a table cell open. Loops, because a
 * pattern such as /\s+$/ is quadratic in long runs that do not end the text.
 */
const PADDING = ' \t\n'

export function trimStart(text: string, padding = PADDING): string {
  let start = 0
  while (start < text.length && padding.includes(text.charAt(start))) start += 1
  return text.slice(start)
}

export function trimEnd(text: string, padding = PADDING): string {
  let end = text.length
  while (end > 0 && padding.includes(text.charAt(end - 1))) end -= 1
  return text.slice(0, end)
}

export function trim(text: string, padding = PADDING): string {
  return trimStart(trimEnd(text, padding), padding)
}
