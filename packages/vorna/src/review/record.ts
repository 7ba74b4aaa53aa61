/**
 * Writes an edit as review marks.
 *
 * A suggestion is the edit itself, made in the text as it stands once all marks are accepted, by what makes it there
 * without them, and written as marks around what has changed. Accepted they must leave that text, and rejected the one
 * before: both are tried by the functions that will decide them. Where they do not, because a mark is none in code or
 * takes one of two markers, the marks are put around more, up to whole formats.
 */

import type { IPressed } from '../block/base/typedText'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import { changeBetween, edited, type IChange, movedBy } from '../utils/ranges'
import { cutsOf, placeBefore, resolveAllCritics } from './decide'
import { formatsIn, widened } from './markPlaces'
import { attributionOf, authorOf, body, isCriticChange, noteOf, span, within } from './marks'
import type { Reviewed } from './reviewed'

export interface IReviewer {
  initials: string
  /** The way in which a deletion moves the caret. */
  direction: 'forward' | 'backward'
}

/** A part of the marked text, and what the edit has made of the accepted one. */
export interface IMadeEdit extends IRange {
  made: IPressed
}

export const isOwnChange = (mark: ICriticToken, initials: string) => isCriticChange(mark) && authorOf(mark) === initials

/** A mark is not reached by what touches it from outside, nor are words that somebody has commented on by a part of them. */
export function isReached(mark: ICriticToken, { start, end }: IRange): boolean {
  const whole = span(mark)
  const words = body(mark)
  const isAtEdge = start === end && (start === words.start || end === words.end)
  const isCommentedOn = mark.kind === 'highlight' && noteOf(mark).note !== '' && within(start, end, words) && !isAtEdge
  return whole.start < end && start < whole.end && !isCommentedOn
}

/** The marked text after the edit, with the caret in it. Null if no marks can tell what has changed. */
export function record(reviewed: Reviewed, edit: IMadeEdit, { initials, direction }: IReviewer) {
  const { text: old, read, tokens, marks, accepted: given } = reviewed
  const { made } = edit
  const rejected = cutsOf(tokens, 'reject')
  const original = edited(old, rejected)
  const before = resolveAllCritics(old, 'reject', 'all', tokens)
  const tag = `{>>${initials}<<}`

  for (const { text, place } of asOne(ways(), tag)) {
    const marked = read(text)
    const cuts = cutsOf(marked, 'accept')
    const isSound =
      edited(text, cuts) === made.text &&
      resolveAllCritics(text, 'reject', 'all', marked) === before &&
      formatsIn(marked) === formatsIn(tokens) &&
      isFoundInOrder(text, marked)
    if (!isSound) continue
    // What is written next comes to where it would without the marks.
    const [first, last] = [placeBefore(cuts, made.offset), placeBefore(cuts, made.offset, true)]
    return { text, caret: Math.max(first, Math.min(last, place)) }
  }
  return null

  /** Whoever accepts one mark after the other must find the next one: a single backtick of the last would hide it. */
  function isFoundInOrder(text: string, marked: readonly IInlineToken[]): boolean {
    const { start, end, growth } = changeBetween(old, text)
    const isBefore = (mark: ICriticToken) => span(mark).end <= start
    const isUpToHere = (mark: ICriticToken) => mark.range.start < end + growth
    return [isBefore, isUpToHere].every((isMeant) => {
      const left = edited(text, cutsOf(marked, 'accept', isMeant))
      return edited(left, cutsOf(read(left), 'accept')) === made.text
    })
  }

  function* ways(): Generator<IWritten> {
    yield* around(edit)
    // A blank between others would go with the word that is typed behind it, and a backslash would take the brace.
    if (/[ \\]/.test(old.charAt(edit.start - 1))) yield* around({ start: edit.start - 1, end: edit.end })
    yield* betweenSyntax()
    const changed = reviewed.toMarked(changeBetween(given, made.text))
    const whole = { start: Math.min(edit.start, changed.start), end: Math.max(edit.end, changed.end) }
    yield* around(whole)
    yield* around(withWords(old, whole))
    for (const range of widened(tokens, whole)) yield* around(range)
  }

  /** The marks around a part of the text, which may hold some of one's own already. */
  function* around(part: IRange): Generator<IWritten> {
    const held = marks.filter((mark) => isReached(mark, part))
    const start = Math.min(part.start, ...held.map((mark) => span(mark).start))
    const end = Math.max(part.end, ...held.map((mark) => span(mark).end))
    const [head, tail] = [given.slice(0, reviewed.toAccepted(start)), given.slice(reviewed.toAccepted(end))]
    const isWhole =
      made.text.length >= head.length + tail.length && made.text.startsWith(head) && made.text.endsWith(tail)
    if (!isWhole || !held.every((mark) => isOwnChange(mark, initials))) return
    const was = original.slice(movedBy(rejected, start), movedBy(rejected, end))
    const is = made.text.slice(head.length, made.text.length - tail.length)
    const notes = held.filter((mark) => noteOf(mark).note).map((mark) => attributionOf(mark)?.raw ?? '')
    if (notes.length > 1) return
    const isReplaced = held.some(({ kind }) => kind === 'substitution')
    for (const { mark, words } of written(was, is, notes[0] ?? tag, isReplaced))
      yield {
        text: old.slice(0, start) + mark + old.slice(end),
        place: start + (words ?? (direction === 'backward' ? 0 : mark.length)),
      }
  }

  /** Marks on both sides of the markers that stay: the formats stand as they did around the other words. */
  function* betweenSyntax(): Generator<IWritten> {
    const touched = reviewed.toMarked(changeBetween(given, made.text))
    const isBeside = (mark: ICriticToken) => span(mark).start <= touched.end && touched.start <= span(mark).end
    // What one has added or deleted there is told anew.
    const isOwn = (mark: ICriticToken) => /^(?:addition|deletion)$/.test(mark.kind) && attributionOf(mark)?.raw === tag
    const held = marks.filter((mark) => isBeside(mark) && isOwn(mark))
    const { text: base, accepted, toMarked } = held.length > 0 ? reviewed.rejecting(held) : reviewed
    const change = changeBetween(accepted, made.text)
    const { start, end } = toMarked(change)
    if (end - start !== change.end - change.start) return
    const from = start - change.start
    const parts = partsBetweenSigns(accepted, made.text, change)
    let text = base
    let place = from + change.start
    for (const { start, end, inserted } of parts.toReversed()) {
      const [{ mark, words } = { mark: '' }] = written(accepted.slice(start, end), inserted, tag)
      text = text.slice(0, from + start) + mark + text.slice(from + end)
      place = from + start + (words ?? 0)
    }
    yield { text, place: direction === 'backward' ? place : text.length - base.length + from + change.end }
  }
}

/** What is typed or deleted in one go is one mark, wherever marks can tell it so. */
function* asOne(ways: Iterable<IWritten>, tag: string): Generator<IWritten> {
  const seam = new RegExp(`(?:(\\+\\+|--)}${tag}{\\1|(~~)}${tag}{\\+\\+)(.*?)(?:\\+\\+|--)}`, 's')
  for (const way of ways) {
    let { text, place } = way
    for (let found = seam.exec(text); found; found = seam.exec(text)) {
      if (place > found.index) place -= `++}${tag}{++`.length
      text = text.replace(seam, '$3$1$2}')
    }
    if (text !== way.text) yield { text, place }
    yield way
  }
}

/** Beside a brace, signs can become the emphasis that they are not within a word. */
function withWords(text: string, { start, end }: IRange): IRange {
  while (/\S/.test(text.charAt(start - 1))) start--
  while (/\S/.test(text.charAt(end))) end++
  return { start, end }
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
  if (!is) return [replacement]
  const { start, end, growth } = changeBetween(was, is)
  const inner = start > 0 || end < was.length ? written(was.slice(start, end), is.slice(start, end + growth), tag) : []
  return [
    replacement,
    { mark: `${deletion}{++${is}++}${tag}`, words: deletion.length + 3 },
    ...inner.map(({ mark, words = 0 }) => ({
      mark: was.slice(0, start) + mark + was.slice(end),
      words: start + words,
    })),
  ]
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
