import type { Content } from '../base/content'
import { loosenAround } from '../base/lists'
import { DRAWN_BLOCKS } from '../kinds'
import { createParagraph } from '../registry'

/** An empty paragraph above the content's block; the caret stays. */
export function insertParagraphBefore(content: Content, event: Event) {
  event.preventDefault()
  event.stopPropagation()
  const cursor = content.getCursor()
  const block = content.parent
  if (!cursor || !block) return
  block.parent?.insertBefore(createParagraph(content.vorna), block)
  loosenAround(block)
  content.setCursor(cursor.start.offset, cursor.end.offset, true)
}

/** Blocks that hold no plain words, and that the arrows may pass. */
const CLOSED = new Set([...DRAWN_BLOCKS, 'code-block', 'table', 'thematic-break'])

/** Above such a block that begins the document there is no other way to write anything. False elsewhere. */
export function openAbove({ vorna, outMostBlock: block }: Content): boolean {
  const parent = block?.parent
  if (!parent || !CLOSED.has(block.blockName) || (block.prev && !block.prev.is('frontmatter'))) return false
  const paragraph = createParagraph(vorna)
  vorna.editor.history.keepRedo(() => parent.insertBefore(paragraph, block))
  paragraph.firstContentInDescendant()?.setCursor(0, 0, true)
  return true
}
