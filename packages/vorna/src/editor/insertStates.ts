import type { Content } from '../block/base/content'
import { joinNeighborLists, loosenAround } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { createBlock } from '../block/registry'
import type { IBlockState } from '../types'

/** Makes blocks of freshly read states and puts them, in order, behind a block in its container. Gives the last one. */
export function insertStatesAfter(block: Parent, states: readonly IBlockState[]): Parent {
  const { parent: container, vorna } = block
  if (!container || states.length === 0) return block
  const path = block._getJsonPath()
  let last = block
  for (const state of states) last = container.insertAfter(createBlock(vorna, state), last, 'api')
  block.jsonState.insertOperations([...path.slice(0, -1), Number(path.at(-1)) + 1], states)
  return last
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
