import type { Content } from '../base/content'
import { loosenAround } from '../base/lists'
import { createBlock } from '../registry'

/** An empty paragraph above the content's block; the caret stays. */
export function insertParagraphBefore(content: Content, event: Event) {
  event.preventDefault()
  event.stopPropagation()
  const cursor = content.getCursor()
  const block = content.parent
  if (!cursor || !block) return
  block.parent?.insertBefore(createBlock(content.vorna, { name: 'paragraph', text: '' }), block)
  loosenAround(block)
  content.setCursor(cursor.start.offset, cursor.end.offset, true)
}
