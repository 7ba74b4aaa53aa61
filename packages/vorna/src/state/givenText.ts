/**
 * The writer knows one layout for every block; a file has its author's: other indents, text right under a heading,
 * lists with empty lines here and there. This carries the author's layout along while the document is edited, so
 * that a saved file differs from its last version in what was changed.
 *
 * Where the writer says something otherwise, and not only with other white space around it, its own signs stand:
 * the numbers of lists, the padding of tables, fences, the marks of a heading. Several empty lines become one.
 */

import { isEqual } from 'es-toolkit'
import type { IBlockState } from '../types'
import { getFrontMatterInfo } from './dialect/frontMatter'
import {
  areLikeItems,
  CONTAINED,
  edited,
  holdsText,
  type ILine,
  isCloseItem,
  isEndOf,
  isItem,
  isNewFirst,
  isNextList,
  joinsList,
  layOut,
  placesIn,
  sourceLines,
} from './givenLines'

type Read = (markdown: string) => readonly IBlockState[]

/** After an empty line these begin a block; a heading does so anywhere. */
const BLOCK_START = /^(?!\d{1,9}[.)](?:[ \t]|$))[\p{L}\d#|![<>]/u
const HEADING = /^#{1,6} /

/** Whether the text can be read from this line on as if nothing stood before it. */
function isStart(lines: readonly ILine[], index: number): boolean {
  const { gap, text, written } = lines[index]!
  if (index === 0) return true
  // What is read behind a fence that the text lacks is still code there.
  if (text === null || lines[index - 1]!.text === null || holdsText(gap)) return false
  if (HEADING.test(text) && HEADING.test(written)) return true
  return BLOCK_START.test(text) && BLOCK_START.test(written) && /(?:^|\n)[ \t]*\n/.test(gap)
}

const ITEM_START = /^ {0,3}(?:[-+*]|\d{1,9}[.)])[ \t]/

/** The same for an item of an outermost list, as long as the item before it is read too. */
function isItemStart(lines: readonly ILine[], index: number): boolean {
  const { gap, text, written } = lines[index]!
  return (
    text !== null &&
    !holdsText(gap) &&
    ITEM_START.test(text) &&
    /^\S/.test(written) &&
    CONTAINED.test(lines[index - 1]!.written)
  )
}

function textOf(lines: readonly ILine[]): string {
  let text = ''
  for (const { gap, text: own, tail = '' } of lines) text += own === null ? tail : `${gap}${own}\n${tail}`
  return text
}

function writtenOf(lines: readonly ILine[]): string {
  let text = ''
  for (const line of lines) text += `${line.writtenGap}${line.written}\n`
  return text
}

/**
 * Whether two texts differ in nothing but what layout alone decides. An edit may just have made front matter of lines
 * that were not meant as such: it is some where the writer's text begins with it.
 */
function isSameText(one: string, written: string, read: Read): boolean {
  const start = getFrontMatterInfo(written).token ? '' : '\n'
  return saysSame(read(start + one), read(start + written))
}

function saysSame(one: readonly IBlockState[], other: readonly IBlockState[]): boolean {
  return one.length === other.length && one.every((state, index) => isSameBlock(state, other[index]!))
}

function isSameBlock(one: IBlockState, other: IBlockState): boolean {
  if (one.name !== other.name) return false
  if ('children' in one) {
    if (!('children' in other) || !saysSame(one.children, other.children)) return false
  } else if ('children' in other || wordsOf(one) !== wordsOf(other)) return false
  return isEqual(meaningOf(one), meaningOf(other))
}

/** Hanging indents say nothing, and all marks make the same break. */
function wordsOf({ name, text }: Extract<IBlockState, { text: string }>): string {
  if (name === 'thematic-break') return ''
  return name === 'paragraph' ? text.replace(/^[ \t]+/gm, '') : text
}

function meaningOf(state: IBlockState): unknown {
  if (!('meta' in state)) return null
  if (state.name === 'code-block') return state.meta.lang
  return 'loose' in state.meta ? { ...state.meta, loose: null } : state.meta
}

/** Such a gap holds empty paragraphs. */
const isMoreThanOne = (gap: string) => gap.indexOf('\n') !== gap.lastIndexOf('\n')

const writtenSize = ({ writtenGap, written }: ILine) => writtenGap.length + written.length + 1
const textSize = ({ gap, text, tail = '' }: ILine) => tail.length + (text === null ? 0 : gap.length + text.length + 1)

/** Behind an edit that took the last lines away there are none. */
function setBack(lines: ILine[], start: number, end: number): void {
  for (let index = Math.max(start, 0); index < Math.min(end, lines.length); index++) {
    const { written, writtenGap } = lines[index]!
    lines[index] = { text: written, gap: writtenGap, written, writtenGap }
  }
}

function addFences(lines: ILine[], start: number, end: number): void {
  for (let index = start; index < end; index++) {
    const line = lines[index]!
    if (line.text === null) lines[index] = { ...line, text: line.written, gap: line.writtenGap }
  }
}

/** How many lines above an edit may be read again, and above each of many. */
const MAX_STRETCH = 4000
const MAX_STRETCH_OF_MANY = 200

/** Compared in long pieces first: engines do that many times faster than letter by letter. */
const STEPS = [65_536, 4096, 256, 16, 1]

function sharedStart(one: string, other: string): number {
  let length = 0
  for (const step of STEPS) {
    const most = Math.min(one.length, other.length) - step
    while (length <= most && one.slice(length, length + step) === other.slice(length, length + step)) length += step
  }
  return length
}

function sharedEnd(one: string, other: string, most: number): number {
  let length = 0
  for (const step of STEPS) {
    const piece = (text: string) => text.slice(text.length - length - step, text.length - length)
    while (length <= most - step && piece(one) === piece(other)) length += step
  }
  return length
}

/**
 * A text with what the writer makes of its document. An edit makes another one (`after`), so that whoever takes it
 * back has the old one still. The empty lines at the end are the writer's.
 */
export class GivenText {
  readonly text: string
  /** All lines, each with its newline. */
  readonly #body: string

  /** Without `keepsColumns`, lists, quotes and footnotes are laid out as the writer does it. */
  static of(given: string, written: string, read: Read, keepsColumns = true): GivenText {
    const lines = layOut(sourceLines(given), sourceLines(written))
    if (keepsColumns) {
      const length = lines.reduce((sum, line) => sum + textSize(line), 0)
      return new GivenText(lines, written, read, given.length < length ? `${given}\n` : given.slice(0, length))
    }
    for (const [index, line] of lines.entries()) {
      if (line.tail || holdsText(line.gap)) setBack(lines, index, index + 1)
      else if (CONTAINED.test(line.written)) line.text = line.written
    }
    const isRight = () => isSameText(textOf(lines), given, read)
    if (!isRight()) {
      for (let index = 0; index < lines.length; index++)
        if (isStart(lines, index)) settle(lines, index, index + 1, read)
      if (!isRight()) setBack(lines, 0, lines.length)
    }
    return new GivenText(lines, written, read)
  }

  private constructor(
    private readonly lines: readonly ILine[],
    readonly written: string,
    private readonly read: Read,
    body = textOf(lines),
  ) {
    this.#body = body
    const end = lines.reduce((left, line) => left - writtenSize(line), written.length)
    this.text = end > 0 ? body + '\n'.repeat(end) : body
  }

  /** The text after an edit, from what the writer makes of the document now. */
  after(written: string): GivenText {
    const before = this.written
    const old = this.lines
    const head = sharedStart(before, written)
    const foot = sharedEnd(before, written, Math.min(before.length, written.length) - head)

    let start = 0
    let writtenStart = 0
    let textStart = 0
    for (; start < old.length; start++) {
      const end = writtenStart + writtenSize(old[start]!)
      if (end > head) break
      writtenStart = end
      textStart += textSize(old[start]!)
    }
    const goBack = () => {
      start -= 1
      writtenStart -= writtenSize(old[start]!)
      textStart -= textSize(old[start]!)
    }
    // Another block may begin with the same line, such as a fence, and stand there now.
    if (start > 0 && old[start]?.writtenGap === '') goBack()
    // Lines that only the text has belong to what stands above them.
    while (start > 0 && (holdsText(old[start]?.gap ?? '') || old[start - 1]!.tail)) goBack()
    // The line behind the change belongs to it: it may have got other empty lines.
    let end = old.length
    // Empty paragraphs at the end leave empty lines behind the last one.
    let behind = old.reduce((left, line) => left - writtenSize(line), before.length)
    let textEnd = this.#body.length
    while (end > start + 1 && behind + writtenSize(old[end - 1]!) + writtenSize(old[end - 2]!) < foot) {
      end -= 1
      behind += writtenSize(old[end]!)
      textEnd -= textSize(old[end]!)
    }
    const isToEnd = end === old.length
    const changed = sourceLines(written.slice(writtenStart, isToEnd ? undefined : written.length - behind))

    const places = placesIn(old.slice(start, end), changed, start)
    // Empty lines alone are changed by whoever wants them so. Beside other changes, such as a paragraph that makes a
    // list a loose one, those between untouched lines stay.
    const keepsGaps =
      changed.length !== end - start || changed.some(({ text }, at) => text !== old[start + at]?.written)
    /** Between two lines that did not meet before stands what the writer wants. A line cut in two ends as it did. */
    const isBehind = (place: number, index: number): boolean => {
      const above = index > 0 ? places[index - 1] : start - 1
      // Text that was an item does not touch the list below it.
      const isNoItem =
        index > 0 && above !== undefined && !isItem(changed[index - 1]!.text) && isItem(old[above]!.written)
      const [now, before] = [changed[index - 1]?.text, old[place - 1]?.written]
      if (above === undefined) return isEndOf(now!, before)
      // The line that stood above it may have become the end of another.
      return (place === above + 1 || (now !== undefined && isEndOf(before ?? '', now))) && !isNoItem
    }
    /** A heading, and what follows a list, stay as near to what was added above them as to what stood there. */
    const isBelowNew = (place: number, index: number) =>
      index > 0 &&
      places[index - 1] === undefined &&
      (HEADING.test(changed[index]!.text) || areLikeItems(changed[index - 1]!.text, old[place - 1]?.written))
    const lines = old.slice(0, start)
    let nextPlace = start
    for (const [index, line] of changed.entries()) {
      const place = places[index]
      const isNext = place === nextPlace
      nextPlace = place ?? nextPlace
      const own = place === undefined ? undefined : old[place]
      const below = own || holdsText(old[nextPlace]?.gap ?? '') ? undefined : old[nextPlace]
      const next = edited(lines, line, own, below)
      const isSame =
        own?.writtenGap === line.gap ||
        (keepsGaps && own?.written.startsWith(line.text) && !isMoreThanOne(own.writtenGap + line.gap))
      const isJoined = own && own.gap !== line.gap && joinsList(lines, line.text, old, place!)
      const isNear = isBehind(place!, index) || (isNext && isBelowNew(place!, index))
      if (own && isSame && !isJoined && isNear) next.gap = own.gap
      else if (own && holdsText(own.gap)) next.gap += own.gap.replace(/^(?:[ \t>]*\n)+/, '')
      else if (below?.writtenGap === line.gap && isNewFirst(lines, line.text, below)) next.gap = below.gap
      else if (line.gap && isCloseItem(lines, line.text, old, nextPlace)) next.gap = ''
      else if (!line.gap && isNextList(lines, line.text)) next.gap = '\n'
      if (place !== undefined) nextPlace += 1
      lines.push(next)
    }
    const changedEnd = lines.length
    for (const line of old.slice(end)) lines.push(line)
    const isSettled = settle(lines, start, changedEnd, this.read)
    if (!isSettled && changedEnd - start > MANY && !isRight(aroundEdit(lines, start, changedEnd), this.read))
      setBack(lines, start, changedEnd)
    const body = this.#body.slice(0, textStart) + textOf(lines.slice(start, changedEnd)) + this.#body.slice(textEnd)
    return new GivenText(lines, written, this.read, isSettled ? body : undefined)
  }
}

/** So many lines are changed by several edits at once, such as by replacing a word everywhere. */
const MANY = 10

/** The layout must not change what the text says. Where it would, the writer's own one stands. */
function settle(lines: ILine[], start: number, end: number, read: Read, maxStretch = MAX_STRETCH): boolean {
  if (lines.length === 0 || isRight(aroundEdit(lines, start, end), read)) return true
  if (end - start > MANY) {
    let middle = Math.floor((start + end) / 2)
    while (middle < end && !isStart(lines, middle) && !isItemStart(lines, middle)) middle += 1
    if (middle < end) {
      settle(lines, start, middle, read, MAX_STRETCH_OF_MANY)
      settle(lines, middle, end, read, MAX_STRETCH_OF_MANY)
      return false
    }
  }
  let first = Math.min(start, lines.length - 1)
  let last = Math.max(end, first + 1)
  while (last < lines.length && !isStart(lines, last)) last += 1
  while (!isStart(lines, first)) first -= 1
  const nearest = first
  while (!isRight(lines.slice(first, last), read)) {
    // It may have begun inside of something longer, such as code with empty lines.
    if (first === 0 || last - first > maxStretch) {
      const isMended = () => isRight(lines.slice(first, last), read)
      addFences(lines, nearest, last)
      // The lines at both ends may only be the neighbours of the edit.
      if (!isMended()) setBack(lines, start + 1, end - 1)
      if (!isMended()) setBack(lines, ...itemsAround(lines, start + 1, end - 1))
      if (!isMended()) setBack(lines, start, end)
      if (!isMended()) setBack(lines, ...containerAround(lines, start, start + 1))
      if (!isMended()) setBack(lines, ...containerAround(lines, start, end))
      if (!isMended()) setBack(lines, start, last)
      if (!isMended()) setBack(lines, nearest, last)
      return false
    }
    first = Math.max(0, first - (last - first))
    while (!isStart(lines, first)) first -= 1
  }
  return true
}

/** The outermost items in which an edit was made. */
function itemsAround(lines: readonly ILine[], start: number, end: number): [start: number, end: number] {
  const isInItem = (index: number) => /^[ \t]/.test(lines[index]?.written ?? '')
  let [first, last] = [start, end]
  while (isInItem(first)) first -= 1
  while (isInItem(last)) last += 1
  return [first, last]
}

/** How an outermost list, quote or footnote begins its parts: its other lines are indented. */
const OWN_MARK = /^(?:[-+*>]|\d{1,9}[.)]|\[\^)/

/** The list, quote or footnote in which an edit was made, or all from that of its first line to that of its last. */
function containerAround(lines: readonly ILine[], start: number, end: number): [start: number, end: number] {
  const writtenAt = (index: number) => lines[index]?.written ?? ''
  const markOf = (index: number) => OWN_MARK.exec(writtenAt(index))?.[0].at(-1)
  const markAbove = (index: number): string | undefined => {
    for (let at = index; CONTAINED.test(writtenAt(at)); at--) if (markOf(at)) return markOf(at)
    return undefined
  }
  const isIn = (index: number, mark: string | undefined) =>
    mark !== undefined && CONTAINED.test(writtenAt(index)) && (markOf(index) ?? mark) === mark
  let first = start
  const firstMark = markAbove(start)
  for (let index = start; isIn(index, firstMark); index--) if (markOf(index)) first = index
  let last = end
  const lastMark = markAbove(end - 1)
  while (isIn(last, lastMark)) last += 1
  return [first, last]
}

/** The least that can be read by itself: a block, or an item of a long list with its neighbours. */
function aroundEdit(lines: readonly ILine[], start: number, end: number): ILine[] {
  const edge = (from: number, step: 1 | -1): number => {
    let index = from
    while (index > 0 && index < lines.length && !isStart(lines, index) && !isItemStart(lines, index)) index += step
    return index
  }
  const isInList = (index: number) => index < lines.length && !isStart(lines, index)
  const first = edge(Math.min(start, lines.length - 1), -1)
  const last = edge(Math.max(end, first + 1), 1)
  return lines.slice(isInList(first) ? edge(first - 1, -1) : first, isInList(last) ? edge(last + 1, 1) : last)
}

function isRight(lines: readonly ILine[], read: Read): boolean {
  const isWritten = lines.every((line) => line.text === line.written && line.gap === line.writtenGap)
  return isWritten || isSameText(textOf(lines), writtenOf(lines), read)
}
