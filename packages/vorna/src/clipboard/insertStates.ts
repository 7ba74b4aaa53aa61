import type { Parent } from '../block/base/parent'
import { createBlock } from '../block/registry'
import type { IBlockState } from '../types'

/** Makes blocks of the states and puts them, in order, behind a block in its container. Gives the last one. */
export function insertStatesAfter(block: Parent, states: readonly IBlockState[]): Parent {
  let last = block
  for (const state of states) {
    const inserted = createBlock(block.vorna, state)
    last.parent?.insertAfter(inserted, last)
    last = inserted
  }
  return last
}
