/** What is typed, where the text would not hold it as it is. */
import { isAuthorTag, isCriticComment } from '../../review/marks'
import type { IInlineToken, IRange } from '../../types'
import { changeText, cutsFormat, spliced } from './changeText'
import { syntaxOf, tokensAround } from './formatText'
import { type IReadText, isInside, piecesOf } from './textPieces'
import { type IChangedText, isFlanking } from './writePieces'

/** A word typed over a bold one is bold: the formats hold beside a letter, which then gives way to what is typed. */
export function roomFor(source: IReadText, range: IRange): ICaretInText {
  const letter = piecesOf({ text: 'x', read: source.read })
  const { text, inner } = changeText(source, range, letter, { isWritten: true })
  return { text: text.slice(0, inner.start) + text.slice(inner.end), offset: inner.start }
}

/** The text with what is typed over a range, or with that deleted, where a format or a link would be torn. Else null. */
export function typedOver(source: IReadText, range: IRange, typed: string): IChangedText | null {
  const parted = partedFormulas(source, range, typed)
  if (parted) return parted
  const isSign = isTakenIn(source, range, typed)
  const sign = isSign ? `\\${typed}` : typed
  if (freesSign(source, range, typed))
    return spliced(source.text, { start: range.start - 2, end: range.end }, `!${sign}`)
  const isNotesEnd = endsNote(source, range, typed)
  const isTorn =
    (range.start < range.end && cutsFormat(source, range)) ||
    tokensAround(source.read(source.text), range.start, range.end).some((token) => isNamedBy(token, range, typed))
  if (!isSign && !isNotesEnd && !isTorn) return null
  if (!typed) return changeText(source, range)
  const { text, offset } = roomFor(source, range)
  // What would end a note is no part of one.
  return spliced(text, { start: offset, end: offset }, isNotesEnd ? typed.replace('}', ' }') : sign)
}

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

/** "!" would make a picture of the link behind it, and "~" a marker of the one before it that is longer than its partner. */
function isTakenIn({ text, read }: IReadText, range: IRange, typed: string): boolean {
  if (typed === '~')
    return tokensAround(read(text), range.start).some(
      ({ type, range: { start, end } }) => type === 'del' && end === range.start && /^~~[^~]/.test(text.slice(start)),
    )
  if (typed !== '!') return false
  const next = spliced(text, range, typed)
  return tokensAround(read(next.text), next.end).some(
    (token) => /image$/.test(token.type) && token.range.start === next.start,
  )
}

/** Once something parts it from the link, "!" needs its backslash no more. */
function freesSign({ text, read }: IReadText, { start, end }: IRange, typed: string): boolean {
  return (
    /^[\p{L}\p{N}\s,.;:?!-]$/u.test(typed) &&
    /(?<!\\)\\!$/.test(text.slice(Math.max(start - 3, 0), start)) &&
    tokensAround(read(text), end).some((token) => /link$/.test(token.type) && token.range.start === end)
  )
}

/** Dollars that end one formula and begin the next are read as one marker: a blank parts them. */
function partedFormulas({ text, read }: IReadText, range: IRange, typed: string): IChangedText | null {
  if (typed !== '$') return null
  const next = spliced(text, range, typed)
  const border = tokensAround(read(next.text), next.end).find(({ type }) => type === 'inline_math')?.range.start ?? 0
  const before = next.text.slice(0, border)
  if (tokensAround(read(before), border).at(-1)?.type !== 'inline_math') return null
  const parted = `${before} ${next.text.slice(border)}`
  const end = next.end + Number(border < next.end)
  return { text: parted, start: end, end, inner: { start: end, end } }
}

// ---------------------------------------------------------------------------------------------
// At the edge of emphasis

/** A text with a caret in it. */
export interface ICaretInText {
  text: string
  offset: number
}

/** What was typed in the place of a range, key by key. */
export interface ITyped {
  text: string
  range: IRange
  typed: string
}

export const withTyped = ({ text, range, typed }: ITyped): ICaretInText => {
  const { text: next, inner } = spliced(text, range, typed)
  return { text: next, offset: inner.end }
}

/** What was typed, and a text that holds it beside emphasis that is still read. */
export interface ITypedAtEdge extends ITyped {
  written: ICaretInText
  /** The command for the emphasis. */
  type: string
}

/** Who types them there writes Markdown. */
const SYNTAX = /[*_~`$[\]{}<>\\]/

/**
 * Bold words neither begin nor end with a blank, and other programs ask for more: of "the**(first)**" they show the
 * stars. `isBegun` says that a marker has just been typed: who has written "_name_" may be in the middle of a word.
 */
export function typedAtEdge(input: ITyped, read: IReadText['read'], isBegun: boolean): ITypedAtEdge | null {
  const { text, range, typed } = input
  const lost = SYNTAX.test(typed) ? undefined : lostEmphasis(input, read, isBegun)
  if (!lost || endsThing(withTyped(input), read) || endsFormula(input, read)) return null
  const { text: next, inner } = changeText({ text, read }, range, piecesOf({ text: typed, read }), { isWritten: true })
  return { ...input, written: { text: next, offset: inner.end }, type: lost.type }
}

/** Whether a link, an emoji or the like is complete with what was typed. */
const endsThing = ({ text, offset }: ICaretInText, read: IReadText['read']) =>
  tokensAround(read(text), offset).some(({ type, range }) => type !== 'text' && range.end === offset)

/** Behind the "$" of a second price all that lies between the two was read as a formula, and is now read as itself. */
function endsFormula({ text, range, typed }: ITyped, read: IReadText['read']): boolean {
  const hasFormula = (text: string) =>
    tokensAround(read(text), range.start).some(
      (token) => token.type === 'inline_math' && token.range.end === range.start,
    )
  return hasFormula(text) && !hasFormula(spliced(text, range, typed).text)
}

/** What was made of a text, and what holds at the edge of emphasis for the next letter. */
export interface IPressed extends ICaretInText {
  atEdge?: ITypedAtEdge | null
}

/** What a letter, or one typed over a selection, makes of a text in which no pairs are completed. */
export function pressed({ text, range, typed }: ITyped, read: IReadText['read'], isBegun: boolean): IPressed {
  const source = { text, read }
  if (typed && range.start < range.end) {
    const { text: held, offset } = roomFor(source, range)
    return pressed({ text: held, range: { start: offset, end: offset }, typed }, read, isBegun)
  }
  const held = typedOver(source, range, typed)
  if (held) return { text: held.text, offset: held.inner.end }
  const atEdge = typedAtEdge({ text, range, typed }, read, isBegun)
  return atEdge ? { ...atEdge.written, atEdge } : withTyped({ text, range, typed })
}

/** The emphasis around or beside a place that is read as such, but not once this is typed there. */
function lostEmphasis({ text, range, typed }: ITyped, read: IReadText['read'], isBegun: boolean) {
  const tokens = tokensAround(read(text), range.start, range.end)
  const isPlain = (place: number) =>
    tokensAround(read(text), place).some(
      ({ type, range }) => type === 'text' && range.start <= place && place < range.end,
    )
  // Whoever has taken one star off a bold word is not done.
  const isHalf = ({ raw, range }: IInlineToken) =>
    [range.start - 1, range.end].some((place) => text.charAt(place) === raw.charAt(0) && isPlain(place))
  const next = text.slice(0, range.start) + typed + text.slice(range.end)
  const moved = (place: number) => place + (range.end <= place ? next.length - text.length : 0)
  return tokens.find((token) => {
    const [opening, closing] = syntaxOf(token)
    if (!/^(?:strong|em|del)$/.test(token.type) || !opening || !closing || isHalf(token)) return false
    const isMarker = opening.end === range.start || closing.end === range.start
    if (isBegun && isMarker && /^(?:\*(?!\*)|_)/.test(token.raw)) return false
    const isTouched = ({ start, end }: IRange) => range.start <= end && start <= range.end
    const isCut = ({ start, end }: IRange) => start < range.end && range.start < end
    const marks = [
      { ...opening, isClosing: false },
      { ...closing, isClosing: true },
    ].filter(isTouched)
    if (marks.length === 0 || marks.some(isCut)) return false
    const end = moved(closing.start) + closing.end - closing.start
    // Our own reader knows more of texts without blanks than the published rules say.
    const isRead = tokensAround(read(next), end).some(
      (other) => other.type === token.type && other.range.start === moved(opening.start) && other.range.end === end,
    )
    const isKept = ({ start, end, isClosing }: (typeof marks)[number]) =>
      !isFlanking(text, { start, end, isClosing }) ||
      isFlanking(next, { start: moved(start), end: moved(start) + end - start, isClosing })
    return !isRead || !marks.every(isKept)
  })
}

/**
 * All that was typed, once it reads together with what comes `next`. Null as long as it does not, or when something else was
 * done meanwhile.
 */
export function goOnAtEdge(
  atEdge: ITypedAtEdge,
  { text, offset }: ICaretInText,
  read: IReadText['read'],
  next = 'x',
): ITyped | null {
  const { written } = atEdge
  const more = text.slice(written.offset, offset)
  const isLast =
    offset >= written.offset &&
    written.text.slice(0, written.offset) + more + written.text.slice(written.offset) === text
  const typed = atEdge.typed + more
  // A marker stands for the letters that it is for.
  const followed = typed + (SYNTAX.test(next) ? 'x' : next)
  return isLast && !lostEmphasis({ ...atEdge, typed: followed }, read, false) ? { ...atEdge, typed } : null
}
