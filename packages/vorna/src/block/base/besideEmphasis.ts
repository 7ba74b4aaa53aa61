import { editRegion } from '../../review/suggest'
import type { IInlineToken, IRange } from '../../types'
import { tokensAround } from './formatText'

const EMPHASIS: ReadonlyArray<IInlineToken['type']> = ['strong', 'em', 'del']
const LETTERS = /^[\p{L}\p{M}\p{N}]+$/u

/**
 * Letters that were typed right beside a format, which might not be read there any more: "the**(first)**" is full of
 * stars. But who has just written "_name_" or "*(a+b)*" may be in the middle of a word or of a product.
 */
export function typedBesideEmphasis(
  old: string,
  text: string,
  { caret, isJustWritten }: { caret: number; isJustWritten: boolean },
  read: (text: string) => readonly IInlineToken[],
): { range: IRange; letters: string } | null {
  const { at, removed, inserted } = editRegion(old, text, caret)
  if (removed || !LETTERS.test(inserted)) return null
  const tokens = read(old)
  const isPlain = (place: number) =>
    tokensAround(tokens, place).some(({ type, range }) => type === 'text' && range.start <= place && place < range.end)
  // Whoever has taken one star off a bold word is not done.
  const isHalf = ({ raw, range }: IInlineToken) =>
    [range.start - 1, range.end].some((place) => old.charAt(place) === raw.charAt(0) && isPlain(place))
  const isParted = tokensAround(tokens, at).some(
    (token) =>
      EMPHASIS.includes(token.type) &&
      !isHalf(token) &&
      (token.range.start === at || (token.range.end === at && (!isJustWritten || /^(?:\*\*|~~)/.test(token.raw)))),
  )
  return isParted ? { range: { start: at, end: at }, letters: inserted } : null
}
