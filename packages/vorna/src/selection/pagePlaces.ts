/** From places in the texts to places in the page, and back. */
import { clamp } from 'es-toolkit'
import type { Content } from '../block/base/content'
import { isFormat } from '../block/base/formatText'
import { getBlock } from '../block/base/treeNode'
import { showLinesAround } from '../code/codeView'
import type { IRange, JSONPath } from '../types'
import { elementOf } from '../utils'
import {
  findContentDOM,
  getLegalOffset,
  getNodeAndOffset,
  getOffsetOfPosition,
  type IPagePosition,
  positionFromPoint,
} from './dom'
import { letterNear, placeNear } from './lines'
import type { ISelectionEndpoint, ITextPlace } from './types'

/** Pixels of a table's border. */
const EDGE = 2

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
export function selectInPage(anchor: ITextPlace, focus: ITextPlace) {
  const from = legalPosition(anchor)
  const to = legalPosition(focus)
  document.getSelection()?.setBaseAndExtent(from.node, from.offset, to.node, to.offset)
}

/** Where a page position lies in the text; null outside every content. */
export function readEndpoint(position: IPagePosition): ISelectionEndpoint | null {
  const element = findContentDOM(position.node)
  const block = getBlock(element)
  if (!element || !block?.isContent() || !block.outMostBlock) return null
  return { offset: getOffsetOfPosition(position, element), block, path: block.path }
}

/** Beside a table the page finds its edge, where there is no text, or any letter of the row. */
function positionBeside(x: number, y: number): CaretPosition | null {
  const position = positionFromPoint(x, y)
  const table = elementOf(position?.offsetNode)?.closest('.vn-table')
  if (!table) return position
  const { left, right, top, bottom } = table.getBoundingClientRect()
  const inside = [clamp(x, left + EDGE, right - EDGE), clamp(y, top + EDGE, bottom - EDGE)] as const
  return inside[0] === x && inside[1] === y ? position : positionFromPoint(...inside)
}

type IPoint = Pick<MouseEvent, 'clientX' | 'clientY'>

/** What the page finds at a point, and where syntax shows in that text. */
function pointedAt({ clientX: x, clientY: y }: IPoint) {
  const position = positionBeside(x, y)
  const found = position && readEndpoint({ node: position.offsetNode, offset: position.offset })
  const { focusBlock, focus } = found?.block.selection ?? {}
  return found && { ...found, point: { x, y }, caret: focusBlock === found.block ? focus?.offset : undefined }
}

/** What is seen next to a point of the page. */
export function endpointAt(event: IPoint): ITextPlace | null {
  const found = pointedAt(event)
  if (!found || !isFormat(found.block)) return found
  return { block: found.block, offset: placeNear(found.block, found.offset, found.point, found.caret) }
}

export interface IPointedLetter extends IRange {
  block: Content
}

/** The letter or the thing that is seen next to a point of the page. */
export function pointedLetter(event: IPoint): IPointedLetter | null {
  const found = pointedAt(event)
  return found && { ...letterNear(found.block, found.offset, found.point, found.caret), block: found.block }
}

export function legalPosition({ block, offset }: ITextPlace): IPagePosition {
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

export const isSamePlace = (one: ITextPlace, other: ITextPlace | null) =>
  one.block === other?.block && one.offset === other.offset

/** Whether a place stands before another one in the document. */
export const isBefore = (one: ITextPlace, other: ITextPlace) =>
  one.block === other.block ? one.offset < other.offset : comparePaths(one.block.path, other.block.path) < 0
