/**
 * Where a caret may stand. A formatted text is seen as letters, and as things that stand for a source: a formula, a
 * picture, a note's number, a tag. A thing is passed, marked and deleted whole, and what is hidden beside the letters
 * (markers, addresses) is no place of its own. All keys and clicks that go by words ask here, and so does whoever wants
 * to know what can be read between two places.
 */
import type { Content } from '../block/base/content'
import { syntaxOf, tokensAround } from '../block/base/formatText'
import { isWin } from '../config'
import { characterOf } from '../inlineRenderer/rules'
import { validEmoji } from '../inlineRenderer/validEmoji'
import { body, isCriticComment, newSide } from '../review/marks'
import type { IInlineToken, IRange } from '../types'

/** Letters that stand together in the source, or one thing. */
export interface ISeen extends IRange {
  /** As it is read. */
  text: string
}

/** What is read in place of a thing. */
const THING = '\ufffc'

/** A part of the source with what is seen in its place. */
const coverAll = ({ range }: IInlineToken, text: string): ISeen[] => [{ ...range, text }]
const hide = (ranges: readonly IRange[]): ISeen[] => ranges.map((range) => ({ ...range, text: '' }))

function coveredBy(token: IInlineToken, text: string): ISeen[] {
  const { start, end } = token.range
  switch (token.type) {
    case 'inline_math':
    case 'image':
    case 'reference_image':
      return coverAll(token, THING)
    case 'footnote_identifier':
      return token.hasNote ? coverAll(token, THING) : []
    case 'emoji':
      return validEmoji(token.content) ? coverAll(token, THING) : []
    case 'html_escape':
      return coverAll(token, characterOf(token.escapeCharacter) ?? THING)
    case 'html_tag':
      if (token.tag.toLowerCase() === 'br') return coverAll(token, '\n')
      return token.tag.toLowerCase() === 'ruby' || !token.children?.length
        ? coverAll(token, THING)
        : hide(syntaxOf(token))
    case 'hard_line_break':
      return coverAll(token, '\n')
    case 'header':
      return coverAll(token, '')
    case 'backlash':
      // Together with the sign that it escapes.
      return [{ start, end: end + 1, text: text.charAt(end) }]
    case 'auto_link':
      return hide([
        { start, end: start + 1 },
        { start: end - 1, end },
      ])
    case 'critic': {
      if (isCriticComment(token)) return coverAll(token, '')
      const [old, last] = [body(token), token.separator === undefined ? body(token) : newSide(token)]
      return hide([
        { start, end: old.start },
        { start: old.end, end: last.start },
        { start: last.end, end },
      ])
    }
    default:
      return hide(syntaxOf(token))
  }
}

/** What can be seen of a part of a text, in order. A source in which the caret stands is open: its letters are seen. */
export function seenIn(text: string, tokens: readonly IInlineToken[], { start, end }: IRange, caret?: number): ISeen[] {
  const isClosed = (range: IRange) => caret === undefined || caret <= range.start || range.end <= caret
  const covers = tokensAround(tokens, start, end)
    .flatMap((token) => coveredBy(token, text))
    .filter((cover) => cover.start < cover.end && cover.start < end && isClosed(cover))
    .sort((a, b) => a.start - b.start || b.end - a.end)
  const seen: ISeen[] = []
  const add = (piece: ISeen) => piece.text && seen.push(piece)
  let place = start
  for (const cover of covers) {
    if (cover.end <= place) continue
    add({ start: place, end: cover.start, text: text.slice(place, cover.start) })
    add(cover)
    place = cover.end
  }
  add({ start: place, end, text: text.slice(place, end) })
  return seen
}

interface IUnit extends IRange {
  kind: 'word' | 'sign' | 'thing' | 'break'
}

const kindOf = (segment: string): IUnit['kind'] | null => {
  if (segment === THING) return 'thing'
  if (segment === '\n') return 'break'
  return /[\p{L}\p{N}]/u.test(segment) ? 'word' : /^\s/.test(segment) ? null : 'sign'
}

/** Words, things and signs that stand together, as the keys of a text field take them. */
function unitsOf(text: string): IUnit[] {
  const units: IUnit[] = []
  for (const { index: start, segment } of new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)) {
    const kind = kindOf(segment)
    const end = start + segment.length
    const last = units.at(-1)
    if (kind === 'sign' && last?.kind === kind && last.end === start) last.end = end
    else if (kind) units.push({ start, end, kind })
  }
  return units
}

/** Where a word key leads from the start, or with the other direction from the end, of a text. Lines end words. */
function wordEnd(text: string, isForward: boolean): number {
  const units = unitsOf(text)
  if (!isForward) {
    const last = units.at(-1)
    return last?.kind === 'break' && last.end < text.length ? last.end : (last?.start ?? 0)
  }
  const [first, second] = units
  if (!first) return text.length
  if (first.kind === 'break') return first.start || first.end
  // There the keys go on to the next word.
  return isWin ? (second?.start ?? text.length) : first.end
}

/** So much of a long text is looked at first. */
const REACH = 200

/** What a word key passes, marks or deletes, without what is hidden beside it. Null where nothing is seen on its way. */
export function wordBeside(content: Content, offset: number, isForward: boolean): IRange | null {
  const { length } = content.text
  for (let reach = REACH; ; reach *= 8) {
    const [start, end] = isForward ? [offset, Math.min(offset + reach, length)] : [Math.max(offset - reach, 0), offset]
    const seen = content.seenBetween(start, end, offset)
    const text = seen.map((piece) => piece.text).join('')
    const place = wordEnd(text, isForward)
    const isWhole = isForward ? end === length : start === 0
    // Where the part ends, a word may go on.
    if (!isWhole && place === (isForward ? text.length : 0)) continue
    return text ? sourceOf(seen, isForward ? { start: 0, end: place } : { start: place, end: text.length }) : null
  }
}

/** The word, or the thing, that an offset lies in or touches. */
export function wordAt(content: Content, offset: number): IRange {
  const { length } = content.text
  for (let reach = REACH; ; reach *= 8) {
    const around = { start: Math.max(offset - reach, 0), end: Math.min(offset + reach, length) }
    const seen = content.seenBetween(around.start, around.end, offset)
    const text = seen.map((piece) => piece.text).join('')
    const place = content.seenBetween(around.start, offset, offset).reduce((sum, piece) => sum + piece.text.length, 0)
    const units = unitsOf(text).filter((unit) => unit.start <= place && place <= unit.end && unit.kind !== 'break')
    const unit = units.findLast(({ kind }) => kind === 'word') ?? units.at(-1)
    if (!unit) return { start: offset, end: offset }
    const isCut = (unit.start === 0 && around.start > 0) || (unit.end === text.length && around.end < length)
    if (!isCut) return sourceOf(seen, unit)
  }
}

/** Where a part of what is seen stands in the source. */
function sourceOf(seen: readonly ISeen[], { start, end }: IRange): IRange {
  const found: number[] = []
  let place = 0
  for (const piece of seen) {
    const from = Math.max(start - place, 0)
    const to = Math.min(end - place, piece.text.length)
    const isThing = piece.text.length !== piece.end - piece.start
    if (from < to) found.push(isThing ? piece.start : piece.start + from, isThing ? piece.end : piece.start + to)
    place += piece.text.length
  }
  return { start: found[0] ?? 0, end: found.at(-1) ?? 0 }
}
