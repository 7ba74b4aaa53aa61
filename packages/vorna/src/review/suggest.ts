/**
 * Suggest mode: an edit of formatted text becomes a review mark signed by the reviewer, or is refused. Pure,
 * apart from the guard, which keeps out what no mark can express.
 */

import type { IReadText } from '../block/base/textPieces'
import data from '../data/review-marks.json'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { ISelection } from '../selection/types'
import type { ICriticToken, IRange, SuggestBlockedReason } from '../types'
import { changeBetween } from '../utils/ranges'
import type { Vorna } from '../vorna'
import {
  attributionOf,
  authorOf,
  body,
  collectCritics,
  isAttribution,
  isCriticChange,
  newSide,
  span,
  within,
} from './marks'
import {
  type IAimedEdit,
  type IRefusal,
  type IReviewer,
  type ISuggestion,
  isReached,
  record,
  refuse,
  suggestion,
} from './record'

/** An edit as one replacement at an offset of the old text. */
export interface IEditRegion {
  at: number
  removed: string
  inserted: string
  /** Selected, or taken by a key that takes words, be it a single letter: its formats go along. */
  by?: 'selection' | 'word'
}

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

/** What the text holds after an edit. `caret` is the caret after the page's edit, in the new text. */
export function suggestEdit(
  old: string,
  next: string,
  caret: number,
  initials: string,
  direction: IReviewer['direction'] = 'backward',
  region: IEditRegion = editRegion(old, next, caret),
  read: IReadText['read'] = tokenizer,
): ISuggestion | IRefusal {
  if (region.removed === '' && region.inserted === '') return suggestion(next, caret)
  const tokens = read(old)
  // With a mark in it, a definition would be none, and its links were broken until somebody decides.
  if (tokens.some(({ type }) => type === 'reference_definition')) return refuse('structure')
  const marks = collectCritics(tokens).filter((mark) => !isAttribution(mark))
  const reviewer = { initials, marks, direction }
  if (isOwnNote(region, reviewer)) return writtenInNote(next, region)
  const aimed = aim(old, region, reviewer)
  return 'blocked' in aimed ? aimed : record({ text: old, read }, tokens, aimed, reviewer)
}

/** Who writes a comment does not suggest. */
function isOwnNote({ at, removed }: IEditRegion, { initials, marks }: IReviewer): boolean {
  const notes = marks.map((mark) => (mark.kind === 'comment' ? mark : attributionOf(mark)))
  return notes.some((note) => note && authorOf(note) === initials && within(at, at + removed.length, body(note)))
}

/** What would end the note is no part of it. */
function writtenInNote(text: string, { at, inserted }: IEditRegion): ISuggestion {
  const start = at - '<<'.length
  const end = at + inserted.length
  const written = text.slice(start, end).replaceAll('<<}', '<< }')
  return suggestion(text.slice(0, start) + written + text.slice(end), start + written.length)
}

/** What one has written into a mark, and can take back. */
function addedBy(mark: ICriticToken): IRange | null {
  if (mark.kind === 'substitution') return newSide(mark)
  return mark.kind === 'addition' ? body(mark) : null
}

/** No brace is seen: whoever writes at the edge of words that are not theirs to change stands beside the mark. */
function besideWords(mark: ICriticToken, place: number, added: IRange | null): number | null {
  if (mark.kind === 'comment') return null
  const old = body(mark)
  if (place === old.start) return span(mark).start
  if (place === newSide(mark).end) return span(mark).end
  return added && place === old.end ? added.start : null
}

/** What an edit of the page means where there are marks: their braces and signatures are none of the text. */
function aim(text: string, region: IEditRegion, reviewer: IReviewer): IAimedEdit | ISuggestion | IRefusal {
  const { initials, marks, direction } = reviewer
  const { at: start, removed, inserted } = region
  const end = start + removed.length
  const isSelected = region.by !== undefined || charactersOf(removed).length > 1
  const isOwn = (mark: ICriticToken) => authorOf(mark) === initials
  const reached = marks.filter((each) => isReached(each, { start, end }))
  const [mark, ...others] = reached
  // To whoever reads on, what is struck does not part the letters of a word.
  const isWord = region.by === 'word' && reached.every((each) => isOwn(each) && isCriticChange(each))
  if (mark && isWord) return { start, end, inserted, isSelected, mark }
  if (others.length > 0) return refuse('crosses-mark')
  if (!mark) return { ...besideMarks({ start, end }, inserted, reviewer), inserted, isSelected }

  const added = isOwn(mark) ? addedBy(mark) : null
  const whole = span(mark)
  const isInMark = within(start, end, whole)
  if (added && within(start, end, added)) return { start, end, inserted, isSelected, mark }
  const edge = start === end ? besideWords(mark, start, added) : null
  if (edge !== null) return aim(text, { ...region, at: edge }, reviewer)
  // Of what is selected, the rest is struck already, or cannot be seen.
  const shared = added && { start: Math.max(start, added.start), end: Math.min(end, added.end) }
  if (shared && isInMark && isSelected && shared.start < shared.end) return { ...shared, inserted, isSelected, mark }
  const isStruck = isOwn(mark) && isCriticChange(mark) && within(start, end, body(mark))
  if (isStruck && !inserted) return suggestion(text, direction === 'backward' ? start : end)
  const isOnSyntax = ![body(mark), newSide(mark)].some((side) => within(start, end, side))
  if (inserted || !isInMark || !isOnSyntax) return refuse(isInMark ? 'locked-mark' : 'crosses-mark')

  // The page has taken a brace or a part of the signature: what is meant is the character beside it.
  const isBackward = direction === 'backward'
  const past = suggestion(text, isBackward ? whole.start : whole.end)
  if (!isOwn(mark) || !isCriticChange(mark)) return past
  const isLeaving = !added || added.start === added.end || (isBackward ? end <= added.start : start >= added.end)
  const inner = isLeaving ? whole : { start: added.end, end: added.start }
  const beside = characterBeside(text, isBackward ? inner.start : inner.end, direction)
  if (!beside || marks.some((other) => !isOwn(other) && within(beside.at, beside.at + 1, span(other)))) return past
  return aim(text, beside, reviewer)
}

/** Where an edit that reaches no mark is made, and the mark of one's own that it makes longer. */
function besideMarks({ start, end }: IRange, inserted: string, { initials, marks }: IReviewer) {
  const signed = start === end && marks.find((mark) => mark.range.end === start && attributionOf(mark))
  const place = signed ? span(signed) : { start, end }
  const kind = start < end && inserted ? null : inserted ? 'addition' : 'deletion'
  const own = marks.filter((mark) => mark.kind === kind && authorOf(mark) === initials)
  const before = own.find((mark) => span(mark).end === (signed ? place.end : start))
  const mark = before ?? own.find(({ range }) => range.start === place.end)
  if (!inserted) return { start, end, mark }
  if (start < end) return { start, end }
  const offset = mark ? (mark === before ? body(mark).end : body(mark).start) : place.end
  return { start: offset, end: offset, mark }
}

/** As people count them: a flag, a family or a letter with its accents is one. */
const charactersOf = (text: string) => [...new Intl.Segmenter().segment(text)].map(({ segment }) => segment)
/** No character is longer. */
const NEAR = 64

/** The character beside a place, as the removal of it; null at an end of the text. */
function characterBeside(text: string, place: number, direction: IReviewer['direction']): IEditRegion | null {
  const isBackward = direction === 'backward'
  const near = isBackward ? text.slice(0, place).slice(-NEAR) : text.slice(place, place + NEAR)
  const removed = charactersOf(near).at(isBackward ? -1 : 0)
  return removed ? { at: isBackward ? place - removed.length : place, removed, inserted: '' } : null
}

/** Refuses what cannot be recorded, and notes the selection that every other edit is about to replace. */
export function guardSuggestion(vorna: Vorna, event: InputEvent, selection: ISelection | null) {
  if (event.inputType === 'historyUndo' || event.inputType === 'historyRedo') return
  const reason = refusal(selection?.isSelectionInSameBlock ? selection.anchor.block : null, event.inputType)
  if (reason || !selection) {
    event.preventDefault()
    vorna.eventCenter.emit('suggest-blocked', reason ?? 'cross-paragraph')
    return
  }
  const { anchor, focus } = selection
  vorna.editor.pendingSuggestRange = {
    block: anchor.block,
    from: Math.min(anchor.offset, focus.offset),
    to: Math.max(anchor.offset, focus.offset),
  }
}

function refusal(content: { acceptsSuggestions: boolean } | null, inputType: string): SuggestBlockedReason | null {
  if (!content) return 'cross-paragraph'
  if (!content.acceptsSuggestions) return 'not-text'
  return data.unrecordableInputTypes.some((type) => inputType.startsWith(type)) ? 'structure' : null
}
