/*
 * Lists the paths offered for a half-typed image source and hands the chosen one back. Each event
 * brings the field, the list and a callback; the list is drawn with its first entry active, and an
 * empty one closes the picker.
 */
import { Folder, Image } from 'lucide'
import { h } from '../inlineRenderer/elements'
import type { IImagePath } from '../types'
import type { Vorna } from '../vorna'
import { BaseScrollFloat } from './baseScrollFloat'
import { drawIcon } from './icons'

/** Pictures and folders under the field in which a path is typed. The keys come from there. */
export class ImagePathPicker extends BaseScrollFloat<IImagePath> {
  static pluginName = 'imagePathPicker'

  constructor(vorna: Vorna) {
    super(vorna, 'vn-list-picker', { placement: 'bottom-start', offsetOptions: 0 })
    this.floatBox.classList.add('vn-image-picker-wrapper')
    this.vorna.eventCenter.subscribe('vorna-image-picker', ({ reference, list, cb }) => {
      if (!reference || list.length === 0) return this.hide()
      this.show(reference, cb)
      this.renderArray = list
      this.activeItem = list[0] ?? null
      this.render()
    })
  }

  protected override get label(): string {
    return this.vorna.i18n.t('Image link or local path')
  }

  override render() {
    const rows = this.renderArray.map(({ iconClass, text }) => {
      // An entry without an icon class gets no picture; 'icon-folder' gives a folder, and any
      // other class an image.
      const icon = iconClass && drawIcon(iconClass === 'icon-folder' ? Folder : Image)
      return h('li', ['item'], [...(icon ? [icon] : []), h('div', ['text'], [text])])
    })
    this.draw([h('ul', [], rows)])
  }

  /** Goes first: a chosen folder opens it again. */
  override selectItem(item: IImagePath) {
    // Taken before hiding, because the callback may ask for a new list, which must not be closed
    // afterwards.
    const { cb } = this
    this.hide()
    cb(item)
  }
}
