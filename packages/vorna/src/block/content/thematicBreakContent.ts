import type { IRange } from '../../types'
import { isKeyboardEvent } from '../../utils'
import { Format } from '../base/format'
import { insertParagraphBefore } from './insertParagraph'
import { openTypedFrontMatter } from './typedFrontMatter'
import { underlineTitle } from './typedUnderline'

/** The text is the line of markers. */
export class ThematicBreakContent extends Format {
  static override blockName = 'thematicbreak.content'

  override get classList(): readonly string[] {
    return [...super.classList, 'vn-thematic-break-content']
  }

  /** With a mark in it the line would be none. */
  override get acceptsSuggestions(): boolean {
    return false
  }

  /** There are no words to format. */
  override format() {}
  override formatRange(range: IRange): IRange {
    return range
  }

  /** The line stays whole wherever the caret stands in it. */
  override enterHandler(event: Event) {
    if (this.isCaretAt(0)) return insertParagraphBefore(this, event)
    if (!isKeyboardEvent(event)) return
    if (this.parent && this.isCaretAt(this.text.length)) {
      if (openTypedFrontMatter(this.parent) || underlineTitle(this)) return event.preventDefault()
    }
    const { length } = this.text
    this.setCursor(length, length)
    super.enterHandler(event)
  }

  override backspaceHandler(event: Event) {
    if (!this.isCaretAt(0)) return
    event.preventDefault()
    this.write('', 0)
    this.convertToParagraph()
  }
}
