/** The lines of a text as those see them that stand in a list, quote or footnote: without what marks them as its own. */
import { maxBy } from 'es-toolkit'
import diff from 'fast-diff'
import { changeBetween, sameEnds } from '../../utils/ranges'
import { editedRow } from './table'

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

/** Also in a quote; the label of a note can stand alone on its line. */
const hasWords = (line: string) => /[^ \t>]/.test(line) && !/^[ \t>]*\[\^[^\]]+\]:[ \t]*$/.test(line)

/** The lines with words, and how many others stand above each. Last, what stands below all of them. */
type Words = ReadonlyArray<{ text: string; place: number; gap: number }>
const textsOf = (lines: Words) => lines.map(({ text }) => text)

function wordsIn(lines: readonly string[]): Words {
  const places = [...lines.keys()].filter((place) => hasWords(lines[place]!))
  return [...places, lines.length].map((place, index) => ({
    text: lines[place] ?? '',
    place,
    gap: place - 1 - (places[index - 1] ?? -1),
  }))
}

/** What tells a line from others, however it is laid out. */
const keyOf = (line: string) =>
  line
    .replace(/[ \t>]+/g, '')
    .replace(/^(?:`{3,}|~{3,})/, '```')
    .replace(/-+/g, '-')

/** For each line the one that it was: the same, or the one that stood in its place. */
function formerPlaces(before: readonly string[], after: readonly string[]): Array<number | undefined> {
  const { start: head, end: tail } = sameEnds(before, after)
  const signs = new Map<string, string>()
  const encode = (lines: readonly string[]) =>
    lines
      .slice(head, lines.length - tail)
      .map((line) => {
        const sign = signs.get(line) ?? String.fromCharCode(1 + signs.size)
        signs.set(line, sign)
        return sign
      })
      .join('')
  const places: Array<number | undefined> = Array.from({ length: head }, (_, place) => place)
  let place = head
  let free: number[] = []
  for (const [kind, some] of diff(encode(before), encode(after))) {
    if (kind === diff.EQUAL) free = []
    for (const _ of some) {
      if (kind === diff.DELETE) free.push(place++)
      else places.push(kind === diff.EQUAL ? place++ : free.shift())
    }
  }
  for (place = before.length - tail; place < before.length; place++) places.push(place)
  return places
}

/** Whether somebody has no more than typed in one line. */
export function isOneLine(before: readonly string[], after: readonly string[]): boolean {
  const { start, end } = sameEnds(before, after)
  const [line = '', next = ''] = [before[start], after[start]]
  const isOther = before.length !== after.length || start !== before.length - end - 1
  return !isOther && hasWords(line) && hasWords(next) && columnsOf(line)[1] === columnsOf(next)[1]
}

/**
 * What the writer has changed since `before`, carried over to the author's lines. The lines with words are the same ones
 * in the same order, however many empty ones stand between them. With `isAnew` the blocks that have changed are as the
 * writer has them.
 */
export function editedLines(
  own: readonly ILine[],
  before: readonly string[],
  after: readonly string[],
  isAnew = false,
): ILine[] {
  const [words, old, next] = [own.map(({ text }) => text), before, after].map(wordsIn) as [Words, Words, Words]
  const keysOf = (lines: Words) => lines.map(({ text }) => keyOf(text))
  let from = 0
  // The author may lack a line of the writer's, and have some that the writer has not.
  const given = formerPlaces(keysOf(words), keysOf(old)).map((index) => {
    if (index === undefined) return undefined
    const { place } = words[index]!
    const gap = own.slice(from, place)
    from = place + 1
    return { gap, line: own[place] }
  })
  const places = formerPlaces(textsOf(old), textsOf(next))
  const isKept = (index: number) => places[index] !== undefined && old[places[index]]!.text === next[index]!.text
  let block = 0
  const blocks = next.map(({ text, gap }) => (gap > 0 || columnsOf(text)[0] !== columnsOf(text)[1] ? ++block : block))
  const edited = new Set(isAnew ? blocks.filter((_, index) => !isKept(index)) : [])
  let isBelowChange = false
  let last = -1
  return next.flatMap(({ text, place: at, gap }, index) => {
    const place = edited.has(blocks[index]!) ? undefined : places[index]
    const former = old[place ?? last + 1]!
    const author = given[place ?? last + 1]
    const isSame = place !== undefined && isKept(index)
    if (isSame && !author) return []
    // A new line stands as near to the one above as that whose place it takes, unless that one has changed too.
    const keepsGap = author && gap === former.gap && (!isBelowChange || (!isAnew && place !== undefined))
    const space = keepsGap ? author.gap : after.slice(at - gap, at).map((text) => ({ text }))
    const around = [last + 1, last].flatMap((near) =>
      given[near]?.line ? [[old[near]!.text, given[near].line.text] as const] : [],
    )
    isBelowChange = !isSame
    last = places[index] ?? last
    if (at === after.length) return space
    if (!author?.line || place === undefined) return [...space, { text: inColumns(text, around) }]
    if (isSame) return [...space, author.line]
    return [...space, { ...author.line, text: edit(author.line.text, former.text, text) }]
  })
}

function edit(own: string, before: string, after: string): string {
  const [[indent], [column]] = [columnsOf(own), columnsOf(before)]
  const row = editedRow(own.slice(indent.length), before.slice(column.length), after.slice(column.length))
  return row === null ? editedLine(own, before, after) : indent + row
}

/** Where a line begins, and where the text in its item does. */
function columnsOf(line: string): [indent: string, inner: string] {
  const [indent = ''] = /^[ \t>]*/.exec(line) ?? []
  const [lead = ''] = /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*/.exec(line) ?? []
  // The first space behind the mark of a quote belongs to it.
  return [indent, lead.replace(/>(?=[^ \t>])/, '> ').replace(/[^ \t>]/g, ' ')]
}

/** A new line as far in as those around it, of which each is given as the writer has it and as its author. */
function inColumns(text: string, around: ReadonlyArray<readonly [before: string, own: string]>): string {
  const columns = around.flatMap(([before, own]) => {
    const given = columnsOf(own)
    return columnsOf(before).map((column, index) => [column, given[index]!] as const)
  })
  const [column, given] = maxBy(
    columns.filter(([column]) => text.startsWith(column)),
    ([{ length }]) => length,
  ) ?? ['', '']
  return given + text.slice(column.length)
}

/** That a text begins no block is said by the file alone, and as long as it looks like one. */
const unescaped = (line: string) => line.replace(/^( *\d*)\\/, '$1')

function editedLine(own: string, before: string, after: string): string {
  if (own === before || unescaped(own) === before) return after
  const { start, end, growth } = changeBetween(before, after)
  // Another line, which has nothing of this one.
  if (!hasWords(before.slice(0, start) + before.slice(end))) return inColumns(after, [[before, own]])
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
