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
