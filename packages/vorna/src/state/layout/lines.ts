/** The lines of a text as those see them that stand in a list, quote or footnote: without what marks them as its own. */
import diff from 'fast-diff'
import { changeBetween, sameEnds } from '../../utils/ranges'

export interface ILine {
  readonly text: string
  /** The whole line that this one is a part of, and what stands before it there. */
  readonly within?: { readonly lead: string; readonly text: string; readonly line: ILine }
}

export const linesOf = (text: string): ILine[] => text.split('\n').map((text) => ({ text }))
export const textOf = (lines: readonly ILine[]) => lines.map(({ text }) => text).join('\n')
export const isBlankLine = ({ text }: ILine) => /^[ \t]*$/.test(text)

/** The same line behind `lead`. */
export function inner(line: ILine, lead: string, text = line.text.slice(lead.length)): ILine {
  return { text, within: { lead, text, line } }
}

/** The whole line again. One that is new there, or was empty, gets the lead. */
export function outer({ text, within }: ILine, lead: string): ILine {
  if (!within || (text && !within.text)) return { text: text ? lead + text : lead.trimEnd() }
  if (within.text === text) return within.line
  const line = { text: text ? within.lead + text : within.lead.trimEnd() }
  return within.line.within ? { ...line, within: within.line.within } : line
}

export const widthOf = (space: string, start = 0): number => {
  let column = start
  for (const character of space) column += character === '\t' ? 4 - (column % 4) : 1
  return column - start
}

/** A line without so many columns of its indent, or what it has of them. */
export function indented(line: ILine, width: number): ILine {
  const [space = ''] = /^[ \t]*/.exec(line.text) ?? []
  if (!space.includes('\t')) return inner(line, space.slice(0, width))
  const rest = line.text.slice(space.length)
  let column = 0
  let at = 0
  while (column < width && at < space.length) column += widthOf(space[at++]!, column)
  const left = ' '.repeat(Math.max(0, column - width))
  // Of a marker the column counts, in code each sign.
  const isMarked = /^(?:[-+*>]|\d{1,9}[.)])(?:[ \t]|$)/.test(rest)
  const indent = isMarked ? ' '.repeat(Math.max(0, widthOf(space) - width)) : left + space.slice(at)
  return inner(line, space.slice(0, at), indent + rest)
}

/** New lines among those of an author who indents with tabs. */
export function inTabs(lines: readonly ILine[], own: readonly ILine[]): readonly ILine[] {
  if (!own.some(({ text }) => text.startsWith('\t'))) return lines
  const known = new Set(own)
  return lines.map((line) => {
    const [space = ''] = known.has(line) ? [] : (/^ {4,}/.exec(line.text) ?? [])
    return space ? { text: '\t'.repeat(space.length >> 2) + line.text.slice(space.length & ~3) } : line
  })
}

/** Also in a quote. */
const hasWords = (line: string) => /[^ \t>]/.test(line)

/**
 * What the writer has changed since `before`, carried over to the author's lines. The lines with words are the same ones
 * in the same order, however many empty ones stand between them.
 */
export function editedLines(own: readonly ILine[], before: readonly string[], after: readonly string[]): ILine[] {
  const { end: tail } = sameEnds(before, after)
  const [ownPlaces, places] = [own.map(({ text }) => text), before].map((lines) =>
    [...lines.keys()].filter((place) => hasWords(lines[place]!)),
  ) as [number[], number[]]
  const surplus = ownPlaces.length - places.length
  /** Where the author has a line of the writer's: counted from the nearer end where one has more than the other. */
  const ownPlace = (place: number): number | undefined => {
    const index = places.indexOf(place)
    if (surplus === 0 || index < 0) return ownPlaces[index]
    const isThere = (at: number | undefined) => at !== undefined && own[at]!.text.trim() === before[place]!.trim()
    return [ownPlaces[index], ownPlaces[index + surplus]].find(isThere)
  }
  const lines: ILine[] = []
  let last = { index: -1, place: -1, at: -1 }
  const addGap = (index: number, place: number, at: number) => {
    const isSame = index - last.index === place - last.place && at > last.at
    const gap = isSame ? own.slice(last.at + 1, at).filter(({ text }) => !hasWords(text)) : null
    lines.push(...(gap ?? after.slice(last.index + 1, index).map((text) => ({ text }))))
  }
  for (const [index, text] of after.entries()) {
    if (!hasWords(text)) continue
    const isTail = index >= after.length - tail
    const place = isTail ? index - after.length + before.length : index
    const at = isTail || place < before.length - tail ? ownPlace(place) : undefined
    if (at === undefined) {
      addGap(index, -1, -1)
      lines.push({ text })
      last = { index, place: -1, at: own.length }
    } else {
      addGap(index, place, at)
      const line = own[at]!
      lines.push(before[place] === text ? line : { ...line, text: editedLine(line.text, before[place]!, text) })
      last = { index, place, at }
    }
  }
  addGap(after.length, before.length, own.length)
  return lines
}

/** That a text begins no block is said by the file alone, and as long as it looks like one. */
const unescaped = (line: string) => line.replace(/^( *\d*)\\/, '$1')

function editedLine(own: string, before: string, after: string): string {
  if (own === before || unescaped(own) === before) return after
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
