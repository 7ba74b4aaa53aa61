import type { Content } from '../block/base/content'
import { isFormat } from '../block/base/formatText'
import { getBlock } from '../block/base/treeNode'
import { showLinesAround } from '../code/codeView'
import type { ISelection, ISelectionEndpoint } from '../selection/types'
import { type ICaretOffset, type JSONPath, SelectionCaretType, SelectionDirection, SelectionType } from '../types'
import { findScrollContainer, isElement } from '../utils'
import type { Vorna } from '../vorna'
import type { Selection } from '.'
import {
  findContentDOM,
  getCursorCoords,
  getLegalOffset,
  getNodeAndOffset,
  getOffsetOfPosition,
  type IPagePosition,
  positionFromPoint,
} from './dom'
import { wholeEnds } from './enterText'
import { isInPlace } from './imageSelection'
import { placeNear } from './lines'
import { buildSelectionAffiliation, endpointBlockInfo, formatsAround } from './surroundings'

/** Pixels that a hand moves the mouse during a click. */
const CLICK_SLACK = 3

/**
 * The caret and the text range. What the page shows and what was committed last are two things: between two
 * commits the page's selection moves freely (typing, arrows, a drag in progress).
 */
export class TextSelection {
  anchor: ICaretOffset | null = null
  focus: ICaretOffset | null = null
  anchorBlock: Content | null = null
  focusBlock: Content | null = null
  anchorPath: JSONPath = []
  focusPath: JSONPath = []

  /** The mouse is extending a selection. */
  private _isSelecting = false
  /** Where the mouse was pressed last, and where it was released. What shows there by then may have moved. */
  private _pressed: ISelectionEndpoint | null = null
  private _press = { x: 0, y: 0, scrollTop: 0 }
  private _released: ISelectionEndpoint | null = null

  constructor(
    public vorna: Vorna,
    private _selection: Selection,
  ) {
    this._listenSelectActions()
  }

  get isSelectionInSameBlock(): boolean {
    return this.anchor !== null && this.focus !== null && this.anchorBlock === this.focusBlock
  }
  get _isCollapsed(): boolean {
    return this.isSelectionInSameBlock && this.anchor?.offset === this.focus?.offset
  }
  get _direction(): SelectionDirection {
    const { anchor, focus, anchorBlock, focusBlock } = this
    if (!anchor || !focus || !anchorBlock || !focusBlock || this._isCollapsed) return SelectionDirection.NONE
    return computeDirection(anchorBlock, focusBlock, anchor.offset, focus.offset, this.isSelectionInSameBlock)
  }
  get _type(): SelectionCaretType {
    return computeCaretType(this.anchorBlock, this.focusBlock, this._isCollapsed)
  }

  /** The live selection. Null while the page has none, or has an end outside every content. */
  getSelection(): ISelection | null {
    const selection = document.getSelection()
    if (!selection?.anchorNode || !selection.focusNode) return null
    const anchor = readEndpoint({ node: selection.anchorNode, offset: selection.anchorOffset })
    if (!anchor) return null
    const focus = selection.isCollapsed
      ? anchor
      : readEndpoint({ node: selection.focusNode, offset: selection.focusOffset })
    if (!focus) return null

    const isSelectionInSameBlock = anchor.block === focus.block
    const isCollapsed = isSelectionInSameBlock && anchor.offset === focus.offset
    return {
      anchor,
      focus,
      isCollapsed,
      isSelectionInSameBlock,
      direction: computeDirection(anchor.block, focus.block, anchor.offset, focus.offset, isSelectionInSameBlock),
      type: computeCaretType(anchor.block, focus.block, isCollapsed),
    }
  }

  /** The next text on the way. At an end of the document there is none, and the way ends with the last text on it. */
  private _textBeside(node: Node, offset: number, isForward: boolean): ISelectionEndpoint | null {
    const place = document.createRange()
    place.setStart(node, offset)
    const contents = this.vorna.editor.scrollPage?.drawnContents() ?? []
    const isBehind = (content: Content) => place.comparePoint(content.domNode, 0) >= 0
    const next = isForward ? contents.find(isBehind) : contents.findLast((content) => !isBehind(content))
    const block = next ?? contents.at(isForward ? -1 : 0)
    if (!block) return null
    return { block, path: block.path, offset: isForward === (next !== undefined) ? 0 : block.text.length }
  }

  /** Beside a table the mouse leaves the caret, or an end of the selection, on the table's edge, where there is no text. */
  finishClick({ clientX, clientY }: MouseEvent) {
    const selection = document.getSelection()
    const { anchorNode, focusNode } = selection ?? {}
    const table = selection?.isCollapsed ? focusNode?.parentElement?.closest('.vn-table') : null
    const { left = clientX, right = clientX } = table?.getBoundingClientRect() ?? {}
    // From the margin it comes to any letter of the row.
    if (table && (clientX < left || clientX > right)) return this._enterRow(table, clientX, clientY)
    const isOnEdge = (node?: Node | null) => getBlock(node)?.is('table') === true
    if (!selection || !anchorNode || !focusNode || !(isOnEdge(anchorNode) || isOnEdge(focusNode))) return
    if (selection.isCollapsed && isElement(anchorNode)) return this._enterRow(anchorNode, clientX, clientY)
    const { anchorOffset, focusOffset } = selection
    const isForward = selection.direction !== 'backward'
    const ends = [
      readEndpoint({ node: anchorNode, offset: anchorOffset }) ?? this._textBeside(anchorNode, anchorOffset, isForward),
      readEndpoint({ node: focusNode, offset: focusOffset }) ?? this._textBeside(focusNode, focusOffset, !isForward),
    ] as const
    if (ends[0] && ends[1]) this.setSelection(ends[0], ends[1])
  }

  /** Both ends of what the mouse has selected, at places that are seen: the page's may lie in a hidden source. */
  meantEnds(anchor: ISelectionEndpoint, focus: ISelectionEndpoint) {
    const meant = (end: ISelectionEndpoint, noted: ISelectionEndpoint | null) =>
      noted?.block === end.block ? { ...end, offset: noted.offset } : end
    return { anchor: meant(anchor, this._pressed), focus: meant(focus, this._released) }
  }

  private _enterRow(table: Element, clientX: number, clientY: number) {
    const { left, right, top, bottom } = table.getBoundingClientRect()
    const isBefore = clientX < (left + right) / 2
    const y = Math.min(Math.max(clientY, top + 2), bottom - 2)
    const edge = document.elementFromPoint(isBefore ? left + 2 : right - 2, y)
    const cell = getBlock(edge?.closest('.vn-table-cell'))
    const content = cell?.isParent() ? cell.firstContentInDescendant() : null
    const offset = isBefore ? 0 : (content?.text.length ?? 0)
    content?.setCursor(offset, offset, true)
  }

  setSelection(anchor: ISelectionEndpoint, focus: ISelectionEndpoint) {
    const { editor } = this.vorna
    const { activeContentBlock: active } = editor
    // Commands act on the active content: one that the selection has left must not get them.
    if (active !== anchor.block && active !== focus.block) editor.activeContentBlock = null
    const isForward = comparePaths(anchor.path, focus.path) < 0
    this._keep(...(anchor.block === focus.block ? ([anchor, focus] as const) : wholeEnds(anchor, focus, isForward)))
    this._updateSelection()
    this.tellPlace()
  }

  /** For when the text gets the focus again; until then nothing is shown there. */
  keepPlace(block: Content, offset: number) {
    const place = { block, offset, path: block.path }
    this._keep(place, place)
  }

  private _keep(anchor: ISelectionEndpoint, focus: ISelectionEndpoint) {
    this.anchor = { offset: anchor.offset }
    this.anchorBlock = anchor.block
    this.anchorPath = anchor.path
    this.focus = { offset: focus.offset }
    this.focusBlock = focus.block
    this.focusPath = focus.path
  }

  collapse() {
    this.anchor = null
    this.focus = null
    this.anchorBlock = null
    this.focusBlock = null
    this.anchorPath = []
    this.focusPath = []
    this._updateSelection()
    this.tellPlace()
  }

  selectAllContent() {
    const first = this.vorna.editor.scrollPage?.firstContentInDescendant()
    const last = this.vorna.editor.scrollPage?.lastContentInDescendant()
    if (!first || !last) return
    this.setSelection(
      { offset: 0, block: first, path: first.path },
      { offset: last.text.length, block: last, path: last.path },
    )
    const { activeElement } = document
    if (activeElement instanceof HTMLElement && activeElement.classList.contains('vn-content')) activeElement.blur()
  }

  /** A selected picture has no caret from which the page could select on. */
  private _beginAtImage({ clientX, clientY }: MouseEvent) {
    const { image } = this._selection
    const position = image && isInPlace(image) ? document.caretPositionFromPoint(clientX, clientY) : null
    const place = position && readEndpoint({ node: position.offsetNode, offset: position.offset })
    if (!image || !place) return
    const { block, token } = image
    const isBehind = place.block === block ? place.offset > token.range.start : comparePaths(place.path, block.path) > 0
    const offset = isBehind ? token.range.start : token.range.end
    this._selection.activate(SelectionType.TEXT)
    block.setCursor(offset, offset, true)
  }

  /** To the browser a link that is clicked with Shift is no text: it would begin anew there. */
  private _extendOverLink(event: MouseEvent) {
    const isLink = isElement(event.target) && event.target.closest('a') !== null
    const anchor = isLink ? this.getSelection()?.anchor : null
    const focus = anchor ? endpointAt(event) : null
    if (!anchor || !focus) return
    event.preventDefault()
    selectInPage(anchor, focus)
  }

  /** Brings the page's selection in line with the stored one. */
  private _updateSelection() {
    const selection = document.getSelection()
    if (!selection) return
    const { anchor, focus } = this
    if (!anchor || !focus) {
      selection.removeAllRanges()
      return
    }
    const anchorBlock = this.anchorBlock ?? this._findContent(this.anchorPath)
    const focusBlock = this.focusBlock ?? this._findContent(this.focusPath)
    if (!anchorBlock || !focusBlock) return

    // Both groups first: showing one can empty another.
    const { scrollPage } = this.vorna.editor
    scrollPage?.reveal(anchorBlock)
    if (focusBlock !== anchorBlock) scrollPage?.reveal(focusBlock)
    const from = legalPosition(anchorBlock, anchor.offset)
    const to =
      focusBlock === anchorBlock && focus.offset === anchor.offset ? from : legalPosition(focusBlock, focus.offset)

    // Setting what is set already would end a composition and forget which line a caret at a wrap stands on.
    const isSame =
      selection.anchorNode === from.node &&
      selection.anchorOffset === from.offset &&
      selection.focusNode === to.node &&
      selection.focusOffset === to.offset
    if (isSame) return
    // Over thousands of lines that it has just got, the browser would lay the page out again and again.
    this.vorna.domNode.getBoundingClientRect()
    selection.setBaseAndExtent(from.node, from.offset, to.node, to.offset)
  }

  private _findContent(path: JSONPath): Content | null {
    const node = this.vorna.editor.scrollPage?.queryBlock([...path])
    return node?.isContent() ? node : null
  }

  tellPlace() {
    const { anchor, focus, anchorBlock, focusBlock, isSelectionInSameBlock, _direction } = this
    this.vorna.eventCenter.emit('selection-change', {
      anchor,
      anchorBlock,
      anchorPath: this.anchorPath,
      focus,
      focusBlock,
      focusPath: this.focusPath,
      isCollapsed: this._isCollapsed,
      isSelectionInSameBlock,
      direction: _direction,
      type: this._type,
      kind: SelectionType.TEXT,
      selectedImage: this._selection.image,
      cursorCoords: getCursorCoords(_direction === SelectionDirection.FORWARD),
      formats: isSelectionInSameBlock && anchorBlock ? formatsAround(anchorBlock) : [],
      affiliation: buildSelectionAffiliation(anchorBlock, focusBlock),
      anchorBlockInfo: endpointBlockInfo(anchorBlock),
      focusBlockInfo: endpointBlockInfo(focusBlock),
    })
  }

  /** What is still being scrolled moves on under the mouse, and whoever clicks there marks nothing by that. */
  private _isScrolledClick({ clientX, clientY }: MouseEvent): boolean {
    const { x, y, scrollTop } = this._press
    const isClick = Math.hypot(clientX - x, clientY - y) <= CLICK_SLACK
    return isClick && scrollTop !== findScrollContainer(this.vorna.domNode).scrollTop
  }

  /**
   * A drag or a Shift-click over several contents is committed once, when the button is released. Inside one
   * content it is that content's own business.
   */
  private _listenSelectActions() {
    const { eventCenter, domNode } = this.vorna
    const release = (event: MouseEvent) => {
      this._released = event.detail > 1 ? null : endpointAt(event)
      const selection = this._isSelecting ? this.getSelection() : null
      this._isSelecting = false
      if (this._pressed && this._isScrolledClick(event)) {
        this._released = this._pressed
        this.setSelection(this._pressed, this._pressed)
        return
      }
      // A press in selected text only gives that up afterwards.
      if (!selection || selection.isSelectionInSameBlock || this._selection.isAt(selection.anchor, selection.focus))
        return
      const { anchor, focus } = this.meantEnds(selection.anchor, selection.focus)
      this.setSelection(anchor, focus)
    }
    eventCenter.attachDOMEvent(domNode, 'mousedown', (event) => {
      const { shiftKey } = event
      if (shiftKey) this._beginAtImage(event)
      if (shiftKey) this._extendOverLink(event)
      this._isSelecting = shiftKey
      this._pressed = shiftKey || event.detail > 1 ? null : endpointAt(event)
      this._press = { x: event.clientX, y: event.clientY, scrollTop: findScrollContainer(domNode).scrollTop }
    })
    // A key may move the caret before the click is done with.
    eventCenter.attachDOMEvent(domNode, 'keydown', () => {
      this._pressed = null
      this._released = null
    })
    eventCenter.attachDOMEvent(domNode, 'mousemove', ({ buttons }) => {
      if (buttons === 1) this._isSelecting = true
    })
    eventCenter.attachDOMEvent(domNode, 'mouseup', release)
    eventCenter.attachDOMEvent(domNode, 'mouseleave', release)
  }
}

/** Renders a text anew without losing the end of a selection that lies in it while the other lies elsewhere. */
export function keepSelectionEnd({ domNode }: Content, render: () => void) {
  // Nothing of a text that is drawn for the first time is selected, and to ask would lay out the page for each of them.
  if (!domNode.isConnected) return render()
  const selection = document.getSelection()
  const { anchorNode, focusNode } = selection ?? {}
  const isSplit = anchorNode && focusNode && domNode.contains(anchorNode) !== domNode.contains(focusNode)
  if (!selection || !isSplit) return render()
  const anchor = readEndpoint({ node: anchorNode, offset: selection.anchorOffset })
  const focus = readEndpoint({ node: focusNode, offset: selection.focusOffset })
  render()
  if (anchor && focus) selectInPage(anchor, focus)
}

/** As the mouse does: nothing is committed yet. */
export function selectInPage(anchor: ISelectionEndpoint, focus: ISelectionEndpoint) {
  const from = legalPosition(anchor.block, anchor.offset)
  const to = legalPosition(focus.block, focus.offset)
  document.getSelection()?.setBaseAndExtent(from.node, from.offset, to.node, to.offset)
}

/** Where a page position lies in the text; null outside every content. */
export function readEndpoint(position: IPagePosition): ISelectionEndpoint | null {
  const element = findContentDOM(position.node)
  const block = getBlock(element)
  if (!element || !block?.isContent() || !block.outMostBlock) return null
  return { offset: getOffsetOfPosition(position, element), block, path: block.path }
}

/** What is seen next to a point of the page. */
export function endpointAt({
  clientX: x,
  clientY: y,
}: Pick<MouseEvent, 'clientX' | 'clientY'>): ISelectionEndpoint | null {
  const position = positionFromPoint(x, y)
  const found = position && readEndpoint({ node: position.offsetNode, offset: position.offset })
  if (!found || !isFormat(found.block)) return found
  const { block } = found
  const { focusBlock, focus } = block.selection
  const caret = focusBlock === block ? focus?.offset : undefined
  const offset = placeNear(block, found.offset, { x, y }, caret)
  // Nobody means the marker that is hidden before the words of a heading.
  const isOpen = caret !== undefined && caret < block.wordsOffset
  return { ...found, offset: isOpen ? offset : Math.max(offset, block.wordsOffset) }
}

function legalPosition(block: Content, offset: number): IPagePosition {
  let position = getNodeAndOffset(block.domNode, offset)
  showLinesAround(position.node)
  // Lines of code that were far have other nodes now.
  if (!position.node.isConnected) position = getNodeAndOffset(block.domNode, offset)
  return { node: position.node, offset: getLegalOffset(position.node, position.offset) }
}

/** Negative when a stands before b in the document. A code block's language stands before its code, as "meta" before "text". */
export function comparePaths(a: JSONPath, b: JSONPath): number {
  const index = a.findIndex((step, at) => step !== b[at])
  const [left, right] = [a[index], b[index]]
  return left === undefined || right === undefined || left === right ? 0 : left < right ? -1 : 1
}

/** Within one content by offset; across two by their place in the document. */
function computeDirection(
  anchorBlock: Content,
  focusBlock: Content,
  anchorOffset: number,
  focusOffset: number,
  isSelectionInSameBlock: boolean,
): SelectionDirection {
  const isForward = isSelectionInSameBlock
    ? anchorOffset < focusOffset
    : comparePaths(anchorBlock.path, focusBlock.path) < 0
  return isForward ? SelectionDirection.FORWARD : SelectionDirection.BACKWARD
}

function computeCaretType(
  anchorBlock: Content | null,
  focusBlock: Content | null,
  isCollapsed: boolean,
): SelectionCaretType {
  if (!anchorBlock && !focusBlock) return SelectionCaretType.NONE
  return isCollapsed ? SelectionCaretType.CARET : SelectionCaretType.RANGE
}
