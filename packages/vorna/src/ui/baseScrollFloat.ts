import type { Vorna } from '../vorna'
import { BaseFloat, type FloatReference, type IFloatOptions } from './baseFloat'

/** A list beside the text: the keys move through it while the focus stays in the text. */
export abstract class BaseScrollFloat<Item> extends BaseFloat<[item: Item]> {
  scrollElement = document.createElement('div')
  activeItem: Item | null = null
  /** In the order in which they are shown. */
  renderArray: Item[] = []
  override capturesContentKeydown = true
  private _reference: FloatReference | null = null

  constructor(vorna: Vorna, name: string, options: Partial<IFloatOptions> = {}) {
    super(vorna, name, options)
    this.container.append(this.scrollElement)
  }

  /** Draws `renderArray`, with `activeItem` marked. */
  abstract render(): void
  abstract getItemElement(item: Item): Element | null

  activeEleScrollIntoView(element: Element | null) {
    element?.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'start' })
  }

  /** A key pressed in the text while the list is shown. */
  keydownHandler({ key }: KeyboardEvent): boolean {
    if (key === 'ArrowUp') this.step('previous')
    else if (key === 'ArrowDown' || key === 'Tab') this.step('next')
    else if (key === 'Enter' && this.activeItem !== null) this.selectItem(this.activeItem)
    else return false
    return true
  }

  override hide() {
    super.hide()
    this._reference = null
  }

  override show(reference: FloatReference, cb?: (item: Item) => void) {
    if (this.status && reference instanceof Element && reference === this._reference) {
      if (cb) this.cb = cb
      return
    }
    this._reference = reference
    super.show(reference, cb)
  }

  step(direction: 'previous' | 'next') {
    const { length } = this.renderArray
    if (length === 0) return
    const from = this.activeItem === null ? -1 : this.renderArray.indexOf(this.activeItem)
    const index = direction === 'next' ? (from + 1) % length : from <= 0 ? length - 1 : from - 1
    const item = this.renderArray[index]
    if (item === undefined) return
    this.activeItem = item
    this.render()
    this.activeEleScrollIntoView(this.getItemElement(item))
  }

  selectItem(item: Item) {
    this.cb(item)
    requestAnimationFrame(() => this.hide())
  }
}
