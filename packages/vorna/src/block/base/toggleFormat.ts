/** Toggling inline formats in a text. Pure: the content puts the result into the document. */
import { once } from 'es-toolkit'
import { FORMAT_MARKER_MAP, FORMAT_TAG_MAP } from '../../config'
import { isCriticComment } from '../../review/marks'
import { type ISeen, seenIn } from '../../selection/seenText'
import type { IInlineToken, IRange } from '../../types'
import { edited, movedBy } from '../../utils/ranges'
import { reformat } from './changeText'
import { commandOf, formatsInRange, isCommand, syntaxOf, tokensAround } from './formatText'
import { type IReadText, type ITextFormat, type ITextPiece, isWhole, newFormat, piecesOf } from './textPieces'
import { SPACE_BEHIND } from './writePieces'

/** A text with a selection in it. */
interface ISelectedText extends IRange {
  text: string
}

/** What a command has made of a selection that had its format nowhere, or everywhere. */
export interface IToggled extends ISelectedText {
  type: string
  given: ISelectedText
}

/** Without the ranges. An offset inside one of them moves to where it stood. */
function cut({ text, start, end }: ISelectedText, ranges: readonly IRange[]): ISelectedText {
  const sorted = ranges.toSorted((a, b) => a.start - b.start)
  return { text: edited(text, sorted), start: movedBy(sorted, start), end: movedBy(sorted, end) }
}

function withoutOuterSpace({ text, start, end }: ISelectedText): ISelectedText {
  const selected = text.slice(start, end)
  const words = selected.trimStart().replace(SPACE_BEHIND, '')
  const first = end - selected.trimStart().length
  return words ? { text, start: first, end: first + words.length } : { text, start, end }
}

/** Of a format that only begins in a selection nothing is selected. */
function beforeOpening(tokens: readonly IInlineToken[], { start, end }: IRange): number {
  const opened = tokensAround(tokens, end).find(
    (token) => start < token.range.start && end < token.range.end && syntaxOf(token)[0]?.end === end,
  )
  return opened ? beforeOpening(tokens, { start, end: opened.range.start }) : end
}

function syntaxFor(type: string): { open: string; close: string } {
  const markers: Record<string, string> = FORMAT_MARKER_MAP
  const tags: Record<string, { open: string; close: string }> = FORMAT_TAG_MAP
  const marker = markers[type] ?? ''
  if (type === 'link' || type === 'image') return { open: type === 'link' ? '[' : '![', close: ']()' }
  return tags[type] ?? { open: marker, close: marker }
}

function addFormat({ text, start, end }: ISelectedText, type: string): ISelectedText {
  const { open, close } = syntaxFor(type)
  const formatted = text.slice(0, start) + open + text.slice(start, end) + close + text.slice(end)
  const moved = end + open.length
  // The caret waits where the address goes.
  if (close === ']()') return { text: formatted, start: moved + 2, end: moved + 2 }
  return { text: formatted, start: start + open.length, end: moved }
}

const isSource = (type: string) => type === 'inline_code' || type === 'inline_math'

/** In code, a formula or an address no format can begin. */
function isPlainAt(token: IInlineToken, { start, end }: IRange): boolean {
  const plain = isSource(token.type) ? [token.range] : syntaxOf(token)
  return plain.some((range) => range.start < start && end < range.end)
}

/** What somebody remarks is plain text: markers in it would make the remark a part of the document. */
const isPartOfNote = (token: IInlineToken, { start, end }: IRange) =>
  isCriticComment(token) && token.range.start <= start && end <= token.range.end && end - start < token.raw.length

/** The selection lies where no format can begin, so the whole gets it. */
function addAround(selected: ISelectedText, token: IInlineToken, type: string): ISelectedText {
  const { text } = selected
  const { end } = token.range
  if (type === 'image') return addFormat({ text, start: end, end }, type)
  if (isSource(type) && !isSource(token.type)) return selected
  // Code becomes a formula, and the other way round.
  const old = isSource(type) ? syntaxOf(token) : []
  const [inside, whole] = [cut(selected, old), cut({ text, ...token.range }, old)]
  const formatted = addFormat(whole, type)
  if (type === 'link') return formatted
  const moved = formatted.start - whole.start
  return { text: formatted.text, start: inside.start + moved, end: inside.end + moved }
}

/** Where a text goes on behind as many letters. */
function placeBehind(seen: readonly ISeen[], letters: number): number {
  let rest = letters
  const last = seen.find(({ text }) => {
    if (rest <= text.length) return true
    rest -= text.length
    return false
  })
  return last ? Math.min(last.start + rest, last.end) : 0
}

/** What "clear" takes off. A picture is no format of its description, and a formula none of its source. */
const isCleared = (type: string) => type !== 'image' && type !== 'inline_math' && isCommand(type)

/** Whether the command comes again, for the same words. */
function isAgain(last: IToggled, { text, read }: IReadText, range: IRange, type: string): boolean {
  const isHidden = (one: number, other: number) =>
    piecesOf({ text, read }, { start: Math.min(one, other), end: Math.max(one, other) }).every(
      ({ seen }) => !seen.trim(),
    )
  return last.type === type && last.text === text && isHidden(last.start, range.start) && isHidden(last.end, range.end)
}

/**
 * A caret takes off the format that it stands in, or begins one. Of a selection just the selected words change, to
 * where they stand in the format already, all of them. "clear" takes off every format. Given again, a command takes back
 * what it has done: words beside the selection may have had to be written in another way.
 */
export function toggleFormat(
  { text, read }: IReadText,
  range: IRange,
  type: string,
  last?: IToggled | null,
): ISelectedText | IToggled {
  if (last && isAgain(last, { text, read }, range, type)) return { ...last.given, type, given: { text, ...range } }
  const tokens = read(text)
  const selected = withoutOuterSpace({ text, start: range.start, end: beforeOpening(tokens, range) })
  const { formats, neighbors } = formatsInRange(tokens, selected)
  const removed =
    type === 'clear'
      ? neighbors.filter((token) => isCleared(commandOf(token)))
      : formats.filter((token) => commandOf(token) === type)
  const isCaret = selected.start === selected.end
  const isGone = type === 'clear' ? isCleared : (other: string) => other === type
  const code = isCaret && removed.find((token) => token.type === 'inline_code')
  if (code) {
    // Its signs stay signs.
    const ranges = removed.map((token) => token.range)
    const whole = {
      start: Math.min(...ranges.map(({ start }) => start)),
      end: Math.max(...ranges.map(({ end }) => end)),
    }
    const { text: plain } = reformat({ text, read }, whole, (pieces) => pieces.map((piece) => without(piece, isGone)))
    const before = seenIn(text, tokens, { start: 0, end: selected.start }).map((seen) => seen.text)
    const caret = placeBehind(seenIn(plain, read(plain), { start: 0, end: plain.length }), before.join('').length)
    return { text: plain, start: caret, end: caret }
  }
  if ((isCaret || type === 'link') && removed.length > 0) return cut(selected, removed.flatMap(syntaxOf))
  const plainAround = formats.find((token) => isPlainAt(token, selected))
  if (isCaret || type === 'image')
    return plainAround ? addAround(selected, plainAround, type) : addFormat(selected, type)

  if (tokensAround(tokens, selected.start, selected.end).some((token) => isPartOfNote(token, selected))) return selected

  const meant = type === 'inline_code' ? withBackticks(tokens, selected) : selected
  const whole = { text, ...withWhole(tokens, meant) }
  const { open, close } = syntaxFor(type)
  // Each piece has its own: what one of them needs to be read is not for the others. Those that meet become one, but for
  // formulas.
  const create = () => {
    const format = newFormat(type, open, close, type === 'link' ? open + close : type)
    return { ...format, isTight: format.isTight || format.isSource }
  }
  const format = type === 'inline_math' ? once(create) : create
  let isPart = type === 'clear'
  let isOn = isPart
  const {
    text: formatted,
    inner,
    end,
  } = reformat({ text, read }, whole, (pieces, outer) => {
    if (type === 'clear') return pieces.map((piece) => without(piece, isGone))
    isOn = haveFormat(pieces, type)
    isPart = !isOn && pieces.some((piece) => hasFormat(piece, type))
    const plain = pieces.map((piece) => without(piece, isGone))
    return isOn ? plain : plain.map((piece) => putInto(piece, format(), outer))
  })
  // A dollar sign before a digit is money, and there is no other way to write a formula.
  if (!isOn && !haveFormat(piecesOf({ text: formatted, read }, inner), type)) return selected
  if (type !== 'link') return { text: formatted, ...inner, ...(!isPart && { type, given: { text, ...range } }) }
  // The caret waits where the address goes.
  return { text: formatted, start: end - 1, end: end - 1 }
}

/** What is one to the eye, whatever it is written of. */
const isThing = (token: IInlineToken): boolean =>
  /^(?:inline_math|image|auto_link_extension)$/.test(token.type) || (isWhole(token) && syntaxOf(token).length === 0)

/** Beside the marker of code they would become a part of it. */
function withBackticks(tokens: readonly IInlineToken[], { text, start, end }: ISelectedText): IRange {
  const isPlain = (offset: number) =>
    text.charAt(offset) === '`' &&
    !tokensAround(tokens, offset).some(({ type, range }) => {
      return type === 'inline_code' && range.start <= offset && offset < range.end
    })
  while (isPlain(start - 1)) start -= 1
  while (isPlain(end)) end += 1
  return { start, end }
}

/** A formula, a picture, an address or a tag has a format as a whole. */
function withWhole(tokens: readonly IInlineToken[], { start, end }: IRange): IRange {
  const cutIn = tokensAround(tokens, start, end).filter((token) => {
    const syntax = isThing(token) ? [token.range] : syntaxOf(token)
    return [start, end].some((offset) => syntax.some((range) => range.start < offset && offset < range.end))
  })
  return {
    start: Math.min(start, ...cutIn.map(({ range }) => range.start)),
    end: Math.max(end, ...cutIn.map(({ range }) => range.end)),
  }
}

const without = (piece: ITextPiece, isGone: (type: string) => boolean): ITextPiece => ({
  ...piece,
  formats: piece.formats.filter(({ type }) => !isGone(type)),
})

/** Blanks and rules have no look, and code holds characters alone: a picture or a formula stays beside it. */
const canTake = ({ seen, whole, formats }: ITextPiece, type: string): boolean =>
  seen.trim() !== '' &&
  whole !== 'hr' &&
  !(isSource(type) && (whole || formats.some(({ type }) => type === 'inline_math')))

const hasFormat = ({ formats }: ITextPiece, type: string) => formats.some((format) => format.type === type)

/** Whether a command would take it off: all words that can have it do. */
export const haveFormat = (pieces: readonly ITextPiece[], type: string): boolean =>
  pieces.every((piece) => !canTake(piece, type) || hasFormat(piece, type))

/** What goes on beyond the selection stays in one piece. Code stands in all other formats. */
function putInto(piece: ITextPiece, format: ITextFormat, outer: ReadonlySet<ITextFormat>): ITextPiece {
  const { formats, seen } = piece
  if (!format.isSource) {
    const depth = formats.findLastIndex((other) => outer.has(other) && !other.isSource) + 1
    return { ...piece, formats: formats.toSpliced(depth, 0, format) }
  }
  if (seen.trim() && !canTake(piece, format.type)) return piece
  return { seen, source: seen, formats: [...formats.filter(({ isSource }) => !isSource), format] }
}
