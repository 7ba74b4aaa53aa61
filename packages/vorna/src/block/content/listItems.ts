/** What Enter, Backspace, Tab and Shift+Tab do to the list item that holds a paragraph. */
import type { ChangeSource, IBlockState } from '../../types'
import {
  blocksAfter,
  createLike,
  isList,
  isListItem,
  itemBefore,
  joinNeighborLists,
  loosenAround,
  removeRow,
  replaceOutside,
  tightenAfter,
} from '../base/lists'
import type { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { setItemChecked } from '../gfm/checkCascade'
import { createBlock, createParagraph } from '../registry'

/** An item of the same kind, not checked. */
export function createItemLike(item: Parent, children: IBlockState[] = []): Parent {
  return createBlock(
    item.vorna,
    item.is('task-list-item')
      ? { name: 'task-list-item', meta: { checked: false }, children }
      : { name: 'list-item', children },
  )
}

const childrenOf = (block: Parent) => [...block.children].filter((child) => child.isParent())

/**
 * Moves blocks into a container that is not in the document yet, or not any more. The source says whether
 * they still are.
 */
function fill(container: Parent, blocks: readonly Parent[], source: ChangeSource = 'user'): Parent {
  if (source === 'user') removeRow(blocks)
  else for (const block of blocks) block.remove('api')
  for (const block of blocks) container.append(block)
  return container
}

/** The blocks of an item that was removed. */
function insertBlocks(blocks: readonly Parent[], container: Parent, reference: TreeNode | null) {
  for (const block of blocks) {
    block.remove('api')
    container.insertBefore(block, reference)
    loosenAround(block)
  }
  joinNeighborLists(blocks.at(-1))
}

/**
 * Enter in an empty paragraph: the only one of an item leaves the list, another one opens an item with what
 * follows it. Gives the block for the caret.
 */
export function breakOut(paragraph: Parent, item: Parent): Parent {
  if (paragraph.isOnlyChild()) {
    const outside = createParagraph(item.vorna)
    replaceOutside(item, outside)
    return outside
  }
  const following = blocksAfter(paragraph)
  const next = fill(createItemLike(item), paragraph.isFirstChild() ? following : [paragraph, ...following])
  item.parent?.insertAfter(next, item)
  tightenAfter(paragraph)
  if (next.lastChild) loosenAround(next.lastChild)
  return next
}

/**
 * "* * *" makes a list in a list as it is typed, but a break once its line has ended. Gives the item that the line
 * began with, and what stands in it.
 */
export function findTypedBreak(paragraph: Parent, mark: string): { item: Parent; text: string } | null {
  const marks = [mark]
  let found: Parent | null = null
  for (let block = paragraph; block.isOnlyChild(); ) {
    const item = block.parent
    const list = item?.parent
    if (!isListItem(item) || !list?.is('bullet-list') || list.meta.marker !== mark) break
    marks.push(mark)
    found = item
    if (!item.isOnlyChild()) break
    block = list
  }
  return found && marks.length > 2 ? { item: found, text: marks.join(' ') } : null
}

/** What begins a block, though not behind a task's box. */
const MARKER_REG = /^ {0,3}(?:\d{1,9}(?=[.)]\s)|(?=#{1,6}\s|>|[*+-]\s))/

/** The words of a task stay words without the box. */
export function leaveBox(item: TreeNode) {
  const words = item.is('task-list-item') ? item.firstContentInDescendant() : null
  if (!words?.is('paragraph.content') || !MARKER_REG.test(words.text)) return
  const cursor = words.getCursor()
  words.text = words.text.replace(MARKER_REG, '$&\\')
  if (cursor) words.setCursor(cursor.start.offset + 1, cursor.end.offset + 1, true)
}

/** Backspace at the start of an item: its blocks join the item before it, or leave the list in front of it. */
export function liftItem(item: Parent) {
  const list = item.parent
  if (!list) return
  const { prev } = item
  if (prev?.isParent()) {
    // Enter at the start of an item, and back: the others are none of its business.
    if (prev.firstChild?.isOnlyChild() && prev.firstChild.is('paragraph') && !prev.firstContentInDescendant()?.text) {
      prev.remove()
      return
    }
    leaveBox(item)
    item.remove()
    insertBlocks(childrenOf(item), prev, null)
    return
  }
  leaveBox(item)
  const { parent: container } = list
  const reference = item.isOnlyChild() ? list.next : list
  if (reference === list) item.remove()
  else list.remove()
  if (container) insertBlocks(childrenOf(item), container, reference)
}

/** The item joins a list inside the item before it. False when there is none before it. */
export function indentItem(item: Parent): boolean {
  const list = item.parent
  const above = itemBefore(item)
  if (!isList(list) || !above) return false
  const { next } = list
  const isLast = item.isOnlyChild()
  const nested = above.lastChild
  if (isList(nested) && nested.is('task-list') === item.is('task-list-item')) {
    item.insertInto(nested)
    if (item.lastChild) loosenAround(item.lastChild)
  } else {
    item.remove()
    above.append(fill(createLike(list), [item]), 'user')
  }
  if (isLast) {
    list.remove()
    joinNeighborLists(next)
  }
  return true
}

/** Puts a detached item behind another one. With a box, or without, as it is: in a list of its own if need be. */
function insertItemAfter(item: Parent, reference: Parent, list: Parent) {
  if (item.blockName === reference.blockName) {
    reference.parent?.insertAfter(item, reference)
    return
  }
  const own = fill(createLike(list), [item], 'api')
  const place = createItemLike(reference)
  reference.parent?.insertAfter(place, reference)
  replaceOutside(place, own)
  joinNeighborLists(own)
}

/**
 * The item rises to follow the outer item that holds its list, and takes along whatever stood behind it
 * there. False when its list is in no item.
 */
export function unindentItem(item: Parent): boolean {
  const list = item.parent
  const outer = list?.parent
  if (!isList(list) || !isListItem(outer)) return false

  // With nothing before it in the outer item, its blocks become that item's own.
  if (list.isFirstChild() && item.isFirstChild()) {
    if (item.is('task-list-item') && outer.is('task-list-item')) setItemChecked(outer, item.checked)
    const reference = item.isOnlyChild() ? list.next : list
    if (reference === list) item.remove()
    else list.remove()
    insertBlocks(childrenOf(item), outer, reference)
    return true
  }

  const isOnlyOneLeft = item.isFirstChild()
  const followingItems = blocksAfter(item)
  const rest = followingItems.length > 0 ? fill(createLike(list), followingItems) : null
  item.remove()
  if (rest) item.append(rest)
  fill(item, blocksAfter(list))
  if (isOnlyOneLeft) list.remove()
  insertItemAfter(item, outer, list)
  if (item.lastChild) loosenAround(item.lastChild)
  joinNeighborLists(rest)
  return true
}
