/** Text that joins the text of another block. */

import type { Content } from '../block/base/content'
import { isFormat } from '../block/base/formatText'
import type { IChangedText } from '../block/base/writePieces'
import type { IBlockState } from '../types'
import { insertBlocksAfter } from './insertStates'
import { readMarkdown } from './readMarkdown'

/** A table cell has one line, and its bars are escaped when it is written. */
export const toCellText = (text: string) => text.replaceAll('\n', '<br/>').replaceAll('\\|', '|')

/**
 * Gives the content a text that was joined with another. What its block cannot hold, such as lines of code behind an
 * empty one, becomes blocks of their own after it. Records and does not render.
 */
export function setText(content: Content, text: string) {
  const [own, others] = divide(content, text)
  content.text = own
  const block = content.getAnchor()
  if (others.length > 0 && block) insertBlocksAfter(block, others)
}

const ONE_LINE = ['atxheading.content', 'thematicbreak.content']

/** The text that the content's block can hold, and the blocks that the rest is. */
function divide(content: Content, joined: string): [own: string, others: IBlockState[]] {
  const { vorna } = content
  if (!isFormat(content) || !joined.includes('\n')) return [joined, []]
  const isOneLine = ONE_LINE.includes(content.blockName)
  const text = isOneLine ? joined : joined.replace(/^(?:[ \t]*\n)+/, '')
  const [first, ...others] = readMarkdown(vorna, text)
  if (!isOneLine && first?.name === 'paragraph') {
    const start = text.indexOf(first.text)
    if (start >= 0 && others.length > 0) return [text.slice(0, start + first.text.length), others]
    if (others.length === 0) return [text, []]
  }
  const end = text.search(isOneLine ? /\n/ : /\n[ \t]*\n/)
  const rest = end < 0 ? '' : text.slice(end)
  return [end < 0 ? text : text.slice(0, end), rest.trim() ? readMarkdown(vorna, rest) : []]
}

/** Two texts of the content's kind as one: equal formats that meet become one. */
export const joined = (content: Content, before: string, after: string): IChangedText =>
  content.changed({ start: before.length, end: before.length }, content.read(after), { text: before })
