/** Takes out what lies between two contents of the tree. */

import { removeWithEmptyContainers } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import { joinNeighborLists, loosenAround } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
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
  const [fromBranch, behind] = wayUp(from, holder, 'next')
  const [toBranch, before] = wayUp(to, holder, 'prev')
  for (const block of behind) block.remove()
  for (let block = fromBranch.next; block && block !== toBranch; block = fromBranch.next) block.remove()
  for (const block of before) block.remove()

  if (to.is('table')) emptyCells(to, null, last)
  else if (!last.is('language-input')) removeWithEmptyContainers(to)
  const { next } = fromBranch
  if (next?.isParent()) loosenFirst(next)
  joinNeighborLists(fromBranch)
  joinNeighborLists(next)
}

/** The holder's child that a block lies in, and on the way there everything on one side of it, the last first. */
function wayUp(block: Parent, holder: Parent, side: 'next' | 'prev'): [branch: Parent, beside: Parent[]] {
  const beside: Parent[] = []
  let branch = block
  for (; branch.parent && branch.parent !== holder; branch = branch.parent) {
    for (let sibling = branch[side]; sibling; sibling = sibling[side]) if (sibling.isParent()) beside.push(sibling)
  }
  return [branch, beside]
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
