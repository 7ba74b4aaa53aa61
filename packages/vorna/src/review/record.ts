/**
 * Writes an edit as review marks.
 *
 * A suggestion is the edit itself, made in the text as it stands once all marks are accepted, and written as marks
 * around what it changes. Accepted they must leave that text, and rejected the one before: both are tried by the
 * functions that will decide them. Where they do not, because a mark is none in code or takes one of two markers, the
 * marks are put around more, up to whole formats.
 */

import { spliced } from '../block/base/changeText'
import type { IReadText } from '../block/base/textPieces'
import { changesFormat, typedOver } from '../block/base/typedText'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import { changeBetween, type IChange } from '../utils/ranges'
import { cutsOf, placeBefore, placeWithout, resolveAllCritics, without } from './decide'
import { formatsIn, widened } from './markPlaces'
import { attributionOf, authorOf, isCriticChange, noteOf, span } from './marks'

export interface ISuggestion {
  blocked: false
  text: string
  caret: number
}
export interface IRefusal {
  blocked: true
  reason: 'crosses-mark' | 'locked-mark' | 'structure'
}

export const suggestion = (text: string, caret: number): ISuggestion => ({ blocked: false, text, caret })
export const refuse = (reason: IRefusal['reason']): IRefusal => ({ blocked: true, reason })

export interface IReviewer {
  initials: string
  /** Those in the text already, their signatures folded in. */
  marks: readonly ICriticToken[]
  /** The way in which a deletion moves the caret. */
  direction: 'forward' | 'backward'
}

/** An edit of the text, beside or in a mark of one's own that it goes on with. */
export interface IAimedEdit extends IRange {
  inserted: string
  isSelected: boolean
  mark?: ICriticToken | undefined
}

/** A mark that the edit only touches from outside is not reached, nor is it by what is typed before its signature. */
export const isReached = (mark: ICriticToken, { start, end }: IRange): boolean =>
  [mark, attributionOf(mark)].some((token) => token && token.range.start < end && start < token.range.end)

export function record(
  { text: old, read }: IReadText,
  tokens: readonly IInlineToken[],
  edit: IAimedEdit,
  { initials, marks, direction }: IReviewer,
): ISuggestion | IRefusal {
  const [accepted, rejected] = [cutsOf(tokens, 'accept'), cutsOf(tokens, 'reject')]
  const [given, original] = [without(old, accepted), without(old, rejected)]
  const now = (place: number) => placeWithout(accepted, place)
  const range = { start: now(edit.start), end: now(edit.end) }
  const source = { text: given, read }
  // A single character goes as the page takes it, unless a format would not be read any more.
  const isKey = !edit.inserted && !edit.isSelected && !changesFormat(source, range, '')
  const plain = isKey ? spliced(given, range, '') : typedOver(source, range, edit.inserted)
  const tag = `{>>${initials}<<}`

  /** The marks around a part of the text, which may hold some of one's own already. */
  const around = (part: IRange): IWritten[] => {
    const held = marks.filter((mark) => mark === edit.mark || isReached(mark, part))
    const start = Math.min(part.start, ...held.map((mark) => span(mark).start))
    const end = Math.max(part.end, ...held.map((mark) => span(mark).end))
    const isOwn = held.every((mark) => isCriticChange(mark) && authorOf(mark) === initials)
    const [head, tail] = [given.slice(0, now(start)), given.slice(now(end))]
    if (!isOwn || !plain.text.startsWith(head) || !plain.text.endsWith(tail)) return []
    const was = original.slice(placeWithout(rejected, start), placeWithout(rejected, end))
    const is = plain.text.slice(head.length, plain.text.length - tail.length)
    const notes = held.filter((mark) => noteOf(mark).note).map((mark) => attributionOf(mark)?.raw ?? '')
    if (notes.length > 1) return []
    const isReplaced = held.some(({ kind }) => kind === 'substitution')
    return written(was, is, notes[0] ?? tag, isReplaced).map(({ mark, words }) => ({
      text: old.slice(0, start) + mark + old.slice(end),
      place: start + (words ?? (direction === 'backward' ? 0 : mark.length)),
    }))
  }

  const before = resolveAllCritics(old, 'reject', 'all', tokens)
  for (const { text, place } of ways()) {
    const marked = read(text)
    const cuts = cutsOf(marked, 'accept')
    const isSound =
      without(text, cuts) === plain.text &&
      resolveAllCritics(text, 'reject', 'all', marked) === before &&
      formatsIn(marked) === formatsIn(tokens) &&
      isFoundInOrder(text, marked)
    if (!isSound) continue
    // What is written next comes to where it would without the marks.
    const caret = edit.inserted ? plain.inner.end : plain.start
    return suggestion(text, Math.max(placeBefore(cuts, caret), Math.min(placeBefore(cuts, caret, true), place)))
  }
  return refuse('structure')

  /** Whoever accepts one mark after the other must find the next one: a single backtick of the last would hide it. */
  function isFoundInOrder(text: string, marked: readonly IInlineToken[]): boolean {
    const { start, end, growth } = changeBetween(old, text)
    const isBefore = (mark: ICriticToken) => span(mark).end <= start
    const isUpToHere = (mark: ICriticToken) => mark.range.start < end + growth
    return [isBefore, isUpToHere].every((isMeant) => {
      const left = without(text, cutsOf(marked, 'accept', isMeant))
      return without(left, cutsOf(read(left), 'accept')) === plain.text
    })
  }

  function* ways(): Generator<IWritten> {
    yield* around(edit)
    // A blank between others would go with the word that is typed behind it, and a backslash would take the brace.
    if (/[ \\]/.test(old.charAt(edit.start - 1))) yield* around({ start: edit.start - 1, end: edit.end })
    yield* betweenSyntax()
    for (const range of widened(tokens, edit)) yield* around(range)
  }

  /** Marks on both sides of the markers that stay: the formats stand as they did around the other words. */
  function* betweenSyntax(): Generator<IWritten> {
    const change = changeBetween(given, plain.text)
    const from = placeBefore(accepted, change.start, true) - change.start
    if (placeBefore(accepted, change.end) - from !== change.end) return
    const parts = partsBetweenSigns(given, plain.text, change)
    let text = old
    let place = from + change.start
    for (const { start, end, inserted } of parts.toReversed()) {
      const [{ mark, words } = { mark: '' }] = written(given.slice(start, end), inserted, tag)
      text = text.slice(0, from + start) + mark + text.slice(from + end)
      place = from + start + (words ?? 0)
    }
    yield { text, place: direction === 'backward' ? place : text.length - old.length + from + change.end }
  }
}

interface IWritten {
  text: string
  /** Where the caret belongs, if several places are the same one once the marks have gone. */
  place: number
}

/** The ways to write a change, and where its new words begin. Struck text takes the tildes of a replacement for its own. */
function written(was: string, is: string, tag: string, isReplaced = false): Array<{ mark: string; words?: number }> {
  if (!was && !is) return [{ mark: '' }]
  if (!was) return [{ mark: `{++${is}++}${tag}`, words: 3 }]
  const deletion = `{--${was}--}${tag}`
  if (!is && !isReplaced) return [{ mark: deletion }]
  const replacement = { mark: `{~~${was}~>${is}~~}${tag}`, words: was.length + 5 }
  return is ? [replacement, { mark: `${deletion}{++${is}++}${tag}`, words: deletion.length + 3 }] : [replacement]
}

/** What has changed between the signs that both texts have there. */
function partsBetweenSigns(before: string, after: string, { start, end, growth }: IChange) {
  const parts: Array<IRange & { inserted: string }> = []
  let [from, done] = [start, start]
  const add = (to: number, words: string) => {
    const change = changeBetween(before.slice(from, to), words)
    const inserted = words.slice(change.start, change.end + change.growth)
    if (change.start < change.end || inserted)
      parts.push({ start: from + change.start, end: from + change.end, inserted })
  }
  for (const { 0: signs, index } of after.slice(start, end + growth).matchAll(/[^\p{L}\p{M}\p{N}\s]+/gu)) {
    const place = before.slice(0, end).indexOf(signs, from)
    if (place < 0) continue
    add(place, after.slice(done, start + index))
    from = place + signs.length
    done = start + index + signs.length
  }
  add(end, after.slice(done, end + growth))
  return parts
}
