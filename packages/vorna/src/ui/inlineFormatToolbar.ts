/*
 * Shows a bar of format commands over the selected words and marks those already in force. The
 * event "vorna-format-picker" brings the block and the place, and the bar appears one frame later;
 * "selection-change" then refreshes or hides it. Drawing relies on the formats read last, so they
 * have to be read before the bar is rendered.
 */
import { Bold, Code, Eraser, Highlighter, Image, Italic, Link, Sigma, Strikethrough, Underline } from 'lucide'
import type { Content } from '../block/base/content'
import { commandOf } from '../block/base/formatText'
import { isOsx } from '../config'
import { formatsAround } from '../selection/surroundings'
import type { IInlineToken } from '../types'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'

/** The keys stand there where the host names none. */
const FORMATS: ReadonlyArray<IBarButton & { key: string; shift?: true }> = [
  { type: 'strong', icon: Bold, label: 'Emphasize', key: 'B' },
  { type: 'em', icon: Italic, label: 'Italic', key: 'I' },
  { type: 'u', icon: Underline, label: 'Underline', key: 'U' },
  { type: 'del', icon: Strikethrough, label: 'Strikethrough', key: 'D' },
  { type: 'mark', icon: Highlighter, label: 'Highlight', key: 'H', shift: true },
  { type: 'inline_code', icon: Code, label: 'Inline Code', key: '`' },
  { type: 'inline_math', icon: Sigma, label: 'Inline Math', key: 'M', shift: true },
  { type: 'link', icon: Link, label: 'Link', key: 'L' },
  { type: 'image', icon: Image, label: 'Image', key: 'I', shift: true },
  { type: 'clear', icon: Eraser, label: 'Eliminate', key: 'R', shift: true },
]

/** The bar over selected words. */
export class InlineFormatToolbar extends BaseBar {
  static pluginName = 'formatPicker'

  /**
   * Kept beyond the event, because the formats of this block are read again after a command.
   */
  private _block: Content | null = null
  /** Those that a second press takes off. */
  private _formats: readonly IInlineToken[] = []
  /**
   * The frame that is still to show the bar. A newer request replaces it, so no more than one is
   * waiting.
   */
  private _frame = 0
  /** Escape was pressed: the bar stays away until something else is selected. */
  private _isDismissed = false

  constructor(vorna: Vorna) {
    super(vorna, 'vn-format-picker', { placement: 'top', offsetOptions: 5 })
    const { eventCenter } = this.vorna
    eventCenter.subscribe('vorna-format-picker', (event) => {
      if (event.reference === null) return this.hide()
      if (this._isDismissed) return
      const { reference, block } = event
      this._block = block
      this._readFormats()
      cancelAnimationFrame(this._frame)
      this._frame = requestAnimationFrame(() => {
        // The key was released after it had led to a field of the host.
        if (!this.vorna.hasFocus()) return
        this.show(reference)
        this.render()
      })
    })
    eventCenter.subscribe('selection-change', (change) => {
      // Comes before the checks, so that a change without "isCollapsed" lifts it as well.
      this._isDismissed = false
      if (!('isCollapsed' in change)) return
      // What it was shown for, or is about to be, is gone, as after undo.
      if (change.isCollapsed) return this.hide()
      // A bar that is not shown needs no update: the event that shows it reads the formats itself.
      if (!this.status || !change.isSelectionInSameBlock) return
      this._formats = change.formats
      this.render()
    })
  }

  /**
   * Without the cancelling, a bar hidden within the same frame would still come up.
   */
  override hide() {
    cancelAnimationFrame(this._frame)
    super.hide()
  }

  private _readFormats() {
    this._formats = this._block ? formatsAround(this._block) : []
  }

  render() {
    const { i18n, options } = this.vorna
    const buttons = FORMATS.map(({ type, icon, label, key, shift }) => {
      // For "mark" this gives "⇧+⌘+H" on a Mac and "⇧+Ctrl+H" elsewhere, the latter with the
      // translated name of the key.
      const own = [...(shift ? ['⇧'] : []), isOsx ? '⌘' : i18n.t('Ctrl'), key].join('+')
      // An empty string from the host counts as an answer and leaves the label alone, as the line
      // break is trimmed.
      const title = `${i18n.t(label)}\n${options.shortcutOf?.(type) ?? own}`.trimEnd()
      return { type, icon, label, title, isActive: this._isActive(type) }
    })
    this.draw(buttons)
  }

  private _isActive(type: string): boolean {
    return this._formats.some((token) => commandOf(token) === type)
  }

  /**
   * Does nothing without a selection. After a command the bar stays for the next one, so the
   * formats are read again: what was just put on now has to look pressed.
   */
  override selectItem(_event: Event, { type }: IBarButton) {
    const { selection } = this.vorna.editor
    const { anchor, focus } = selection
    if (!anchor || !focus) return
    selection.setSelection(anchor, focus)
    this.vorna.format(type)
    // The caret waits where the address goes.
    if (type === 'link' || type === 'image') return this.hide()
    this._readFormats()
    this.render()
  }

  keydownHandler(event: KeyboardEvent): boolean {
    // Hiding alone would not do, since another request for the same words would bring the bar
    // back.
    if (event.key === 'Escape') this._isDismissed = true
    this.hideOnEditingKey(event)
    return false
  }
}
