/** Turning the block at the caret into another kind, and back. */
import type { Content } from '../../block/base/content'
import {
  insertRow,
  isList,
  isListItem,
  joinNeighborLists,
  type ListBlock,
  loosenAround,
  loosenList,
} from '../../block/base/lists'
import type { Parent } from '../../block/base/parent'
import type { TreeNode } from '../../block/base/treeNode'
import { leaveBox } from '../../block/content/listItems'
import { OFFERED_BLOCKS, offeredAs } from '../../block/kinds'
import { createBlock } from '../../block/registry'
import {
  canTurnInto,
  insertBlockBelowByLabel,
  insertFrontMatterAtStart,
  keepsText,
  labelOf,
  newListState,
  replaceBlockByLabel,
  replaceBySource,
  showTablePicker,
} from '../../block/turnInto'
import type { IBlockState } from '../../types'
import type { Vorna } from '../../vorna'
import { wrapSelectedBlocks } from './blocks'
import { keepCaret } from './keepCaret'
import {
  contentAtCursor,
  immediateBlockAtCursor,
  isBlank,
  leadingText,
  outmostBlockAtCursor,
  selectedOutmostBlocks,
} from './target'

/** What menus, the palette and the toolbar call a kind of block, and its label. */
const PARAGRAPH_LABEL_MAP = new Map([
  ...OFFERED_BLOCKS.map(({ command, label }) => [command, label] as const),
  ['ol-bullet', 'order-list'],
])

/**
 * The order of the checks matters. With several outermost blocks selected, a kind with a label
 * goes to wrapSelectedBlocks first, and the block at the caret is looked at only if that declines.
 * Commands without a label come next, and a type that is neither ends at the label check without
 * touching the document.
 */
export function updateParagraph(vorna: Vorna, type: string) {
  const outmost = outmostBlockAtCursor(vorna)
  if (!outmost) return
  const label = PARAGRAPH_LABEL_MAP.get(type)
  if (label && selectedOutmostBlocks(vorna).length > 1 && wrapSelectedBlocks(vorna, label)) return

  const block = immediateBlockAtCursor(vorna)
  if (type === 'upgrade heading' || type === 'degrade heading') return changeHeadingLevel(vorna, block, type)
  if (type === 'loose-list-item') return toggleLooseList(vorna, outmostList(contentAtCursor(vorna)))
  if (type === 'reset-to-paragraph') return resetToParagraph(vorna, outmost)
  if (!label) return
  if (label === 'frontmatter') return void insertFrontMatterAtStart(vorna)

  if (label === 'paragraph') {
    if (block && !block.is('paragraph')) keepCaret(vorna, () => toParagraphs(block))
    return
  }
  // Taking the kind away has to come before converting: convertList returns at once for a list
  // that already has the label, so asking for the same list twice would otherwise change nothing.
  if (switchOff(vorna, label)) return
  const list = closestList(contentAtCursor(vorna))
  if (list && newListState(label, vorna)) return convertList(vorna, list, label)
  if (block) convertOrInsertBelow(vorna, block, label)
}

/**
 * Three outcomes: the block is replaced along with its text, a blank block is replaced without
 * any, and a block whose text the new kind can't take stays, with the new one inserted below it.
 * Tables go through the picker instead, which is told whether the block is blank.
 */
function convertOrInsertBelow(vorna: Vorna, block: Parent, label: string) {
  if (label === 'table') return showTablePicker(vorna, block, isBlank(block))
  const text = leadingText(block)
  // An underlined heading takes another level as one with "#" does.
  const isNewLevel = block.is('setext-heading') && label.startsWith('atx-heading')
  if (isNewLevel || (canTurnInto(block, label) && keepsText(label))) {
    keepCaret(vorna, () => replaceBlockByLabel({ block, vorna, label, text }))
  } else if (isBlank(block)) replaceBlockByLabel({ block, vorna, label })
  else insertBlockBelowByLabel({ block, vorna, label })
}

/** For a label that `canTurnInto` lets through, wherever the caret is. A list's own kind takes the list away. */
export function turnBlockInto(vorna: Vorna, block: Parent, label: string) {
  const isSame = label === labelOf(block)
  if (isList(block)) {
    // A list needs its own paths, because its items hold blocks of their own and the leading text
    // used at the end would be that of the first item alone.
    if (isSame) resetToParagraph(vorna, block)
    else convertList(vorna, block, label)
    return
  }
  if (isSame) return
  // The table will stand where the caret is.
  if (label === 'table') block.firstContentInDescendant()?.setCursor(0, 0, true)
  replaceBlockByLabel({ block, vorna, label, text: leadingText(block) })
}

// ---------------------------------------------------------------------------------------------
// Back to paragraphs

/** The same word again takes the kind away: from every block of it around the caret. */
function switchOff(vorna: Vorna, label: string): boolean {
  const content = contentAtCursor(vorna)
  // Only the same level counts as the same word. With the caret in a level 2 heading, underlined
  // or not, `atx-heading 2` makes a paragraph, while `atx-heading 3` gives false and the caller
  // goes on to convert.
  if (label.startsWith('atx-heading')) {
    const heading = content?.closestBlock('atx-heading') ?? content?.closestBlock('setext-heading')
    if (!heading || label !== `atx-heading ${heading.meta.level}`) return false
    keepCaret(vorna, () => toParagraphs(heading))
    return true
  }
  const enclosing = () => enclosingBlock(contentAtCursor(vorna), label)
  if (!enclosing()) return false
  keepCaret(vorna, () => {
    // Nested blocks go from the inside out: with a quote in a quote, the first pass unwraps the
    // inner one and the next finds the outer. The block is looked up anew each time, since a reset
    // may have replaced what the caret was in. Meeting the same block twice means that the reset
    // left it standing, and `last` then ends what would be an endless loop.
    for (
      let block = enclosing(), last: Parent | null = null;
      block && block !== last;
      last = block, block = enclosing()
    ) {
      resetToParagraph(vorna, block)
    }
  })
  return true
}

/**
 * Null for kinds that can't be switched off this way; the caller then converts the block or
 * inserts a new one.
 */
function enclosingBlock(content: Content | null, label: string): Parent | null {
  const offered = offeredAs(label)
  const canGo = offered && (['blocks', 'items', 'line'].includes(offered.holds) || label === 'code-block')
  return canGo ? (content?.closestBlock(offered.name) ?? null) : null
}

/** Nothing is lost: containers let their blocks out, tables stay. */
export function resetToParagraph(vorna: Vorna, block: Parent) {
  if (block.isContainerBlock && !isListItem(block)) unwrap(vorna, block)
  else if (!block.is('paragraph')) toParagraphs(block)
}

/**
 * A list is opened two levels deep, as its children are items and the blocks are inside those; any
 * other container gives its children directly. A container that has no parent or holds no blocks
 * stays as it is.
 */
function unwrap(vorna: Vorna, container: Parent) {
  const { parent } = container
  const holders = isList(container) ? [...container.children] : [container]
  const blocks = holders
    .flatMap((holder) => (holder.isParent() ? [...holder.children] : []))
    .filter((block) => block.isParent())
  const [first, last] = [blocks.at(0), blocks.at(-1)]
  if (!parent || !first || !last) return
  const cursor = vorna.editor.selection
  // Both are read before anything moves, because the caret is set again from them at the end.
  const [content, offset] = [contentAtCursor(vorna), cursor.focus?.offset ?? 0]
  // The container's removal takes them out of the document.
  for (const block of blocks) block.remove('api')
  // The container is the reference for where the row goes, so it may leave only afterwards.
  insertRow(blocks, container)
  container.remove()
  // The outer blocks now touch what stood around the container, so lists may meet there. The set
  // keeps a lone block, first and last at once, from being handled twice.
  for (const block of new Set([first, last])) {
    loosenAround(block)
    joinNeighborLists(block)
  }
  // Content that is no longer in the document can't take the caret, which then goes to the first
  // content of the parent.
  const target = content?.outMostBlock ? content : parent.firstContentInDescendant()
  target?.setCursor(offset, offset, true)
}

function toParagraphs(block: Parent) {
  if (block.is('table') || !block.parent) return
  const isSource =
    !block.firstContentInDescendant()?.is('paragraph.content') &&
    !block.is('atx-heading') &&
    !block.is('setext-heading')
  // A rule gives no text, so its dashes don't turn into words. Paragraphs and headings give theirs
  // without the marker, and other blocks that of their last content.
  const text = block.is('thematic-break')
    ? ''
    : isSource
      ? (block.lastContentInDescendant()?.text ?? '')
      : leadingText(block)
  // The text may become several blocks, and the caret goes to the end of the last. Under keepCaret
  // this is provisional, as the caret is then put back on its letter where that is known.
  const content = replaceBySource(block, text).at(-1)?.lastContentInDescendant()
  content?.setCursor(content.text.length, content.text.length, true)
}

// ---------------------------------------------------------------------------------------------
// Headings and lists

function changeHeadingLevel(vorna: Vorna, block: Parent | null, type: string) {
  if (!block?.is('paragraph') && !block?.is('atx-heading') && !block?.is('setext-heading')) return
  const level = block.is('paragraph') ? 0 : block.meta.level
  if (type === 'upgrade heading' ? level === 1 : level === 0) return
  // A paragraph counts as level 0, beyond level 6. Upgrading it gives (0 || 7) - 1 = 6, and a
  // level 3 becomes 2; degrading 6 gives 7 % 7 = 0, a paragraph again. The check above stops at
  // both ends, level 1 and paragraph.
  const next = type === 'upgrade heading' ? (level || 7) - 1 : (level + 1) % 7
  const label = next === 0 ? 'paragraph' : `atx-heading ${next}`
  keepCaret(vorna, () => replaceBlockByLabel({ block, vorna, label, text: leadingText(block) }))
}

function closestList(content: Content | null): ListBlock | null {
  let node: TreeNode | null = content
  while (node && !isList(node)) node = node.parent
  return isList(node) ? node : null
}

function outmostList(content: Content | null): ListBlock | null {
  let outmost: ListBlock | null = null
  // The walk goes on to the root without stopping, so the last list found is the outermost.
  for (let node: TreeNode | null = content; node; node = node.parent) if (isList(node)) outmost = node
  return outmost
}

/**
 * Loosening and joining happen inside the conversion, so that keepCaret looks for the caret's
 * letter only once the lists have their final shape.
 */
function replaceList(vorna: Vorna, list: ListBlock, state: IBlockState) {
  const created = createBlock(vorna, state)
  keepCaret(vorna, () => {
    list.replaceWith(created)
    if (isList(created)) loosenList(created)
    joinNeighborLists(created)
  })
}

function toggleLooseList(vorna: Vorna, list: ListBlock | null) {
  if (!list) return
  const state = list.getState()
  replaceList(vorna, list, { ...state, meta: { ...state.meta, loose: !state.meta.loose } } as IBlockState)
}

/** Numbers, markers and check marks are those of a new list; items and blank lines stay. */
function convertList(vorna: Vorna, list: ListBlock, label: string) {
  const created = newListState(label, vorna)
  if (!created || !('meta' in created) || list.blockName === label) return
  const isTask = label === 'task-list'
  // This has to precede getState, so that the new items are built from what it leaves.
  for (const item of list.children) leaveBox(item)
  const children = list
    .getState()
    .children.map(({ children }) =>
      isTask ? { name: 'task-list-item', meta: { checked: false }, children } : { name: 'list-item', children },
    )
  // Looseness comes from the old list rather than the new state, which is how the blank lines
  // stay.
  const { loose } = list.meta
  replaceList(vorna, list, { ...created, meta: { ...created.meta, loose }, children } as IBlockState)
}
