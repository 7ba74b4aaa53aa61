/**
 * Between the page and the text. A position in a content is an offset into its Markdown text, in UTF-16
 * units; a position in the page is a node and an offset. The rendered element holds the text character for
 * character, apart from typeset previews, which count as nothing, and inline images, which count as their
 * source.
 */
import { CLASS_NAMES } from '../config'
import type { IFloatReference } from '../types'
import { elementOf, isContentDOM, isElement } from '../utils'
import { firstIndex } from '../utils/firstIndex'

/** The elements that add nothing to a content's text. */
export const PREVIEW_CLASSES: readonly string[] = [CLASS_NAMES.VN_MATH_RENDER, CLASS_NAMES.VN_RUBY_RENDER]
export const PREVIEW_SELECTOR = PREVIEW_CLASSES.map((name) => `.${name}`).join(',')
const IMAGE_SELECTOR = `.${CLASS_NAMES.VN_INLINE_IMAGE}`
/** Looked for one by one: a list of selectors takes the browser ten times as long. */
const UNLIKE_TEXT = [...PREVIEW_CLASSES, CLASS_NAMES.VN_INLINE_IMAGE].map((name) => `.${name}`)

export interface IPagePosition {
  node: Node
  offset: number
}

/** Of a long list the page has not laid out what has just come into view, and would find no text there. */
export function positionFromPoint(x: number, y: number): CaretPosition | null {
  const item = document.elementFromPoint(x, y)?.closest<HTMLElement>('.vn-long-list > li')
  const isSkipped = item?.firstElementChild?.checkVisibility({ contentVisibilityAuto: true }) === false
  if (!item || !isSkipped) return document.caretPositionFromPoint(x, y)
  item.style.contentVisibility = 'visible'
  const position = document.caretPositionFromPoint(x, y)
  item.style.removeProperty('content-visibility')
  return position
}

/** What a node adds to the Markdown text of its content. The one reader of an element's text. */
export function getTextContent(node: Node, excluded: readonly string[] = []): string {
  if (!isElement(node) || excluded.length === 0) return node.textContent ?? ''
  if (excluded.some((name) => node.classList.contains(name))) return ''
  if (node.classList.contains(CLASS_NAMES.VN_INLINE_IMAGE)) return node.getAttribute('data-raw') ?? ''
  // Most elements hold neither, and a long text is read at each key.
  if (!UNLIKE_TEXT.some((selector) => node.querySelector(selector))) return node.textContent ?? ''
  let text = ''
  for (let child = node.firstChild; child; child = child.nextSibling) text += getTextContent(child, excluded)
  return text
}

const lengthOf = (node: Node) => getTextContent(node, PREVIEW_CLASSES).length

/** The offset of a node's start in its content's text. */
export function getOffsetOfParagraph(node: Node, content: Node): number {
  if (node === content) return 0
  const before = document.createRange()
  before.setStart(content, 0)
  before.setEndBefore(node)
  let offset = before.toString().length
  // One by one only what is not there as it is written: a long text has thousands of elements.
  if (!isElement(content)) return offset
  const isBehind = (element: Element) => before.comparePoint(element, element.childNodes.length) !== 0
  for (const selector of UNLIKE_TEXT) {
    const unlike = [...content.querySelectorAll(selector)]
    for (const element of unlike.slice(0, firstIndex(unlike, isBehind)))
      offset += lengthOf(element) - (element.textContent?.length ?? 0)
  }
  return offset
}

/**
 * The place that was looked up last, by its content, which may be gone tomorrow. At each key a dozen questions are asked
 * about the same one.
 */
let known = new WeakMap<Node, IPagePosition & { place: number }>()
const forget = () => {
  known = new WeakMap()
}
let changes: MutationObserver | undefined

/** The text offset of a page position. */
export function getOffsetOfPosition(position: IPagePosition, content: Node): number {
  changes ??= new MutationObserver(forget)
  if (changes.takeRecords().length > 0) forget()
  const last = known.get(content)
  if (last?.node === position.node && last.offset === position.offset) return last.place
  if (!last) {
    changes.disconnect()
    changes.observe(content, { subtree: true, childList: true, characterData: true, attributeFilter: ['data-raw'] })
  }
  const place = findOffset(position, content)
  known = new WeakMap([[content, { ...position, place }]])
  return place
}

function findOffset({ node, offset }: IPagePosition, content: Node): number {
  const element = elementOf(node)

  // A preview has no text of its own: whatever lies in it lies behind its source.
  const preview = element?.closest(PREVIEW_SELECTOR)
  if (preview && content.contains(preview)) return getOffsetOfParagraph(preview, content) + lengthOf(preview)

  // An image is one character wide to the caret: a position in it is before or after the place of its picture.
  const image = element?.closest(IMAGE_SELECTOR)
  if (image && content.contains(image)) {
    const start = getOffsetOfParagraph(image, content)
    const picture = image.querySelector(`.${CLASS_NAMES.VN_IMAGE_CONTAINER}`)
    const range = document.createRange()
    range.setStart(node, offset)
    const isAfter = picture !== null && range.comparePoint(picture, 0) < 0
    return isAfter ? start + lengthOf(image) : start
  }

  if (!isElement(node)) return getOffsetOfParagraph(node, content) + offset
  let text = getOffsetOfParagraph(node, content)
  for (let index = 0; index < offset; index++) {
    const child = node.childNodes[index]
    if (child) text += lengthOf(child)
  }
  return text
}

/** The page position of a text offset in a content's element, or in a node inside it. */
export function getNodeAndOffset(node: Node, offset: number): IPagePosition {
  if (!isElement(node)) return { node, offset }

  let start = 0
  for (let child = node.firstChild; child; child = child.nextSibling) {
    const text = getTextContent(child, PREVIEW_CLASSES)
    const end = start + text.length
    // On a border the earlier node has the caret, but after a line break it stands on the next line.
    const isLineFeed =
      child !== node.lastChild && (text === '\n' || (text.endsWith('\n') && isLines(child)) || endsLine(child))
    if (isLineFeed ? end > offset : end >= offset) {
      if (isElement(child) && child.matches(IMAGE_SELECTOR)) {
        // Inside its source there is nowhere to stand: the browser would start the document with the next letter.
        return besideImage(child, offset > start)
      }
      if (isElement(child) && child.matches('.vn-opened-line'))
        return { node, offset: [...node.childNodes].indexOf(child) }
      return getNodeAndOffset(child, offset - start)
    }
    start = end
  }
  return { node, offset: getLegalOffset(node, offset) }
}

/** A "<br>" in the text, with the break that it makes behind its source. */
const endsLine = (node: Node) => node.firstChild !== null && node.lastChild?.nodeName === 'BR'

/** Some lines of code, which have an element of their own. */
const isLines = (node: Node) => isElement(node) && node.classList.contains('vn-code-lines')

/** Nothing can be typed inside an image's element, so the caret stands in the text beside it. */
function besideImage(image: Element, isAfter: boolean): IPagePosition {
  const next = image.nextSibling
  const isPlace = next && !(isElement(next) && next.matches(`br, ${IMAGE_SELECTOR}`))
  if (isAfter && isPlace) return { node: next, offset: 0 }
  const parent = image.parentNode ?? image
  const index = [...parent.childNodes].indexOf(image)
  return { node: parent, offset: isAfter ? index + 1 : index }
}

/** The offset as the page accepts it for that node. */
export function getLegalOffset(node: Node | null | undefined, offset: number): number {
  if (!node || !Number.isFinite(offset) || offset < 0) return 0
  return Math.min(offset, node instanceof CharacterData ? node.length : node.childNodes.length)
}

/** The content's element at or above a node. */
export function findContentDOM(node: Node | null | undefined): HTMLElement | null {
  for (let at = node; at; at = at.parentNode) if (isContentDOM(at)) return at
  return null
}

/** The element at the anchor of the page's selection. */
export function getSelectionStart(): Element | null {
  return elementOf(document.getSelection()?.anchorNode)
}

/** A rectangle of the page's selection: the last one with `preferEnd`, else the first. */
export function getCursorCoords(preferEnd = false): DOMRect | null {
  const selection = document.getSelection()
  return selection && selection.rangeCount > 0 ? coordsOf(selection.getRangeAt(0), preferEnd) : null
}

/** The end of the page's selection that keys move. */
export function getFocusCoords(preferEnd = false): DOMRect | null {
  const { focusNode, focusOffset = 0 } = document.getSelection() ?? {}
  if (!focusNode) return null
  const range = document.createRange()
  range.setStart(focusNode, focusOffset)
  range.collapse(true)
  return coordsOf(range, preferEnd)
}

function coordsOf(range: Range, preferEnd: boolean): DOMRect | null {
  const rects = [...rectsAtEdge(range, preferEnd)]
  // Syntax that is hidden has rectangles too, beside the line and without a size.
  const shown = rects.filter(({ height }) => height > 0)
  return (shown.length > 0 ? shown : rects).at(preferEnd ? -1 : 0) ?? lineStart(range)
}

/** Of all that is selected only the part in which it starts or ends: thousands of lines would be laid out for it. */
function rectsAtEdge(range: Range, isEnd: boolean): DOMRectList {
  const { startContainer, endContainer, collapsed } = range
  const part = collapsed ? null : partOf(isEnd ? endContainer : startContainer)
  if (part && !(part.contains(startContainer) && part.contains(endContainer))) {
    const edge = range.cloneRange()
    if (isEnd) edge.setStart(part, 0)
    else edge.setEnd(part, part.childNodes.length)
    const rects = edge.getClientRects()
    if (rects.length > 0) return rects
  }
  return range.getClientRects()
}

/** A content, or the piece of a long one, that a node lies in. */
function partOf(node: Node): HTMLElement | null {
  const element = elementOf(node)
  return element?.closest<HTMLElement>('.vn-code-lines') ?? findContentDOM(node)
}

/** A caret behind a line feed, or in an empty element, has no rectangle of its own. */
function lineStart({ startContainer, startOffset }: Range): DOMRect | null {
  const element = elementOf(startContainer)
  const next = rectAfter(startContainer, startOffset) ?? element?.getClientRects()[0]
  return next ? new DOMRect(next.left, next.top, 0, next.height) : null
}

/**
 * The first rectangle of what follows in the same content, or the first of a kind. It is looked for piece by piece: all of
 * a long text would be laid out for it.
 */
export function rectAfter(node: Node, offset: number, isWanted = (_: DOMRect) => true): DOMRect | undefined {
  const content = partOf(node)
  const piece = document.createRange()
  piece.setStart(node, offset)
  for (let at: Node | null = node; at && content?.contains(at); ) {
    piece.setEnd(at, at instanceof CharacterData ? at.length : at.childNodes.length)
    const found = [...piece.getClientRects()].find(isWanted)
    if (found) return found
    while (at && at !== content && !at.nextSibling) at = at.parentNode
    at = at === content ? null : (at?.nextSibling ?? null)
    if (at) piece.setStartBefore(at)
  }
}

/** The number of visual lines above and below the caret's line. Styles tell lengths as they are before the zoom. */
export function getCursorYOffset(paragraph: Element): { topOffset: number; bottomOffset: number } {
  const caret = getCursorCoords()
  if (!caret) return { topOffset: 0, bottomOffset: 0 }
  const { top, height } = paragraph.getBoundingClientRect()
  const lineHeight = Number.parseFloat(getComputedStyle(paragraph).lineHeight) * paragraph.currentCSSZoom
  return {
    topOffset: Math.floor((caret.top - top) / lineHeight),
    bottomOffset: Math.round((top + height - lineHeight - caret.top) / lineHeight),
  }
}

/** What a floating tool is placed against: a rectangle of this moment that scrolls along with its text. */
export function getRectReference(rect: DOMRect, text: Element): IFloatReference {
  const { x, y } = text.getBoundingClientRect()
  const getBoundingClientRect = () => {
    const now = text.getBoundingClientRect()
    return text.isConnected ? new DOMRect(rect.x + now.x - x, rect.y + now.y - y, rect.width, rect.height) : rect
  }
  return { getBoundingClientRect, clientWidth: rect.width, clientHeight: rect.height, contextElement: text }
}

/** The same for the caret, or the beginning of what is selected. */
export function getCursorReference(): IFloatReference | null {
  const rect = getCursorCoords()
  const text = findContentDOM(document.getSelection()?.anchorNode)
  return rect && text && getRectReference(rect, text)
}
