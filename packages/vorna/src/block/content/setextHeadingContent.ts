import type { IHighlight } from '../../types'
import { isKeyboardEvent } from '../../utils'
import type { Vorna } from '../../vorna'
import type { IRenderCursor } from '../base/content'
import { Format } from '../base/format'
import type { Parent } from '../base/parent'
import { insertParagraphBefore } from './insertParagraph'

/** The text may have several lines; the underline is the heading's. */
export class SetextHeadingContent extends Format {
  static override blockName = 'setextheading.content'

  static create(vorna: Vorna, text: string): SetextHeadingContent {
    return new SetextHeadingContent(vorna, text)
  }

  override get classList(): readonly string[] {
    return [...super.classList, 'vn-setextheading-content']
  }

  override getAnchor(): Parent | null {
    return this.parent
  }

  override update(cursor?: IRenderCursor, highlights: IHighlight[] = []) {
    this.inlineRenderer.patch(this, cursor, highlights)
  }

  override enterHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    if (this.text !== '') {
      if (this._isCaretAt(0)) return insertParagraphBefore(this, event)
      return event.shiftKey ? this.shiftEnterHandler(event) : super.enterHandler(event)
    }
    event.preventDefault()
    event.stopPropagation()
    this.convertToParagraph(true)
  }

  override backspaceHandler(event: Event) {
    if (!this._isCaretAt(0)) return super.backspaceHandler(event)
    event.preventDefault()
    this.convertToParagraph(true)
  }
}
