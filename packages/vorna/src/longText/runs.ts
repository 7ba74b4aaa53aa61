import type { IInlineToken, INestingToken, IRange, ITextToken, ITokenPart } from '../types'
import type { WordBorders } from './wordBorders'

/**
 * Texts with more than two runs of that many pieces, or characters, are drawn in runs. To read one of more characters
 * anew at each key would take a while. Plain words are divided after so many letters.
 */
export const RUN_LENGTH = { tokens: 100, characters: 5000, letters: 1000 }
/** In a piece of plain words, so many cost the browser as much as a piece of another kind. */
const LETTERS = 20
/** Nothing but marks on one letter: the browser's work grows with the square of those that it shapes together. */
export const ONE_LETTER = /^.?\p{M}{100}/su
/** So many of them are a run. */
export const MARKS = 300
export const MANY_MARKS = /\p{M}{1000}/u

function childrenOf(token: IInlineToken): readonly IInlineToken[] {
  if (!('children' in token) || !token.children) return []
  return token.type === 'critic' && token.newChildren ? [...token.children, ...token.newChildren] : token.children
}

/** How many pieces a token is drawn with that hold no others. Nobody counts on where it is more than `enough`. */
function weigh(token: IInlineToken, enough?: number): number {
  if (token.part) return token.part.weight
  if (token.type === 'text') {
    const { length } = token.raw
    if (ONE_LETTER.test(token.raw)) return (length * RUN_LENGTH.tokens) / MARKS
    return length > RUN_LENGTH.letters / 2 ? Math.max(length / LETTERS, 1) : 1
  }
  return weighAll(childrenOf(token), enough)
}

export function weighAll(tokens: readonly IInlineToken[], enough = Number.POSITIVE_INFINITY): number {
  let weight = 0
  for (const token of tokens) {
    weight += weigh(token)
    if (weight > enough) break
  }
  return Math.max(weight, 1)
}

const isLineBreak = (token: IInlineToken | undefined) => token?.type.endsWith('_line_break') ?? false

/** Behind a line break if there is one. */
export function cutRuns(
  tokens: readonly IInlineToken[],
  from: number,
  to: number,
): Array<[start: number, end: number]> {
  const runs: Array<[number, number]> = []
  for (let start = from; start < to; ) {
    let end = start
    let weight = 0
    const take = () => {
      weight += weigh(tokens[end]!)
      end++
    }
    while (end < to && weight < RUN_LENGTH.tokens) take()
    const usual = end
    while (end < to && weight < 2 * RUN_LENGTH.tokens && !isLineBreak(tokens[end - 1])) take()
    if (end < to && !isLineBreak(tokens[end - 1])) end = usual
    runs.push([start, end])
    start = end
  }
  return runs
}

/** What can stand in several elements and look as it does in one. */
function canSplit(token: IInlineToken): token is INestingToken {
  if (!('children' in token) || !token.children?.length) return false
  if (token.type === 'critic') return token.separator === undefined
  return token.type !== 'html_tag' || !/^ruby$/i.test(token.tag)
}

function isLongFormat(token: IInlineToken): token is INestingToken {
  const usual = 2 * RUN_LENGTH.tokens
  return token.raw.length > usual && canSplit(token) && weigh(token, usual) > usual
}

const isLongText = (token: IInlineToken): token is ITextToken =>
  token.type === 'text' && token.raw.length > 2 * RUN_LENGTH.letters

/** Whether its plain words are to be divided. */
export const hasManyLetters = (text: string) => text.length > 2 * RUN_LENGTH.characters || MANY_MARKS.test(text)

/** The same text, in which a format around very many pieces is several formats side by side, and so are very many words. */
export function splitLong(tokens: readonly IInlineToken[], borders: WordBorders | null): readonly IInlineToken[] {
  if (!tokens.some((token) => (borders && isLongText(token)) || isLongFormat(token))) return tokens
  return tokens.flatMap((token) => {
    if (borders && isLongText(token)) return piecesOf(token, borders)
    return isLongFormat(token) ? partsOf(token, borders) : token
  })
}

function piecesOf(token: ITextToken, borders: WordBorders): IInlineToken[] {
  const { start, end } = token.range
  const places = [start, ...borders.between(start, end), end]
  return places.slice(1).map((end, index) => {
    const range = { start: places[index]!, end }
    const raw = token.raw.slice(range.start - start, end - start)
    return { ...token, raw, content: raw, range, highlights: highlightsIn(token, range) }
  })
}

const highlightsIn = ({ highlights }: IInlineToken, range: IRange) =>
  highlights?.filter(({ start, end }) => start < range.end && range.start < end)

function partsOf(whole: INestingToken, borders: WordBorders | null): IInlineToken[] {
  const children = splitLong(whole.children ?? [], borders)
  const runs = cutRuns(children, 0, children.length)
  if (runs.length < 2) return [whole]
  return runs.map(([from, to], index) => {
    const own = children.slice(from, to)
    const part = { whole, isFirst: index === 0, isLast: index === runs.length - 1, weight: weighAll(own) }
    const range = {
      start: part.isFirst ? whole.range.start : own[0]!.range.start,
      end: part.isLast ? whole.range.end : own.at(-1)!.range.end,
    }
    const raw = whole.raw.slice(range.start - whole.range.start, range.end - whole.range.start)
    return { ...whole, children: own, raw, range, highlights: highlightsIn(whole, range), part }
  })
}

/** Whether two tokens give the same elements, wherever they stand. */
export function looksSame(a: IInlineToken, b: IInlineToken): boolean {
  if (a.type !== b.type || a.raw !== b.raw) return false
  if (!a.part || !b.part) return a.part === b.part
  if (a.part.isFirst !== b.part.isFirst || a.part.isLast !== b.part.isLast) return false
  // Links and tags carry their whole source.
  const lookOf = ({ whole }: ITokenPart) => {
    if (whole.type === 'critic') return whole.openMarker
    return 'marker' in whole && whole.type !== 'link' ? whole.marker : whole.raw
  }
  if (lookOf(a.part) !== lookOf(b.part)) return false
  const others = childrenOf(b)
  return childrenOf(a).every((child, index) => !child.part || looksSame(child, others[index] ?? b))
}

/** Whether syntax of a token shows while the caret is at an offset: that of a whole format stands at its two ends. */
export function showsSyntaxAt(token: IInlineToken, offset: number): boolean {
  if (touches(token, offset)) return true
  // A key asks this of each token.
  if (!token.part || !touches(token.part.whole, offset)) return false
  const { isFirst, isLast } = token.part
  return isFirst || isLast || childrenOf(token).some((child) => child.part && showsSyntaxAt(child, offset))
}

export const touches = ({ range }: IInlineToken, offset: number) => range.start <= offset && offset <= range.end
