import type { IHighlight } from '../../types'
import { isKeyboardEvent } from '../../utils'
import type { Vorna } from '../../vorna'
import type { IRenderCursor } from '../base/content'
import { Format } from '../base/format'
import type { Parent } from '../base/parent'
import { insertParagraphBefore } from './insertParagraph'

const MARKER_REG = /^ {0,3}#{1,6}(?=\s|$) */

/** The text is the whole line, its marker included. */
export class AtxHeadingContent extends Format {
  static override blockName = 'atxheading.content'

  static create(vorna: Vorna, text: string): AtxHeadingContent {
    return new AtxHeadingContent(vorna, text)
  }

  override get classList(): readonly string[] {
    return [...super.classList, 'vn-atxheading-content']
  }

  override getAnchor(): Parent | null {
    return this.parent
  }

  override update(cursor?: IRenderCursor, highlights: IHighlight[] = []) {
    this.inlineRenderer.patch(this, cursor, highlights)
  }

  /** In front of the heading's words, Enter makes room above them. */
  override enterHandler(event: Event) {
    const cursor = this.getCursor()
    const marker = MARKER_REG.exec(this.text)?.[0] ?? ''
    if (cursor?.isCollapsed && cursor.start.offset <= marker.length) insertParagraphBefore(this, event)
    else if (isKeyboardEvent(event)) super.enterHandler(event)
  }

  override backspaceHandler(event: Event) {
    if (!this._isCaretAt(0) && !(this._isCaretAt(1) && this.text === '#')) return super.backspaceHandler(event)
    event.preventDefault()
    this.text = this.text.replace(MARKER_REG, '')
    this.setCursor(0, 0, true)
    this.convertToParagraph()
  }
}
