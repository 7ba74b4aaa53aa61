/** The selected part of the block tree as states of its own, from which a copy is written. */
import type { Content } from '../block/base/content'
import type { Parent } from '../block/base/parent'
import { isBlockStart, readRange } from '../editor/markedRange'
import { isList } from '../state/siblings'
import type { IBlockState, IContainerState, ILeafState } from '../types'
import type { IOrderedRange } from '../vorna'

interface IEnd {
  content: Content
  offset: number
}

/** Markdown has no word for an empty block at either end. */
export function collectCopyState(range: IOrderedRange): IBlockState[] {
  const { last, isTailWhole } = readRange(range)
  // A selection that only ends in front of a block has nothing of it.
  const previous = isTailWhole ? last.previousContentInContext() : null
  const marked = previous ? { ...range, last: previous, lastOffset: previous.text.length } : range
  const states = collectRangeState(marked)
  return states.filter((state, index) => (index > 0 && index < states.length - 1) || !('text' in state) || state.text)
}

/** Boundary blocks are cut where the selection ends; a table is copied whole, whichever of its cells are touched. */
export function collectRangeState(range: IOrderedRange): IBlockState[] {
  const { first, last, lastOffset } = range
  const hasHead = first === last || readRange(range).hasHead
  const start = { content: first, offset: hasHead ? range.firstOffset : 0 }
  const end = { content: last, offset: isBlockStart(last, lastOffset) ? 0 : lastOffset }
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
function buildRangeContainerState(block: Parent, start: IEnd | null, end: IEnd | null): IBlockState {
  if (!start && !end) return block.peekState()
  const state = block.getState()
  if (state.name === 'table') return state
  if (!('children' in state)) {
    // A language without its code is nothing.
    if (end?.content.is('language-input')) return end.offset > 0 ? state : { name: 'paragraph', text: '' }
    return truncateLeafState(state, start?.content.is('language-input') ? null : start, end)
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
  const isOpen = start !== null && block.firstContentInDescendant() !== start.content
  return isOpen ? withoutLostItem(state, children) : Object.assign({}, state, { children })
}

/** Of an item that had lost its own text, only the bullet would be left in front of the items inside it. */
function withoutLostItem(state: IContainerState, children: IBlockState[]): IBlockState {
  const [item, ...following] = children
  const [inner, ...rest] = item && 'children' in item && isList(state) ? item.children : []
  if (!inner || !isList(inner)) return Object.assign({}, state, { children })
  if (following.length + rest.length === 0) return inner
  if (inner.name !== state.name || rest.length > 0) return Object.assign({}, state, { children })
  return Object.assign({}, state, { children: [...inner.children, ...following] })
}

/** Part of a heading or a break is plain text. */
function truncateLeafState(state: ILeafState, start: IEnd | null, end: IEnd | null): IBlockState {
  const { length } = state.text
  const { offset: from } = start ?? { offset: 0 }
  const { offset: to } = end ?? { offset: length }
  const content = start?.content ?? end?.content
  const text = content && (from > 0 || to < length) ? content.textBetween(from, to) : state.text
  if (text === state.text) return state
  const isCutOff = from > 0 || !text || state.name === 'thematic-break'
  return isCutOff && (state.name === 'atx-heading' || state.name === 'thematic-break')
    ? { name: 'paragraph', text }
    : { ...state, text }
}
