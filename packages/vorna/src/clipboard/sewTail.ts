import type { Content } from '../block/base/content'
import { DRAWN_BLOCKS } from '../block/kinds'
import { joined } from '../editor/joinText'
import { isList } from '../state/siblings'
import type { IBlockState, ILeafState } from '../types'

/** Blocks whose text would be spoilt by words, or which have none. */
const CLOSED = [...DRAWN_BLOCKS, 'thematic-break', 'frontmatter', 'table.cell']

function lastLeaf(state: IBlockState | undefined): ILeafState | null {
  if (!state) return null
  return 'children' in state ? lastLeaf(state.children.at(-1)) : state
}

const canTake = (leaf: ILeafState, tail: string) =>
  !CLOSED.includes(leaf.name) && !(leaf.name === 'atx-heading' && tail.includes('\n'))

/**
 * Puts the text that stood behind the caret in its `origin` at the end of the last text of freshly read states, or into
 * a paragraph of its own: there also when it is a whole one, which code or an item would swallow. Gives the offset in
 * that text where the caret goes.
 */
export function sewTail(
  states: readonly IBlockState[],
  tail: string,
  origin: Content,
  isWhole = false,
): { states: readonly IBlockState[]; offset: number } {
  const last = states.at(-1)
  const leaf = lastLeaf(last)
  const isKept = isWhole && last && (isList(last) || leaf?.name === 'code-block')
  if (!leaf || (tail !== '' && (isKept || !canTake(leaf, tail)))) {
    return { states: [...states, { name: 'paragraph', text: tail }], offset: 0 }
  }
  const { text, start } =
    leaf.name === 'code-block' ? { text: leaf.text + tail, start: leaf.text.length } : joined(origin, leaf.text, tail)
  leaf.text = text
  return { states, offset: start }
}
