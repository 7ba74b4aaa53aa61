/** Removes what is selected and leaves one caret where the selection began. The callers make a step of it. */

import { removeWithEmptyContainers } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import {
  blocksAfter,
  insertRow,
  isList,
  isListItem,
  itemBefore,
  joinNeighborLists,
  moveAfter,
  removeRow,
  replaceOutside,
  tightenAfter,
} from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import type { LangInputContent } from '../block/content/langInputContent'
import { unindentItem } from '../block/content/listItems'
import { createParagraph } from '../block/registry'
import type { IOrderedRange, Vorna } from '../vorna'
import { cutTableStructure } from './cutCells'
import { setText, toCellText } from './joinText'
import { type IMarkedRange, readRange } from './markedRange'
import { readMarkdown } from './readMarkdown'
import { removeBetween, removeBlock, removeBlocks } from './removeBlocks'

/** With a place for what is to come, blocks that are marked whole leave an empty one behind. */
export function cutSelection(vorna: Vorna, { keepsPlace = false } = {}) {
  const { selection } = vorna.editor
  if (selection.image) return selection.deleteImage()
  if (selection.table.hasSelection) {
    if (!cutTableStructure(vorna)) selection.table.clearSelectedCells()
    return
  }
  const range = vorna._liveSelectionRange()
  if (!range) return
  const { first, firstOffset, last, lastOffset } = range
  if (first !== last) return cutSpan(vorna, range, keepsPlace)
  if (firstOffset === lastOffset) return
  first.replace({ start: firstOffset, end: lastOffset }, '')
}

function cutSpan(vorna: Vorna, selected: IOrderedRange, keepsPlace: boolean) {
  if (isSelectAll(vorna, selected)) return resetToEmptyParagraph(vorna)
  const range = readRange(selected)
  const { first, last, hasHead, hasTail, isTailWhole } = range
  if (first.is('language-input') && first.getAnchor() === last.getAnchor()) return leaveCode(first, range)
  // Words from outside would come into a cell unseen, and its own out of the table.
  const isJoined =
    hasTail && takesWords(first) && givesWords(last) && first.closestBlock('table') === last.closestBlock('table')
  if (hasHead) return isJoined ? join(range) : leaveBoth(range)
  if (hasTail && !(isTailWhole && keepsPlace)) return leaveTail(range)
  const place = replaceByParagraph(first)
  if (hasTail) removeBetween(place, last)
  else removeUpTo(place, last)
  if (keepsPlace) place.setCursor(0, 0, true)
  else leavePlace(place)
}

const WORDS = ['paragraph', 'atx-heading', 'setext-heading', 'table', 'code-block']
const takesWords = (content: Content) => WORDS.includes(content.getAnchor()?.blockName ?? '')
const givesWords = (content: Content) => takesWords(content) && !content.is('language-input')

/** What is left of the last text goes on in the first one. */
function join({ first, firstOffset, last, lastOffset }: IMarkedRange) {
  const tail = last.textBetween(lastOffset, last.text.length)
  removeUpTo(first, last)
  const pieces = first.read(first.is('table.cell.content') ? toCellText(tail) : tail)
  const { text, start } = first.changed({ start: firstOffset, end: first.text.length }, pieces)
  const content = isSourceOf(first, text) ? first : replaceByParagraph(first)
  setText(content, text)
  const caret = Math.min(start, content.text.length)
  content.setCursor(caret, caret, true)
  content.checkInlineUpdate()
}

/** Items inside one that has lost its text go to what is before that. */
function removeUpTo(first: Content, last: Content) {
  const items = last.getAncestors().filter(isListItem)
  removeBlocks(first, last)
  const next = first.nextContentInContext()
  const emptied = items.findLast((item) => next?.isInBlock(item) && !first.isInBlock(item) && isList(item.firstChild))
  if (!next || !emptied) return
  const above = itemBefore(emptied)?.lastChild
  const list = emptied.firstChild
  if (above?.isParent() && isList(list)) {
    moveAfter([list, ...blocksAfter(list)], above)
    joinNeighborLists(list)
    removeWithEmptyContainers(emptied)
  }
  liftItems(next)
  const block = next.getAnchor()
  if (block) tightenAfter(block)
}

/** Code stays code without its first lines. */
function leaveCode(language: LangInputContent, { firstOffset, last, lastOffset }: IMarkedRange) {
  language.setLanguage(language.text.slice(0, firstOffset))
  language.update()
  last.write(last.text.slice(lastOffset), 0)
}

/** The first text ends where the selection began, and the last one goes on by itself. */
function leaveBoth({ first, firstOffset, last, lastOffset, hasTail }: IMarkedRange) {
  const { text, start } = first.changed({ start: firstOffset, end: first.text.length })
  if (hasTail) {
    removeBetween(first, last)
    keepTail(last, lastOffset)
  } else if (first !== last) {
    removeUpTo(first, last)
  }
  const content = isSourceOf(first, text) ? first : replaceByParagraph(first)
  content.write(text, start)
  content.checkInlineUpdate()
}

/** The first block is gone, and what is left of the last one stays what it was. */
function leaveTail({ first, last, lastOffset, isTailWhole }: IMarkedRange) {
  removeBetween(first, last)
  if (!isTailWhole) keepTail(last, lastOffset)
  removeBlock(first, last)
  liftItems(last)
  last.enterWords()
  if (!isTailWhole) last.checkInlineUpdate()
}

/** An item that has lost its own text leaves its place to those inside it. */
function liftItems(last: Content) {
  const item = last.getAncestors().find(isListItem)
  const list = item?.parent
  const outer = list?.parent
  if (!list?.isFirstChild() || !item?.isFirstChild() || !isListItem(outer)) return
  if (outer.blockName === item.blockName) {
    for (const inner of [...list.children]) if (inner.isParent()) unindentItem(inner)
  } else {
    // Words with a box keep it.
    const others = blocksAfter(list)
    removeRow([list, ...others])
    replaceOutside(outer, list)
    joinNeighborLists(insertRow(others, list))
    joinNeighborLists(list)
  }
  liftItems(last)
}

function keepTail(last: Content, offset: number) {
  const marker = last.text.slice(0, last.wordsOffset)
  const text = last.textBetween(offset, last.text.length)
  if (last.is('language-input')) last.setLanguage(text)
  else last.text = marker + text
  last.update()
}

/** An empty item or quote is nothing that anybody wants to keep. */
function leavePlace(place: Content) {
  let block = place.getAnchor()
  while (block?.isOnlyChild() && block.parent && !block.parent.isScrollPage) block = block.parent
  // Without the items inside it, the item around them is whole.
  const isInner = block !== place.getAnchor() && isListItem(block?.parent)
  const neighbor = isInner ? block?.prev : neighborInRow(block)
  if (!block || !neighbor?.isParent()) {
    const content = block && block !== place.getAnchor() ? replaceBlock(block) : place
    return content?.setCursor(0, 0, true)
  }
  const isNext = neighbor === block.next
  block.remove()
  const content = isNext ? neighbor.firstContentInDescendant() : neighbor.lastContentInDescendant()
  joinNeighborLists(neighbor)
  content?.enterWords(!isNext)
}

/** Bullets, numbers and tasks in a row are several lists, but one to the eye. */
function neighborInRow(block: Parent | null) {
  return isListItem(block) ? (block.next ?? block.prev) : isList(block) ? [block.next, block.prev].find(isList) : null
}

/** Without the end of its language a code block is text, and so is an HTML block without its first tag. */
function isSourceOf(content: Content, text: string): boolean {
  if (content.is('language-input')) return false
  const isHtml = content.getAnchor()?.is('html-block')
  return !isHtml || readMarkdown(content.vorna, text).some(({ name }) => name === 'html-block')
}

function replaceByParagraph(content: Content): Content {
  const block = content.getAnchor()
  return (block && replaceBlock(block)) ?? content
}

function replaceBlock(block: Parent): Content | null {
  const paragraph = createParagraph(block.vorna)
  block.replaceWith(paragraph)
  return paragraph.firstContentInDescendant()
}

function isSelectAll(
  { editor: { scrollPage } }: Vorna,
  { first, firstOffset, last, lastOffset }: IOrderedRange,
): boolean {
  return (
    firstOffset <= first.wordsOffset &&
    lastOffset === last.text.length &&
    first === scrollPage?.firstContentInDescendant() &&
    last === scrollPage.lastContentInDescendant()
  )
}

/** The document never stays without a block. */
function resetToEmptyParagraph(vorna: Vorna) {
  const { scrollPage } = vorna.editor
  if (!scrollPage) return
  vorna.editor.jsonState.removeOperations([0], scrollPage.length())
  scrollPage.empty()
  const paragraph = createParagraph(vorna)
  scrollPage.append(paragraph, 'user')
  paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
}
