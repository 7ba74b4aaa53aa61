/** What hosts are told about the place of a selection: the formats and the blocks around it, by which their menus go. */
import { memoize } from 'es-toolkit'
import type { Content } from '../block/base/content'
import { commandOf, isFormat } from '../block/base/formatText'
import type { Parent } from '../block/base/parent'
import type { TreeNode } from '../block/base/treeNode'
import { isBlockName, KINDS } from '../block/kinds'
import type { IAffiliationEntry, IEndpointBlockInfo } from '../events'
import type { IInlineToken } from '../types'

/** Those that hold the selection, each of them or together: the command for them takes them off. */
export function formatsAround(block: Content): IInlineToken[] {
  const cursor = isFormat(block) ? block.getCursor() : null
  if (!cursor || !isFormat(block)) return []
  const { formats, neighbors } = block.getFormatsInRange(cursor)
  const [start, end] = [cursor.start.offset, cursor.end.offset]
  // For a caret, the formats found at it are the answer. A range goes on to the tokens in
  // neighbors, where one missing from formats must pass both tests below.
  if (start === end) return formats
  // Both comparisons are strict, so a token that only touches the selection is outside: with a
  // token at 5 to 10 and a selection from 10 to 12, 10 < 10 fails.
  const isInside = ({ range }: IInlineToken) => range.start < end && start < range.end
  // Tokens with the same command share one answer from the block. The cache lives for this call
  // only, so it can't outlast a change of the text.
  const hasFormat = memoize((type: string) => block.hasFormat({ start, end }, type))
  return neighbors.filter((token) => formats.includes(token) || (isInside(token) && hasFormat(commandOf(token))))
}

const LIST_TYPES: Readonly<Record<string, 'bullet' | 'order' | 'task'>> = {
  'bullet-list': 'bullet',
  'order-list': 'order',
  'task-list': 'task',
}

/**
 * Null leaves a block out of the affiliation, see typedAncestors.
 */
function markdownType({ blockName, tagName }: TreeNode): string | null {
  if (blockName.endsWith('-heading')) return tagName
  return isBlockName(blockName) ? KINDS[blockName].element : null
}

/** The blocks that hold the selection, outermost first: of two contents only those that hold both. */
export function buildSelectionAffiliation(anchorLeaf: Content | null, focusLeaf: Content | null): IAffiliationEntry[] {
  const holders = typedAncestors(anchorLeaf)
  // Null means one content on both ends, so no filter is needed. If only the focus is missing, the
  // set is empty and no block is shared.
  const shared = anchorLeaf === focusLeaf ? null : new Set(typedAncestors(focusLeaf))
  return holders.filter((block) => !shared || shared.has(block)).map((block) => _buildEntry(block))
}

/**
 * Climbs from the leaf's parent to just below the scroll page. Going upwards, unshift is what puts
 * the outermost block first.
 */
function typedAncestors(leaf: Content | null): Parent[] {
  const ancestors: Parent[] = []
  for (let block = leaf?.parent; block && !block.isScrollPage; block = block.parent) {
    if (markdownType(block)) ancestors.unshift(block)
  }
  return ancestors
}

const isLoose = (list: TreeNode | null): boolean =>
  list !== null && 'meta' in list && (list.meta as { loose?: boolean }).loose === true

/**
 * The caller wraps this in an arrow function: handed straight to map, it would get the index as
 * its type.
 */
function _buildEntry(block: Parent, type = markdownType(block) ?? ''): IAffiliationEntry {
  const entry: IAffiliationEntry = { type, blockName: block.blockName }
  const listType = LIST_TYPES[block.blockName]
  if (listType) return { ...entry, listType, isLooseListItem: isLoose(block) }
  if (type !== 'li') return entry

  // An item takes its looseness from the nearest list above it. Without one, isLoose(null) gives
  // false and listItemType stays undefined.
  let list = block.parent
  while (list && !LIST_TYPES[list.blockName]) list = list.parent
  return { ...entry, isLooseListItem: isLoose(list), listItemType: list ? LIST_TYPES[list.blockName] : undefined }
}

const FUNCTION_TYPES: Readonly<Record<string, IEndpointBlockInfo['functionType']>> = {
  'codeblock.content': 'codeContent',
  'table.cell.content': 'cellContent',
  'language-input': 'languageInput',
  'paragraph.content': 'paragraphContent',
  'atxheading.content': 'paragraphContent',
  'setextheading.content': 'paragraphContent',
}

/**
 * The functionType key is left out altogether for a block name that the table lacks, since
 * spreading undefined adds nothing.
 */
export function endpointBlockInfo(leaf: Content | null): IEndpointBlockInfo | null {
  if (!leaf) return null
  const functionType = FUNCTION_TYPES[leaf.blockName]
  return { blockName: leaf.blockName, type: leaf.tagName || 'span', ...(functionType && { functionType }) }
}
