import { isList, isListItem, joinNeighborLists, loosenAround, recordLoose } from '../block/base/lists'
import { insertStatesAfter } from '../editor/insertStates'
import { joinedTo, replaceRange, settleText } from '../editor/joinText'
import type { IBlockState, IBulletListState, IOrderListState, ITaskListState } from '../types'
import type { ISeam } from './pasteMarkdown'
import { sewTail } from './sewTail'

type ListState = IBulletListState | IOrderListState | ITaskListState

function isListState(state: IBlockState | undefined): state is ListState {
  return state?.name === 'bullet-list' || state?.name === 'order-list' || state?.name === 'task-list'
}

const markerOf = ({ meta }: Pick<ListState, 'meta'>) => ('delimiter' in meta ? meta.delimiter : meta.marker)

/**
 * A pasted list goes on with the list around the caret when both have the same kind and marker. Its first item flows
 * into the one at the caret, unless it is a task; the others follow. False when there is nothing to merge.
 */
export function tryMergeListPaste(seam: ISeam, pasted: readonly IBlockState[]): boolean {
  const { anchorBlock, wrapperBlock, start, end, head, tail } = seam
  const [added] = pasted
  const item = wrapperBlock.parent
  const list = item?.parent
  if (!isListState(added) || !isListItem(item) || !isList(list) || !wrapperBlock.is('paragraph')) return false
  if (list.blockName !== added.name || markerOf(list) !== markerOf(added)) return false

  const [first, ...following] = added.children
  const [opening, ...rest] = first?.children ?? []
  const folds = added.name !== 'task-list' && opening?.name === 'paragraph'
  if (folds && following.length + rest.length === 0 && pasted.length === 1) {
    replaceRange(anchorBlock, start, end, opening.text)
    settleText(anchorBlock)
    return true
  }
  const { states, offset } = sewTail(pasted, tail)
  anchorBlock.text = joinedTo(anchorBlock, start, folds ? opening.text : '')
  anchorBlock.update()
  const lastChild = folds && item.lastChild ? insertStatesAfter(item.lastChild, rest) : null
  const lastItem = insertStatesAfter(item, folds ? following : added.children)
  const lastBlock = insertStatesAfter(list, states.slice(1))
  if (added.meta.loose) recordLoose(list, true)
  for (const block of [lastChild, lastItem.lastChild, lastBlock]) if (block) loosenAround(block)

  const holder = lastBlock !== list ? lastBlock : lastItem !== item ? lastItem : lastChild
  const content = holder?.lastContentInDescendant()
  // Nothing has flowed into the item, and nothing is left in it.
  if (!folds && !head && wrapperBlock.isOnlyChild()) item.remove()
  joinNeighborLists(lastBlock)
  content?.setCursor(offset, offset, true)
  return true
}
