import { editRegion } from '../../review/suggest'
import type { IInlineToken, IRange } from '../../types'
import { tokensAround } from './formatText'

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
  const isParted = tokensAround(read(old), at).some(
    ({ type, range, raw }) =>
      (type === 'strong' || type === 'em' || type === 'del') &&
      (range.start === at || (range.end === at && (!isJustWritten || /^(?:\*\*|~~)/.test(raw)))),
  )
  return isParted ? { range: { start: at, end: at }, letters: inserted } : null
}
