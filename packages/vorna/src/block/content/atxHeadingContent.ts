import { isOsx } from '../../config'
import { getCursorYOffset } from '../../selection/dom'
import { isKeyboardEvent } from '../../utils'
import { Format } from '../base/format'
import { insertParagraphBefore } from './insertParagraph'

const MARKER_REG = /^ {0,3}#{1,6}(?:\s+|$)/

const isHome = (event: Event) =>
  isKeyboardEvent(event) &&
  (isOsx ? event.metaKey && event.key === 'ArrowLeft' : !event.ctrlKey && event.key === 'Home') &&
  !event.shiftKey &&
  !event.altKey

/** The text is the whole line, its marker included. */
export class AtxHeadingContent extends Format {
  static override blockName = 'atxheading.content'

  override get wordsOffset(): number {
    return MARKER_REG.exec(this.text)?.[0].length ?? 0
  }

  /** Home leads to the heading's words, and to the marker before them when it is pressed there. */
  override keydownHandler(event: Event) {
    const end = isHome(event) ? this.getCursor()?.end.offset : undefined
    const marker = this.wordsOffset
    if (end === undefined || end <= marker || getCursorYOffset(this.domNode).topOffset > 0)
      return super.keydownHandler(event)
    event.preventDefault()
    this.setCursor(marker, marker, true)
  }

  /** Nobody who clicks beside the words means the marker that is hidden there. */
  override clickHandler(event: Event) {
    const { anchorBlock, focus } = this.selection
    const isHidden = anchorBlock !== this || !focus || focus.offset >= this.wordsOffset
    super.clickHandler(event)
    if (!isHidden) return
    requestAnimationFrame(() => {
      const marker = this.wordsOffset
      const cursor = this.getCursor()
      if (cursor?.isCollapsed && cursor.start.offset < marker) this.setCursor(marker, marker, true)
    })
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
    const isBeforeWords = wordsOffset < this.text.length && this._isCaretAt(wordsOffset)
    const isAlone = this._isCaretAt(1) && this.text === '#'
    if (!this._isCaretAt(0) && !isBeforeWords && !isAlone) return super.backspaceHandler(event)
    event.preventDefault()
    this.text = this.text.replace(MARKER_REG, '')
    this.setCursor(0, 0, true)
    this.convertToParagraph()
  }
}
