/** Deciding review marks and adding comments in one text. Pure. */

import { syntaxOf, tokensAround } from '../block/base/formatText'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import {
  body,
  collectCritics,
  criticTarget,
  inScope,
  isAttribution,
  newSide,
  type ReviewScope,
  span,
  within,
} from './marks'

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

/** A word that goes takes one of the spaces along that stood around it. */
export function join(before: string, after: string): [before: string, after: string] {
  if (before.endsWith(' ') && /^(?:$|[ .,;:!?)\]])/.test(after)) return [before.slice(0, -1), after]
  if (before === '' && after.startsWith(' ')) return [before, after.slice(1)]
  return [before, after]
}

const OPENING = /(?:^|[\s(}])(?:\*{1,3}|_{1,3}|~~)$/
const CLOSING = /^(?:\*{1,3}|_{1,3}|~~)(?:$|[\s.,;:!?)\]{])/

/** Emphasis neither begins nor ends with a space. Only accepted text is changed for it: rejecting gives back what was. */
function joinDecided(decision: Decision, gone: string, ...sides: [before: string, after: string]) {
  if (decision === 'reject') return join(...sides)
  const [before, after] = withoutHiddenFormat(gone, ...sides)
  if (after.startsWith(' ') && OPENING.test(before)) return [before, after.slice(1)] as const
  if (before.endsWith(' ') && CLOSING.test(after)) return [before.slice(0, -1), after] as const
  return join(before, after)
}

/**
 * The formats of which nothing is left, and whose markers would stand in the text. Only accepting takes them along:
 * who rejects gets back what was written.
 */
function emptiedFormats(tokens: readonly IInlineToken[], removed: readonly IRange[]): IRange[] {
  const isGone = (token: IInlineToken): boolean =>
    removed.some(({ start, end }) => within(token.range.start, token.range.end, { start, end })) || isEmptied(token)
  const isEmptied = (token: IInlineToken): boolean => {
    const children = ('children' in token && token.children) || []
    const isWhole = children.at(-1)?.range.end === syntaxOf(token)[1]?.start
    return token.type !== 'critic' && children.length > 0 && isWhole && children.every(isGone)
  }
  return tokens.flatMap((token) => {
    // Formats in what goes go with it.
    if (removed.some((range) => within(token.range.start, token.range.end, range))) return []
    if (isEmptied(token)) return [token.range]
    return 'children' in token && token.children ? emptiedFormats(token.children, removed) : []
  })
}

/** Inside a word a mark hides the format that holds nothing else: "no**{--x--}**w" shows it only without the mark. */
function withoutHiddenFormat(gone: string, before: string, after: string): [before: string, after: string] {
  const isHidden = gone !== '' && /[*~]$/.test(before) && after.startsWith(before.slice(-1))
  if (!isHidden) return [before, after]
  const removed = { start: before.length, end: before.length + gone.length }
  const [format = removed] = emptiedFormats(tokenizer(before + gone + after), [removed])
  return [before.slice(0, format.start), after.slice(format.end - removed.end)]
}

/** Decides a mark, or the one that an author tag signs. The tokens are those of the text. */
export function resolveCritic(
  text: string,
  mark: ICriticToken,
  decision: Decision,
  tokens: readonly IInlineToken[],
): IPlacedText {
  const target = criticTarget(mark)
  const kept = outcome(target, decision)
  const whole = span(target)
  const [format] = decision === 'accept' && !kept ? emptiedFormats(tokens, [whole]) : []
  const { start, end } = format ?? whole
  const sides: [string, string] = [text.slice(0, start), text.slice(end)]
  const [before, after] = kept ? sides : joinDecided(decision, format ? '' : (target.content ?? ''), ...sides)
  return { text: before + kept + after, caret: before.length + kept.length }
}

/** What goes when a mark is decided: all of it, or what stands around the part that is kept. */
function removedRanges(mark: ICriticToken, decision: Decision): IRange[] {
  const whole = span(mark)
  const kept = keptRange(mark, decision)
  if (!kept || kept.start === kept.end) return [whole]
  return [
    { start: whole.start, end: kept.start },
    { start: kept.end, end: whole.end },
  ]
}

/** Those in a substitution's new text too: they would stand in the text that is accepted. */
const allCritics = (tokens: readonly IInlineToken[]): ICriticToken[] =>
  collectCritics(tokens).flatMap((mark) => [mark, ...allCritics(mark.newChildren ?? [])])

/**
 * Decides every mark of a scope, from the last to the first. Marks may lie inside others: what goes with the outer
 * one is not looked at.
 */
export function resolveAllCritics(
  text: string,
  decision: Decision,
  scope: ReviewScope,
  tokens: readonly IInlineToken[],
): string {
  const marks = allCritics(tokens).filter((mark) => !isAttribution(mark) && inScope(mark.kind, scope))
  const ranges = marks.flatMap((mark) => removedRanges(mark, decision))
  const formats = decision === 'accept' ? emptiedFormats(tokens, ranges) : []
  const removed = [...ranges, ...formats].sort((a, b) => a.start - b.start || b.end - a.end)
  /** What stood where nothing is left, by its place. */
  const emptied = new Map([
    ...marks
      .filter((mark) => outcome(mark, decision) === '')
      .map(({ range, content = '' }) => [range.start, content] as const),
    ...formats.map(({ start }) => [start, ''] as const),
  ])
  let at = 0
  const outermost = removed.filter(({ end }) => {
    const isInside = end <= at
    at = Math.max(at, end)
    return !isInside
  })

  let after = ''
  let rest = text.length
  for (const { start, end } of outermost.reverse()) {
    after = text.slice(end, rest) + after
    rest = start
    const gone = emptied.get(start)
    if (gone === undefined) continue
    const [before, joined] = joinDecided(decision, gone, text.slice(0, start), after)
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
    lo = isCaret ? hi : (markupAround(tokens, lo)?.start ?? lo)
    ;[lo, hi] = withWholeFormats(tokens, lo, hi)
  }

  const opening = `{>>${initials}: `
  const words = lo === hi ? '' : `{==${text.slice(lo, hi)}==}`
  return {
    text: `${text.slice(0, lo) + words + opening}<<}${text.slice(hi)}`,
    caret: lo + words.length + opening.length,
  }
}
