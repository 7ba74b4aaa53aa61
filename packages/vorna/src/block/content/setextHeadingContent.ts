/*
 * Handles Enter and Backspace in a heading's text: Enter in an empty one, or Backspace at its
 * start, turns it into a paragraph.
 */
import { isKeyboardEvent } from '../../utils'
import { Format } from '../base/format'
import { insertParagraphBefore } from './insertParagraph'

/** The text may have several lines; the underline is the heading's. */
export class SetextHeadingContent extends Format {
  static override blockName = 'setextheading.content'

  override enterHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    if (this.text !== '') {
      // Asked before Shift, so at the start Shift+Enter opens a paragraph above, too.
      if (this.isCaretAt(0)) return insertParagraphBefore(this, event)
      return event.shiftKey ? this.shiftEnterHandler(event) : super.enterHandler(event)
    }
    event.preventDefault()
    event.stopPropagation()
    this.convertToParagraph(true)
  }

  override backspaceHandler(event: Event) {
    // Further in, the key's default is not prevented.
    if (!this.isCaretAt(0)) return
    event.preventDefault()
    this.convertToParagraph(true)
  }
}
