/** What an input method composes in a text. The page shows it there alone until it is done. */
import { getOffsetOfParagraph, getTextContent, PREVIEW_CLASSES } from '../../selection/dom'
import type { ISelection } from '../../selection/types'
import type { Content } from './content'

const ZERO_WIDTH_SPACE = '\u200b'

export class Composing {
  isOn = false
  /** It was meant for a selection that cannot be written over. */
  refusedOver: ISelection | null = null
  #sign: Text | null = null

  constructor(private readonly content: Content) {}

  /**
   * An input method needs a text to compose into. Where the page has none, beside a picture or in an empty cell, it would
   * begin elsewhere, or the layout jumps: an invisible sign stands there until it has ended.
   */
  besideSign(range: Range) {
    this.#sign = document.createTextNode(ZERO_WIDTH_SPACE)
    range.insertNode(this.#sign)
    document.getSelection()?.collapse(this.#sign, 1)
  }

  #removeSign() {
    const at = this.#sign?.data.indexOf(ZERO_WIDTH_SPACE) ?? -1
    if (at >= 0) this.#sign?.deleteData(at, 1)
    this.#sign = null
  }

  /** Records what there is of it, for whoever saves the document now. The composition goes on. */
  record() {
    const { content } = this
    if (!this.isOn || !content.isDrawn || content.vorna.suggestInitials || content.is('language-input')) return
    const text = getTextContent(content.domNode, PREVIEW_CLASSES)
    const sign = this.#sign?.isConnected ? this.#sign : null
    const at = sign?.data.indexOf(ZERO_WIDTH_SPACE) ?? -1
    const offset = sign && at >= 0 ? getOffsetOfParagraph(sign, content.domNode) + at : text.length
    content.text = text.slice(0, offset) + text.slice(offset + 1)
  }

  /** The page does not always tell the end. */
  end() {
    this.#removeSign()
    this.record()
    this.isOn = false
  }

  /** The page has told its start or its end. */
  follow(event: Event) {
    const { content, refusedOver } = this
    this.isOn = event.type === 'compositionstart'
    if (event.type !== 'compositionend') return
    this.#removeSign()
    this.refusedOver = null
    const { selection, vorna } = content
    const isText = !vorna.suggestInitials || content.acceptsSuggestions
    if (isText && !refusedOver) return content.inputHandler(event)
    // It could not be prevented before.
    const { offset } = selection.anchor ?? { offset: 0 }
    content.setCursor(offset, offset, true)
    if (refusedOver) selection.setSelection(refusedOver.anchor, refusedOver.focus)
    else vorna.eventCenter.emit('suggest-blocked', 'not-text')
  }
}
