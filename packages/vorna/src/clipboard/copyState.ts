/** The selected part of the block tree as states of its own, from which a copy is written. */
import type { Content } from '../block/base/content'
import type { Parent } from '../block/base/parent'
import type { IBlockState, ILeafState } from '../types'
import type { IOrderedRange } from '../vorna'

interface IEnd {
  content: Content
  offset: number
}

/** Markdown has no word for an empty block at either end. */
export function collectCopyState(range: IOrderedRange): IBlockState[] {
  const states = collectRangeState(range)
  return states.filter((state, index) => (index > 0 && index < states.length - 1) || !('text' in state) || state.text)
}

/** Boundary blocks are cut where the selection ends; a table is copied whole, whichever of its cells are touched. */
export function collectRangeState({ first, firstOffset, last, lastOffset }: IOrderedRange): IBlockState[] {
  const start = { content: first, offset: firstOffset }
  const end = { content: last, offset: lastOffset }
  const from = first.outMostBlock
  const to = last.outMostBlock
  if (!from || !to) return []
  if (from === to) return [buildRangeContainerState(from, start, end)]

  const states = [buildRangeContainerState(from, start, null)]
  for (let block = from.next; block && block !== to; block = block.next) {
    if (block.isParent()) states.push(block.peekState())
  }
  states.push(buildRangeContainerState(to, null, end))
  return states
}

/** What of a block lies between the ends. Null is an end outside the block. */
export function buildRangeContainerState(block: Parent, start: IEnd | null, end: IEnd | null): IBlockState {
  if (!start && !end) return block.peekState()
  const state = block.getState()
  if (state.name === 'table') return state
  if (!('children' in state)) {
    // A language without its code is nothing.
    const isWhole = start?.content.is('language-input') || end?.content.is('language-input')
    return isWhole ? state : truncateLeafState(state, start?.offset, end?.offset)
  }

  const blocks = [...block.children].filter((child) => child.isParent())
  const holder = (content: Content) => blocks.findIndex((child) => content.isInBlock(child))
  const from = start ? holder(start.content) : 0
  const to = end ? holder(end.content) : blocks.length - 1
  const children = blocks
    .slice(from, to + 1)
    .map((child, index) =>
      buildRangeContainerState(child, index === 0 ? start : null, index === to - from ? end : null),
    )
  return Object.assign({}, state, { children })
}

/** Part of a heading or a break is plain text. */
function truncateLeafState(state: ILeafState, from = 0, to = state.text.length): IBlockState {
  const text = state.text.slice(from, to)
  if (text === state.text) return state
  return state.name === 'atx-heading' || state.name === 'thematic-break'
    ? { name: 'paragraph', text }
    : { ...state, text }
}
