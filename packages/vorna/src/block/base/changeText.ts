/**
 * The one way to change a formatted text: pieces come in the place of a range, and the new
 * source reads as what is then shown. Equal formats that meet become one, a format that is cut ends there, and what
 * only came to look like syntax is escaped.
 *
 *     const { text, end } = changeText({ text, read }, range, piecesOf({ text: '**pasted**', read }))
 *
 * Pure, and quick enough for a key beside a format. A letter typed in plain words needs none of it.
 */

import { body, isCriticComment, within as isPartOf, newSide } from '../../review/marks'
import type { IInlineToken, IRange } from '../../types'
import { firstIndex } from '../../utils/firstIndex'
import { emptiedFormats, isAnchor, isImage, placeOverEdge, tokensAround } from './formatText'
import {
  beforeEscape,
  type IReadText,
  type ITextFormat,
  type ITextPiece,
  isInside,
  isWithin,
  piecesOf,
  Reading,
  sharedLength,
} from './textPieces'
import { type IChangedText, write, writeChange, writePieces } from './writePieces'

export interface IChangeOptions {
  /** As if it were written there: in a bold word it is bold. Else it keeps its look. */
  isWritten?: boolean
  /** Another text of the same content, in place of its own. */
  text?: string
}

/** The address in "<" and ">" that loses one of its ends: neither bracket makes sense alone. */
const cutAddress = (tokens: readonly IInlineToken[], { start, end }: IRange): IInlineToken | undefined =>
  tokensAround(tokens, start, end).find(({ type, range }) => {
    const isAll = start <= range.start && range.end <= end
    const isEnd = start <= range.start + 1 || range.end - 1 <= end
    return type === 'auto_link' && isEnd && !isAll && start < end && start < range.end && range.start < end
  })

/** Whether the page would leave a part of a format behind, or a picture with all that stands before it. */
export function cutsFormat({ text, read }: IReadText, { start, end }: IRange): boolean {
  const hasPicture = tokensAround(read(text), start, end).some(
    (token) => isImage(token) && start <= token.range.start && token.range.end <= end,
  )
  if (hasPicture || cutAddress(read(text), { start, end })) return true
  const reading = new Reading(text, read(text), [start, end])
  const [first, last] = [reading.formatsAt(start), reading.formatsAt(end)]
  return first.length !== last.length || sharedLength(first, last) < first.length
}

/** A part as a text of its own. A format that reaches beyond an end is closed there. */
export function partOf({ text, read }: IReadText, range: IRange): string {
  const tokens = read(text)
  // The rest of an address that is cut is no part of it any more.
  const isSource = ({ type }: IInlineToken) => type === 'text' || type === 'reference_definition'
  const isCut = [range.start, range.end].some((offset) =>
    tokensAround(tokens, offset).some(
      (token) => token.type === 'critic' || (!isSource(token) && isInside(offset, token.range)),
    ),
  )
  const isPlain =
    !isCut && range.start === beforeEscape(tokens, range.start) && range.end === beforeEscape(tokens, range.end)
  return isPlain ? text.slice(range.start, range.end) : writePieces(piecesOf({ text, read }, range), read)
}

/** A part as a text of its own, without the formats that hold it and go on at both ends. */
export function copyOf({ text, read }: IReadText, selected: IRange): string {
  const tokens = read(text)
  const range = meantRange(tokens, selected)
  const reading = new Reading(text, tokens, [range.start, range.end])
  const last = reading.formatsAt(range.end)
  const around = reading.formatsAt(range.start).filter((format) => last.includes(format))
  const pieces = piecesOf({ text, read }, range)
  // Nothing but syntax is copied as it stands.
  const isHidden = pieces.length === 0 && !cutsMark(tokens, range)
  if (isHidden || around.some(({ isSource }) => isSource)) return text.slice(range.start, range.end)
  return writePieces(
    pieces.map((piece) => ({ ...piece, formats: piece.formats.slice(around.length) })),
    read,
  )
}

/** A backslash goes with the character behind it. Half of a note is none: what goes ends before it, or begins behind it. */
function meantRange(tokens: readonly IInlineToken[], range: IRange): IRange {
  const [start, end] = [beforeEscape(tokens, range.start), beforeEscape(tokens, range.end)]
  const noteAround = (offset: number, other: number) =>
    tokensAround(tokens, offset).find(
      (token) => isCriticComment(token) && isInside(offset, token.range) && !isWithin(other, token.range),
    )?.range
  return { start: noteAround(start, end)?.end ?? start, end: noteAround(end, start)?.start ?? end }
}

const WORDS = /^[\p{L}\p{M}\p{N} ]*$/u

export function changeText(
  { text, read }: IReadText,
  range: IRange,
  inserted: readonly ITextPiece[] = [],
  { isWritten = false }: IChangeOptions = {},
): IChangedText {
  const address = cutAddress(read(text), range)?.range
  if (address) {
    const bare = spliced(text, address, text.slice(address.start + 1, address.end - 1)).text
    const [start, end] = [range.start, range.end].map(
      (offset) => offset - Number(offset > address.start) - Number(offset >= address.end),
    ) as [number, number]
    return changeText({ text: bare, read }, { start, end }, inserted, { isWritten })
  }
  // Whoever writes over the end of a format does not mean to break it.
  const place = isWritten && inserted.length > 0 && range.start < range.end ? placeOverEdge(read(text), range) : null
  if (place !== null) return changeText({ text, read }, { start: place, end: place }, inserted, { isWritten })
  const source = write(inserted).text
  const isBetween = isWritten && inserted.length > 0 && range.start === range.end
  const typed = isBetween
    ? (writtenInEmpty({ text, read }, range.start, inserted) ?? writtenBetween({ text, read }, range.start, inserted))
    : null
  if (typed) return typed
  const tokens = read(text)
  const { start, end } = meantRange(tokens, range)
  const reading = new Reading(text, tokens, [start, end])
  const isAmongWords =
    inserted.every(({ formats }) => formats.length === 0) &&
    WORDS.test(text.slice(Math.max(start - 1, 0), end + 1) + source) &&
    touchesOnlyText(tokens, { start, end })
  const isAll = start === 0 && end === text.length
  const isHidden = start < end && reading.pieces({ start, end }).length === 0
  if (isHidden && cutsMark(tokens, { start, end }))
    return changeText({ text, read }, { start, end: start }, inserted, { isWritten })
  if (isAmongWords || isAll || isHidden || reading.isSource({ start, end })) {
    // What would end a note is no part of one.
    const isInNote =
      source.includes('<<}') &&
      tokensAround(tokens, start).some((token) => isCriticComment(token) && isInside(start, token.range))
    return spliced(text, { start, end }, isInNote ? source.replaceAll('<<}', '<< }') : source)
  }
  const around = reading.formatsAt(start)
  const beside = reading.beside({ start, end })
  // A format that has lost all its words is gone, but for an anchor.
  const kept = new Set([...reading.formatsAt(end), ...(beside.before.at(-1)?.formats ?? [])])
  const outer = around.filter((format) => kept.has(format))
  const pieces = isWritten ? within(outer, inserted) : inserted
  const used = new Set([beside.before.at(-1), ...pieces, beside.after[0]].flatMap((piece) => piece?.formats ?? []))
  const anchors = around.flatMap((format, depth): ITextPiece[] => {
    const [open = '', close = ''] = format.forms[0] ?? []
    const source = open + close
    const isLeft = !used.has(format) && isAnchor(open)
    return isLeft ? [{ source, seen: source, whole: 'html_tag', formats: around.slice(0, depth) }] : []
  })
  return writeChange({ ...beside, inserted: [...anchors, ...pieces], around }, read)
}

export function spliced(text: string, { start, end }: IRange, source: string): IChangedText {
  const inner = { start, end: start + source.length }
  return { text: text.slice(0, start) + source + text.slice(end), ...inner, inner }
}

/** Empty markers are not read. A letter between them is, and gives way to the new words: all of these are for the format. */
function writtenInEmpty(source: IReadText, offset: number, inserted: readonly ITextPiece[]): IChangedText | null {
  const { text, inner } = spliced(source.text, { start: offset, end: offset }, 'x')
  const isEmpty = emptiedFormats(source.read(text), inner).length > 0
  return isEmpty ? changeText({ text, read: source.read }, inner, inserted, { isWritten: true }) : null
}

/** Whoever has typed "**" before the place, or a command for them, wants its words bold. */
function writtenBetween(
  { text, read }: IReadText,
  offset: number,
  inserted: readonly ITextPiece[],
): IChangedText | null {
  const range = { start: offset, end: offset }
  if (!touchesOnlyText(read(text), range)) return null
  const changed = spliced(text, range, write(inserted).text)
  const shown = new Reading(changed.text, read(changed.text)).pieces(changed.inner)
  const seen = (pieces: readonly ITextPiece[]) => pieces.map((piece) => piece.seen).join('')
  const looks = (pieces: readonly ITextPiece[]) =>
    new Set(pieces.flatMap(({ formats }) => formats.map(({ look }) => look)))
  return seen(shown) === seen(inserted) && [...looks(inserted)].every((look) => looks(shown).has(look)) ? changed : null
}

/** Nobody sees the braces and the signature of a review mark, so that nobody means them alone. */
function cutsMark(tokens: readonly IInlineToken[], { start, end }: IRange): boolean {
  return tokensAround(tokens, start, end).some((token) => {
    if (token.type !== 'critic' || end <= token.range.start || token.range.end <= start) return false
    const isWhole = start <= token.range.start && token.range.end <= end
    return !isWhole && ![body(token), newSide(token)].some((side) => isPartOf(start, end, side))
  })
}

function touchesOnlyText(tokens: readonly IInlineToken[], { start, end }: IRange): boolean {
  const first = firstIndex(tokens, ({ range }) => range.end >= start)
  const next = firstIndex(tokens, ({ range }) => range.start > end)
  return tokens.slice(first, next).every(({ type }) => type === 'text')
}

/**
 * Pieces that come to stand in other formats, a link of their own in none. In code and formulas all that they bring is
 * characters.
 */
function within(around: readonly ITextFormat[], pieces: readonly ITextPiece[]): ITextPiece[] {
  const isHeld = ({ type, look }: ITextFormat) =>
    around.some((format) => format.look === look || (type === 'link' && format.type === type))
  const own = pieces.map((piece) => ({
    ...piece,
    formats: piece.formats.filter((format) => !isHeld(format)),
  }))
  if (!around.some(({ isSource }) => isSource))
    return own.map((piece) => ({ ...piece, formats: [...around, ...piece.formats] }))
  const source = write(own).text
  return source ? [{ source, seen: source, formats: around }] : []
}

/** Puts what is seen in a range into other formats. `outer` are those that go on beyond it. */
export function reformat(
  { text, read }: IReadText,
  range: IRange,
  change: (pieces: readonly ITextPiece[], outer: ReadonlySet<ITextFormat>) => readonly ITextPiece[],
): IChangedText {
  const tokens = read(text)
  const { start, end } = meantRange(tokens, range)
  const reading = new Reading(text, tokens, [start, end])
  const pieces = reading.pieces({ start, end })
  const common = pieces.reduce(
    (shared, { formats }) => shared.slice(0, sharedLength(shared, formats)),
    pieces[0]?.formats ?? [],
  )
  const beside = reading.beside({ start, end })
  const outer = new Set([beside.before.at(-1), beside.after[0]].flatMap((piece) => piece?.formats ?? []))
  return writeChange({ ...beside, inserted: change(pieces, outer), around: common }, read)
}
