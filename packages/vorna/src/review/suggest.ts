/**
 * Suggest mode: an edit of formatted text becomes a review mark signed by the reviewer, or is refused. Pure,
 * apart from the guard, which keeps out what no mark can express.
 */

import { changeText } from '../block/base/changeText'
import { emptiedFormats, isAmongLetters } from '../block/base/formatText'
import type { IReadText } from '../block/base/textPieces'
import { emptied } from '../block/base/typedFormats'
import { goOnAtEdge, type IPressed, type ITypedAtEdge, pressed } from '../block/base/typedText'
import data from '../data/review-marks.json'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { type ILetter, letterBeside } from '../selection/seenText'
import type { ISelection } from '../selection/types'
import type { ICriticToken, IRange, SuggestBlockedReason } from '../types'
import { changeBetween } from '../utils/ranges'
import type { Vorna } from '../vorna'
import { attributionOf, authorOf, body, isAuthorTag, newSide, span, within } from './marks'
import { type IMadeEdit, type IReviewer, isOwnChange, isReached, record } from './record'
import { Reviewed } from './reviewed'

/** An edit as one replacement at an offset of the old text. */
export interface IEditRegion {
  at: number
  removed: string
  inserted: string
  /** Selected, or taken by a key that takes words, be it a single letter: its formats go along. */
  by?: 'selection' | 'word'
}

interface ISuggestion {
  blocked: false
  text: string
  caret: number
  /** Undefined if it is what it was. */
  atEdge?: ITypedAtEdge | null | undefined
}
interface IRefusal {
  blocked: true
  reason: 'crosses-mark' | 'locked-mark' | 'structure' | 'join-paragraph'
}

const suggestion = (text: string, caret: number): ISuggestion => ({ blocked: false, text, caret })
const refuse = (reason: IRefusal['reason']): IRefusal => ({ blocked: true, reason })

const isLowSurrogate = (text: string, index: number) => /[\uDC00-\uDFFF]/.test(text.charAt(index))

/** The caret tells which of several equal characters was typed. */
export function editRegion(old: string, next: string, caret: number): IEditRegion {
  let suffix = next.length - caret
  if (suffix < 0 || !old.endsWith(next.slice(caret))) {
    suffix = 0
    const longest = Math.min(old.length, next.length)
    while (suffix < longest && old.at(-1 - suffix) === next.at(-1 - suffix)) suffix++
    if (isLowSurrogate(old, old.length - suffix) || isLowSurrogate(next, next.length - suffix)) suffix--
  }
  const before = old.slice(0, old.length - suffix)
  const after = next.slice(0, next.length - suffix)
  let at = changeBetween(before, after).start
  if (isLowSurrogate(before, at) || isLowSurrogate(after, at)) at--
  return { at, removed: before.slice(at), inserted: after.slice(at) }
}

/** What the last key has left to go on with: a format that ends beside the caret, or the first of two markers. */
interface IBegun {
  atEdge: ITypedAtEdge | null
  isMarker: boolean
}

/** What the text holds after an edit. */
export function suggestEdit(
  text: string,
  region: IEditRegion,
  reviewer: IReviewer,
  read: IReadText['read'] = tokenizer,
  begun: IBegun = { atEdge: null, isMarker: false },
): ISuggestion | IRefusal {
  if (region.removed === '' && region.inserted === '') return suggestion(text, region.at)
  const { initials } = reviewer
  const reviewed = new Reviewed(text, read)
  // With a mark in it, a definition would be none, and its links were broken until somebody decides.
  if (reviewed.tokens.some(({ type }) => type === 'reference_definition')) return refuse('structure')
  if (isOwnNote(region, initials, reviewed.marks)) return writtenInNote(text, region)
  const edit = region.inserted ? typed(reviewed, region, initials, begun) : deleted(reviewed, region, reviewer, begun)
  if ('blocked' in edit) return edit
  const recorded = record(reviewed, edit, reviewer)
  return recorded ? { blocked: false, ...recorded, atEdge: edit.made.atEdge } : refuse('structure')
}

/** Who writes a comment does not suggest. A signature is no part of it. */
function isOwnNote({ at, removed }: IEditRegion, initials: string, marks: readonly ICriticToken[]): boolean {
  return marks.some((mark) => {
    const note = mark.kind === 'comment' ? mark : attributionOf(mark)
    if (!note || authorOf(note) !== initials) return false
    const { start, end } = body(note)
    const signed = note.content.indexOf(':') + 1
    return signed > 0 && within(at, at + removed.length, { start: start + signed, end })
  })
}

/** What would end the note is no part of it. */
function writtenInNote(text: string, { at, removed, inserted }: IEditRegion): ISuggestion {
  const start = at - '<<'.length
  const written = (text.slice(start, at) + inserted).replaceAll('<<}', '<< }')
  return suggestion(text.slice(0, start) + written + text.slice(at + removed.length), start + written.length)
}

/** Where words come to stand that are typed in a mark, of which nobody sees the braces. Null if it is not theirs to change. */
function placeIn(mark: ICriticToken, place: number, initials: string): number | null {
  const { start, end } = span(mark)
  const last = newSide(mark)
  if (isOwnChange(mark, initials) && mark.kind !== 'deletion') {
    const added = mark.kind === 'addition' ? body(mark) : last
    return Math.max(added.start, Math.min(added.end, place))
  }
  if (mark.kind === 'comment') return null
  if (place <= body(mark).start) return start
  const note = attributionOf(mark)
  const isInNote = note && !isAuthorTag(note) && note.range.start < place
  return isInNote || (place < last.end && mark.kind !== 'deletion') ? null : end
}

/** Which of the marks that are not one's own stand in the way of a change. */
function refusalBy({ marks }: Reviewed, range: IRange, initials: string): IRefusal | null {
  const mark = marks.find((each) => isReached(each, range) && !isOwnChange(each, initials))
  return mark ? refuse(within(range.start, range.end, span(mark)) ? 'locked-mark' : 'crosses-mark') : null
}

type IEdit = IMadeEdit | ISuggestion | IRefusal

function typed(reviewed: Reviewed, region: IEditRegion, initials: string, { atEdge, isMarker }: IBegun): IEdit {
  const { read, marks, accepted: text } = reviewed
  const { at, removed, inserted } = region
  const range = { start: reviewed.toAccepted(at), end: reviewed.toAccepted(at + removed.length) }
  if (range.start < range.end) {
    const part = reviewed.toMarked(range)
    const made = pressed({ text, range, typed: inserted }, read, false)
    return refusalBy(reviewed, part, initials) ?? { ...part, made }
  }
  const mark = marks.findLast((each) => isReached(each, { start: at, end: at }))
  const place = mark ? placeIn(mark, at, initials) : at
  if (place === null) return refuse('locked-mark')
  const offset = reviewed.toAccepted(place)
  const goneOn = atEdge && inserted.trim() && goOnAtEdge(atEdge, { text, offset }, read, inserted)
  const input = goneOn || { text, range: { start: offset, end: offset }, typed: '' }
  const made = pressed({ ...input, typed: input.typed + inserted }, read, isMarker)
  return { start: place, end: place, made }
}

function deleted(reviewed: Reviewed, region: IEditRegion, reviewer: IReviewer, { atEdge, isMarker }: IBegun): IEdit {
  const { text, read, marks, accepted } = reviewed
  const { initials, direction } = reviewer
  const [start, end] = [region.at, region.at + region.removed.length]
  const source = { text: accepted, read }
  const isForward = direction === 'forward'
  if (region.by || lettersIn(region.removed) > 1) {
    const range = { start: reviewed.toAccepted(start), end: reviewed.toAccepted(end) }
    if (range.start === range.end) return suggestion(text, isForward ? end : start)
    const part = reviewed.toMarked(range)
    const left = changeText(source, range)
    const made = { text: left.text, offset: left.start }
    return refusalBy(reviewed, part, initials) ?? { ...part, made }
  }

  // The page may have taken a brace or a part of a signature: what is meant is the letter beside the caret.
  const place = isForward ? start : end
  const isIn = (mark: ICriticToken, side: IRange) => isReached(mark, { start, end }) && within(start, end, side)
  // What is struck already stays so.
  if (marks.some((mark) => /^(?:deletion|substitution)$/.test(mark.kind) && isIn(mark, body(mark))))
    return suggestion(text, isForward ? end : start)
  const caret = { text: accepted, offset: reviewed.toAccepted(place) }
  const goneOn = atEdge && !isForward && goOnAtEdge(atEdge, caret, read)
  if (goneOn) {
    const { range, typed } = goneOn
    // The markers that waited for a letter go.
    if (!typed && range.start === range.end) return { ...suggestion(text, place), atEdge: null }
    const next = typed ? range : { start: range.start - 1, end: range.end }
    const made = pressed({ ...goneOn, range: next, typed: typed.slice(0, -1) }, read, isMarker)
    return { start: place, end: place, made }
  }
  const letter = letterBeside(reviewed.seen, caret.offset, isForward, 'letters')
  if (!letter) return refuse('join-paragraph')
  const part = reviewed.toMarked(letter)
  // A mark of somebody else, or a comment, is passed as a whole.
  const way = { start: Math.min(place, part.start), end: Math.max(place, part.end) }
  const other = marks.find((mark) => isReached(mark, way) && !isOwnChange(mark, initials))
  if (!other) return { ...part, made: withoutLetter(source, letter, caret.offset) }
  if ([body(other), newSide(other)].some((side) => isIn(other, side))) return refuse('locked-mark')
  return suggestion(text, isForward ? span(other).end : span(other).start)
}

const lettersIn = (text: string) => [...new Intl.Segmenter().segment(text)].length

/** As the keys delete without marks: a format that has lost its last letter waits for the next one. */
function withoutLetter(source: IReadText, letter: ILetter, caret: number): IPressed {
  const tokens = source.read(source.text)
  const formats = emptiedFormats(tokens, letter)
  const [written, ...steps] = emptied(source.text, formats)
  const waiting = steps.at(-1)
  if (written && waiting) {
    const range = { start: waiting.offset, end: waiting.offset }
    return { ...written, atEdge: { text: waiting.text, range, typed: '', written, type: formats[0]!.type } }
  }
  if (isAmongLetters(tokens, letter, caret))
    return pressed({ text: source.text, range: letter, typed: '' }, source.read, false)
  const left = changeText(source, letter)
  return { text: left.text, offset: left.start }
}

/** Refuses what cannot be recorded. */
export function guardSuggestion(vorna: Vorna, event: InputEvent, selection: ISelection | null) {
  if (event.inputType === 'historyUndo' || event.inputType === 'historyRedo') return
  const reason = refusal(selection?.isSelectionInSameBlock ? selection.anchor.block : null, event.inputType)
  if (!reason) return
  event.preventDefault()
  vorna.eventCenter.emit('suggest-blocked', reason)
}

function refusal(content: { acceptsSuggestions: boolean } | null, inputType: string): SuggestBlockedReason | null {
  if (!content) return 'cross-paragraph'
  if (!content.acceptsSuggestions) return 'not-text'
  return data.unrecordableInputTypes.some((type) => inputType.startsWith(type)) ? 'structure' : null
}
