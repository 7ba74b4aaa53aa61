/** Deciding review marks and adding comments in one text. Pure. */

import { changeText, spliced } from '../block/base/changeText'
import { tokensAround } from '../block/base/formatText'
import { type IReadText, piecesOf } from '../block/base/textPieces'
import { typedOver } from '../block/base/typedText'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import { body, collectCritics, criticTarget, inScope, isAttribution, newSide, type ReviewScope, span } from './marks'

export type Decision = 'accept' | 'reject'

interface IPlacedText {
  text: string
  caret: number
}

/** The part of a mark that a decision keeps. Its markers, author tag and note always go. */
function keptRange(mark: ICriticToken, decision: Decision): IRange | null {
  const isAccepted = decision === 'accept'
  switch (mark.kind) {
    case 'addition':
      return isAccepted ? body(mark) : null
    case 'deletion':
      return isAccepted ? null : body(mark)
    case 'substitution':
      return isAccepted ? newSide(mark) : body(mark)
    case 'highlight':
      return body(mark)
    case 'comment':
      return null
  }
}

/** What a decision keeps of a mark. */
export function outcome(mark: ICriticToken, decision: Decision): string {
  const kept = keptRange(mark, decision)
  if (!kept) return ''
  return (mark.kind === 'substitution' && decision === 'accept' ? mark.newContent : mark.content) ?? ''
}

/** A word that goes takes one of the spaces along that stood around it, but never the one behind a heading's marker. */
export function join(before: string, after: string): [before: string, after: string] {
  if (/^#{1,6} $/.test(before)) return [before, after.startsWith(' ') ? after.slice(1) : after]
  if (before.endsWith(' ') && /^(?:$|[ .,;:!?)\]])/.test(after)) return [before.slice(0, -1), after]
  if (before === '' && after.startsWith(' ')) return [before, after.slice(1)]
  return [before, after]
}

/**
 * Decides a mark, or the one that an author tag signs. Accepted is what the same edit makes of the text without the
 * mark, which may hide a format that it lies in: "no**{--x--}**w".
 */
export function resolveCritic(
  text: string,
  mark: ICriticToken,
  decision: Decision,
  read: IReadText['read'] = tokenizer,
): IPlacedText {
  const target = criticTarget(mark)
  const kept = outcome(target, decision)
  let changed = edited(text, target, kept, decision, read)
  // A single backtick among the new words would make code of all up to the next one, and of the marks there.
  if (decision === 'accept' && /[`$]/.test(kept) && hidesMarks(text, target, changed.text, read))
    changed = edited(text, target, escapeSingle(kept, read), decision, read)
  const { text: decided, start, end } = changed
  if (kept) return { text: decided, caret: end }
  const [before, after] = join(decided.slice(0, start), decided.slice(end))
  return { text: before + after, caret: before.length }
}

/** Two formats of the same kind would be read as another one. */
const areMarkers = (signs: string): boolean => /^([*_~`])\1$/.test(signs)

function hidesMarks(text: string, mark: ICriticToken, decided: string, read: IReadText['read']): boolean {
  const whole = span(mark)
  const others = collectCritics(read(text)).filter(({ range }) => range.end <= whole.start || whole.end <= range.start)
  return collectCritics(read(decided)).length < others.length
}

const escapeSingle = (words: string, read: IReadText['read']): string =>
  read(words)
    .map(({ type, raw }) => (type === 'text' ? raw.replace(/[`$]/g, '\\$&') : raw))
    .join('')

function edited(text: string, mark: ICriticToken, kept: string, decision: Decision, read: IReadText['read']) {
  const isEdit = decision === 'accept' && (mark.kind === 'deletion' || mark.kind === 'substitution')
  const original = spliced(text, span(mark), isEdit ? mark.content : kept)
  if (!isEdit) return original
  const source = { text: original.text, read }
  const isMeeting = (words: string) =>
    areMarkers(original.text.charAt(original.start - 1) + words.charAt(0)) ||
    areMarkers(words.slice(-1) + original.text.charAt(original.end))
  // Only the mark has kept them apart.
  if (isMeeting(mark.content)) return spliced(text, span(mark), kept)
  return isMeeting(kept)
    ? changeText(source, original, piecesOf({ text: kept, read }))
    : typedOver(source, original, kept)
}

/** In their order, those in a substitution's new text too: they would stand in the text that is accepted. */
const marksIn = (tokens: readonly IInlineToken[]): ICriticToken[] =>
  collectCritics(tokens)
    .filter((mark) => !isAttribution(mark))
    .flatMap((mark) => [mark, ...marksIn(mark.newChildren ?? [])])
    .toSorted((a, b) => a.range.start - b.range.start)

/** Decides every mark of a scope. */
export function resolveAllCritics(
  text: string,
  decision: Decision,
  scope: ReviewScope,
  tokens: readonly IInlineToken[],
  read: IReadText['read'] = tokenizer,
): string {
  const isMeant = (mark: ICriticToken) => inScope(mark.kind, scope)
  const marks = marksIn(tokens)
  return decision === 'reject' ? rejectAll(text, marks.filter(isMeant)) : acceptAll(text, marks, isMeant, read)
}

/** Accepts the marks that reach into a text between so many characters at its start and at its end. */
export function acceptBetween(text: string, before: number, after: number, read: IReadText['read']): string {
  const isMeant = (mark: ICriticToken) => mark.range.start < text.length - after && before < span(mark).end
  return acceptAll(text, marksIn(read(text)), isMeant, read)
}

/** New words behind a format would hide its end from the deletion of its last ones: they come when those have gone. */
const isBehindDeletion = (text: string, { kind, range }: ICriticToken): boolean =>
  kind === 'addition' && /\}[*_~]+$/.test(text.slice(Math.max(range.start - 4, 0), range.start))

function acceptAll(
  text: string,
  marks: readonly ICriticToken[],
  isMeant: (mark: ICriticToken) => boolean,
  read: IReadText['read'],
): string {
  const first: number[] = []
  const last: number[] = []
  marks.forEach((mark, number) => {
    if (!isMeant(mark)) return
    if (isBehindDeletion(text, mark)) last.push(number - first.length)
    else first.push(number)
  })
  const left = acceptEach(text, marks, first, read)
  return last.length > 0 ? acceptEach(left, marksIn(read(left)), last, read) : left
}

/** From the last to the first, and so what stands in a mark before the mark itself: those before keep their numbers. */
function acceptEach(
  text: string,
  marks: readonly ICriticToken[],
  numbers: readonly number[],
  read: IReadText['read'],
): string {
  let [left, open] = [text, marks]
  /** Up to there the marks stand where they were read. */
  let known = text.length
  for (const number of numbers.toReversed()) {
    let mark = open[number]
    if (mark && span(mark).end > known) {
      open = marksIn(read(left))
      mark = open[number]
    }
    if (!mark) continue
    const { start, end } = span(mark)
    if (isAmongWords(left, mark)) {
      const kept = outcome(mark, 'accept')
      const around: [string, string] = [left.slice(0, start), left.slice(end)]
      left = kept ? around.join(kept) : join(...around).join('')
      known = start
    } else {
      left = resolveCritic(left, mark, 'accept', read).text
      known = -1
    }
  }
  return left
}

/** Whatever becomes of it, no format beside it is read in another way. */
function isAmongWords(text: string, mark: ICriticToken): boolean {
  const { start, end } = span(mark)
  const beside = text.charAt(start - 1) + text.charAt(end)
  return /^[\p{L}\p{N} ]*$/u.test(beside + mark.content + (mark.newContent ?? ''))
}

/** The same in one go, as each key asks for it while suggesting: nothing but marks leaves the text. */
function rejectAll(text: string, marks: readonly ICriticToken[]): string {
  const cuts = marks.flatMap((mark) => {
    const whole = span(mark)
    const kept = outcome(mark, 'reject') ? body(mark) : null
    if (!kept) return [{ ...whole, isEmpty: true }]
    return [
      { start: whole.start, end: kept.start, isEmpty: false },
      { start: kept.end, end: whole.end, isEmpty: false },
    ]
  })
  let at = 0
  const outermost = cuts
    .toSorted((a, b) => a.start - b.start || b.end - a.end)
    .filter(({ end }) => {
      const isInside = end <= at
      at = Math.max(at, end)
      return !isInside
    })
  let after = ''
  let rest = text.length
  for (const { start, end, isEmpty } of outermost.toReversed()) {
    after = text.slice(end, rest) + after
    rest = start
    if (!isEmpty) continue
    const [before, joined] = join(text.slice(0, start), after)
    rest = before.length
    after = joined
  }
  return text.slice(0, rest) + after
}

/** What an offset lies in that would show a mark as text, or break by it: code, a formula, an address, a marker. */
function markupAround(tokens: readonly IInlineToken[], offset: number): IRange | null {
  const token = tokens.find(({ range }) => range.start < offset && offset < range.end)
  if (!token || token.type === 'text') return null
  const children = ('children' in token && token.children) || []
  const [first, last] = [children[0], children.at(-1)]
  const isInside = first && last && first.range.start <= offset && offset <= last.range.end
  return isInside ? markupAround(children, offset) : token.range
}

/** A mark that ends in a format and begins outside of it would break both. */
function withWholeFormats(tokens: readonly IInlineToken[], lo: number, hi: number): [lo: number, hi: number] {
  const isIn = (offset: number, { start, end }: IRange) => start < offset && offset < end
  const cut = tokensAround(tokens, lo, hi).filter(
    ({ type, range }) => type !== 'text' && isIn(lo, range) !== isIn(hi, range),
  )
  return [Math.min(lo, ...cut.map(({ range }) => range.start)), Math.max(hi, ...cut.map(({ range }) => range.end))]
}

/** Puts an empty note into the text, with the caret in it. A selected text is highlighted for it. */
export function insertCriticComment(
  text: string,
  start: number,
  end: number,
  initials: string,
  tokens: readonly IInlineToken[],
): IPlacedText {
  let lo = Math.min(start, end)
  let hi = Math.max(start, end)
  const selected = text.slice(lo, hi)
  if (selected.trim()) {
    hi -= selected.length - selected.trimEnd().length
    lo += selected.length - selected.trimStart().length
  } else {
    lo = hi
  }
  const marks = collectCritics(tokens)
  const hit = marks.findLast(({ range }) => range.start < hi && lo < range.end)
  // Nothing may come between a mark and its author tag.
  const tag = lo === hi ? marks.find((mark) => mark.range.start === lo && isAttribution(mark)) : undefined
  const behind = hit ? span(hit).end : tag?.range.end
  if (behind !== undefined) {
    lo = behind
    hi = behind
  } else {
    const isCaret = lo === hi
    hi = markupAround(tokens, hi)?.end ?? hi
    // Once it is resolved, one of two blanks would go with it, and that of "Bonjour !".
    if (isCaret && join(text.slice(0, hi), text.slice(hi) || 'x')[0].length < hi) hi--
    lo = isCaret ? hi : (markupAround(tokens, lo)?.start ?? lo)
    ;[lo, hi] = withWholeFormats(tokens, lo, hi)
  }

  // It would take the first brace for its own.
  const backslashes = /\\+$/.exec(text.slice(0, lo))?.[0].length ?? 0
  if (lo === hi) hi -= backslashes
  lo -= backslashes

  const opening = `{>>${initials}: `
  const words = lo === hi ? '' : `{==${text.slice(lo, hi)}==}`
  return {
    text: `${text.slice(0, lo) + words + opening}<<}${text.slice(hi)}`,
    caret: lo + words.length + opening.length,
  }
}
