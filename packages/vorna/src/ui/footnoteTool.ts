/*
 * Shows a bar under a footnote reference with the first characters of its definition and a button
 * that leads there, or creates the definition when there is none. An event on the event center
 * brings the identifier, the known footnotes and the block, which are stored first and drawn a
 * moment later. The button looks the footnote up again in that stored state, so label and action
 * agree.
 */
import type { Content } from '../block/base/content'
import type { Parent } from '../block/base/parent'
import { createBlock } from '../block/registry'
import { h } from '../inlineRenderer/elements'
import { labelKey } from '../inlineRenderer/tokenizer'
import type { Vorna } from '../vorna'
import { BaseFloat } from './baseFloat'

const PREVIEW_MAX_LENGTH = 100
const HIDE_DELAY = 500

/** The beginning of a clicked footnote and the way to it, or the offer to write it. */
export class FootnoteTool extends BaseFloat {
  static pluginName = 'footnoteTool'

  private _identifier = ''
  private _footnotes: ReadonlyMap<string, Parent> = new Map()
  private _block: Content | null = null
  private _text = h('span', ['text'], [])
  private _button = h('button', ['btn'], [], { type: 'button' })

  constructor(vorna: Vorna) {
    super(vorna, 'vn-footnote-tool', { placement: 'bottom', offsetOptions: 5 })
    this.floatBox.classList.add('vn-footnote-tool-container')
    this.container.append(h('div', [], [this._text, this._button]))
    this._button.addEventListener('click', () => this._handleButtonClick())
    this._button.addEventListener('keydown', ({ key }) => {
      if (key !== 'Escape') return
      this.hide()
      this.vorna.focus()
    })
    this.vorna.eventCenter.subscribe('vorna-footnote-tool', (event) => {
      // An event without a reference hides the bar only after 500 ms.
      if (event.reference === null) return this.later(() => this.hide(), HIDE_DELAY)
      const { reference, identifier, footnotes, block } = event
      this._identifier = identifier
      this._footnotes = footnotes
      this._block = block
      // The click that asks for the bar has yet to reach the page, and would close it.
      this.later(() => {
        this._render()
        this.show(reference)
      })
    })
  }

  private _render() {
    const { i18n } = this.vorna
    // The map is keyed by what labelKey makes of a label, so the raw identifier would not do here.
    // The button's handler looks up in the same way.
    const footnote = this._footnotes.get(labelKey(this._identifier))
    this._text.textContent = footnote
      ? collectFootnoteText(footnote) || i18n.t('Input the footnote definition...')
      : `${i18n.t("Can't find footnote with syntax")} [^${this._identifier}]:`
    this._button.textContent = i18n.t(footnote ? 'Go to' : 'Create')
  }

  private _handleButtonClick() {
    // The editor takes the focus before the cursor is set, and without scrolling, as the jump to
    // the footnote decides what is in view.
    this.vorna.domNode.focus({ preventScroll: true })
    const footnote = this._footnotes.get(labelKey(this._identifier))
    if (footnote) this._goTo(footnote)
    else this._createDefinition()
    this.hide()
  }

  private _goTo(footnote: Parent) {
    // A footnote that has left the document has no outermost block, and then nothing happens. The
    // same goes for one without any content to put the cursor in.
    const text = footnote.outMostBlock && footnote.firstContentInDescendant()
    if (!text) return
    // The block with the reference is noted on the footnote as its origin.
    if (footnote.is('footnote')) footnote.origin = this._block
    this.vorna.editor.scrollPage?.jumpTo(text)
    text.setCursor(0, 0, true)
  }

  private _createDefinition() {
    const { editor } = this.vorna
    const { scrollPage } = editor
    if (!scrollPage) return
    const footnote = createBlock(this.vorna, {
      name: 'footnote',
      meta: { identifier: this._identifier },
      children: [{ name: 'paragraph', text: '' }],
    })
    // The definition goes to the end of the page as a single undo step, with an empty paragraph so
    // that _goTo finds a place for the cursor.
    editor.history.asOneStep(() => scrollPage.append(footnote, 'user'))
    this._goTo(footnote)
  }

  keydownHandler(event: KeyboardEvent): boolean {
    if (event.key === 'Tab') {
      this._button.focus()
      return true
    }
    this.hideOnEditingKey(event)
    return false
  }
}

function collectFootnoteText(footnote: Parent): string {
  let text = ''
  footnote.depthFirstTraverse((node) => {
    if (node.isContent()) text += node.text
  })
  // Text of all contents is joined without separators and then cut: of 130 characters the first
  // 100 stay.
  return text.slice(0, PREVIEW_MAX_LENGTH)
}
