import { Folder, Image } from 'lucide'
import { h } from '../inlineRenderer/elements'
import { morph } from '../inlineRenderer/morph'
import type { IImagePath } from '../types'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'
import type { IFloatOptions } from './baseFloat'
import { BaseScrollFloat } from './baseScrollFloat'
import { drawIcon } from './icons'

const DEFAULT_OPTIONS: IFloatOptions = {
  placement: 'bottom-start',
  offsetOptions: { mainAxis: 0, crossAxis: 0, alignmentAxis: 0 },
}

/** Pictures and folders under the field in which a path is typed. The keys come from there. */
export class ImagePathPicker extends BaseScrollFloat<IImagePath> {
  static pluginName = 'imagePathPicker'

  constructor(vorna: Vorna, options: Partial<IFloatOptions> = {}) {
    super(vorna, 'vn-list-picker', { ...DEFAULT_OPTIONS, ...options })
    this.floatBox.classList.add('vn-image-picker-wrapper')
    this.scrollElement.setAttribute('role', 'listbox')
    this.scrollElement.addEventListener('click', ({ target }) => {
      const index = isElement(target) ? target.closest<HTMLElement>('.item')?.dataset.index : undefined
      const item = this.renderArray[Number(index)]
      if (item) this.selectItem(item)
    })
    this.listen()
  }

  override listen() {
    super.listen()
    this.vorna.eventCenter.subscribe('vorna-image-picker', ({ reference, list, cb }) => {
      if (!reference || list.length === 0) return this.hide()
      this.show(reference, cb)
      this.renderArray = list
      this.activeItem = list[0] ?? null
      this.render()
    })
  }

  /** Names may repeat and hold quotes, so a row is known by its place. */
  override render() {
    const rows = this.renderArray.map((item, index) => {
      const isActive = item === this.activeItem
      const icon = item.iconClass && drawIcon(item.iconClass === 'icon-folder' ? Folder : Image)
      const text = h('div', ['text'], [item.text])
      return h('li', ['item', isActive ? 'active' : ''], icon ? [icon, text] : [text], {
        'data-index': index,
        role: 'option',
        'aria-selected': String(isActive),
      })
    })
    morph(this.scrollElement, h('div', [], [h('ul', [], rows)]))
  }

  override getItemElement(item: IImagePath): Element | null {
    return this.scrollElement.querySelector(`[data-index="${this.renderArray.indexOf(item)}"]`)
  }

  /** Goes first: a chosen folder opens it again. */
  override selectItem(item: IImagePath) {
    const { cb } = this
    this.hide()
    cb(item)
  }
}
