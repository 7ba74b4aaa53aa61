/** Where a command acts: the caret's content, the blocks around it, and the blocks of a selection. */
import type { Content } from '../../block/base/content'
import type { Parent } from '../../block/base/parent'
import type { TreeNode } from '../../block/base/treeNode'
import { LongContainer } from '../../offscreen/longContainer'
import type { Vorna } from '../../vorna'

/** The stored selection outlives a trip through a menu, which takes the focus. */
export function contentAtCursor({ editor }: Vorna): Content | null {
  const { selection, activeContentBlock } = editor
  const content = activeContentBlock ?? selection.anchorBlock ?? selection.image?.block
  return content?.outMostBlock ? content : null
}

export const outmostBlockAtCursor = (vorna: Vorna): Parent | null => contentAtCursor(vorna)?.outMostBlock ?? null

/** Whether other blocks may stand beside this one: not so for a table's cells and the inner parts of a code block. */
function standsAmongBlocks({ parent }: TreeNode): boolean {
  return parent?.isScrollPage || parent instanceof LongContainer
}

/** The innermost block at the caret that may have neighbours of any kind. */
export function immediateBlockAtCursor(vorna: Vorna): Parent | null {
  let block = contentAtCursor(vorna)?.parent ?? null
  while (block && !standsAmongBlocks(block)) block = block.parent
  return block
}

/** The text of a block's first content, without a heading's marker. */
export function leadingText(block: Parent): string {
  const content = block.firstContentInDescendant()
  return content ? content.text.slice(content.wordsOffset) : ''
}

/** Whether a block can go without any loss. */
export function isBlank(block: Parent): boolean {
  if (block.is('thematic-break')) return false
  const last = block.lastContentInDescendant()
  let content = block.firstContentInDescendant()
  for (; content; content = content === last ? null : content.nextContentInContext()) {
    if (content.text.slice(content.wordsOffset).trim()) return false
  }
  return true
}

/** The outermost blocks that the selection runs over, in document order. One for a caret. */
export function selectedOutmostBlocks(vorna: Vorna): Parent[] {
  const { scrollPage, selection } = vorna.editor
  const live = vorna.getSelection()
  const pairs = [
    [live?.anchor.block, live?.focus.block],
    [selection.anchorBlock, selection.focusBlock],
  ].map((ends) => ends.map((end) => end?.outMostBlock))
  const [from, to] = pairs.find(([a, b]) => a && b && a !== b) ?? pairs.find(([a, b]) => a && b) ?? []
  if (!scrollPage || !from || !to) return []
  const [start, end] = scrollPage.offset(from) <= scrollPage.offset(to) ? [from, to] : [to, from]
  const blocks: Parent[] = []
  for (let block: TreeNode | null = start; block; block = block === end ? null : block.next) {
    if (block.isParent()) blocks.push(block)
  }
  return blocks
}
