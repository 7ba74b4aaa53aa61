/** Words, as the keys and the double click of a text field take them, in a text of which only a part is seen. */
import type { Content } from '../block/base/content'
import { isWin } from '../config'
import type { IRange } from '../types'
import { type ISeen, type ISeenText, isThing, REACH, THING } from './seenText'

interface IUnit extends IRange {
  kind: 'word' | 'sign' | 'thing' | 'break'
}

const kindOf = (segment: string): IUnit['kind'] | null => {
  // Text fields take the wide blank of Chinese and Japanese for something.
  if (segment === THING || segment.includes('\u3000')) return 'thing'
  if (segment === '\n') return 'break'
  return /[\p{L}\p{N}]/u.test(segment) ? 'word' : /^\s/.test(segment) ? null : 'sign'
}

const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Words, things and signs that stand together, as the keys of a text field take them. */
function unitsOf(text: string): IUnit[] {
  const units: IUnit[] = []
  for (const { index: start, segment } of WORDS.segment(text)) {
    const kind = kindOf(segment)
    const end = start + segment.length
    const last = units.at(-1)
    if (kind === 'sign' && last?.kind === kind && last.end === start) last.end = end
    else if (kind) units.push({ start, end, kind })
  }
  return units
}

/** Where a word key leads from a place in a text. Lines end words. */
function wordEnd(text: string, place: number, isForward: boolean): number {
  const units = unitsOf(text)
  if (!isForward) return units.findLast(({ start }) => start < place)?.start ?? 0
  const [first, second] = units.filter(({ end }) => end > place)
  if (!first) return text.length
  if (first.kind === 'break') return first.start > place ? first.start : first.end
  // There the keys go on to the next word.
  return isWin ? (second?.start ?? text.length) : first.end
}

const textOf = (seen: readonly ISeen[]) => seen.map((piece) => piece.text).join('')

/** What a word key passes, marks or deletes, without what is hidden beside it. Null where nothing is seen on its way. */
export function wordBeside(content: ISeenText, offset: number, isForward: boolean): IRange | null {
  const { length } = content.text
  for (let reach = REACH; ; reach *= 8) {
    const [start, end] = [Math.max(offset - reach, 0), Math.min(offset + reach, length)]
    const seen = content.seenBetween(start, end, offset)
    const text = textOf(seen)
    const place = textOf(content.seenBetween(start, offset, offset)).length
    const next = wordEnd(text, place, isForward)
    const isWhole = isForward ? end === length : start === 0
    // Where the part ends, a word may go on.
    if (!isWhole && next === (isForward ? text.length : 0)) continue
    return next === place ? null : sourceOf(seen, isForward ? { start: place, end: next } : { start: next, end: place })
  }
}

/** The word, the thing or the sign that a letter belongs to. */
export function wordAt(content: Content, { start, end }: IRange): IRange {
  const { length } = content.text
  for (let reach = REACH; start < end; reach *= 8) {
    const around = { start: Math.max(start - reach, 0), end: Math.min(end + reach, length) }
    const seen = content.seenBetween(around.start, around.end)
    const text = textOf(seen)
    const word = WORDS.segment(text).containing(textOf(content.seenBetween(around.start, start)).length)
    if (!word) break
    const unit = { start: word.index, end: word.index + word.segment.length }
    const isCut = (unit.start === 0 && around.start > 0) || (unit.end === text.length && around.end < length)
    if (!isCut) return sourceOf(seen, unit)
  }
  return { start, end }
}

/** Where a part of what is seen stands in the source. */
function sourceOf(seen: readonly ISeen[], { start, end }: IRange): IRange {
  const found: number[] = []
  let place = 0
  for (const piece of seen) {
    const from = Math.max(start - place, 0)
    const to = Math.min(end - place, piece.text.length)
    const isWhole = isThing(piece)
    if (from < to) found.push(isWhole ? piece.start : piece.start + from, isWhole ? piece.end : piece.start + to)
    place += piece.text.length
  }
  return { start: found[0] ?? 0, end: found.at(-1) ?? 0 }
}
