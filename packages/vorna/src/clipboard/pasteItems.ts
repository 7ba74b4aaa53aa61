/** Whole items stay items: they stand beside the one at the caret, and no word there changes its place. */
import type { Content } from '../block/base/content'
import {
  blocksAfter,
  insertRow,
  isList,
  isListItem,
  joinNeighborLists,
  type ListBlock,
  loosenAround,
  loosenList,
  moveAfter,
  removeRow,
  replaceOutside,
} from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { createItemLike } from '../block/content/listItems'
import { createBlock } from '../block/registry'
import { insertBlocksAfter, insertStatesAfter } from '../editor/insertStates'
import { copyStates } from '../state/copy'
import { isList as isListState } from '../state/siblings'
import type { IBlockState } from '../types'
import type { IPasteContext } from './paste'

/** False when something else comes first, or where the caret is no blocks can stand. */
export function pasteItems(context: IPasteContext, copied: readonly IBlockState[]): boolean {
  const states = copyStates(copied)
  if (!context.wrapperBlock.is('paragraph') || !states[0] || !isListState(states[0])) return false
  const place = openPlace(context)
  const content = isListItem(place) ? fillItem(place, states) : fillParagraph(place, states)
  content?.setCursor(content.text.length, content.text.length, true)
  return true
}

/**
 * An empty block for what is to come: before or behind the one at the caret, or between its two halves. It is an item
 * where the caret is in the text of one, and a paragraph everywhere else.
 */
function openPlace({ anchorBlock, wrapperBlock, ...range }: IPasteContext): Parent {
  const { text } = anchorBlock
  const [head, tail] = [anchorBlock.textBetween(0, range.start), anchorBlock.textBetween(range.end, text.length)]
  const item = wrapperBlock.parent
  const isOfItem = isListItem(item) && (wrapperBlock.isFirstChild() || (head && !tail && wrapperBlock.isLastChild()))
  const block = isOfItem ? item : wrapperBlock
  if (!head && !tail) return block
  const place = createHalf(block, '')
  if (range.start < range.end || (head && tail)) {
    anchorBlock.text = head || tail
    anchorBlock.update()
  }
  if (head) block.parent?.insertAfter(place, block)
  else block.parent?.insertBefore(place, block)
  if (!head || !tail) return place
  const rest = createHalf(block, tail)
  block.parent?.insertAfter(rest, place)
  const end = rest.lastChild
  if (block === item && end?.isParent()) moveAfter(blocksAfter(wrapperBlock), end)
  return place
}

/** Of a task, both halves are done or neither is. */
function createHalf(block: Parent, text: string): Parent {
  const paragraph: IBlockState = { name: 'paragraph', text }
  if (!isListItem(block)) return createBlock(block.vorna, paragraph)
  const half = createItemLike(block, [paragraph])
  if (half.is('task-list-item') && block.is('task-list-item')) half.meta = block.meta
  return half
}

function fillParagraph(place: Parent, states: IBlockState[]): Content | null {
  const content = insertBlocksAfter(place, states)
  const { next } = place
  place.remove()
  joinNeighborLists(next)
  return content
}

/** Puts blocks in the place of an empty item, whose own sub-items go to the last of them. */
function fillItem(place: Parent, states: IBlockState[]): Content | null {
  const list = place.parent
  const [first, ...others] = isList(list) ? likeList(states, list) : []
  if (!first || !isList(list)) return null
  const inner = place.firstChild ? blocksAfter(place.firstChild) : []
  removeRow(inner)
  let last: Parent
  if (others.length === 0 && isListState(first) && first.name === list.blockName) {
    last = insertStatesAfter(place, first.children)
    place.remove()
    loosenList(list)
  } else {
    const block = createBlock(place.vorna, first)
    replaceOutside(place, block)
    last = insertStatesAfter(block, others)
    const lowest = last.lastChild
    for (const made of new Set([block, last])) joinNeighborLists(made)
    if (isListItem(lowest)) last = lowest
  }
  const content = last.lastContentInDescendant()
  const end = isListItem(last) ? last.lastChild : last
  if (end) loosenAround(insertRow(inner, end))
  joinNeighborLists(inner[0])
  return content
}

/** Bullets and numbers follow the list that they join. A box stays with its words, and none comes to others. */
function likeList(states: IBlockState[], list: ListBlock): IBlockState[] {
  const marker = 'marker' in list.meta ? { marker: list.meta.marker } : {}
  const blocks: IBlockState[] = []
  for (const state of states) {
    const before = blocks.at(-1)
    if (!isListState(state)) {
      blocks.push(state)
      continue
    }
    const isLike = state.name !== 'task-list' && !list.is('task-list')
    const name = isLike ? list.blockName : state.name
    const own = { ...state.meta, ...('marker' in state.meta && marker), loose: list.meta.loose }
    if (before?.name === name && isListState(before)) before.children.push(...(state.children as []))
    else blocks.push({ name, meta: isLike ? list.meta : own, children: state.children } as IBlockState)
  }
  return blocks
}
