import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import { BaseFloat } from './baseFloat'

/** Items to choose from, with the mouse or with keys that are pressed in the text. Each item is a "menuitem". */
export abstract class BaseMenu extends BaseFloat {
  override capturesContentKeydown = true

  constructor(vorna: Vorna, name: string) {
    super(vorna, name, { placement: 'bottom', offsetOptions: 0 })
    this.container.setAttribute('role', 'menu')
    this.container.addEventListener('click', ({ target }) => {
      const index = this._items.findIndex((item) => isHTMLElement(target) && item.contains(target))
      if (index >= 0) this.choose(index)
    })
  }

  /** By the place of the item among all of the menu. */
  protected abstract choose(index: number): void

  private get _items(): HTMLElement[] {
    return [...this.container.querySelectorAll<HTMLElement>('[role=menuitem]')]
  }

  keydownHandler({ key, shiftKey }: KeyboardEvent): boolean {
    const items = this._items
    const index = items.findIndex((item) => item.classList.contains('marked'))
    const isBack = key === 'ArrowUp' || key === 'ArrowLeft' || (key === 'Tab' && shiftKey)
    if (key === 'Enter') {
      if (index >= 0) this.choose(index)
      return true
    }
    if (!isBack && key !== 'ArrowDown' && key !== 'ArrowRight' && key !== 'Tab') return false
    const next = isBack ? (index <= 0 ? items.length : index) - 1 : (index + 1) % items.length
    for (const [place, item] of items.entries()) item.classList.toggle('marked', place === next)
    return true
  }
}
