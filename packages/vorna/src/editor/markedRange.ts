/** What of its first and its last block a selection leaves unmarked. */
import type { Content } from '../block/base/content'
import { placeIn } from '../selection/enterText'
import type { IOrderedRange } from '../vorna'

export interface IMarkedRange extends IOrderedRange {
  /** The first block goes on before the selection. Without that it is marked whole, with what makes it look so. */
  hasHead: boolean
  /** The last block goes on behind the selection. */
  hasTail: boolean
  /** Nothing of the last block is marked: the selection only ends in front of it. */
  isTailWhole: boolean
}

/** Markers that are hidden in front of or behind the words count for nothing. */
const isBefore = (content: Content, offset: number) => !content.textBetween(placeIn(content, false).offset, offset)
const isBehind = (content: Content, offset: number) => !content.textBetween(offset, content.text.length)

const tableOf = (content: Content) => content.closestBlock('table')

/** Only the first cell begins its table, but code begins behind its language. */
export function isBlockStart(content: Content, offset: number): boolean {
  const table = tableOf(content)
  return isBefore(content, offset) && (!table || table.firstContentInDescendant() === content)
}

function isBlockEnd(content: Content, offset: number): boolean {
  const table = tableOf(content)
  const isLast = !table || table.lastContentInDescendant() === content
  return isLast && !content.is('language-input') && isBehind(content, offset)
}

/** Of a selection over several contents. */
export function readRange(selected: IOrderedRange): IMarkedRange {
  const { first, last, lastOffset } = selected
  // Inside the end of a format only its marker would go.
  const firstOffset = isBehind(first, selected.firstOffset) ? first.text.length : selected.firstOffset
  const range = { ...selected, firstOffset }
  // Cells that are marked in one table stay cells, and a language and its code are one block.
  const isOneBlock = first.getAnchor() === last.getAnchor()
  const hasHead = isOneBlock || !isBlockStart(first, firstOffset)
  const previous = last.previousContentInContext()
  const isTailWhole = !isOneBlock && isBlockStart(last, lastOffset)
  if (!hasHead || !isTailWhole || !previous) {
    return { ...range, hasHead, isTailWhole, hasTail: isOneBlock || isTailWhole || !isBlockEnd(last, lastOffset) }
  }
  // Whoever marks nothing but the break between two blocks means that.
  if (previous === first && firstOffset === first.text.length)
    return { ...range, lastOffset: placeIn(last, false).offset, hasHead, isTailWhole, hasTail: true }
  return { ...range, last: previous, lastOffset: previous.text.length, hasHead, hasTail: false, isTailWhole: false }
}
