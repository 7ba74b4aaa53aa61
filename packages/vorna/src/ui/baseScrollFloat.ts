import { h } from '../inlineRenderer/elements'
import { morph } from '../inlineRenderer/morph'
import { getUniqueId, isElement } from '../utils'
import type { Vorna } from '../vorna'
import { BaseFloat, type FloatReference, type IFloatOptions } from './baseFloat'

/** A list beside the text: the keys move through it while the focus stays in the text. */
export abstract class BaseScrollFloat<Item> extends BaseFloat<[item: Item]> {
  scrollElement = h('div', [], [], { role: 'listbox' })
  activeItem: Item | null = null
  /** In the order in which they are shown. */
  renderArray: Item[] = []
  override capturesContentKeydown = true
  /** Escape closed the list. What is typed on does not bring it back: only what would open it anew elsewhere. */
  protected isDismissed = false
  private _reference: FloatReference | null = null
  private _focused: Element | null = null

  constructor(vorna: Vorna, name: string, options: Partial<IFloatOptions> = {}) {
    super(vorna, name, options)
    this.container.append(this.scrollElement)
    this.scrollElement.addEventListener('click', ({ target }) => {
      const element = isElement(target) ? target.closest('.item') : null
      const item = element && this.renderArray[this._elements.indexOf(element)]
      if (item) this.selectItem(item)
    })
  }

  /** The list's name for screen readers. */
  protected abstract get label(): string

  /** Draws `renderArray`, with `activeItem` marked. */
  abstract render(): void

  /** Pieces that hold one ".item" for each of `renderArray`, in its order. */
  protected draw(pieces: readonly HTMLElement[]) {
    const list = h('div', [], pieces)
    for (const [index, element] of list.querySelectorAll('.item').entries()) {
      const isActive = this.renderArray[index] === this.activeItem
      element.classList.toggle('active', isActive)
      element.setAttribute('role', 'option')
      element.setAttribute('aria-selected', String(isActive))
    }
    morph(this.scrollElement, list)
    this.scrollElement.ariaLabel = this.label
    this._tellActive()
  }

  /** The focus stays where the keys come from, and that element says what a screen reader is to read. */
  private _tellActive() {
    const active = this.activeItem === null ? null : this.getItemElement(this.activeItem)
    if (!active || !this.status) return
    active.id = getUniqueId()
    this._focused = document.activeElement
    this._focused?.setAttribute('aria-activedescendant', active.id)
  }

  private get _elements(): Element[] {
    return [...this.scrollElement.querySelectorAll('.item')]
  }

  /** By its place, since names can repeat. */
  getItemElement(item: Item): Element | null {
    return this._elements[this.renderArray.indexOf(item)] ?? null
  }

  activeEleScrollIntoView(element: Element | null) {
    element?.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'start' })
  }

  /** A key pressed in the text while the list is shown. */
  keydownHandler({ key }: KeyboardEvent): boolean {
    if (key === 'ArrowUp') this.step('previous')
    else if (key === 'ArrowDown' || key === 'Tab') this.step('next')
    else if (key === 'Enter' && this.activeItem !== null) this.selectItem(this.activeItem)
    else {
      if (key === 'Escape') this.isDismissed = true
      return false
    }
    return true
  }

  override hide() {
    this._focused?.removeAttribute('aria-activedescendant')
    this._focused = null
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
