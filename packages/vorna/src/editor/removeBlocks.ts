/** Takes out what lies between two contents of the tree. */

import { removeWithEmptyContainers } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import { joinNeighborLists, loosenAround, removeRow } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import type { Table } from '../block/gfm/table'

/**
 * Everything behind the first content and up to the last one, which goes too: its text is the caller's business. What
 * follows the last one stays where it is. A table of which something is left keeps its rows and columns.
 */
export function removeBlocks(first: Content, last: Content) {
  const [from, to] = [first.getAnchor(), last.getAnchor()]
  if (!from || !to) return
  if (from === to) {
    if (from.is('table')) emptyCells(from, first, last)
    return
  }
  removeBetween(first, last)
  if (to.is('table') && to.lastContentInDescendant() !== last) emptyCell(last)
  else if (!last.is('language-input')) removeBlock(last, first)
}

/** What lies between two blocks, and the cells that lie between in their tables. Neither of them goes. */
export function removeBetween(first: Content, last: Content) {
  const [from, to] = [first.getAnchor(), last.getAnchor()]
  if (!from || !to || from === to) return
  if (from.is('table')) emptyCells(from, first, null)
  const cell = last.previousContentInContext()
  if (to.is('table') && cell?.isInBlock(to)) emptyCells(to, null, cell)

  let holder = to.parent
  while (holder && !from.isInBlock(holder)) holder = holder.parent
  if (!holder) return
  const fromBranch = branchIn(holder, from, (block) => removeUpTo(block.next, null))
  const toBranch = branchIn(holder, to, (block) => removeUpTo(block.parent?.firstChild, block))
  removeUpTo(fromBranch.next, toBranch)
  settleAfter(fromBranch)
}

/** One end of what was removed goes as well; what is left of the other one is its neighbor then. */
export function removeBlock(content: Content, neighbor: Content) {
  const block = content.getAnchor()
  if (!block) return
  removeWithEmptyContainers(block)
  const other = neighbor.getAnchor()
  for (let node = other; node && !node.isScrollPage; node = node.parent) settleAfter(node)
}

function settleAfter(branch: Parent) {
  const { next } = branch
  if (next?.isParent()) loosenFirst(next)
  joinNeighborLists(branch)
  joinNeighborLists(next)
}

/** The holder's child that a block lies in. Each block on the way there that is not that child is visited. */
function branchIn(holder: Parent, block: Parent, visit: (block: Parent) => void): Parent {
  let branch = block
  while (branch.parent && branch.parent !== holder) {
    visit(branch)
    branch = branch.parent
  }
  return branch
}

/** Removes siblings, up to but without the last one. */
function removeUpTo(first: TreeNode | null | undefined, end: TreeNode | null) {
  const blocks: Parent[] = []
  for (let node = first; node && node !== end; node = node.next) if (node.isParent()) blocks.push(node)
  removeRow(blocks)
}

/** Up to the end, or from the start, without the other one. The start itself keeps its text. */
function emptyCells(table: Table, start: Content | null, end: Content | null) {
  let content = start ? start.nextContentInContext() : table.firstContentInDescendant()
  while (content?.isInBlock(table)) {
    emptyCell(content)
    if (content === end) return
    content = content.nextContentInContext()
  }
}

function emptyCell(content: Content) {
  if (!content.text) return
  content.text = ''
  content.update()
}

/** An item can be left with a list or code as its first block. */
function loosenFirst(branch: Parent) {
  const first = branch.firstContentInDescendant()?.getAnchor()
  if (first) loosenAround(first)
}
