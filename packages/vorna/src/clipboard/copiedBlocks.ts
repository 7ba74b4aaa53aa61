/**
 * Markdown cannot say where in its first block a copy began, nor that it ended with an empty line. The editor
 * remembers both, so that what was cut or copied can be put back as it was.
 */
import {
  blocksAfter,
  insertRow,
  isList,
  isListItem,
  joinNeighborLists,
  loosenAround,
  recordLoose,
  removeRow,
  replaceOutside,
} from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { createItemLike } from '../block/content/listItems'
import { createBlock } from '../block/registry'
import { insertStatesAfter } from '../editor/insertStates'
import { joined } from '../editor/joinText'
import { copyStates } from '../state/copy'
import { listNotes, separateNotes } from '../state/notes'
import type { IBlockState, ILeafState } from '../types'
import type { Vorna } from '../vorna'
import type { IClipboardPayload } from './copy'
import type { IPasteContext } from './paste'
import { pasteItems } from './pasteItems'
import { sewTail } from './sewTail'

export interface ICopiedBlocks {
  states: readonly IBlockState[]
  /** The first text is only the end of one. */
  isOpen: boolean
  /** Without the break at the end, if no item was cut in two. */
  items?: readonly IBlockState[]
  /** What comes with the first text goes behind all that is in the item at the caret. */
  isAdded?: boolean
}

type Remembered = Pick<IClipboardPayload, 'text' | 'blocks' | 'isWords' | 'seen'>

/** The last copy of this page: the Markdown that went to the clipboard, and the blocks if it spans several. */
let last: Remembered | null = null

export function rememberCopy(text: string, { blocks, isWords, seen }: Omit<Remembered, 'text'>) {
  last = { text, blocks, isWords, seen }
}

const LINE_MARKER = /^( {0,3})(?:(?=(?:[-+*#]+|\[[ xX]\])(?:\s|$)|>)|(\d{1,9})(?=[.)](?:\s|$)))/

/** What was copied out of a line, as characters: a dash or a number in it begins no list. */
export const asWords = (text: string, isAtStart: boolean): string =>
  isAtStart ? text.replace(LINE_MARKER, '$1$2\\') : text

/** False when something else has been copied since. */
export const isOwnCopy = (text: string) => last?.text === text
export const isOwnWords = (text: string): boolean => isOwnCopy(text) && last?.isWords === true
/** For a place where no formats are: signs of the text, and none of its syntax. */
export const recallSeen = (text: string): string => (isOwnCopy(text) && last?.seen) || text
export const recallBlocks = (text: string): ICopiedBlocks | null => (isOwnCopy(text) && last?.blocks) || null

/** Notes that are pasted take no name of those that are there, and their references go along. */
export function withOwnNotes({ editor }: Vorna, states: readonly IBlockState[]): IBlockState[] {
  const { jsonState } = editor
  jsonState.flush()
  return separateNotes([...states], new Set(listNotes(jsonState.state)))
}

/**
 * Puts blocks back where they can have been: the first one goes on with the text at the caret, and each container
 * around it with the one of its kind around the caret. False when the caret is in another place.
 */
export function pasteBlocks(context: IPasteContext, copied: ICopiedBlocks): boolean {
  const { anchorBlock, wrapperBlock, start, end } = context
  const { vorna } = anchorBlock
  if (copied.items && pasteItems(context, withOwnNotes(vorna, copied.items))) return true
  const head = anchorBlock.textBetween(0, start)
  const tail = anchorBlock.textBetween(end, anchorBlock.text.length)
  const states = withPlainEnd(copyStates(withOwnNotes(vorna, copied.states)), tail)
  const openings = openingsOf(states)
  const holders = holdersOf(wrapperBlock, openings)
  const leaf = openings[0]?.[0]
  if (!holders || !leaf || !('text' in leaf)) return false
  // Whole items follow the one at the caret, but paragraphs of a quote flow into its text as all others do.
  const flows = copied.isOpen || (holders[1]?.is('block-quote') && leaf.name === 'paragraph')
  const isTask = states[0]?.name === 'task-list'
  if (!(head ? flows || isTask : leaf.text)) return false
  if (anchorBlock.is('language-input') || !canContinue(wrapperBlock, leaf, head)) return false

  const sewn = sewTail(states, tail, anchorBlock)
  const outermost = openings.length - 1
  openings[outermost] = sewn.states
  const items = openings[1] ?? []
  // A box stays with its words.
  if (head && !flows) openings.splice(0, 2, [leaf], [leaf, ...items])
  const lowest = wrapperBlock.parent?.lastChild
  if (copied.isAdded && lowest?.isParent()) holders[0] = lowest
  if (head) {
    anchorBlock.text = joined(anchorBlock, head, flows ? leaf.text : '').text
    anchorBlock.update()
  } else {
    holders[0] = wrapperBlock.replaceWith(createBlock(vorna, leaf)) ?? wrapperBlock
  }
  // What is inside the item at the caret belongs to the last one.
  const [, hasItems, ...outer] = openings.map(({ length }) => length > 1)
  const inside = isListItem(holders[1]) && hasItems && !outer.includes(true) ? blocksAfter(holders[0]!) : []
  removeRow(inside)
  let [inner, last]: Parent[] = []
  for (const [depth, [first, ...following]] of openings.entries()) {
    const holder = holders[depth]
    if (isList(holder) && first && 'meta' in first && 'loose' in first.meta && first.meta.loose)
      recordLoose(holder, true)
    if (holder && following.length > 0) last = insertFollowing(holder, following, inner)
    inner = following.length > 0 ? last : holder
  }
  const content = last?.lastContentInDescendant()
  if (last?.lastChild?.isParent()) joinNeighborLists(insertRow(inside, last.lastChild))
  if (head) anchorBlock.checkInlineUpdate()
  const lastText = content ?? anchorBlock
  const caret = content ? sewn.offset : anchorBlock.text.length - tail.length
  lastText.setCursor(caret, caret, true)
  lastText.checkInlineUpdate()
  return true
}

/** An empty line at the end only parts what was copied from what follows, whatever kind of block that was. */
function withPlainEnd(states: IBlockState[], tail: string): IBlockState[] {
  const end = states.at(-1)
  if (!tail) return withoutEmptyEnd(states) ?? states
  return states.length > 1 && end && 'text' in end && !end.text
    ? states.with(-1, { name: 'paragraph', text: '' })
    : states
}

/** Null when nothing is left. */
function withoutEmptyEnd(states: IBlockState[]): IBlockState[] | null {
  const end = states.at(-1)
  const rest = states.length > 1 ? states.slice(0, -1) : null
  if (!end || end.name === 'table') return states
  if (!('children' in end)) return end.text ? states : rest
  const children = withoutEmptyEnd(end.children)
  return children ? [...(rest ?? []), Object.assign({}, end, { children })] : rest
}

/** The first text with its siblings, then the container that it is in with its own, and so on. */
function openingsOf(states: readonly IBlockState[]): Array<readonly IBlockState[]> {
  const [first] = states
  return first && 'children' in first && first.name !== 'table' ? [...openingsOf(first.children), states] : [states]
}

/** The block at the caret and the containers around it, one for each opening. Null when they are of other kinds. */
function holdersOf(block: Parent, openings: Array<readonly IBlockState[]>): Parent[] | null {
  const holders = [block]
  for (const [state] of openings.slice(1)) {
    const holder = holders.at(-1)?.parent
    if (!holder || !state || holder.blockName !== state.name) return null
    if (isList(holder) && 'meta' in state && markerOf(holder.meta) !== markerOf(state.meta)) return null
    holders.push(holder)
  }
  return holders
}

const markerOf = (meta: object) => ('delimiter' in meta ? meta.delimiter : 'marker' in meta ? meta.marker : null)

const WORDS = ['paragraph', 'atx-heading', 'setext-heading']

function canContinue({ blockName }: Parent, leaf: ILeafState, head: string): boolean {
  if (leaf.name === 'frontmatter' || (blockName === 'atx-heading' && head && leaf.text.includes('\n'))) return false
  return blockName === leaf.name || (WORDS.includes(blockName) && (!head || WORDS.includes(leaf.name)))
}

/** Blocks behind a block, or items behind an item. Within a list they part what is behind its `inner` item from it. */
function insertFollowing(holder: Parent, [first, ...others]: readonly IBlockState[], inner?: Parent): Parent {
  const block = createBlock(holder.vorna, first!)
  if (isListItem(inner) && inner.next) {
    const place = createItemLike(inner)
    inner.parent?.insertAfter(place, inner)
    replaceOutside(place, block)
  } else holder.parent?.insertAfter(block, holder)
  const last = insertStatesAfter(block, others)
  loosenAround(isListItem(last) ? (last.lastChild ?? last) : last)
  if (!isListItem(last)) joinNeighborLists(holder.next)
  joinNeighborLists(last)
  return last
}
