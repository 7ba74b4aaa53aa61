import { CJK_REG, PUNCTUATION_REG, UNICODE_WHITESPACE_REG } from './rules'

export const isWhitespace = (char: string) => UNICODE_WHITESPACE_REG.test(char)
export const isPunctuation = (char: string) => PUNCTUATION_REG.test(char)
/** CJK text is written without spaces, so its characters bound a word like white space does. */
export const isBoundary = (char: string) => isWhitespace(char) || isPunctuation(char) || CJK_REG.test(char)

/** The last whole character: a surrogate pair is one. */
export function lastCodePointChar(text: string): string {
  const isPair = (text.codePointAt(text.length - 2) ?? 0) > 0xffff
  return text.slice(isPair ? -2 : -1)
}
