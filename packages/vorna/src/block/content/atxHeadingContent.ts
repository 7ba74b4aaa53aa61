import { isKeyboardEvent } from '../../utils'
import { Format } from '../base/format'
import { insertParagraphBefore } from './insertParagraph'

const MARKER_REG = /^ {0,3}#{1,6}(?:\s+|$)/

/** The text is the whole line, its marker included. */
export class AtxHeadingContent extends Format {
  static override blockName = 'atxheading.content'

  override get wordsOffset(): number {
    return MARKER_REG.exec(this.text)?.[0].length ?? 0
  }

  /** In front of the heading's words, Enter makes room above them. A marker alone is a break between scenes. */
  override enterHandler(event: Event) {
    const cursor = this.getCursor()
    const { wordsOffset } = this
    const isBeforeWords = cursor?.isCollapsed && cursor.start.offset <= wordsOffset && wordsOffset < this.text.length
    if (isBeforeWords) insertParagraphBefore(this, event)
    else if (isKeyboardEvent(event)) super.enterHandler(event)
  }

  override backspaceHandler(event: Event) {
    const { wordsOffset } = this
    // Before the words the marker is hidden, and goes whole.
    const isBeforeWords = wordsOffset < this.text.length && this.isCaretAt(wordsOffset)
    const isAlone = this.isCaretAt(1) && this.text === '#'
    if (!this.isCaretAt(0) && !isBeforeWords && !isAlone) return
    event.preventDefault()
    this.write(this.text.replace(MARKER_REG, ''), 0)
    this.convertToParagraph()
  }
}
