/** Merges pasted Markdown with the blocks around the caret: it flows into the text there where it can. */
import { BREAK_AT_END } from '../block/base/breakText'
import { isList, isListItem, joinNeighborLists, loosenAround } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { insertBlocksAfter } from '../editor/insertStates'
import { joined } from '../editor/joinText'
import { readMarkdown } from '../editor/readMarkdown'
import { isList as isListState } from '../state/siblings'
import type { IBlockState } from '../types'
import type { Clipboard } from '.'
import { pasteBlocks, withOwnNotes } from './copiedBlocks'
import type { IPasteContext } from './paste'
import { pasteNumberedLine } from './pastedLists'
import { pasteItems } from './pasteItems'
import { sewTail } from './sewTail'

/**
 * `head` and `tail` are the texts before and after the place, once they are parted. The caret ends between what was
 * pasted and the tail.
 */
interface ISeam extends IPasteContext {
  head: string
  tail: string
}

export function applyParsedPaste({ vorna, scrollPage }: Clipboard, context: IPasteContext, markdown: string) {
  if (!markdown.trim()) return
  const { anchorBlock, wrapperBlock, start, end } = context
  const head = anchorBlock.textBetween(0, start)
  const seam = { ...context, head, tail: anchorBlock.textBetween(end, anchorBlock.text.length) }
  const isAtStart = wrapperBlock === scrollPage?.firstChild && !wrapperBlock.is('frontmatter') && seam.head === ''
  const states = withOwnNotes(vorna, readMarkdown(vorna, markdown, isAtStart))
  const [first, ...others] = states
  if (!first || (!head && !seam.tail && pasteNumberedLine(context, markdown))) return

  if (wrapperBlock.blockName.endsWith('-heading') && first.name === 'paragraph') {
    return mergePasteIntoHeading(seam, first.text, others)
  }
  // In the middle of its words, what comes flows into them, but a box stays with its own.
  const isAtEdge = isListItem(wrapperBlock.parent) && !(head && seam.tail)
  if (isAtEdge && pasteItems(context, states)) return
  if (isListState(first) && pasteBlocks(context, { states, isOpen: first.name !== 'task-list', isAdded: true })) return
  const text = textOf(first, seam)
  pasteInto(seam, text, text ? others : states)
}

/** A heading with markers has one line. */
function mergePasteIntoHeading(seam: ISeam, text: string, others: IBlockState[]) {
  const [line = '', ...lines] = seam.wrapperBlock.is('atx-heading') ? text.split('\n') : [text]
  const rest: IBlockState[] = lines.length > 0 ? [{ name: 'paragraph', text: lines.join('\n') }] : []
  pasteInto(seam, line, [...rest, ...others])
}

/** What of the first block can stand in the middle of a text: nothing when it is a block of its own. */
function textOf(state: IBlockState, { anchorBlock, head, start, end }: ISeam): string {
  const text = state.name === 'paragraph' ? state.text : head && headingText(state)
  // Between the parentheses of a link, another link is its address.
  const isInTarget = anchorBlock.text.slice(0, start).endsWith('](') && anchorBlock.text.charAt(end) === ')'
  return (isInTarget && /^\[.*?\]\((.*)\)$/.exec(text)?.[1]) || text
}

function headingText(state: IBlockState): string {
  if (state.name === 'atx-heading') return state.text.replace(/^ {0,3}#{1,6}\s+/, '')
  return state.name === 'setext-heading' ? state.text : ''
}

/** The text goes on with the one at the caret, and the blocks follow it with the rest of that. */
function pasteInto({ anchorBlock, wrapperBlock, start, end, head, tail }: ISeam, text: string, others: IBlockState[]) {
  if (others.length === 0) return anchorBlock.replace({ start, end }, text)
  // Blocks begin on lines of their own: the break before the caret has made room for them.
  anchorBlock.text = text ? joined(anchorBlock, head, text).text : head.replace(BREAK_AT_END, '')
  anchorBlock.update()
  const sewn = sewTail(others, tail, anchorBlock, /(?:^|\n)$/.test(head))
  const last = insertBlocksAfter(wrapperBlock, sewn.states)
  last?.setCursor(sewn.offset, sewn.offset, true)
  last?.checkInlineUpdate()
  if (anchorBlock.text) anchorBlock.checkInlineUpdate()
  else removeEmptyOriginWrapper(wrapperBlock)
}

const WORDS = ['paragraph', 'atx-heading', 'setext-heading', 'thematic-break']

function removeEmptyOriginWrapper(block: Parent) {
  if (!WORDS.includes(block.blockName)) return
  const { next, vorna } = block
  const caret = vorna.getSelection()?.anchor
  block.remove()
  if (next) loosenAround(next)
  joinNeighborLists(next)
  // Items that have gone over to the list above have lost it.
  if (isList(next) && caret) caret.block.setCursor(caret.offset, caret.offset, true)
}
