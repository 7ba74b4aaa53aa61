/**
 * The lines of a text beside those that the writer writes for its document: which stand for which, and how a line of
 * the writer's looks in the layout of the text.
 */

import { hasMovedCells, inCellsOf, inColumnsUnder, isRule, isSameRow } from './givenRows'

interface ISourceLine {
  text: string
  /** The empty lines before it. */
  gap: string
}

/** A line that holds something: as it stands in the text, and as the writer writes it. */
export interface ILine {
  /** Null for one that only the writer has, such as a fence around code. */
  text: string | null
  /** With the lines before it that only the text has. */
  gap: string
  /** Such lines at the end of the text. */
  tail?: string
  written: string
  writtenGap: string
  /** In a table whose columns are not aligned as the writer does it. */
  keepsCells?: boolean
}

/** Of such lines consists the space between the blocks of a quote. */
const BLANK = /^[ \t>]*$/

/** Whether a gap holds more than empty lines. */
export const holdsText = (gap: string) => /[^ \t\n>]/.test(gap)

/** Empty lines at the end are left out, but for the marks of quotes. */
export function sourceLines(text: string): ISourceLine[] {
  const lines: ISourceLine[] = []
  let gap = ''
  let start = 0
  while (start < text.length) {
    const newline = text.indexOf('\n', start)
    const end = newline < 0 ? text.length : newline
    const line = text.slice(start, end)
    if (BLANK.test(line)) gap += `${line}\n`
    else {
      lines.push({ text: line, gap })
      gap = ''
    }
    start = end + 1
  }
  const mark = gap.lastIndexOf('>')
  if (mark < 0) return lines
  const from = gap.lastIndexOf('\n', mark) + 1
  lines.push({ text: gap.slice(from, gap.indexOf('\n', mark)), gap: gap.slice(0, from) })
  return lines
}

/** Indent and marks of quotes, the marker of an item and the space behind it, the box of a task and the space there. */
const PREFIX = /^([ \t>]*)(?:([-+*]|\d{1,9}[.)])(?:([ \t]+)(?:(\[[ xX]\])([ \t]+|$))?|$))?/

interface IPrefix {
  indent: string
  marker: string
  gap: string
  box: string
  boxGap: string
  rest: string
}

function prefixOf(line: string): IPrefix {
  const [prefix = '', indent = '', marker = '', gap = '', box = '', boxGap = ''] = PREFIX.exec(line) ?? []
  return { indent, marker, gap, box, boxGap, rest: line.slice(prefix.length) }
}

export const isItem = (line = '') => prefixOf(line).marker !== ''

const marks = (indent: string) => indent.replace(/[ \t]+/g, '')

/** The text behind the prefix without the signs and spaces that say nothing. */
function words(rest: string): string {
  const text = rest.trimEnd()
  // The writer picks another mark for a break where the given one could be taken for something else.
  if (/^([-*_])(?:[ \t]*\1){2,}$/.test(text)) return '---'
  if (/^#{1,6}(?:[ \t]|$)/.test(text)) return text.replace(/[ \t]+#+$/, '').replace(/[ \t]+/, ' ')
  // A closing fence may be longer than the opening one.
  if (/^(?:`{3,}|~{3,})$/.test(text)) return text.slice(0, 3)
  return text.replace(/^(?:`{3,}|~{3,}|>)[ \t]+/, (mark) => mark.trimEnd())
}

/** Whether two lines say the same. */
function isSameLine(given: string, written: string): boolean {
  if (given === written) return true
  const one = prefixOf(given)
  const other = prefixOf(written)
  if (one.marker !== other.marker || one.box.toLowerCase() !== other.box) return false
  // A line that only continues a paragraph need not repeat the marks of the quotes around it.
  if (!marks(other.indent).startsWith(marks(one.indent))) return false
  if (one.rest === other.rest || isSameRow(one.rest, other.rest)) return true
  return words(one.rest) === words(other.rest)
}

/** Whether a line ends as another one does, behind whatever marker. Letters may have been typed in front of it already. */
export function isEndOf(line: string, whole = ''): boolean {
  const { rest } = prefixOf(line)
  // Signs alone may be another fence, which begins code where the old one ended some.
  return letters(line) !== '' && whole.endsWith(rest.slice(rest.length / 2))
}

const letters = (line: string) =>
  prefixOf(line)
    .rest.replace(/[^\p{L}\p{N}]+/gu, '')
    .toLowerCase()

/** For each line of the writer's the one that stands for it in the text; null where the writer only adds one. */
function pair<T extends ISourceLine>(
  given: readonly T[],
  written: readonly ISourceLine[],
): Array<T | null | undefined> {
  const pairs: Array<T | null | undefined> = []
  let at = 0
  while (pairs.length < written.length) {
    const one = given[at]
    const other = written[pairs.length]!
    if (one && (isSameLine(one.text, other.text) || letters(one.text) === letters(other.text))) {
      pairs.push(one)
      at += 1
      continue
    }
    const [skipGiven, skipWritten] = one ? nextMeeting(given, at, written, pairs.length) : [0, 1]
    // The label of a note, which the writer puts before its words, may have a line of its own.
    const second = skipWritten === 1 && one?.text.trimEnd().endsWith(']:') ? given[at + 1] : undefined
    const first = skipGiven > 1 && second && other.text.endsWith(second.text.trim()) ? at + 1 : at
    for (let index = 0; index < skipWritten; index++)
      pairs.push(skipGiven === 0 ? null : index < skipGiven ? given[first + index] : undefined)
    at += skipGiven
  }
  return pairs
}

const MAX_SKIP = 20

/** How many lines to skip on both sides until they say the same again. */
function nextMeeting(
  given: readonly ISourceLine[],
  at: number,
  written: readonly ISourceLine[],
  writtenAt: number,
): [given: number, written: number] {
  const meets = (skipGiven: number, skipWritten: number) => {
    const one = given[at + skipGiven]
    const other = written[writtenAt + skipWritten]
    return one !== undefined && other !== undefined && isSameLine(one.text, other.text)
  }
  for (let most = 1; most <= MAX_SKIP; most++) {
    for (let least = most; least >= 0; least--) {
      if (meets(most, least)) return [most, least]
      if (meets(least, most)) return [least, most]
    }
  }
  // Line by line, two long texts that have nothing in common would take minutes.
  return [MAX_SKIP, Math.min(MAX_SKIP, written.length - writtenAt)]
}

const HEADING_MARK = /^(#{1,6})([ \t]+)/

const FENCE = /^(`{3,}|~{3,})[ \t]*/

/** Code in a fence of tildes keeps it when its language changes. */
function inFenceOf(own: string, usual: string, rest: string): string | null {
  const [ownFence, usualFence, fence] = [own, usual, rest].map((line) => FENCE.exec(line))
  if (!ownFence || !usualFence || !fence || fence[1] !== usualFence[1]) return null
  const language = rest.slice(fence[0].length)
  return (language ? ownFence[0] : ownFence[1]) + language
}

/** With the spaces behind the mark of a heading, the signs that close it and the blanks at the end of the line. */
function inFormOf(own: string, usual: string, rest: string): string {
  const fenced = inFenceOf(own, usual, rest)
  if (fenced !== null) return fenced
  // The label of a note may stand on a line before it.
  const label = usual.slice(0, -own.length)
  if (label && usual === label + own && rest.startsWith(label)) return rest.slice(label.length)
  if (isRule(usual) && own === usual.replaceAll(' ', '-')) return rest.replaceAll(' ', '-')
  const [ownMark = '', , ownSpace] = HEADING_MARK.exec(own) ?? []
  const [mark = '', signs = ''] = HEADING_MARK.exec(rest) ?? []
  const words = usual.replace(HEADING_MARK, '')
  if (own === usual || !ownMark !== !mark || !own.startsWith(words, ownMark.length)) return rest
  const end = own.slice(ownMark.length + words.length)
  if (!(mark ? /^(?:[ \t]+#+)?[ \t]*$/ : /^[ \t]*$/).test(end)) return rest
  return signs + (ownSpace ?? '') + rest.slice(mark.length) + end
}

/** What the writer writes, in the columns of a line that it writes in the same ones. */
function inColumnsOf(model: ILine, written: string): string | null {
  if (model.text === null) return null
  const usual = prefixOf(model.written)
  const line = prefixOf(written)
  if (usual.indent !== line.indent || !usual.marker !== !line.marker) return null
  if (model.text === model.written && !model.keepsCells) return written
  const own = prefixOf(model.text)
  if (model.keepsCells) line.rest = inCellsOf(own.rest, usual.rest, line.rest) ?? line.rest
  else line.rest = inFormOf(own.rest, usual.rest, line.rest)
  if (own.box.toLowerCase() === line.box) line.box = own.box
  return marks(line.indent).startsWith(marks(own.indent)) ? joined(own.indent, line, usual, own) : null
}

/** Numbers may have a sense of their own: those behind a new item move on from there. */
function markerOf({ marker }: IPrefix, usual: IPrefix, own: IPrefix): string {
  const [number, before, given] = [marker, usual.marker, own.marker].map((mark) => Number.parseInt(mark, 10))
  const moved = number! - before! + given!
  return moved >= 0 ? moved + marker.slice(-1) : marker
}

/** A line behind another indent, with the spaces behind its marker and box that others have there. */
function joined(
  indent: string,
  line: IPrefix,
  usual: IPrefix,
  own: IPrefix,
  marker = markerOf(line, usual, own),
): string {
  const gap = line.gap === usual.gap ? own.gap || line.gap : line.gap
  const boxGap = line.boxGap && (own.boxGap || line.boxGap)
  return indent + marker + gap + line.box + boxGap + line.rest
}

const widthOf = ({ indent, marker, gap }: IPrefix) => indent.length + marker.length + gap.length

/** Lines of lists, quotes and footnotes, whose columns depend on those of the lines around them. */
export const CONTAINED = /^(?:[ \t>]|(?:[-+*]|\d{1,9}[.)])(?:[ \t]|$)|\[\^)/

/** What takes the place of an item's marker on later lines. A tab keeps its width there, and lists of tabs go on so. */
function indentBehind({ indent, marker, gap }: IPrefix, isItem: boolean): string {
  if (isItem && indent.endsWith('\t')) return `${indent}\t`
  // The first space behind the mark of a quote belongs to the mark.
  const quote = indent.endsWith('>') ? `${indent} ` : indent
  return quote + (gap.includes('\t') ? gap : ' '.repeat(marker.length + gap.length))
}

/** A new line, in the columns that the lines above it make of the writer's: those of its like, or of its own item. */
function inColumnsAbove(above: readonly ILine[], written: string, line = prefixOf(written)): string {
  let inItem: string | null = null
  for (let index = above.length - 1; index >= 0 && CONTAINED.test(above[index]!.written); index--) {
    const model = above[index]!
    const usual = prefixOf(model.written)
    const own = prefixOf(model.text ?? model.written)
    // A line that only continues a paragraph may stand anywhere.
    if (!own.marker && own.indent.length < usual.indent.length) continue
    // What belongs to an item stands in the same quotes.
    if (marks(usual.indent) !== marks(line.indent)) continue
    if (usual.indent === line.indent) return joined(own.indent, line, usual, own)
    if (inItem === null && usual.marker && widthOf(usual) === line.indent.length) {
      // A list in an item counts for itself.
      inItem = joined(indentBehind(own, line.marker !== ''), line, usual, own, line.marker)
      if (!line.marker) break
    }
  }
  if (inItem !== null) return inItem
  // A new quote in an item stands where any of its text does.
  const quote = line.indent.lastIndexOf('>')
  if (quote <= 0) return written
  const text = { indent: written.slice(0, quote), marker: '', gap: '', box: '', boxGap: '', rest: written.slice(quote) }
  return inColumnsAbove(above, written, text)
}

/** The nearest item with this indent from a line on; -1 when its list ends before. */
function itemFrom(lines: readonly ILine[], start: number, step: 1 | -1, indent: string): number {
  for (let at = start; CONTAINED.test(lines[at]?.written ?? ''); at += step) {
    const line = prefixOf(lines[at]!.written)
    if (line.indent === indent && line.marker) return at
    if (line.indent.length <= indent.length) return -1
  }
  return -1
}

/**
 * Whether a new item stands close to the one above it, in a list that has empty lines only here and there: as the items
 * do between which it came, or those nearest to it. `place` is where it would have stood in the old lines.
 */
export function isCloseItem(above: readonly ILine[], written: string, old: readonly ILine[], place: number): boolean {
  const { indent, marker } = prefixOf(written)
  if (!marker || itemFrom(above, above.length - 1, -1, indent) < 0) return false
  const before = itemFrom(old, place - 1, -1, indent)
  const behind = itemFrom(old, place, 1, indent)
  const model = before < 0 ? itemFrom(old, behind + 1, 1, indent) : behind < 0 ? before : behind
  const isFirst = model < 0 || itemFrom(old, model - 1, -1, indent) < 0
  return !isFirst && old[model]!.gap === '' && old[model]!.writtenGap !== ''
}

/** Whether an item continues the list above it now, where another one had ended: the space between the two goes. */
export function joinsList(above: readonly ILine[], written: string, old: readonly ILine[], place: number): boolean {
  const now = prefixOf(written)
  const own = prefixOf(old[place]!.written)
  if (!now.marker || !own.marker) return false
  const [item, ownItem] = [itemFrom(above, above.length - 1, -1, now.indent), itemFrom(old, place - 1, -1, own.indent)]
  if (item < 0 || ownItem < 0) return false
  return isLike(above[item]!, now) && !isLike(old[ownItem]!, own)
}

const isLike = (line: ILine, { marker }: IPrefix) => prefixOf(line.written).marker.at(-1) === marker.at(-1)

/** Whether two lines begin items of the same list. */
export function areLikeItems(one: string, other = ''): boolean {
  const [line, next] = [prefixOf(one), prefixOf(other)]
  return line.marker !== '' && line.indent === next.indent && line.marker.at(-1) === next.marker.at(-1)
}

/** Whether an outermost list begins right under another one. */
export function isNextList(above: readonly ILine[], written: string): boolean {
  const line = prefixOf(written)
  if (!line.marker || line.indent) return false
  const item = itemFrom(above, above.length - 1, -1, '')
  return item >= 0 && !isLike(above[item]!, line)
}

function placesByText(texts: readonly string[]): Map<string, number[]> {
  const places = new Map<string, number[]>()
  for (const [place, text] of texts.entries()) {
    const same = places.get(text)
    if (same) same.push(place)
    else places.set(text, [place])
  }
  return places
}

/**
 * Where lines stood before of which some were moved past others. Many blocks have the same lines, such as fences and
 * the rules of tables: those go with one of their block that there is only once.
 */
function placesOfSame(old: readonly string[], next: readonly ISourceLine[]): Array<number | undefined> {
  const places = next.map((): number | undefined => undefined)
  const free = new Set(old.keys())
  const take = (index: number, place: number): boolean => {
    if (places[index] !== undefined || next[index]?.text !== old[place] || !free.delete(place)) return false
    places[index] = place
    return true
  }
  const known = placesByText(old)
  for (const [text, [index = 0, ...others]] of placesByText(next.map((line) => line.text))) {
    const [place, ...more] = known.get(text) ?? []
    if (place === undefined || others.length + more.length > 0) continue
    take(index, place)
    for (let at = 1; next[index + at]?.gap === '' && take(index + at, place + at); at++);
    for (let at = 1; next[index - at + 1]?.gap === '' && take(index - at, place - at); at++);
  }
  for (const [index, { text }] of next.entries())
    if (!take(index, (places[index - 1] ?? Number.NaN) + 1)) known.get(text)?.some((place) => take(index, place))
  return places
}

/** Where the lines of a changed stretch stood before. */
export function placesIn(
  old: readonly ILine[],
  next: readonly ISourceLine[],
  start: number,
): Array<number | undefined> {
  const texts = old.map(({ written }) => written)
  const known = new Set(texts)
  const hasMoved = next.some(({ text }, index) => text !== texts[index] && known.has(text))
  if (old.length === next.length && !hasMoved) return next.map((_, index) => start + index)
  const same = placesOfSame(texts, next)
  const taken = new Set(same)
  const sources = old.map(({ written, writtenGap }, place) => ({ text: written, gap: writtenGap, place }))
  return pair(sources, next).map((source, index) => {
    const place = same[index] ?? (taken.has(source?.place) ? undefined : source?.place)
    return place === undefined ? undefined : start + place
  })
}

/** Whether a line went on with a paragraph without the marks or the indent of what that stands in, and begins one now. */
function lostItsParagraph({ text, written, writtenGap }: ILine, gap: string): boolean {
  if (text === null || writtenGap !== '' || gap === '') return false
  // The blank behind the mark of a quote says nothing.
  const [own, usual] = [text, written].map((line) => prefixOf(line.replace(/> /g, '>')))
  return !own!.marker && own!.indent.length < usual!.indent.length
}

/** A column takes its widths along: where one was moved, the writer aligns the table. */
function isAlignedAnew(above: readonly ILine[], { written, gap }: ILine, own: ILine): boolean {
  const last = above.at(-1)
  const isHeader = gap !== '' || !last || !prefixOf(last.written).rest.startsWith('|')
  return isHeader ? hasMovedCells(prefixOf(own.written).rest, prefixOf(written).rest) : !last.keepsCells
}

/** A new row in the columns of its table, when that is not aligned as the writer does it. */
function inTableAbove(above: readonly ILine[], written: string): string | null {
  const place = above.findLastIndex((line) => isRule(prefixOf(line.written).rest))
  const [header, rule] = [above[place - 1]?.text, above[place]?.text].map((text) => prefixOf(text ?? ''))
  const row = inColumnsUnder(header!.rest, rule!.rest, prefixOf(written).rest)
  return row && rule!.indent + row
}

/** Whether an item comes before the first one of its list: it stands in the same columns, as near to the text above. */
export const isNewFirst = (above: readonly ILine[], written: string, below: ILine | undefined): below is ILine =>
  areLikeItems(written, below?.written) && itemFrom(above, above.length - 1, -1, prefixOf(written).indent) < 0

function inColumnsBelow({ text, written }: ILine, next: string): string {
  const own = prefixOf(text ?? written)
  return joined(own.indent, prefixOf(next), prefixOf(written), own)
}

/** A line after an edit. `own` is what stood in its place, or else `below` what stood where it is now. */
export function edited(
  above: readonly ILine[],
  { text, gap }: ISourceLine,
  own: ILine | undefined,
  below: ILine | undefined,
): ILine {
  const line: ILine = { text, gap, written: text, writtenGap: gap }
  const isNewRow = !own && gap === '' && above.at(-1)?.keepsCells
  const isAnew = own?.keepsCells && isAlignedAnew(above, line, own)
  if (isNewRow || (own?.keepsCells && !isAnew)) line.keepsCells = true
  if (own?.tail) line.tail = own.tail
  const model = own && !lostItsParagraph(own, gap) ? { ...own, keepsCells: line.keepsCells } : undefined
  if (model?.written === text && !isAnew) line.text = model.text
  else {
    const known = model ? inColumnsOf(model, text) : isNewRow ? inTableAbove(above, text) : null
    if (known !== null) line.text = known
    else if (isNewFirst(above, text, below)) line.text = inColumnsBelow(below, text)
    else if (CONTAINED.test(text)) line.text = inColumnsAbove(above, text)
  }
  return line
}

/** Every line of the text has its place in these. */
export function layOut(given: readonly ISourceLine[], written: readonly ISourceLine[]): ILine[] {
  const pairs = pair(given, written)
  let at = 0
  const linesUpTo = (own?: ISourceLine) => {
    let lines = ''
    for (; at < given.length && given[at] !== own; at++) lines += `${given[at]!.gap}${given[at]!.text}\n`
    at += 1
    return lines
  }
  const lines = written.map(({ text, gap }, index): ILine => {
    const own = pairs[index]
    const usual = { written: text, writtenGap: gap }
    return own ? { text: own.text, gap: linesUpTo(own) + own.gap, ...usual } : { text: null, gap, ...usual }
  })
  const tail = linesUpTo()
  const last = lines.at(-1)
  if (last && tail) last.tail = tail
  markTables(lines)
  return lines
}

/** Tables in which only the line under the header looks otherwise are aligned all the same. */
function markTables(lines: readonly ILine[]): void {
  for (let rule = 1; rule < lines.length; rule++) {
    if (!isRule(prefixOf(lines[rule]!.written).rest)) continue
    let end = rule + 1
    while (lines[end]?.writtenGap === '' && prefixOf(lines[end]!.written).rest.startsWith('|')) end += 1
    const table = lines.slice(rule - 1, end)
    if (table.some(({ text, written }, index) => index !== 1 && text !== written))
      for (const line of table) line.keepsCells = true
    rule = end
  }
}
