/** Text that joins the text of another block. */
import { isFormat } from '../block/base/breakText'
import type { Content } from '../block/base/content'
import type { LangInputContent } from '../block/content/langInputContent'
import { insertStatesAfter } from './insertStates'
import { readMarkdown } from './readMarkdown'

/** A table cell has one line. */
export const toCellText = (text: string) => text.replaceAll('\n', '<br/>')

/**
 * Puts text behind that of the content. Lines that its block cannot hold, such as those that come from code and
 * stand behind an empty one, become blocks of their own after it. Records and does not render.
 */
export function appendText(content: Content, text: string) {
  if (content.is('table.cell.content')) {
    content.text += toCellText(text)
    return
  }
  const joined = content.text + text
  const end = isFormat(content) ? joined.search(content.is('atxheading.content') ? /\n/ : /\n[ \t]*(?:\n|$)/) : -1
  content.text = end < 0 ? joined : joined.slice(0, end)
  const rest = end < 0 ? '' : joined.slice(end)
  const block = content.getAnchor()
  if (rest.trim() && block) insertStatesAfter(block, readMarkdown(content.vorna, rest))
}

/** Puts text in the place of a part of the content's own, with the caret behind it. */
export function replaceRange(content: Content, start: number, end: number, text: string) {
  const before = content.text.slice(0, start) + text
  const after = content.text.slice(end)
  if (content.is('language-input')) setLanguage(content, before + after)
  else content.text = before + after
  content.setCursor(before.length, before.length, true)
}

/** The block becomes what its text spells now. */
export function settleText(content: Content) {
  if (isFormat(content)) content.checkInlineUpdate()
}

export function setLanguage(content: LangInputContent, language: string) {
  content.text = language
  if (content.parent?.is('code-block')) content.parent.lang = language
  content.update()
}
