/**
 * Deciding review marks and adding comments in one text. Pure. A decision only takes parts out of the text: what is
 * left is what every other program makes of the same marks.
 */

import { syntaxOf } from '../block/base/formatText'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import { edited, movedBy } from '../utils/ranges'
import { formatsIn, widened } from './markPlaces'
import {
  body,
  collectCritics,
  criticTarget,
  inScope,
  isAttribution,
  isCritic,
  newSide,
  type ReviewScope,
  span,
} from './marks'

export type Decision = 'accept' | 'reject'

type ReadTokens = (text: string) => readonly IInlineToken[]

interface IPlacedText {
  text: string
  caret: number
}

/** A part that leaves the text. */
interface ICut extends IRange {
  /** Words have gone there, and nothing came in their place. */
  isGap: boolean
}

/** The part of a mark that a decision keeps, and how it was read. Its markers, author tag and note always go. */
function keptSide(mark: ICriticToken, decision: Decision): { range: IRange; tokens: readonly IInlineToken[] } | null {
  const isAccepted = decision === 'accept'
  const old = { range: body(mark), tokens: mark.children }
  if (mark.kind === 'substitution' && isAccepted) return { range: newSide(mark), tokens: mark.newChildren ?? [] }
  if (mark.kind === 'comment' || mark.kind === (isAccepted ? 'deletion' : 'addition')) return null
  return old
}

/** What leaves a text when the marks that are meant are decided, in order. */
export function cutsOf(
  tokens: readonly IInlineToken[],
  decision: Decision,
  isMeant: (mark: ICriticToken) => boolean = () => true,
): ICut[] {
  const cuts = tokens.flatMap((token): ICut[] => {
    if (isCritic(token)) {
      if (isAttribution(token)) return []
      if (!isMeant(token)) return cutsOf([...token.children, ...(token.newChildren ?? [])], decision, isMeant)
      const whole = span(token)
      const kept = keptSide(token, decision)
      if (!kept || kept.range.start === kept.range.end) return [{ ...whole, isGap: true }]
      return [
        { start: whole.start, end: kept.range.start, isGap: false },
        ...cutsOf(kept.tokens, decision, isMeant),
        { start: kept.range.end, end: whole.end, isGap: false },
      ]
    }
    if (!('children' in token) || !token.children) return []
    const cuts = merged(cutsOf(token.children, decision, isMeant))
    const [opening, closing] = cuts.length > 0 ? syntaxOf(token) : []
    if (!opening || !closing) return cuts
    return atEdges(cuts, token, { start: opening.end, end: closing.start })
  })
  const left = tokens.flatMap((token) => (isCritic(token) ? (keptSide(token, decision)?.tokens ?? []) : token))
  return merged(cuts).map((cut) => withMarkers(cut, left))
}

/** Equal formats that come to touch become one: nobody reads "**a****b**" as bold. */
function withMarkers(cut: ICut, left: readonly IInlineToken[], right = left): ICut {
  const before = left.find(({ range }) => range.end === cut.start)
  const after = right.find(({ range }) => range.start === cut.end)
  if (!before || !after || before.type !== after.type || !JOINED.test(before.type)) return cut
  const [[, closing], [opening]] = [syntaxOf(before), syntaxOf(after)]
  if (!closing || !opening || !after.raw.startsWith(before.raw.slice(closing.start - closing.end))) return cut
  const inside = (token: IInlineToken) => ('children' in token && token.children) || []
  return withMarkers({ ...cut, start: closing.start, end: opening.end }, inside(before), inside(after))
}

const JOINED = /^(?:strong|em|del|inline_code|super_sub_script)$/

/** A format of which nothing is left goes too, and emphasis neither begins nor ends with a blank. */
function atEdges(cuts: readonly ICut[], { type, raw, range }: IInlineToken, words: IRange): ICut[] {
  const isBlank = (place: number) => /^(?:strong|em|del)$/.test(type) && raw.charAt(place - range.start) === ' '
  const trimmed = cuts.map((cut) => {
    if (!cut.isGap) return cut
    if (cut.start === words.start && isBlank(cut.end)) return { ...cut, end: cut.end + 1 }
    return cut.end === words.end && isBlank(cut.start - 1) ? { ...cut, start: cut.start - 1 } : cut
  })
  const [first] = trimmed
  return first?.start === words.start && first.end === words.end ? [{ ...range, isGap: true }] : trimmed
}

/** Those that touch are one. */
function merged(cuts: readonly ICut[]): ICut[] {
  const left: ICut[] = []
  for (const cut of cuts) {
    const last = left.at(-1)
    if (last?.end === cut.start) left.splice(-1, 1, { ...last, end: cut.end, isGap: last.isGap || cut.isGap })
    else left.push(cut)
  }
  return left
}

/** A word that goes takes one of the blanks along that stood around it, but never the one behind a heading's marker. */
function withBlanks(text: string, cuts: readonly ICut[]): ICut[] {
  const words = /^#{1,6} /.exec(text)?.[0].length ?? 0
  return merged(cuts).reduceRight<ICut[]>((behind, cut) => {
    const [next, ...others] = behind
    // The next one has taken the blank between the two.
    const isMet = next !== undefined && next.start === cut.end
    const { start, end, isGap } = isMet ? { start: cut.start, end: next.end, isGap: cut.isGap || next.isGap } : cut
    const rest = isMet ? others : behind
    if (
      isGap &&
      start > words &&
      text.charAt(start - 1) === ' ' &&
      /^(?:$|[ .,;:?)\]]|!(?!\[))/.test(text.slice(end, end + 2))
    )
      return [{ start: start - 1, end, isGap }, ...rest]
    const isFirst = start === words || start === 0
    return [{ start, end: isGap && isFirst && text.charAt(end) === ' ' ? end + 1 : end, isGap }, ...rest]
  }, [])
}

/** The first place in the text, or the last one, that is a place of it without the cuts. */
export function placeBefore(cuts: readonly IRange[], place: number, isLast = false): number {
  let before = place
  for (const { start, end } of cuts) {
    if (start > before || (start === before && !isLast)) break
    before += end - start
  }
  return before
}

/** Decides a mark, or the one that an author tag signs. */
export function resolveCritic(
  text: string,
  mark: ICriticToken,
  decision: Decision,
  read: ReadTokens = tokenizer,
): IPlacedText {
  const target = criticTarget(mark)
  const cuts = withBlanks(
    text,
    cutsOf(read(text), decision, ({ range }) => range.start === target.range.start),
  )
  const place = keptSide(target, decision)?.range.end ?? target.range.start
  return { text: edited(text, cuts), caret: movedBy(cuts, place) }
}

/** Decides every mark of a scope. */
export function resolveAllCritics(
  text: string,
  decision: Decision,
  scope: ReviewScope,
  tokens: readonly IInlineToken[],
): string {
  return edited(
    text,
    withBlanks(
      text,
      cutsOf(tokens, decision, ({ kind }) => inScope(kind, scope)),
    ),
  )
}

/** Puts an empty note into the text, with the caret in it. A selected text is highlighted for it. */
export function insertCriticComment(
  text: string,
  start: number,
  end: number,
  initials: string,
  tokens: readonly IInlineToken[],
  read: ReadTokens = tokenizer,
): IPlacedText {
  const note = `{>>${initials}: `
  const clean = resolveAllCritics(text, 'accept', 'all', tokens)
  let last = { text, caret: end }
  for (const range of placesFor(text, { start: Math.min(start, end), end: Math.max(start, end) }, tokens)) {
    const words = range.start === range.end ? '' : `{==${text.slice(range.start, range.end)}==}`
    const before = text.slice(0, range.start) + words + note
    last = { text: `${before}<<}${text.slice(range.end)}`, caret: before.length }
    const marked = read(last.text)
    // Once it is resolved, nothing else may have gone with it.
    const isSound = resolveAllCritics(last.text, 'accept', 'all', marked) === clean
    if (isSound && formatsIn(marked) === formatsIn(tokens)) return last
  }
  return last
}

function* placesFor(text: string, { start, end }: IRange, tokens: readonly IInlineToken[]): Generator<IRange> {
  const selected = text.slice(start, end)
  const isCaret = !selected.trim()
  const words = isCaret
    ? { start: end, end }
    : { start: end - selected.trimStart().length, end: start + selected.trimEnd().length }
  const marks = collectCritics(tokens)
  const hit = marks.findLast(({ range }) => range.start < words.end && words.start < range.end)
  // Nothing may come between a mark and its author tag.
  const signature = marks.find((mark) => isCaret && mark.range.start === end && isAttribution(mark))
  const behind = hit ? span(hit).end : signature?.range.end
  if (behind !== undefined) return yield { start: behind, end: behind }
  yield words
  // It would take one of two blanks along, and a backslash the brace.
  const [before = ''] = /(?: +|\\)$/.exec(text.slice(0, words.start)) ?? []
  const from = words.start - before.length
  if (before) yield { start: from, end: isCaret ? from : words.end }
  for (const range of widened(tokens, words)) yield isCaret ? { start: range.end, end: range.end } : range
  yield { start: text.length, end: text.length }
}
