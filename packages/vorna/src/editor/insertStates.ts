import type { Content } from '../block/base/content'
import { insertRow, joinNeighborLists, loosenAround } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { createBlock } from '../block/registry'
import type { IBlockState } from '../types'

/** Makes blocks of freshly read states and puts them, in order, behind a block in its container. Gives the last one. */
export function insertStatesAfter(block: Parent, states: readonly IBlockState[]): Parent {
  return insertRow(
    states.map((state) => createBlock(block.vorna, state)),
    block,
  )
}

/** The same, with the lists around them as loose, and as much one list, as they will read. Gives the last text. */
export function insertBlocksAfter(block: Parent, states: readonly IBlockState[]): Content | null {
  const last = insertStatesAfter(block, states)
  const content = last.lastContentInDescendant()
  loosenAround(last)
  joinNeighborLists(block.next)
  joinNeighborLists(last)
  return content
}
