/** Lines as their author wrote them, and what an edit changes in them. */
import diff from 'fast-diff'
import { changeBetween, sameEnds } from '../../utils/ranges'

/** What a line has from the item, quote or note around it. */
interface ILineLead {
  readonly own: string
  /** What a new line would have there. */
  readonly usual: string
  readonly text: string
  readonly whole: string
}

export interface ILine {
  readonly text: string
  /** From all that the line stands in, the nearest first. New lines have none. */
  readonly leads?: readonly ILineLead[]
}

export const linesOf = (text: string): ILine[] => text.split('\n').map((text) => ({ text }))
export const textOf = (lines: readonly ILine[]) => lines.map(({ text }) => text).join('\n')
export const isBlankLine = ({ text }: ILine) => /^[ \t]*$/.test(text)

export const widthOf = (space: string, start = 0): number => {
  let column = start
  for (const character of space) column += character === '\t' ? 4 - (column % 4) : 1
  return column - start
}

/** New lines among those of an author who indents with tabs. */
export function inTabs(lines: readonly ILine[], own: readonly ILine[]): readonly ILine[] {
  if (!own.some(({ text }) => text.startsWith('\t'))) return lines
  const known = new Set(own.map(({ text }) => text))
  return lines.map((line) => {
    const [space = ''] = known.has(line.text) ? [] : (/^ {4,}/.exec(line.text) ?? [])
    const text = '\t'.repeat(space.length >> 2) + line.text.slice(space.length & ~3)
    return space ? { text } : line
  })
}

/**
 * What has changed in the writer's text, carried over to the author's lines. The others are the same ones. A block that
 * begins further in than it must stands there with all its lines.
 */
export function editedLines(own: readonly ILine[], before: string, after: string): ILine[] {
  const indent = ' '.repeat(Math.max(0, spacesAt(own[0]!.text) - spacesAt(before)))
  const texts = own.map(({ text }) => (text.startsWith(indent) ? text.slice(indent.length) : text))
  const lines = edited(texts.join('\n'), before, after).split('\n')
  const { start, end } = sameEnds(texts, lines)
  return lines.map((text, index) => {
    if (index < start) return own[index]!
    if (index >= lines.length - end) return own[index - lines.length + own.length]!
    const former = own[Math.max(0, Math.min(index, own.length - end - 1))]!
    const isIn = isBlankLine(former) || former.text.startsWith(indent)
    return { ...former, text: text && isIn ? indent + text : text }
  })
}

const spacesAt = (text: string) => text.search(/[^ ]|$/)

function edited(own: string, before: string, after: string): string {
  if (own === before) return after
  const { start, end, growth } = changeBetween(before, after)
  const place = placesIn(before, own)
  return own.slice(0, place(start)) + after.slice(start, end + growth) + own.slice(place(end))
}

/** Where a place in one text is in another that differs from it in its layout. It stays beside the word that it is at. */
function placesIn(before: string, own: string): (place: number) => number {
  const parts = diff(before, own)
  return (place) => {
    const isBehindWord = place > 0 && !' \t'.includes(before[place - 1]!)
    let at = 0
    let ownAt = 0
    for (const [index, [kind, { length }]] of parts.entries()) {
      const isReplaced = kind === diff.INSERT && parts[index - 1]?.[0] === diff.DELETE
      if (at > place || (at === place && !isReplaced && (isBehindWord || kind !== diff.INSERT))) break
      if (kind === diff.EQUAL && at + length > place) return ownAt + place - at
      if (kind !== diff.INSERT) at += length
      if (kind !== diff.DELETE) ownAt += length
    }
    return ownAt
  }
}
