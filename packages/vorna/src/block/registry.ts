import type { IBlockState } from '../types'
import { namespace } from '../utils/logger'
import type { Vorna } from '../vorna'
import type { Parent } from './base/parent'
import type { TreeNode } from './base/treeNode'
import type { BlockClasses } from './registerBlocks'

const debug = namespace('scrollpage:')

export interface IBlockClass {
  blockName: string
  create(vorna: Vorna, value?: unknown): TreeNode
}

/** The classes by their `blockName`, for every engine of the page. `registerBlocks` fills it. */
export const registeredBlocks = new Map<string, IBlockClass>()

/** Replaces an earlier class of that name. */
export function register(blockClass: IBlockClass) {
  registeredBlocks.set(blockClass.blockName, blockClass)
}

/**
 * Blocks reach each other through here and never import one another, since a quote holds lists and a list
 * holds quotes. Every known name has its class once an engine has started.
 */
export function loadBlock<K extends keyof BlockClasses>(blockName: K): BlockClasses[K] {
  const blockClass = registeredBlocks.get(blockName)
  if (!blockClass) debug.warn(`block:${blockName} is not existed.`)
  return blockClass as BlockClasses[K]
}

/** A detached block with its whole subtree. The state is shared with the document: nobody changes it. */
export function createBlock(vorna: Vorna, state: IBlockState): Parent {
  const block = registeredBlocks.get(state.name)?.create(vorna, state)
  if (block?.isParent()) return block
  // A kind from elsewhere still takes its place, so that the blocks after it keep their offsets.
  return loadBlock('paragraph').create(vorna, { name: 'paragraph', text: 'text' in state ? String(state.text) : '' })
}

export const createParagraph = (vorna: Vorna, text = ''): Parent => createBlock(vorna, { name: 'paragraph', text })
