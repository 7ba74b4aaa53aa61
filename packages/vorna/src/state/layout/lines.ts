/** The lines of a text as those see them that stand in a list, quote or footnote: without what marks them as its own. */
import diff from 'fast-diff'
import { changeBetween, sameEnds } from '../../utils/ranges'
import { Columns, type IColumn, type IStart, leadIn, startOf } from './columns'
import { editedRow } from './table'

export interface ILine {
  readonly text: string
}

export const linesOf = (text: string): ILine[] => text.split('\n').map((text) => ({ text }))
export const textOf = (lines: readonly ILine[]) => lines.map(({ text }) => text).join('\n')
export const isBlankLine = ({ text }: ILine) => /^[ \t]*$/.test(text)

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
interface IWords {
  text: string
  place: number
  gap: number
}
type Words = readonly IWords[]

const isItemIn = (line?: IWords) => startOf(line?.text ?? '').marks.length > 0
const quotesOf = (line = '') => startOf(line).indent.split('>').length

function wordsIn(lines: readonly string[]): Words {
  // A quote without words is one line that is quoted deeper than those around it.
  const isEmptyQuote = (place: number) =>
    Math.max(quotesOf(lines[place - 1]), quotesOf(lines[place + 1])) < quotesOf(lines[place])
  const places = [...lines.keys()].filter((place) => hasWords(lines[place]!) || isEmptyQuote(place))
  return [...places, lines.length].map((place, index) => ({
    text: lines[place] ?? '',
    place,
    gap: place - 1 - (places[index - 1] ?? -1),
  }))
}

/** What tells a line from others, however it is laid out. */
const keyOf = ({ text }: IWords) =>
  text
    .replace(/[ \t>]+/g, '')
    .replace(/^(?:`{3,}|~{3,})/, '```')
    .replace(/-+/g, '-')
    .replace(/^\d+(?=[.)])/, '1')

/** What a line says, wherever it stands. */
const saidBy = ({ text }: IWords) => text.replace(/^[ \t>]*(?:\d{1,9}(?=[.)](?: |$)))?/, '')

/** For each line the one that it was: the same, even if it has moved, or the one that stood in its place. */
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
  const changes = diff(encode(before), encode(after))
  const gone = new Set<number>()
  let place = head
  for (const [kind, { length }] of changes) {
    if (kind === diff.DELETE) for (let at = 0; at < length; at++) gone.add(place + at)
    if (kind !== diff.INSERT) place += length
  }
  const places: Array<number | undefined> = Array.from({ length: head }, (_, place) => place)
  place = head
  let free: number[] = []
  for (const [kind, some] of changes) {
    if (kind === diff.EQUAL) free = []
    for (const _ of some) {
      if (kind === diff.DELETE) free.push(place++)
      else if (kind === diff.EQUAL) places.push(place++)
      else {
        const line = after[places.length]
        const moved = gone.size > 0 ? [...gone].find((place) => before[place] === line) : undefined
        const former = moved ?? free.find((place) => gone.has(place))
        if (former !== undefined) gone.delete(former)
        places.push(former)
      }
    }
  }
  for (place = before.length - tail; place < before.length; place++) places.push(place)
  return places
}

/**
 * What the writer has changed since `before`, carried over to the author's lines. The lines with words are the same ones
 * in the same order, however many empty ones stand between them. With `isAnew` the lines that have changed are as the
 * writer has them.
 */
export function editedLines(
  own: readonly ILine[],
  before: readonly string[],
  after: readonly string[],
  isAnew = false,
): ILine[] {
  const [words, old, next] = [own.map(({ text }) => text), before, after].map(wordsIn) as [Words, Words, Words]
  const ownColumns = new Columns()
  let from = 0
  // The author may lack a line of the writer's, and have some that the writer has not.
  const given = formerPlaces(words.map(keyOf), old.map(keyOf)).map((index, at) => {
    if (index === undefined) return undefined
    const { text, place } = words[index]!
    const column = ownColumns.at(old[at]!.text)
    ownColumns.add(old[at]!.text, text)
    const gap = own.slice(from, place)
    from = place + 1
    return { gap, line: own[place], column }
  })
  const places = formerPlaces(old.map(saidBy), next.map(saidBy))
  const isKept = next.map((line, index) => {
    const former = old[places[index] ?? -1]
    return former !== undefined && (isAnew ? former.text === line.text : saidBy(former) === saidBy(line))
  })
  // The items of a list keep their distance, unless that is what has changed.
  const isSpacing = old.length === next.length && !isKept.includes(false)
  const columns = new Columns(isAnew ? undefined : ownColumns)
  let isBelowChange = false
  let last = -1
  return next.flatMap(({ text, place: at, gap }, index) => {
    const place = places[index]
    const near = place ?? last + 1
    const author = given[near]
    const isSame = isKept[index]!
    if (isSame && !author) return []
    const isItem = isItemIn(next[index])
    const there = columns.at(text)
    const goesOn = (column: IColumn) => column.space !== undefined
    const isLike = (at: number) =>
      at > 0 && given[at] && isItemIn(old[at]) && goesOn(given[at].column) === goesOn(there)
    // A new line stands as near to the one above as that whose place it takes, unless that one has changed too.
    const isNear =
      author && old[near]!.gap === gap && (place !== undefined || (!isBelowChange && isItemIn(old[near]) === isItem))
    const likeItems = isItem && !isSpacing && index > 0
    const model = likeItems ? [near, near + 1, near - 1].find(isLike) : isNear ? near : undefined
    const space =
      model === undefined || (isAnew && (isBelowChange || !isSame))
        ? after.slice(at - gap, at).map((line) => {
            const text = columns.newLine(line, columns.at(line))
            // Code has lines of blanks.
            return { text: /[ \t]$/.test(line) ? text : text.trimEnd() }
          })
        : given[model]!.gap
    isBelowChange = !isSame
    last = place ?? last
    if (at === after.length) return space
    const isCarried = author?.line && place !== undefined && (isSame || !isAnew)
    const isThere = isCarried && there.own === author.column.own
    const hasMoved = !isCarried || startOf(old[place]!.text).indent !== startOf(text).indent
    const column = isThere ? there : columns.newAt(text, hasMoved ? undefined : startOf(author.line!.text).indent)
    const line = isCarried
      ? edited(author.line!, author.column, old[place]!.text, column, text, !isThere)
      : { text: columns.newLine(text, column) }
    columns.add(text, line.text)
    return [...space, line]
  })
}

function edited(own: ILine, from: IColumn, before: string, to: IColumn, after: string, isMoved: boolean): ILine {
  const lead = leadIn(own.text, from.own)
  const [line, old, next] = [
    own.text.slice(lead.length),
    before.slice(from.written.length),
    after.slice(to.written.length),
  ].map(startOf) as [IStart, IStart, IStart]
  if (line.marks.length !== old.marks.length)
    return {
      text:
        (isMoved ? to.own : lead) +
        editedLine(own.text.slice(lead.length), before.slice(from.written.length), after.slice(to.written.length)),
    }
  const indent = isMoved || old.indent !== next.indent ? next.indent : line.indent
  const marks = next.marks.map(({ marker, space }, index) => {
    const spaceOf = (own: string) =>
      next.words ? (isMoved && to.space) || own || to.space || space : (mark?.space ?? '')
    const [mark, former] = [line.marks[index], old.marks[index]]
    if (!mark || !former) return marker + (to.space ?? space)
    // Numbers may have a sense of their own: those behind a new item move on from there.
    const number = Number.parseInt(mark.marker, 10) + Number.parseInt(marker, 10) - Number.parseInt(former.marker, 10)
    const isOwn = number >= 0 && (to.space !== undefined || marker === former.marker)
    return (
      (isOwn ? number + marker.slice(-1) : marker) +
      spaceOf(line.words || index < line.marks.length - 1 ? mark.space : '')
    )
  })
  const words = old.words === next.words ? line.words : editedWords(line.words, old.words, next.words)
  const text = (isMoved ? to.own : lead) + indent + marks.join('') + words
  return text === own.text ? own : { text }
}

const editedWords = (own: string, before: string, after: string) =>
  editedRow(own, before, after) ?? editedLine(own, before, after)

/** That a text begins no block is said by the file alone, and as long as it looks like one. */
const unescaped = (line: string) => line.replace(/^( *\d*)\\/, '$1')

function editedLine(own: string, before: string, after: string): string {
  if (own === before || unescaped(own) === before) return after
  const { start, end, growth } = changeBetween(before, after)
  // Another line, which has nothing of this one.
  if (!hasWords(before.slice(0, start) + before.slice(end))) return after
  const place = placesIn(before, own)
  const rest = own.slice(place(end))
  // The blank behind a task that waited for its next word is the one before it.
  const isWaiting = end === before.length && rest.trim() === '' && /^\[[x ]\]/i.test(before)
  return own.slice(0, place(start)) + after.slice(start, end + growth) + (isWaiting ? '' : rest)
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
