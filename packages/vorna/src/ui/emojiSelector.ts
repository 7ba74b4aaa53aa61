/*
 * Offers emoji for a shortcode while it is typed. Each event carries the text, the element to show
 * the list at and the block; the text is searched, and the result is stored by category for
 * drawing and as a flat array for the keys. A choice comes back through the callback given to
 * `show` and is written into the block.
 */
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import type { IEngineEvents } from '../events'
import { h } from '../inlineRenderer/elements'
import type { Vorna } from '../vorna'
import { BaseScrollFloat } from './baseScrollFloat'
import type { Emoji, EmojisByCategory, IEmoji } from './emojis'

type Opening = IEngineEvents['vorna-emoji-picker'][0]

/** The emoji whose names fit the shortcode that is being written. */
export class EmojiSelector extends BaseScrollFloat<IEmoji> {
  static pluginName = 'emojiPicker'

  private _emoji: Emoji | null = null
  private _last: Opening | null = null
  private _found: EmojisByCategory = {}

  constructor(vorna: Vorna) {
    super(vorna, 'vn-emoji-picker', { placement: 'bottom', offsetOptions: 12 })
    this.vorna.eventCenter.subscribe('vorna-emoji-picker', (event) => {
      // Noted before anything is decided, so that a load still under way can tell that a later
      // event has come, even one that only hides the list.
      this._last = event
      const name = event.emojiText.trim()
      // After Escape the list stays away until an event comes without a name.
      if (!name) this.isDismissed = false
      if (!name || this.isDismissed) this.hide()
      else if (this._emoji) this._offer(this._emoji.search(name), event)
      else void this._load(event)
    })
  }

  /** The catalogue is long, and most documents never ask for it. */
  private async _load(event: Opening) {
    const { Emoji } = await import('./emojis')
    // Several events can wait for the same import; the first to get here makes the instance and
    // the others share it with its cache.
    this._emoji ??= new Emoji()
    if (this._last === event) this._offer(this._emoji.search(event.emojiText.trim()), event)
  }

  private _offer(found: EmojisByCategory, { reference, block }: Opening) {
    this.renderObj = found
    if (!reference || this.renderArray.length === 0) return this.hide()
    // Showing comes before drawing, because `draw` names the active item to the focused element
    // only while the list is shown.
    this.show(reference, (emoji) => this._choose(emoji, block))
    this.render()
  }

  get renderObj(): EmojisByCategory {
    return this._found
  }
  /**
   * The flat order has to match the sections that `render` draws, since items are found by index:
   * after a category of three, the next one begins at 3.
   */
  set renderObj(found: EmojisByCategory) {
    this._found = found
    this.renderArray = Object.values(found).flat()
    this.activeItem = this.renderArray[0] ?? null
    this.scrollElement.scrollTop = 0
  }

  private _choose({ aliases: [name] }: IEmoji, block: Content | undefined) {
    if (!name || !(block instanceof Format)) return
    this.vorna.editor.history.asOneStep(() => block.setEmoji(name))
  }

  protected override get label(): string {
    return 'Emoji'
  }

  override render() {
    const { i18n } = this.vorna
    const sections = Object.entries(this._found).map(([category, emojis]) => {
      const title = i18n.t(category) || category
      const items = emojis.map((emoji) => this._drawEmoji(emoji))
      return h('section', [], [h('div', ['title'], [title]), h('div', ['emoji-wrapper'], items)], {
        role: 'group',
        'aria-label': title,
      })
    })
    this.draw(sections)
  }

  private _drawEmoji({ emoji, aliases: [name], description }: IEmoji): HTMLElement {
    return h('div', ['item'], [h('span', [], [emoji])], { 'data-label': name, title: description })
  }

  override destroy() {
    super.destroy()
    // A load that ends after this no longer matches its event and offers nothing.
    this._last = null
    this._emoji?.destroy()
  }
}
