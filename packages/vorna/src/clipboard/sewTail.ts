import type { IBlockState, ILeafState } from '../types'

/** Blocks whose text would be spoilt by words, or which have none. */
const CLOSED = ['thematic-break', 'frontmatter', 'math-block', 'diagram', 'html-block', 'table.cell']

function lastLeaf(state: IBlockState | undefined): ILeafState | null {
  if (!state) return null
  return 'children' in state ? lastLeaf(state.children.at(-1)) : state
}

const canTake = (leaf: ILeafState, tail: string, isWhole: boolean) =>
  !CLOSED.includes(leaf.name) &&
  !(isWhole && leaf.name === 'code-block') &&
  !(leaf.name === 'atx-heading' && tail.includes('\n'))

/**
 * Puts the text that stood behind the caret at the end of the last text of freshly read states, or into a
 * paragraph of its own: there also when it is a whole one that code would swallow. Gives the offset in that text
 * where the caret goes.
 */
export function sewTail(
  states: readonly IBlockState[],
  tail: string,
  isWhole = false,
): { states: readonly IBlockState[]; offset: number } {
  const leaf = lastLeaf(states.at(-1))
  if (!leaf || (tail !== '' && !canTake(leaf, tail, isWhole))) {
    return { states: [...states, { name: 'paragraph', text: tail }], offset: 0 }
  }
  const offset = leaf.text.length
  leaf.text += tail
  return { states, offset }
}
