/** What is typed, where the text would not hold it as it is. */
import { isAuthorTag, isCriticComment } from '../../review/marks'
import type { IInlineToken, IRange } from '../../types'
import { changeText, cutsFormat, spliced } from './changeText'
import { tokensAround } from './formatText'
import { type IReadText, isInside, isWhole, piecesOf } from './textPieces'
import type { IChangedText } from './writePieces'

/**
 * Types over a range, or deletes it if that is nothing. A word typed over a bold one is bold: the formats hold beside a
 * letter, which then gives way to it.
 */
export function typedOver(source: IReadText, range: IRange, typed: string): IChangedText {
  if (!typed) return changeText(source, range)
  if (range.start === range.end && !changesFormat(source, range, typed)) return spliced(source.text, range, typed)
  const letter = piecesOf({ text: 'x', read: source.read })
  const { text, inner } = changeText(source, range, letter, { isWritten: true })
  // What would end a note is no part of one.
  return spliced(text, inner, endsNote(source, range, typed) ? typed.replace('}', ' }') : typed)
}

/**
 * Whether a format, a link or a note around or beside the place might not be read any more. `isBegun` says that a marker
 * has just been typed there: who has written "_name_" may be in the middle of a word.
 */
export function changesFormat(source: IReadText, range: IRange, typed: string, isBegun = false): boolean {
  const { start, end } = range
  const tokens = tokensAround(source.read(source.text), start, end)
  return (
    tokens.some((token) => isNamedBy(token, range, typed)) ||
    endsNote(source, range, typed) ||
    (start < end
      ? cutsFormat(source, range) || (!typed && isParting(tokens, range))
      : LETTERS.test(typed) && isBesideEmphasis(source, tokens, start, isBegun))
  )
}

/** Without the letter something else comes to stand beside a format, which may not be read there. */
const isParting = (tokens: readonly IInlineToken[], { start, end }: IRange): boolean =>
  tokens.some((token) => isWhole(token) && (token.range.end === start || token.range.start === end))

/** Without its words such a link leads nowhere. Who goes on at the end of "[jones" may be about to name another one. */
function isNamedBy(token: IInlineToken, { start, end }: IRange, typed: string): boolean {
  if (token.type !== 'reference_link' || token.isFullLink) return false
  const isClosed = token.raw.endsWith('[]')
  const last = token.range.end - (isClosed ? 3 : 1)
  return token.range.start < start && (end < last || (end === last && (isClosed || (start < end && typed !== ''))))
}

function endsNote({ text, read }: IReadText, { start }: IRange, typed: string): boolean {
  return (
    typed.startsWith('}') &&
    text.slice(0, start).endsWith('<<') &&
    tokensAround(read(text), start).some(
      (token) => isCriticComment(token) && !isAuthorTag(token) && isInside(start, token.range),
    )
  )
}

const EMPHASIS: ReadonlyArray<IInlineToken['type']> = ['strong', 'em', 'del']
const LETTERS = /^[\p{L}\p{M}\p{N}]+$/u

/** "the**(first)**" is full of stars. */
function isBesideEmphasis(
  { text, read }: IReadText,
  tokens: readonly IInlineToken[],
  offset: number,
  isBegun: boolean,
): boolean {
  const isPlain = (place: number) =>
    tokensAround(read(text), place).some(
      ({ type, range }) => type === 'text' && range.start <= place && place < range.end,
    )
  // Whoever has taken one star off a bold word is not done.
  const isHalf = ({ raw, range }: IInlineToken) =>
    [range.start - 1, range.end].some((place) => text.charAt(place) === raw.charAt(0) && isPlain(place))
  return tokens.some(
    (token) =>
      EMPHASIS.includes(token.type) &&
      !isHalf(token) &&
      (token.range.start === offset || (token.range.end === offset && (!isBegun || /^(?:\*\*|~~)/.test(token.raw)))),
  )
}
