/*
 * An editable line holds the info string of a code block and keeps the block's `lang` equal to it.
 * Typed text is read from the DOM in `inputHandler` and goes through `updateLanguage`, which
 * stores it, puts the caret back and emits 'content-change'; `edit` stores it through
 * `setLanguage` alone. Once the line loses the focus, the whole block is read again as Markdown
 * and may give way to another kind of block.
 */
import { codePieces, plainRuns } from '../../code/colours'
import type { ICodeBlockState, IHighlight } from '../../types'
import { isKeyboardEvent } from '../../utils'
import { edited, type ITextEdit } from '../../utils/ranges'
import type { Vorna } from '../../vorna'
import { Content, type IRenderCursor } from '../base/content'
import { createBlock } from '../registry'

/** The info string of a code block: its first word is the language. */
export class LangInputContent extends Content {
  static override blockName = 'language-input'

  constructor(vorna: Vorna, { meta }: ICodeBlockState) {
    super(vorna, meta.lang)
  }

  override get attributes() {
    return { ...super.attributes, hint: this.vorna.i18n.t('Input Language Identifier...') }
  }

  override update(_cursor?: IRenderCursor, highlights: readonly IHighlight[] = []) {
    // After an undo the code has another language too.
    if (this.next?.isParent()) this.next.lastContentInDescendant()?.update()
    if (!this.isDrawn) return
    // A call without highlights, or with an empty list, asks the search module, so that a redraw
    // keeps the marks of a search.
    const marked = highlights.length > 0 ? highlights : this.vorna.editor.searchModule.highlightsOf(this)
    this.domNode.replaceChildren(...codePieces(this.text, plainRuns(this.text), marked).map((piece) => piece.paint()))
  }

  override write(text: string, start: number, end = start) {
    this.updateLanguage(text)
    // `updateLanguage` has only put the old caret back, cut to the new length; this moves it to
    // where the caller wants it.
    this.setCursor(start, end, true)
  }

  /** For a language that does not hold the caret. */
  setLanguage(info: string) {
    this.text = info
    if (this.parent?.is('code-block')) this.parent.lang = info
  }

  override edit(edits: readonly ITextEdit[]) {
    this.setLanguage(edited(this.text, edits))
  }

  updateLanguage(info: string) {
    // Read before the text changes. A caret at 5 in a text that becomes "js" lands at 2, and
    // without a cursor both ends are 0.
    const cursor = this.getCursor()
    this.setLanguage(info)
    const [start = 0, end = 0] = [cursor?.start, cursor?.end].map((caret) => Math.min(caret?.offset ?? 0, info.length))
    this.setCursor(start, end, true)
    this.vorna.eventCenter.emit('content-change', { block: this })
  }

  override inputHandler(_event: Event) {
    if (!this.isComposed && this.getCursor()) this.updateLanguage(this.domNode.textContent ?? '')
  }

  override enterHandler(event: Event) {
    event.preventDefault()
    event.stopPropagation()
    this.parent?.lastContentInDescendant()?.setCursor(0, 0)
  }

  override tabHandler(event: Event) {
    if (isKeyboardEvent(event) && event.shiftKey) event.preventDefault()
    else this.enterHandler(event)
  }

  /** Some languages are drawn: the block becomes the one that its text is read as. */
  override blurHandler() {
    super.blurHandler()
    requestAnimationFrame(() => {
      // By the next frame the block may have left the document or become another one, so it is
      // looked up and checked only here.
      const block = this.parent
      if (!block?.outMostBlock || !block.is('code-block') || !this.text) return
      const { jsonState, history } = this.vorna.editor
      const [state] = jsonState.markdownToState(jsonState.getMarkdownFromState([block.getState()]))
      if (!state || state.name === 'code-block') return
      // The caret in the code must be read while the old block still stands; the same offsets are
      // then set in its successor.
      const cursor = block.lastContentInDescendant()?.getCursor()
      history.asOneStep(() => {
        const drawing = createBlock(this.vorna, state)
        block.replaceWith(drawing)
        if (cursor) drawing.lastContentInDescendant()?.setCursor(cursor.anchor.offset, cursor.focus.offset, true)
      })
    })
  }

  override backspaceHandler(event: Event) {
    const cursor = this.getCursor()
    if (!cursor?.isCollapsed) return
    const { offset } = cursor.start
    if (offset === 0) {
      event.preventDefault()
      const previous = this.previousContentInContext()
      previous?.setCursor(previous.text.length, previous.text.length, true)
    } else if (this.text.length === 1) {
      // The browser would take the emptied element away.
      event.preventDefault()
      this.updateLanguage('')
    }
  }
}
