import type { Content } from '../block/base/content'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'
import {
  getCursorCoords,
  getLegalOffset,
  getNodeAndOffset,
  getOffsetOfPosition,
  PREVIEW_SELECTOR,
  positionFromPoint,
  rectAfter,
} from './dom'
import { revealLine } from './revealCaret'
import { besideThing } from './seenText'

/** Pixels that a caret may stand beside its column without being somewhere else. */
const TOLERANCE = 1

/**
 * The column that Up and Down keep, over shorter lines and from block to block. The page knows one too, but
 * forgets it whenever a text is rendered, and syntax that shows at the caret moves the line away under it.
 */
export class CaretColumn {
  /** From the left edge of the document. */
  private _x: number | null = null
  /** The column of a text's end that Up has left: Down leads back to it. */
  private _way: number | null = null
  /** The offset that the last key found. */
  private _from = 0
  /** The last letter of the line that it found, or for Up the first: it tells later where that line is. */
  private _letter: { content: Content; offset: number } | null = null
  /** Where a line wraps, the caret may stand at its end: the page tells the same of the start of the next one. */
  private _isAtLineEnd = false

  constructor(private readonly _vorna: Vorna) {}

  private get _left(): number {
    return this._vorna.domNode.getBoundingClientRect().left
  }

  /**
   * Before a key moves the caret. No column begins at the end of a text, which mostly is where somebody writes:
   * Up leads to the end of the text before (and Down back again), Down to the start of the next one. The first letter of a
   * table stands a little to the right of those above and below.
   */
  begin(event: KeyboardEvent, content: Content, offset: number) {
    this._from = offset
    this._letter = isVertical(event) ? letterAtEdge(event, content, this._isAtLineEnd) : null
    if (!isVertical(event)) this.end(event.key === 'End')
    else if (this._x !== null || isAtWrap(content, offset)) return
    else if (offset === 0 && content.closestBlock('table.cell')?.columnOffset === 0) this._x = 0
    else if (offset < content.text.length) this._x = this._here()
    else if (event.key === 'ArrowUp') this._way ??= this._here()
    else this._x = this._way
  }

  private _here(): number {
    return (getCursorCoords()?.left ?? this._left) - this._left
  }

  /** Where a page key, which looks for its line itself, finds the column. */
  reach(content: Content, offset: number): number {
    if (offset < content.text.length) this._x ??= this._here()
    return this._left + (this._x ?? this._here())
  }

  /** A click chooses another column. */
  end(isAtLineEnd = true) {
    this._x = null
    this._way = null
    this._isAtLineEnd = isAtLineEnd
  }

  /** After the page has moved the caret to another line of a text. */
  correct(event: KeyboardEvent, content: Content, at: number) {
    const caret = this._x !== null && isVertical(event) ? getCursorCoords() : null
    if (!caret || this._x === null || Math.abs(caret.left - this._left - this._x) <= TOLERANCE) return
    // Where there is nothing but an emoji or a formula, the page would look for letters on another line.
    const isInThing = besideThing(content, at, this._from) < at
    const offset = isInThing || isAtWrap(content, at) ? null : this._offsetOn(content, caret)
    // Images and hidden syntax can make lines that only the page sees: the caret must get past them.
    const isOnItsWay = offset !== null && (event.key === 'ArrowUp' ? offset < this._from : offset > this._from)
    if (!isOnItsWay) return
    const { node, offset: place } = getNodeAndOffset(content.domNode, offset)
    document.getSelection()?.collapse(node, getLegalOffset(node, place))
  }

  /**
   * Syntax hides on the line that the caret leaves and shows where it arrives, and the words between the lines move: who
   * pressed Down could stand at the end of the line where he was. Answers whether the caret had to go on.
   */
  leaveLine({ key }: KeyboardEvent, content: Content): boolean {
    const isDown = key === 'ArrowDown'
    const left = this._letter?.content === content ? lineOf(content, this._letter.offset) : null
    const caret = left && getCursorCoords(isDown)
    const selection = document.getSelection()
    if (!caret || !selection?.focusNode || Math.abs(caret.top - left.top) > caret.height / 2) {
      this._letter = null
      return false
    }
    if (isDown && this.keepLineStart(content)) return true
    const { focusNode, focusOffset } = selection
    selection.modify('move', isDown ? 'forward' : 'backward', 'line')
    if (content.domNode.contains(selection.focusNode)) return true
    selection.collapse(focusNode, focusOffset)
    return false
  }

  /**
   * Between two elements the caret stands in the earlier one, which may end on the line above. Answers whether it had to
   * go on to the later one.
   */
  keepLineStart(content: Content): boolean {
    const selection = document.getSelection()
    const { focusNode, focusOffset = 0, isCollapsed } = selection ?? {}
    if (!isCollapsed || !(focusNode instanceof Text) || focusOffset < focusNode.length) return false
    if (!isAtWrap(content, content.text.length)) return false
    const texts = document.createTreeWalker(content.domNode, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
      if (!isElement(node)) return NodeFilter.FILTER_ACCEPT
      return node.matches(PREVIEW_SELECTOR) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
    })
    texts.currentNode = focusNode
    const next = texts.nextNode()
    if (next) selection?.collapse(next, 0)
    return next !== null
  }

  /** Where the caret arrives in a text above or below, or null without a column. */
  find(content: Content, isAbove: boolean): number | null {
    if (this._x === null) return null
    content.scrollPage?.reveal(content)
    const { node, offset } = getNodeAndOffset(content.domNode, isAbove ? content.text.length : 0)
    const edge = document.createRange()
    edge.setStart(node, getLegalOffset(node, offset))
    const line = edge.getClientRects()[0]
    if (!line) return null
    // The page finds nothing at places that are out of view.
    const isMoved = revealLine(this._vorna.domNode, line)
    const found = this._offsetOn(content, isMoved ? (edge.getClientRects()[0] ?? line) : line)
    // The marker of an empty heading is not hidden.
    return found === null ? null : Math.max(found, content.wordsOffset)
  }

  private _offsetOn(content: Content, { top, height }: DOMRect): number | null {
    const { domNode } = content
    const { left, right } = domNode.getBoundingClientRect()
    const x = Math.min(Math.max(this._left + (this._x ?? 0), left), right - 1)
    const position = positionFromPoint(x, top + height / 2)
    if (!position || !domNode.contains(position.offsetNode)) return null
    const offset = getOffsetOfPosition({ node: position.offsetNode, offset: position.offset }, domNode)
    return besideThing(content, offset, this._from)
  }
}

function letterAtEdge(
  { key }: KeyboardEvent,
  content: Content,
  isAtLineEnd: boolean,
): { content: Content; offset: number } | null {
  const { domNode } = content
  const isDown = key === 'ArrowDown'
  const caret = getCursorCoords(!isAtLineEnd)
  if (!caret) return null
  const { left, right } = domNode.getBoundingClientRect()
  const position = positionFromPoint(isDown ? Math.min(right, innerWidth) - 1 : left + 1, caret.top + caret.height / 2)
  if (!position || !domNode.contains(position.offsetNode)) return null
  const offset = getOffsetOfPosition({ node: position.offsetNode, offset: position.offset }, domNode)
  return { content, offset: isDown ? offset - 1 : offset }
}

function lineOf({ domNode }: Content, letter: number): DOMRect | null {
  const range = document.createRange()
  const start = getNodeAndOffset(domNode, Math.max(letter, 0))
  const end = getNodeAndOffset(domNode, letter + 1)
  range.setStart(start.node, getLegalOffset(start.node, start.offset))
  range.setEnd(end.node, getLegalOffset(end.node, end.offset))
  return [...range.getClientRects()].findLast(({ width }) => width > 0) ?? null
}

/** Where a line wraps only the page knows whether the caret ends that line or begins the next. */
export function isAtWrap({ text }: Content, offset: number): boolean {
  const caret = getCursorCoords()
  const { focusNode, focusOffset = 0 } = document.getSelection() ?? {}
  if (!caret || !focusNode || text[offset] === '\n') return false
  const next = rectAfter(focusNode, focusOffset, ({ width }) => width > 0)
  return next !== undefined && next.top >= caret.bottom
}

const isVertical = ({ key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
  (key === 'ArrowUp' || key === 'ArrowDown') && !shiftKey && !altKey && !ctrlKey && !metaKey
