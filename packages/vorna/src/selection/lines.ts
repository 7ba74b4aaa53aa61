/**
 * The lines of a text as they are seen, and the places on them. The browser's own go by all that is in the page: they
 * stop in pictures and previews, and a hidden address is as good as any word.
 */
import type { Content } from '../block/base/content'
import { CLASS_NAMES } from '../config'
import type { IRange } from '../types'
import { isElement } from '../utils'
import { getNodeAndOffset, getTextContent, PREVIEW_CLASSES } from './dom'
import { type ISeen, isThing, LETTERS } from './seenText'

/** Letters that stand together on a line, a thing, or the break that ends the line. */
interface IPart extends ISeen {
  rect: DOMRect
  /** The text that holds the letters, and where it begins. */
  letters?: ILeaf<Text>
}
export interface ISeenLine extends IRange {
  parts: readonly IPart[]
}

interface IPoint {
  x: number
  y: number
}

interface ILeaf<T extends Node = Node> extends IRange {
  node: T
}

/** So much of a text is measured first, on either side of a place: a line, and the addresses that are hidden in it. */
const REACH = 1000

const lengthOf = (node: Node) => (node instanceof Text ? node.length : getTextContent(node, PREVIEW_CLASSES).length)

/** The texts and pictures of a part of what an element shows, and where each stands in the source. */
function* leavesIn(element: Node, part: IRange, place = 0): Generator<ILeaf> {
  let start = place
  for (let node = element.firstChild; node; node = node.nextSibling) {
    const end = start + lengthOf(node)
    if (start < end && start < part.end && part.start < end) {
      const isLeaf = !isElement(node) || node.classList.contains(CLASS_NAMES.VN_INLINE_IMAGE)
      if (isLeaf) yield { node, start, end }
      else yield* leavesIn(node, part, start)
    }
    start = end
  }
}

function rangeIn({ node, start }: ILeaf, from: number, to: number): Range {
  const range = document.createRange()
  range.setStart(node, from - start)
  range.setEnd(node, to - start)
  return range
}
const rectsOf = (leaf: ILeaf, from: number, to: number) => rangeIn(leaf, from, to).getClientRects()

/** Letters line by line. The blank at which code wraps is not shown: to the keys it is the break that ends its line. */
function* linesOf(leaf: ILeaf<Text>, piece: ISeen, start: number, end: number): Generator<IPart> {
  const text = piece.text.slice(start - piece.start, end - piece.start)
  const isCode = leaf.node.parentElement?.hasAttribute('data-single-blanks')
  const isGone = (place: number) => text.charAt(place - start) === ' ' && !rectsOf(leaf, place, place + 1)[0]?.width
  const gone = isCode ? [start, end - 1].find(isGone) : undefined
  const before = gone && rectsOf(leaf, gone - 1, gone)[0]
  if (gone && before) {
    if (start < gone) yield* linesOf(leaf, piece, start, gone)
    yield { start: gone, end: gone + 1, text: '\n', rect: new DOMRect(before.right, before.top, 0, before.height) }
    if (gone + 1 < end) yield* linesOf(leaf, piece, gone + 1, end)
    return
  }
  const rects = rectsOf(leaf, start, end)
  const feed = text.indexOf('\n')
  const letter = LETTERS.segment(text).containing(feed < 0 ? text.length >> 1 : feed)
  const middle = letter ? start + (letter.index || letter.segment.length) : end
  if (middle < end && (rects.length > 1 || feed >= 0)) {
    yield* linesOf(leaf, piece, start, middle)
    yield* linesOf(leaf, piece, middle, end)
  } else if (rects[0]) {
    yield { start, end, text, rect: rects[0], letters: leaf }
  }
}

/** Of a thing, the widest element that stands for a part of its source, line by line: all others are hidden. */
function boxesOf(content: Node, leaves: readonly ILeaf[], { start, end }: IRange): DOMRect[] {
  const whole = (node: Node): Node => {
    const { parentNode } = node
    return parentNode && parentNode !== content && lengthOf(parentNode) <= end - start ? whole(parentNode) : node
  }
  const shown = leaves.map((leaf) => {
    const isPart = leaf.start < start || end < leaf.end
    const node = isPart ? leaf.node : whole(leaf.node)
    return isElement(node) ? node : rangeIn(leaf, Math.max(start, leaf.start), Math.min(end, leaf.end))
  })
  const sizes = shown.map((each) => ({ each, size: each.getBoundingClientRect() }))
  const [widest] = sizes.toSorted(({ size: a }, { size: b }) => b.width - a.width || b.height - a.height)
  const rects = [...(widest?.each.getClientRects() ?? [])]
  return rects.length > 0 ? rects : [new DOMRect()]
}

/** What is seen of a part of a text, and where. */
function partsIn(content: Content, { start, end }: IRange, caret: number): IPart[] {
  const { domNode, text } = content
  const leaves = [...leavesIn(domNode, { start, end })]
  const parts = content
    .seenBetween(start, end, caret, 'arrows')
    .flatMap((piece): IPart[] => {
      const own = leaves.filter((leaf) => leaf.start < piece.end && piece.start < leaf.end)
      if (isThing(piece)) return boxesOf(domNode, own, piece).map((rect) => ({ ...piece, rect }))
      return own
        .filter(isText)
        .flatMap((leaf) => [...linesOf(leaf, piece, Math.max(leaf.start, piece.start), Math.min(leaf.end, piece.end))])
    })
    .filter(({ rect, text }) => rect.width > 0 || !text.trim())
  const last = parts.at(-1)
  // A break that ends the text opens a line in which nothing is seen yet.
  if (end === text.length && last?.text === '\n')
    parts.push({ start: end, end, text: '', rect: new DOMRect(last.rect.left, last.rect.bottom, 0, last.rect.height) })
  return parts
}

const isText = (leaf: ILeaf): leaf is ILeaf<Text> => leaf.node instanceof Text

/** A small number stands high in its line, and a fraction reaches into the one above. */
function isBeside({ rect: one }: IPart, { rect: other }: IPart): boolean {
  const [small, large] = one.height < other.height ? [one, other] : [other, one]
  const middle = small.top + small.height / 2
  return large.top <= middle && middle <= large.bottom
}

/**
 * What is hidden at either end of it belongs to the line: who goes there writes outside of its last format. Only the marker
 * of a heading stands before its first place.
 */
function lineAround(parts: readonly IPart[], found: IPart, { text, wordsOffset }: Content): ISeenLine {
  const isOnLine = (part: IPart) => isBeside(part, found)
  const [first, last] = [parts.findIndex(isOnLine), parts.findLastIndex(isOnLine)]
  const end =
    parts[last]?.text === '\n' ? parts[last].start : last === parts.length - 1 ? text.length : (parts[last]?.end ?? 0)
  return { parts: parts.filter(isOnLine), start: parts[first - 1]?.end ?? wordsOffset, end }
}

interface IPlace {
  offset: number
  /** Where a line wraps, its end is the start of the next one. */
  isAtLineEnd?: boolean
  /** Where syntax shows. */
  caret?: number
}

/** The line that a place is on, or the one above or below. Null where the text ends. */
export function lineAt(content: Content, place: IPlace, way: -1 | 0 | 1 = 0): ISeenLine | null {
  const { offset, isAtLineEnd = false, caret = -1 } = place
  const { text } = content
  for (let reach = REACH; ; reach *= 8) {
    const range = { start: Math.max(offset - reach, 0), end: Math.min(offset + reach, text.length) }
    const parts = partsIn(content, range, caret)
    const before = parts.findLastIndex((part) => part.start < offset)
    const behind = parts.findIndex((part) => part.end > offset || part.start === offset)
    const own = (isAtLineEnd && before >= 0) || behind < 0 ? before : behind
    const part = parts[own]
    const isOther = (other: IPart) => part !== undefined && !isBeside(other, part)
    const found = way === 0 ? part : way > 0 ? parts.slice(own).find(isOther) : parts.slice(0, own).findLast(isOther)
    const line = found && lineAround(parts, found, content)
    const isWhole = range.start === 0 && range.end === text.length
    // Lines of code can be longer than what was measured.
    const isCut =
      (range.start > 0 && line?.parts[0] === parts[0]) ||
      (range.end < text.length && line?.parts.at(-1) === parts.at(-1))
    if (isWhole || (line && !isCut)) return line ?? null
  }
}

const RTL = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

type Shown = Pick<IPart, 'start' | 'end' | 'text' | 'rect'>

const nearest = <T extends Shown>(shown: readonly T[], x: number): T | undefined => {
  const distance = ({ rect: { left, right } }: Shown) => Math.max(left - x, x - right, 0)
  return shown.reduce<T | undefined>((best, one) => (best && distance(best) <= distance(one) ? best : one), undefined)
}

/** The letter or the thing on a line that is next to a column. */
function letterOn({ parts }: ISeenLine, x: number): Shown | undefined {
  const part = nearest(parts, x)
  return part?.letters ? (nearest(lettersOf(part, part.letters), x) ?? part) : part
}

/** The place on a line that is next to a column. */
export function placeOn(line: ISeenLine, x: number, isRTL: boolean): number {
  const letter = letterOn(line, x)
  if (!letter) return line.end
  const isBefore = x < letter.rect.left
  // Between two parts, as in the margins of code, it is the letter beside.
  const isOutside = line.parts.every(({ rect }) => (isBefore ? x < rect.left : x > rect.right))
  if (isOutside) return isBefore !== isRTL ? line.start : line.end
  const isBehind = x > letter.rect.left + letter.rect.width / 2
  return isBehind !== RTL.test(letter.text) && letter.text !== '\n' ? letter.end : letter.start
}

const lettersOf = ({ start, text, rect }: IPart, leaf: ILeaf<Text>): Shown[] =>
  Array.from(LETTERS.segment(text), ({ segment, index }) => {
    const [from, to] = [start + index, start + index + segment.length]
    return { start: from, end: to, text: segment, rect: rectsOf(leaf, from, to)[0] ?? rect }
  })

/** What is seen next to a point, near a place that the page has found there, and how far it is. */
function partNear(content: Content, offset: number, { x, y }: IPoint, caret = -1) {
  const range = { start: Math.max(offset - REACH, 0), end: Math.min(offset + REACH, content.text.length) }
  const parts = partsIn(content, range, caret)
  const distance = ({ rect }: IPart) =>
    1000 * Math.max(rect.top - y, y - rect.bottom, 0) + Math.max(rect.left - x, x - rect.right, 0)
  const part = parts.toSorted((a, b) => distance(a) - distance(b))[0]
  return part && { part, line: lineAround(parts, part, content), isOn: distance(part) === 0 }
}

/** The place that is seen next to a point. */
export function placeNear(content: Content, offset: number, point: IPoint, caret?: number): number {
  const near = partNear(content, offset, point, caret)
  if (!near) return offset
  // On a letter the page knows best, also where words that are read to the left stand among others.
  const { part, line, isOn } = near
  const isOnLetter = part.letters && isOn && part.start <= offset && offset <= part.end
  return isOnLetter ? offset : placeOn(line, point.x, content.isRTL)
}

/** The letter or the thing that is seen next to a point. None behind the last one of a line: there it is empty. */
export function letterNear(content: Content, offset: number, point: IPoint, caret?: number): IRange {
  const line = partNear(content, offset, point, caret)?.line
  const letter = line && letterOn(line, point.x)
  if (!letter) return { start: offset, end: offset }
  const { left, right } = letter.rect
  const isBehind = (point.x < left || right < point.x) && placeOn(line, point.x, content.isRTL) === line.end
  return isBehind ? { start: line.end, end: line.end } : letter
}

/**
 * Where a line wraps, its end and the start of the next one are one place of the text: only the page tells them apart.
 */
export function chooseLine(content: Content, isAtLineEnd: boolean) {
  const selection = document.getSelection()
  const cursor = content.getCursor()
  if (!selection || !cursor?.isCollapsed) return
  const { offset } = cursor.focus
  if (isAtLineEnd) {
    selection.modify('move', 'backward', 'character')
    selection.modify('move', 'forward', 'lineboundary')
    if (content.getCursor()?.focus.offset !== offset) content.setCursor(offset, offset)
  } else {
    const next = getNodeAndOffset(content.domNode, offset + 1)
    if (next.node instanceof Text && next.offset === 1) selection.collapse(next.node, 0)
  }
}
