/** Taking containers apart and joining them. Every step is recorded. */

import type { IBlockState } from '../../types'
import type { BulletList } from '../commonMark/bulletList'
import type { ListItem } from '../commonMark/listItem'
import type { OrderList } from '../commonMark/orderList'
import type { TaskList } from '../gfm/taskList'
import type { TaskListItem } from '../gfm/taskListItem'
import { createBlock } from '../registry'
import type { Parent } from './parent'
import type { TreeNode } from './treeNode'

export type ListBlock = BulletList | OrderList | TaskList

export const isList = (node: TreeNode | null | undefined): node is ListBlock =>
  node?.is('bullet-list') || node?.is('order-list') || node?.is('task-list') || false

export const isListItem = (node: TreeNode | null | undefined): node is ListItem | TaskListItem =>
  node?.is('list-item') || node?.is('task-list-item') || false

/** The blocks behind a block in its container, in order. */
export function blocksAfter(block: TreeNode): Parent[] {
  const blocks: Parent[] = []
  for (let node = block.next; node; node = node.next) if (node.isParent()) blocks.push(node)
  return blocks
}

/** Whether empty lines stand between the items. Records nothing. */
export function setLoose(list: ListBlock, loose: boolean) {
  if (list.is('order-list')) list.meta = { ...list.meta, loose }
  else list.meta = { ...list.meta, loose }
  if (list.isDrawn) list.domNode.classList.toggle('vn-tight-list', !loose)
}

export function recordLoose(list: ListBlock, loose: boolean) {
  if (list.meta.loose === loose) return
  setLoose(list, loose)
  list.jsonState.replaceOperation([...list._getJsonPath(), 'meta', 'loose'], !loose, loose)
}

/** An empty line inside an item makes its list a loose one. A nested list needs none, unless its number would read as text. */
function hasEmptyLine(item: Parent): boolean {
  return [...item.children].some((block, index) => {
    if (index === 0) return item.is('task-list-item') && !block.is('paragraph')
    return !isList(block) || (block.is('order-list') && block.meta.start !== 1)
  })
}

/** A list cannot be tight around such items. */
export function loosenList(list: ListBlock) {
  if ([...list.children].some(hasEmptyLine)) recordLoose(list, true)
}

/** The lists that were tight until a block came to stand in one of their items. */
const loosenedBy = new WeakMap<TreeNode, ListBlock[]>()

/** After a block was put in: its list, and every list around, is as loose as its text will read. */
export function loosenAround(block: TreeNode) {
  for (let node = block.parent; node; node = node.parent) {
    const list = node.parent
    if (!isListItem(node) || !isList(list) || list.meta.loose || !hasEmptyLine(node)) continue
    recordLoose(list, true)
    loosenedBy.set(block, [...(loosenedBy.get(block) ?? []), list])
  }
}

/** The block has only passed through, on its way out of a list or into another text: what was tight is so again. */
export function tightenAfter(block: TreeNode) {
  for (const list of loosenedBy.get(block) ?? [])
    if (list.outMostBlock && ![...list.children].some(hasEmptyLine)) recordLoose(list, false)
  loosenedBy.delete(block)
}

/** The item above one of the same level: bullets, numbers and tasks in a row are several lists, but one to the eye. */
export function itemBefore(item: Parent): Parent | null {
  const list = item.parent?.prev
  return item.prev?.isParent() ? item.prev : isList(list) ? list.lastChild : null
}

/** Takes siblings in a row out of the document. For the items of a long list, one operation each would take seconds. */
export function removeRow(blocks: readonly Parent[]) {
  const [first] = blocks
  if (first?.parent) first.jsonState.removeOperations(first._getJsonPath(), blocks.length)
  // From the end: the page counts the items behind each one that goes.
  for (const block of blocks.toReversed()) block.remove('api')
}

/** Puts detached blocks, in order, just behind another one, and gives the last of them. */
export function insertRow(blocks: readonly Parent[], reference: Parent): Parent {
  let last = reference
  for (const block of blocks) last = reference.parent?.insertAfter(block, last, 'api') ?? block
  const states = blocks.map((block) => block.peekState())
  if (blocks[0]) reference.jsonState.insertOperations(blocks[0]._getJsonPath(), states)
  return last
}

/** Moves siblings in a row to just behind another block. */
export function moveAfter(blocks: readonly Parent[], reference: Parent) {
  removeRow(blocks)
  const last = insertRow(blocks, reference)
  loosenAround(last)
  joinNeighborLists(last)
}

/** A container of the same kind, without blocks. */
export function createLike(container: Parent): Parent {
  const { blockName: name, meta } = container
  return createBlock(container.vorna, { name, ...(meta && { meta }), children: [] } as unknown as IBlockState)
}

/** The number that an item gets at a place in a list. */
export const numberAt = ({ meta }: OrderList, index: number): number => meta.start + (meta.repeatsNumber ? 0 : index)

/** A first number is no more than a marker to most writers. Among dates it is one of them. */
export const isMarker = (number: number, list?: TreeNode | null): boolean =>
  number === 1 && !(list?.is('order-list') && list.meta.start > 1)

/** Empty lines part no lists in the file. */
function textAbove(block: Parent): TreeNode | null {
  let above = block.prev
  while (above?.is('paragraph') && !above.firstChild?.text.trim()) above = above.prev
  return above
}

/** The number that readers of the file will see at a list's first item: it goes on with a list of its kind above. */
export function firstNumber(number: number, delimiter: string, block: Parent): number {
  const above = textAbove(block)
  const goesOn = above?.is('order-list') && delimiter === above.meta.delimiter
  return goesOn ? above.meta.start + above.length() : number
}

/**
 * Whether a number typed at a place in a list is meant for an item there, whatever the item will show. Dates have their own,
 * and a later one may follow the first of a month.
 */
export function goesOn(number: number, list: OrderList, index: number): boolean {
  const next = numberAt(list, index)
  return number === next || (list.meta.start === 1 && number < next)
}

/** Whether a list that begins with this number would show another one: it would go on with the list above. */
export function losesNumber(number: number, delimiter: string, block: Parent): boolean {
  const above = textAbove(block)
  if (above?.is('order-list')) return delimiter === above.meta.delimiter && !goesOn(number, above, above.length())
  if (number === 1) return false
  // Among dates, each of which is text.
  return above?.is('paragraph') === true && WRITTEN_NUMBER.test(above.firstChild?.text ?? '')
}

const WRITTEN_NUMBER = /^ {0,3}\d{1,9}\\[.)] /

/** What follows a child that leaves its list keeps on counting. */
function createRest(container: Parent, child: Parent): Parent {
  const rest = createLike(container)
  if (rest.is('order-list')) rest.meta = { ...rest.meta, start: numberAt(rest, container.offset(child)) }
  return rest
}

/**
 * Puts a block in the place of a container's child, but outside the container: before it, behind it, or
 * between its two halves, which are both of its kind.
 */
export function replaceOutside(child: Parent, block: Parent) {
  const container = child.parent
  const outer = container?.parent
  if (!container || !outer) return
  if (child.isOnlyChild()) {
    container.replaceWith(block)
    loosenAround(block)
    return
  }
  const following = blocksAfter(child)
  if (child.isFirstChild()) outer.insertBefore(block, container)
  else outer.insertAfter(block, container)
  if (!child.isFirstChild() && following.length > 0) {
    const rest = createRest(container, child)
    removeRow(following)
    for (const each of following) rest.append(each)
    outer.insertAfter(rest, block)
  }
  child.remove()
  loosenAround(block)
}

const signOf = ({ meta }: ListBlock) => ('marker' in meta ? meta.marker : meta.delimiter)

/**
 * Two lists that stand side by side and have the same marker are one: Markdown has no way to keep them apart.
 * Only bullets and tasks stay two.
 */
export function joinNeighborLists(list: TreeNode | null | undefined) {
  if (!isList(list)) return
  const [previous, next] = [list.prev, list.next].map((node) =>
    isList(node) && signOf(node) === signOf(list) ? node : null,
  )
  if (next?.blockName === list.blockName) join(list, next)
  if (previous?.blockName === list.blockName) join(previous, list)
}

function join(first: ListBlock, second: ListBlock) {
  // The longer one decides on the empty lines.
  const longer = second.length() - first.length()
  if (longer > 0 || (longer === 0 && second.meta.loose)) recordLoose(first, second.meta.loose)
  const items: Parent[] = [...second.children]
  second.remove()
  for (const item of items) item.remove('api')
  if (first.lastChild) insertRow(items, first.lastChild)
  loosenList(first)
}
