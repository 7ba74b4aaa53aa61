/** Removes what is selected and leaves one caret where the selection began. The callers make a step of it. */

import { isFormat } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import { createBlock } from '../block/registry'
import type { IOrderedRange } from '../vorna'
import type { Clipboard } from '.'
import { cutTableStructure } from './cutCells'
import { appendText, setLanguage, settleText } from './joinText'
import { removeBlocks } from './removeBlocks'

/**
 * An image goes before table cells, and cells before text; each case returns, so one call removes
 * one kind of selection. A caret alone changes nothing.
 */
export function cutSelection(hub: Clipboard) {
  const { selection, vorna } = hub
  if (selection.image) return selection.deleteImage()
  if (selection.table.hasSelection) {
    if (!cutTableStructure(hub)) selection.table.clearSelectedCells()
    return
  }
  const range = vorna._liveSelectionRange()
  if (!range) return
  const { first, firstOffset, last, lastOffset } = range
  if (first !== last) return cutSpan(hub, range)
  if (firstOffset === lastOffset) return
  // With `abcd` and offsets 1 and 3 this joins `a` and `d`, and the caret goes to 1.
  first.text = first.text.slice(0, firstOffset) + first.text.slice(lastOffset)
  first.setCursor(firstOffset, firstOffset, true)
  if (isFormat(first)) first.checkInlineUpdate()
}

/**
 * The first block survives and takes in what is left of the last: from `a‸bc` to `de‸f` it becomes
 * `af` with the caret at 1.
 */
function cutSpan(hub: Clipboard, range: IOrderedRange) {
  const { first, firstOffset, last, lastOffset } = range
  // Asked before the language case, so a document that starts with a code block also ends as one
  // empty paragraph.
  if (isSelectAll(hub, range)) return resetToEmptyParagraph(hub)
  if (first.is('language-input')) return collapseLanguageInputCut(hub, range)

  // Read before `removeBlocks`, which may take the last block out of the document.
  const rest = takeRest(last, lastOffset)
  removeBlocks(first, last)
  first.text = first.text.slice(0, firstOffset)
  appendText(first, rest)
  first.setCursor(firstOffset, firstOffset, true)
  settleText(first)
}

/** What follows the selection in its last text. A language stays with its code. */
function takeRest(last: Content, offset: number): string {
  const rest = last.text.slice(offset)
  if (!last.is('language-input')) return rest
  // Of `js` cut up to offset 1, `s` stays as the language, and the empty string returned adds
  // nothing to the first text.
  setLanguage(last, rest)
  return ''
}

/** Without the start of its language, a code block is text. */
function collapseLanguageInputCut(hub: Clipboard, { first, firstOffset, last, lastOffset }: IOrderedRange) {
  // Fetched while the language is still in place, since the paragraph is put where this block was.
  // With `js` cut from 1 and a last text `def` cut up to 1, that paragraph reads `jef`.
  const codeBlock = first.getAnchor()
  const text = first.text.slice(0, firstOffset) + takeRest(last, lastOffset)
  removeBlocks(first, last)
  const paragraph = createBlock(hub.vorna, { name: 'paragraph', text })
  codeBlock?.replaceWith(paragraph)
  const content = paragraph.firstContentInDescendant()
  if (!content) return
  content.setCursor(firstOffset, firstOffset, true)
  settleText(content)
}

/**
 * Both ends must touch the outer edges of the document. Without a `scrollPage` the third test
 * fails, so the last one is not reached.
 */
function isSelectAll({ scrollPage }: Clipboard, { first, firstOffset, last, lastOffset }: IOrderedRange): boolean {
  return (
    firstOffset === 0 &&
    lastOffset === last.text.length &&
    first === scrollPage?.firstContentInDescendant() &&
    last === scrollPage.lastContentInDescendant()
  )
}

/** The document never stays without a block. */
export function resetToEmptyParagraph({ vorna, scrollPage }: Clipboard) {
  if (!scrollPage) return
  scrollPage.forEach((block) => {
    block.remove()
  })
  const paragraph = createBlock(vorna, { name: 'paragraph', text: '' })
  scrollPage.append(paragraph, 'user')
  paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
}
