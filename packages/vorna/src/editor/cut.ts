/** Removes what is selected and leaves one caret where the selection began. The callers make a step of it. */

import { isFormat } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import { createBlock } from '../block/registry'
import type { IOrderedRange, Vorna } from '../vorna'
import { cutTableStructure } from './cutCells'
import { appendText, replaceRange, setLanguage, settleText } from './joinText'
import { readMarkdown } from './readMarkdown'
import { removeBlocks } from './removeBlocks'

export function cutSelection(vorna: Vorna) {
  const { selection } = vorna.editor
  if (selection.image) return selection.deleteImage()
  if (selection.table.hasSelection) {
    if (!cutTableStructure(vorna)) selection.table.clearSelectedCells()
    return
  }
  const selected = vorna._liveSelectionRange()
  if (!selected) return
  const range = withMarkers(selected)
  const { first, firstOffset, last, lastOffset } = range
  if (first !== last) return cutSpan(vorna, range)
  if (firstOffset === lastOffset) return
  replaceRange(first, firstOffset, lastOffset, '')
  settleText(first)
}

/** What a cut removes: a formatted word goes with its format. */
export function withMarkers(range: IOrderedRange): IOrderedRange {
  const { first, firstOffset, last, lastOffset } = range
  if (first !== last || !isFormat(first)) return range
  const { start, end } = first.withMarkers({ start: firstOffset, end: lastOffset })
  return { ...range, firstOffset: start, lastOffset: end }
}

function cutSpan(vorna: Vorna, range: IOrderedRange) {
  const { first, firstOffset, last, lastOffset } = range
  if (isSelectAll(vorna, range)) return resetToEmptyParagraph(vorna)
  const head = first.text.slice(0, firstOffset)
  const rest = takeRest(last, lastOffset)
  removeBlocks(first, last)

  const content = isSourceOf(first, head + rest) ? first : replaceByParagraph(first)
  content.text = head
  appendText(content, rest)
  const caret = Math.min(firstOffset, content.text.length)
  content.setCursor(caret, caret, true)
  settleText(content)
}

/** What follows the selection in its last text. A language stays with its code. */
function takeRest(last: Content, offset: number): string {
  const rest = last.text.slice(offset)
  if (!last.is('language-input')) return rest
  setLanguage(last, rest)
  return ''
}

/** Without the end of its language a code block is text, and so is an HTML block without its first tag. */
function isSourceOf(content: Content, text: string): boolean {
  if (content.is('language-input')) return false
  const isHtml = content.getAnchor()?.is('html-block')
  return !isHtml || readMarkdown(content.vorna, text).some(({ name }) => name === 'html-block')
}

function replaceByParagraph(content: Content): Content {
  const paragraph = createBlock(content.vorna, { name: 'paragraph', text: '' })
  content.getAnchor()?.replaceWith(paragraph)
  return paragraph.firstContentInDescendant() ?? content
}

function isSelectAll(
  { editor: { scrollPage } }: Vorna,
  { first, firstOffset, last, lastOffset }: IOrderedRange,
): boolean {
  return (
    firstOffset === 0 &&
    lastOffset === last.text.length &&
    first === scrollPage?.firstContentInDescendant() &&
    last === scrollPage.lastContentInDescendant()
  )
}

/** The document never stays without a block. */
function resetToEmptyParagraph(vorna: Vorna) {
  const { scrollPage } = vorna.editor
  if (!scrollPage) return
  vorna.editor.jsonState.removeOperations([0], scrollPage.length())
  scrollPage.empty()
  const paragraph = createBlock(vorna, { name: 'paragraph', text: '' })
  scrollPage.append(paragraph, 'user')
  paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
}
