/*
 * Shows a small panel at a review mark with its author, kind and note, and lets the user decide
 * the mark. An event supplies the block and the offset where the mark starts; only these are
 * stored, and each render reads the mark afresh from the block's current text. A click on a button
 * passes block, offset and decision to the editor and then hides the panel. An event without a
 * reference hides it after a delay.
 */
import type { Content } from '../block/base/content'
import { h } from '../inlineRenderer/elements'
import { tokenizer } from '../inlineRenderer/tokenizer'
import type { Decision } from '../review/decide'
import { authorColor, criticStartingAt, isCriticChange, noteOf } from '../review/marks'
import type { CriticKind, ICriticToken } from '../types'
import type { Vorna } from '../vorna'
import { BaseFloat } from './baseFloat'

const KIND_LABEL: Readonly<Record<CriticKind, string>> = {
  addition: 'Added',
  deletion: 'Deleted',
  substitution: 'Changed',
  highlight: 'Comment',
  comment: 'Comment',
}
const CHANGE_BUTTONS: ReadonlyArray<[label: string, decision: Decision]> = [
  ['Accept', 'accept'],
  ['Reject', 'reject'],
]
/**
 * A comment changes no text that could be rejected, so its one button sends 'accept'.
 */
const COMMENT_BUTTONS: typeof CHANGE_BUTTONS = [['Resolve', 'accept']]

/** Milliseconds that the pointer may take from a mark to its tool. */
const HIDE_DELAY = 400

/** Who made the mark under the pointer, and the buttons that decide it. */
export class ReviewTools extends BaseFloat {
  static pluginName = 'reviewTools'

  private _block: Content | null = null
  /**
   * Offset in the block's text; -1 until the first event, which no mark can match.
   */
  private _start = -1
  private _content = document.createElement('div')

  constructor(vorna: Vorna) {
    super(vorna, 'vn-review-tools', { placement: 'bottom', offsetOptions: 6 })
    this.floatBox.classList.add('vn-review-tools-container')
    this.container.append(this._content)
    vorna.eventCenter.subscribe('vorna-review-tools', (event) => {
      if (event.reference === null) return this.later(() => this.hide(), HIDE_DELAY)
      // Compared before the fields below are overwritten; afterwards block and start would always
      // seem unchanged.
      const isNew = !this.status || event.block !== this._block || event.start !== this._start
      this._block = event.block
      this._start = event.start
      this.show(event.reference)
      this.render()
      if (isNew) this.letMouseThrough()
    })
    this.stayUnderPointer()
  }

  override get availableWhileSuggesting(): boolean {
    return true
  }

  /**
   * Never takes the key, even when it hides the panel, so the text still receives it.
   */
  keydownHandler(event: KeyboardEvent): boolean {
    this.hideOnEditingKey(event)
    return false
  }

  /** Null when the text has changed since. */
  private _mark(): ICriticToken | null {
    const { _block: block } = this
    // The offset must fit exactly: for _start 4, a mark that has moved to 5 is not found.
    return block && criticStartingAt(tokenizer(block.text, { options: this.vorna.options }), this._start)
  }

  render() {
    const mark = this._mark()
    // Hides the panel rather than leave buttons for a mark that is gone.
    if (!mark) return this.hide()
    const { initials, note } = noteOf(mark)
    const { i18n } = this.vorna
    const kind = i18n.t(KIND_LABEL[mark.kind])
    const who = h('span', ['vn-review-who'], [initials ?? '?'], {
      style: initials ? `background: ${authorColor(initials)}` : undefined,
    })
    // Additions, deletions and the like can be accepted or rejected; other marks can only be
    // resolved.
    const buttons = (isCriticChange(mark) ? CHANGE_BUTTONS : COMMENT_BUTTONS).map(([label, decision]) => {
      const button = h('button', ['vn-review-button', decision], [i18n.t(label)], { type: 'button' })
      button.addEventListener('click', () => this._decide(decision))
      return button
    })
    const parts = [
      h('div', ['vn-review-header'], [who, h('span', ['vn-review-what'], [kind])]),
      ...(note ? [h('div', ['vn-review-note'], [note])] : []),
      h('div', ['vn-review-actions'], buttons),
    ]
    // Gives 'AB: Added' with initials and just 'Added' without, while the badge then shows a
    // question mark and no colour.
    const label = [initials, kind].filter(Boolean).join(': ')
    const body = h('div', ['vn-review-body'], parts, { role: 'group', 'aria-label': label })
    this._content.replaceChildren(body)
  }

  private _decide(decision: Decision) {
    const { _block: block } = this
    // Passes the stored offset, not the token drawn earlier, so the decision applies to the
    // block's text as it is now.
    if (block) this.vorna.resolveCriticInBlock(block, this._start, decision)
    this.hide()
  }
}
