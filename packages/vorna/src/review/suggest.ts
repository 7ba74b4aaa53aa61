/**
 * Suggest mode: an edit of formatted text becomes a review mark signed by the reviewer, or is refused. Pure,
 * apart from the guard, which keeps out what no mark can express.
 */

import { syntaxOf, tokensAround, touching } from '../block/base/formatText'
import { type IReadText, isWhole } from '../block/base/textPieces'
import { typedOver } from '../block/base/typedText'
import type { IChangedText } from '../block/base/writePieces'
import data from '../data/review-marks.json'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { ICriticToken, IInlineToken, IRange, ISelection, SuggestBlockedReason } from '../types'
import { sameEnds } from '../utils/ranges'
import type { Vorna } from '../vorna'
import { acceptBetween, type Decision, outcome, resolveAllCritics } from './decide'
import {
  attributionOf,
  authorOf,
  body,
  collectCritics,
  criticTarget,
  isCritic,
  isCriticChange,
  newSide,
  span,
  within,
} from './marks'

/** An edit as one replacement at an offset of the old text. */
export interface IEditRegion {
  at: number
  removed: string
  inserted: string
  /** Taken by a word key, be it a single letter: its formats go along. */
  isWord?: boolean
}
/** The way in which a deletion moves the caret. */
type DeletionDirection = 'forward' | 'backward'

interface ISuggestion {
  blocked: false
  text: string
  caret: number
}
type SuggestResult = ISuggestion | { blocked: true; reason: 'crosses-mark' | 'locked-mark' | 'structure' }

const suggestion = (text: string, caret: number): ISuggestion => ({ blocked: false, text, caret })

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
  const longest = Math.min(before.length, after.length)
  let at = 0
  while (at < longest && before.charAt(at) === after.charAt(at)) at++
  if (isLowSurrogate(before, at) || isLowSurrogate(after, at)) at--
  return { at, removed: before.slice(at), inserted: after.slice(at) }
}

type ReadTokens = IReadText['read']

/**
 * What the text holds after an edit. `caret` is the caret after the page's edit, in the new text. Rejected, it is the
 * text as it was, and accepted what the edit alone makes of it: a mark that cannot promise both is not made. None is
 * one in code or in an address, nor when it holds markers itself.
 */
export function suggestEdit(
  old: string,
  next: string,
  caret: number,
  initials: string,
  direction: DeletionDirection = 'backward',
  region: IEditRegion = editRegion(old, next, caret),
  read: ReadTokens = tokenizer,
): SuggestResult {
  const { at, removed, inserted, isWord } = region
  if (removed === '' && inserted === '') return suggestion(next, caret)
  const tokens = read(old)
  // With a mark in it, a definition would be none, and its links were broken until somebody decides.
  if (tokens.some(({ type }) => type === 'reference_definition')) return { blocked: true, reason: 'structure' }
  const reviewer = { marks: collectCritics(tokens), initials, direction, read }
  const beyond = beyondOwnMark(old, region, reviewer)
  const words = tokens[0]?.type === 'header' ? tokens[0].range.end : 0
  if (beyond && beyond.at < words) return { blocked: true, reason: 'structure' }
  if (beyond) return suggestEdit(old, next, caret, initials, direction, beyond, read)
  const record = (edit: IEditRegion) => recordEdit(old, edit, suggestion(next, caret), reviewer)
  const recorded = record(region)
  if (recorded.blocked) return recorded

  const originalOf = (text: string, tokens = read(text)) => resolveAllCritics(text, 'reject', 'all', tokens)
  const original = originalOf(old, tokens)
  const range = { start: at, end: at + removed.length }
  // Who edits marks, or writes between one and its author tag, does not edit the text.
  const isInMark =
    reachedMarks(reviewer.marks, range).length > 0 ||
    reviewer.marks.some((mark) => mark.range.end === range.start && attributionOf(mark))
  /** What the edit makes of the text without a mark. */
  const plain = isInMark ? null : typedOver({ text: old, read }, range, inserted)
  const isKey = !isWord && charactersOf(removed).length < 2
  const isSound = ({ text }: ISuggestion) => !plain || isAcceptedAs(text, plain.text, old, range, read)

  // A blank between others, or in "Bonjour !", would go with the word that is typed behind it.
  const isBehindBlank = removed === '' && old.charAt(at - 1) === ' ' && at !== words
  const pieces = touching(tokens, range.start, range.end)
  const cut = pieces.filter((piece) => piece.range.start < range.end && range.start < piece.range.end)
  const inPieces: ReadonlyArray<() => SuggestResult | null> = [cut, pieces].map(
    (each) => () => plain && wholePieces(old, range, plain, each, reviewer),
  )
  const ways: ReadonlyArray<() => SuggestResult | null> = [
    () => partedEdit(old, region, plain?.start ?? at, tokens, reviewer),
    // A mark around one of the two markers of a format would lay the other one bare.
    () => (plain && cutSyntax(tokens, range).length > 0 ? null : recorded),
    () => (isBehindBlank ? record({ at: at - 1, removed: ' ', inserted: ` ${inserted}` }) : null),
    () => plain && deletedAndAdded(old, region, initials),
    ...inPieces,
  ]
  const sound: ISuggestion[] = []
  for (const way of plain && cutsLabel(tokens, range) ? inPieces : ways) {
    const result = way()
    if (!result || result.blocked || !isSound(result)) continue
    // Where a format has lost all its words, or the last ones, what is written next stands outside of it.
    const isOutside = !isKey && !inserted && plain && !isSplice(old, range, plain)
    const isBehind = isOutside && plain.start > at && !inPieces.includes(way)
    const behind = isBehind ? result.text.length - (plain.text.length - plain.start) : result.caret
    const placed = suggestion(result.text, isOutside && plain.start < at ? plain.start : behind)
    if (originalOf(result.text) === original) return placed
    sound.push(placed)
  }
  const isSeen = ({ text }: ISuggestion) => withoutDoubleBlanks(originalOf(text)) === withoutDoubleBlanks(original)
  return sound.find(isSeen) ?? { blocked: true, reason: 'structure' }
}

/** Where others have written marks between two blanks, one of them may go: nobody sees it. */
const withoutDoubleBlanks = (text: string): string => text.replace(/(?<=\S) {2,}(?=\S)/g, ' ').trim()

/** Whether it edits the words by which a link is found. A mark among them would hide it until somebody decides. */
const cutsLabel = (tokens: readonly IInlineToken[], { start, end }: IRange): boolean =>
  tokensAround(tokens, start, end).some(
    (token) =>
      token.type === 'reference_link' &&
      !token.isFullLink &&
      token.range.start < end &&
      start < token.range.end &&
      !within(token.range.start, token.range.end, { start, end }),
  )

/** Whether the marks of an edit, once accepted, leave what the edit alone does. A word that goes takes a blank along. */
function isAcceptedAs(text: string, plain: string, old: string, range: IRange, read: ReadTokens): boolean {
  // A mark begins as the one behind it does: what is beyond the edit is no part of it.
  const [before, after] = [old.slice(0, range.start).split(''), old.slice(range.end).split('')]
  const start = Math.min(...[text, plain].map((other) => sameEnds(before, other.split('')).start))
  const end = Math.min(
    ...[text, plain].map((other) => sameEnds(after.toReversed(), other.split('').toReversed()).start),
  )
  const [accepted, wanted] = [text, plain].map((other) => acceptBetween(other, start, end, read).replace(/ /g, ''))
  return accepted === wanted
}

/** Of a replaced text the old and the new one apart: struck text takes the tildes of a replacement for its own. */
function deletedAndAdded(old: string, { at, removed, inserted }: IEditRegion, initials: string): ISuggestion | null {
  if (!removed || !inserted) return null
  const tag = `{>>${initials}<<}`
  const before = `${old.slice(0, at)}{--${removed}--}${tag}{++${inserted}`
  return suggestion(`${before}++}${tag}${old.slice(at + removed.length)}`, before.length)
}

/** Whether an edit has left all around it as it was written. */
const isSplice = (old: string, range: IRange, { text, inner }: IChangedText): boolean =>
  text === old.slice(0, range.start) + text.slice(inner.start, inner.end) + old.slice(range.end)

/**
 * The whole of the formats, code and formulas that an edit touches, replaced by what it makes of them. What one has
 * suggested in them before goes along.
 */
function wholePieces(
  old: string,
  range: IRange,
  plain: IChangedText,
  touched: readonly IInlineToken[],
  { marks, initials }: IReviewer,
): ISuggestion | null {
  // What stands beside struck words stands alone once they have gone.
  const isDeleted = (token: IInlineToken) => token.type === 'critic' && criticTarget(token).kind === 'deletion'
  const pieces = touched.filter((token) => isWhole(token) && !isDeleted(token))
  if (pieces.length === 0) return null
  const start = Math.min(range.start, ...pieces.map((token) => token.range.start))
  const end = Math.max(range.end, ...pieces.map((token) => (isCritic(token) ? span(token) : token.range).end))
  const reached = marks.filter((mark) => mark.range.start < end && start < span(mark).end).map(criticTarget)
  const isOwn = (mark: ICriticToken) => isCriticChange(mark) && authorOf(mark) === initials
  const rest = old.slice(end)
  const tag = `{>>${initials}<<}`
  const replaced = (was: string, is: string, caret: number): ISuggestion => {
    if (!is) return suggestion(`${old.slice(0, start)}{--${was}--}${tag}${rest}`, start)
    const before = `${old.slice(0, start)}{~~${was}~>`
    return suggestion(`${before}${is}~~}${tag}${rest}`, before.length + caret)
  }
  const inserted = plain.text.slice(plain.inner.start, plain.inner.end)
  if (isSplice(old, range, plain)) {
    const [first, last] = [
      { start, end: range.start },
      { start: range.end, end },
    ] as const
    const before = decided(old, reached, first, 'accept') + inserted
    const is = before + decided(old, reached, last, 'accept')
    return reached.every(isOwn) ? replaced(decided(old, reached, { start, end }, 'reject'), is, before.length) : null
  }
  // Formats that were written anew were written beside the marks.
  if (reached.length > 0 || !plain.text.startsWith(old.slice(0, start)) || !plain.text.endsWith(rest)) return null
  const is = plain.text.slice(start, plain.text.length - rest.length)
  return replaced(old.slice(start, end), is, plain.inner.end - start)
}

/** A part of a text as it stands once the marks in it are decided, to a letter. */
function decided(text: string, marks: readonly ICriticToken[], { start, end }: IRange, decision: Decision): string {
  let [left, place] = ['', start]
  for (const mark of marks) {
    const whole = span(mark)
    if (whole.start < place || whole.end > end) continue
    left += text.slice(place, whole.start) + outcome(mark, decision)
    place = whole.end
  }
  return left + text.slice(place, end)
}

/** The syntax in a range of formats that reach out of it. */
function cutSyntax(tokens: readonly IInlineToken[], { start, end }: IRange): IRange[] {
  const isReached = ({ range }: { range: IRange }) => range.start < end && start < range.end
  return tokens
    .filter((token) => isReached(token) && !within(token.range.start, token.range.end, { start, end }))
    .flatMap((token) => [
      ...syntaxOf(token).filter((range) => isReached({ range })),
      ...cutSyntax(('children' in token && token.children) || [], { start, end }),
    ])
    .sort((a, b) => a.start - b.start)
}

/**
 * An edit over the edge of a format, as marks on both sides of it. One mark around a single marker would take the
 * format from the words that stay, and leave the other marker among them.
 */
function partedEdit(
  old: string,
  { at, removed, inserted }: IEditRegion,
  place: number,
  tokens: readonly IInlineToken[],
  { marks, initials }: IReviewer,
): ISuggestion | null {
  const end = at + removed.length
  const syntax = cutSyntax(tokens, { start: at, end })
  // Who takes a part of a marker edits the source.
  const isSource = syntax.some((range) => !within(range.start, range.end, { start: at, end }))
  if (syntax.length === 0 || isSource || marks.some(({ range }) => range.start < end && at < range.end)) return null
  const starts = [at, ...syntax.map((range) => range.end)]
  const words = starts
    .map((start, index) => ({ start, end: syntax[index]?.start ?? end }))
    .filter((range) => range.start < range.end)
  const [first] = words
  if (!first) return null

  const tag = `{>>${initials}<<}`
  let text = old
  for (const range of words.toReversed()) {
    const gone = old.slice(range.start, range.end)
    const mark = inserted && range === first ? `{~~${gone}~>${inserted}~~}` : `{--${gone}--}`
    text = text.slice(0, range.start) + mark + tag + text.slice(range.end)
  }
  if (inserted) return suggestion(text, first.end + '{~~~>'.length + inserted.length)
  // What is written next comes into the same formats as without the marks.
  let [caret, passed] = [at, at]
  for (const range of syntax) {
    if (passed >= place) break
    passed += range.end - range.start
    const gone = words.filter((word) => word.end <= range.start)
    caret = range.end + gone.length * ('{----}'.length + tag.length)
  }
  return suggestion(text, caret)
}

interface IReviewer {
  /** Those in the text already. */
  marks: readonly ICriticToken[]
  initials: string
  direction: DeletionDirection
  read: ReadTokens
}

/** A mark that the edit only touches from outside is not reached. */
const reachedMarks = (marks: readonly ICriticToken[], { start, end }: IRange) =>
  marks.filter(({ range }) => range.start < end && start < range.end)

function recordEdit(old: string, region: IEditRegion, asTyped: ISuggestion, reviewer: IReviewer): SuggestResult {
  const { at: lo, removed, inserted } = region
  const { marks, initials, direction } = reviewer
  const hi = lo + removed.length
  const hit = reachedMarks(marks, { start: lo, end: hi })

  if (hit.length > 0) return editMarks(old, region, hit, reviewer, asTyped)

  const tag = `{>>${initials}<<}`
  const isOwn = (mark: ICriticToken) => authorOf(mark) === initials
  const before = marks.find((mark) => span(mark).end === lo && isOwn(mark))
  const after = marks.find((mark) => mark.range.start === hi && isOwn(mark))
  const replace = (from: number, to: number, mark: string) => old.slice(0, from) + mark + old.slice(to)
  const insert = (offset: number) => suggestion(replace(offset, offset, inserted), offset + inserted.length)

  if (removed !== '' && inserted !== '') {
    const mark = `{~~${removed}~>${inserted}~~}`
    return suggestion(replace(lo, hi, mark + tag), lo + mark.length - 3)
  }

  if (removed === '') {
    const signed = marks.find((mark) => mark.range.end === lo && attributionOf(mark))
    if (signed?.kind === 'addition' && isOwn(signed)) return insert(body(signed).end)
    if (!signed && before?.kind === 'addition') return insert(body(before).end)
    if (!signed && after?.kind === 'addition') return insert(body(after).start)
    const offset = signed ? span(signed).end : lo
    return suggestion(replace(offset, offset, `{++${inserted}++}${tag}`), offset + 3 + inserted.length)
  }

  const deletion = (from: number, to: number, content: string) => {
    const mark = `{--${content}--}${tag}`
    return suggestion(replace(from, to, mark), direction === 'backward' ? from : from + mark.length)
  }
  if (before?.kind === 'deletion') return deletion(span(before).start, hi, before.content + removed)
  if (after?.kind === 'deletion') return deletion(lo, span(after).end, removed + after.content)
  return deletion(lo, hi, removed)
}

/** An edit that reaches into marks: free in one's own suggestion, else a step over it, or refused. */
function editMarks(
  old: string,
  { at: lo, removed, inserted, isWord }: IEditRegion,
  hit: readonly ICriticToken[],
  reviewer: IReviewer,
  asTyped: ISuggestion,
): SuggestResult {
  const { initials, direction } = reviewer
  const hi = lo + removed.length
  const [only] = hit
  const isOwnComment = hit.length === 1 && only?.kind === 'comment' && authorOf(only) === initials
  if (isOwnComment && within(lo, hi, body(only))) return asTyped

  const [target, ...others] = new Set(hit.map(criticTarget))
  if (!target || others.length > 0) return { blocked: true, reason: 'crosses-mark' }

  const isOwn = authorOf(target) === initials
  const isInBody = within(lo, hi, body(target))
  const isInNewSide = target.kind === 'substitution' && within(lo, hi, newSide(target))
  const own = isOwn ? addedBy(target) : null
  const isKey = !isWord && charactersOf(removed).length < 2
  /** What stays of one's own words without a part of them. */
  const edited = (own: IRange, start: number, end: number): ISuggestion => {
    const side = { text: old.slice(own.start, own.end), read: reviewer.read }
    const left = typedOver(side, { start: start - own.start, end: end - own.start }, inserted)
    const isEmptied =
      target.kind === 'addition' && inserted === '' && (left.text === '' || end - start === side.text.length)
    if (isEmptied) return withoutSpan(old, target)
    return suggestion(old.slice(0, own.start) + left.text + old.slice(own.end), own.start + left.inner.end)
  }
  if (own && within(lo, hi, own)) {
    const isEmptied = target.kind === 'addition' && inserted === '' && removed === old.slice(own.start, own.end)
    return isKey && !isEmptied ? asTyped : edited(own, lo, hi)
  }

  const isInSpan = within(lo, hi, span(target))
  if (inserted === '' && isInSpan && !isInBody && !isInNewSide) {
    const start = Math.max(lo, own?.start ?? hi)
    const end = Math.min(hi, own?.end ?? lo)
    // A word key reaches from one's own words into those that they replace.
    if (own && !isKey && start < end) {
      // What is left of a format that it begins in is where one goes on.
      const side = { start: start - own.start, end: end - own.start }
      const marker = cutSyntax(reviewer.read(old.slice(own.start, own.end)), side).find(
        (cut) => cut.start === side.start,
      )
      return edited(own, marker ? own.start + marker.end : start, end)
    }
    if (own && !isLeaving(own, { start: lo, end: hi }, direction)) return trimAddition(old, target, own, direction)
    return stepPast(old, target, direction)
  }
  return { blocked: true, reason: isInSpan ? 'locked-mark' : 'crosses-mark' }
}

function withoutSpan(text: string, mark: ICriticToken): ISuggestion {
  const { start, end } = span(mark)
  return suggestion(text.slice(0, start) + text.slice(end), start)
}

/** As people count them: a flag, a family or a letter with its accents is one. */
const charactersOf = (text: string) => [...new Intl.Segmenter().segment(text)].map(({ segment }) => segment)
/** No character is longer. */
const NEAR = 64

/** The character beside a place, as the removal of it; null at an end of the text. */
function characterBeside(text: string, place: number, direction: DeletionDirection): IEditRegion | null {
  const isBackward = direction === 'backward'
  const near = isBackward ? text.slice(0, place).slice(-NEAR) : text.slice(place, place + NEAR)
  const removed = charactersOf(near).at(isBackward ? -1 : 0)
  return removed ? { at: isBackward ? place - removed.length : place, removed, inserted: '' } : null
}

/** What one has written into a mark, and can take back. */
function addedBy(mark: ICriticToken): IRange | null {
  if (mark.kind === 'substitution') return newSide(mark)
  return mark.kind === 'addition' ? body(mark) : null
}

/** The caret stands before all of it, or behind. */
const isLeaving = (added: IRange, { start, end }: IRange, direction: DeletionDirection) =>
  added.start === added.end || (direction === 'backward' ? end <= added.start : start >= added.end)

/**
 * The character that a key means where the page has taken a brace or the signature of one's own mark: what is beyond
 * a deletion, and beyond what was added to whoever stands at the end of that.
 */
function beyondOwnMark(
  text: string,
  { at, removed, inserted }: IEditRegion,
  { marks, initials, direction }: IReviewer,
): IEditRegion | null {
  const end = at + removed.length
  const [target, ...others] = new Set(reachedMarks(marks, { start: at, end }).map(criticTarget))
  if (inserted || !target || others.length > 0 || !isCriticChange(target) || authorOf(target) !== initials) return null
  const isBackward = direction === 'backward'
  const whole = span(target)
  const added = addedBy(target)
  if (
    (added && !isLeaving(added, { start: at, end }, direction)) ||
    !within(at, end, whole) ||
    within(at, end, body(target))
  )
    return null
  const next = characterBeside(text, isBackward ? whole.start : whole.end, direction)
  const isLocked = (mark: ICriticToken) =>
    authorOf(mark) !== initials && within(next?.at ?? 0, (next?.at ?? 0) + 1, span(mark))
  return next && !marks.map(criticTarget).some(isLocked) ? next : null
}

/** Deleting into one's own words from outside takes their nearest character. */
function trimAddition(text: string, mark: ICriticToken, added: IRange, direction: DeletionDirection): ISuggestion {
  const isBackward = direction === 'backward'
  const nearest = characterBeside(text.slice(0, added.end), isBackward ? added.end : added.start, direction)
  if (!nearest) return stepPast(text, mark, direction)
  const { at, removed } = nearest
  if (mark.kind === 'addition' && removed === mark.content) return withoutSpan(text, mark)
  const { start, end } = span(mark)
  return suggestion(text.slice(0, at) + text.slice(at + removed.length), isBackward ? end - removed.length : start)
}

/** The mark stays, and the caret passes it. */
function stepPast(text: string, mark: ICriticToken, direction: DeletionDirection): ISuggestion {
  const { start, end } = span(mark)
  return suggestion(text, direction === 'backward' ? start : end)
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
