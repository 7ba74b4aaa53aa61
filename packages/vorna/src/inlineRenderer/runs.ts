import type { IInlineToken, INestingToken, ITokenPart } from '../types'

/**
 * Texts with more than two runs of that many pieces are drawn in runs. To read one of more characters anew at each key
 * would take a while.
 */
export const RUN_LENGTH = { tokens: 100, characters: 5000 }

function childrenOf(token: IInlineToken): readonly IInlineToken[] {
  if (!('children' in token) || !token.children) return []
  return token.type === 'critic' && token.newChildren ? [...token.children, ...token.newChildren] : token.children
}

/** How many pieces a token is drawn with that hold no others. */
function weigh(token: IInlineToken): number {
  let weight = 0
  for (const child of childrenOf(token)) weight += weigh(child)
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

const isLong = (token: IInlineToken) => token.raw.length > 2 * RUN_LENGTH.tokens && weigh(token) > 2 * RUN_LENGTH.tokens

/** The same text, in which a format around very many pieces is several formats side by side. */
export function splitFormats(tokens: readonly IInlineToken[]): readonly IInlineToken[] {
  if (!tokens.some(isLong)) return tokens
  return tokens.flatMap((token) => (isLong(token) && canSplit(token) ? partsOf(token) : token))
}

function partsOf(whole: INestingToken): IInlineToken[] {
  const children = splitFormats(whole.children ?? [])
  const runs = cutRuns(children, 0, children.length)
  if (runs.length < 2) return [whole]
  return runs.map(([from, to], index) => {
    const own = children.slice(from, to)
    const part = { whole, isFirst: index === 0, isLast: index === runs.length - 1 }
    const range = {
      start: part.isFirst ? whole.range.start : own[0]!.range.start,
      end: part.isLast ? whole.range.end : own.at(-1)!.range.end,
    }
    const raw = whole.raw.slice(range.start - whole.range.start, range.end - whole.range.start)
    const highlights = whole.highlights?.filter(({ start, end }) => start < range.end && range.start < end)
    return { ...whole, children: own, raw, range, highlights, part }
  })
}

/** Whether two tokens give the same elements, wherever they stand. */
export function looksSame(a: IInlineToken, b: IInlineToken): boolean {
  // Those of a long text move along with what is typed.
  if (a === b) return true
  if (a.type !== b.type || a.raw !== b.raw) return false
  if (!a.part || !b.part) return a.part === b.part
  if (a.part.isFirst !== b.part.isFirst || a.part.isLast !== b.part.isLast) return false
  // Links and tags carry their whole source.
  const lookOf = ({ whole }: ITokenPart) => ('marker' in whole && whole.type !== 'link' ? whole.marker : whole.raw)
  if (lookOf(a.part) !== lookOf(b.part)) return false
  const others = childrenOf(b)
  return childrenOf(a).every((child, index) => !child.part || looksSame(child, others[index] ?? b))
}

/** Whether syntax of a token shows while the caret is at an offset: that of a whole format stands at its two ends. */
export function showsSyntaxAt(token: IInlineToken, offset: number): boolean {
  const touches = ({ range }: IInlineToken) => range.start <= offset && offset <= range.end
  if (touches(token)) return true
  if (!token.part || !touches(token.part.whole)) return false
  const { isFirst, isLast } = token.part
  return isFirst || isLast || childrenOf(token).some((child) => child.part && showsSyntaxAt(child, offset))
}
