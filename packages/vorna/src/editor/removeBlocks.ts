/** Takes out what lies between two contents of the tree. */

import { removeWithEmptyContainers } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import { joinNeighborLists, loosenAround } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import type { Table } from '../block/gfm/table'

/**
 * Everything behind the first content and up to the last one, which goes too: its text is the caller's
 * business. What follows the last one stays where it is. A table keeps its rows and columns, and a code block
 * stays when only its language was reached.
 */
export function removeBlocks(first: Content, last: Content) {
  const from = first.getAnchor()
  const to = last.getAnchor()
  if (!from || !to) return
  if (from.is('table')) emptyCells(from, first, from === to ? last : null)
  if (from === to) return

  let holder = to.parent
  while (holder && !from.isInBlock(holder)) holder = holder.parent
  if (!holder) return
  const fromBranch = branchIn(holder, from, (block) => removeRow(block.next, null))
  const toBranch = branchIn(holder, to, (block) => removeRow(block.parent?.firstChild, block))
  removeRow(fromBranch.next, toBranch)

  if (to.is('table')) emptyCells(to, null, last)
  else if (!last.is('language-input')) removeWithEmptyContainers(to)
  const { next } = fromBranch
  if (next?.isParent()) loosenFirst(next)
  joinNeighborLists(fromBranch)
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
function removeRow(first: TreeNode | null | undefined, end: TreeNode | null) {
  const blocks: Parent[] = []
  for (let node = first; node && node !== end; node = node.next) if (node.isParent()) blocks.push(node)
  const [start] = blocks
  if (!start) return
  start.jsonState.removeOperations(start._getJsonPath(), blocks.length)
  for (const block of blocks) block.remove('api')
}

/** Up to the end, or from the start, without the other one. The start itself keeps its text. */
function emptyCells(table: Table, start: Content | null, end: Content | null) {
  let content = start ? start.nextContentInContext() : table.firstContentInDescendant()
  while (content?.isInBlock(table)) {
    if (content.text) {
      content.text = ''
      content.update()
    }
    if (content === end) return
    content = content.nextContentInContext()
  }
}

/** An item can be left with a list or code as its first block. */
function loosenFirst(branch: Parent) {
  const first = branch.firstContentInDescendant()?.getAnchor()
  if (first) loosenAround(first)
}
