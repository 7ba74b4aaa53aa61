import type { IconNode } from 'lucide'
import { h } from '../inlineRenderer/elements'
import { morph } from '../inlineRenderer/morph'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'
import { BaseFloat, type IFloatOptions } from './baseFloat'
import { drawIcon } from './icons'

export interface IBarButton {
  /** Also its class. */
  type: string
  icon: IconNode
  /** Its name for screen readers, in English; the pointer shows it as well unless there is a `title`. */
  label: string
  title?: string
  /** Only for buttons that are on or off. */
  isActive?: boolean
}

/**
 * A row of buttons beside the text. By keyboard it is one tab stop with the arrows moving inside, and Escape leads
 * back to the text.
 */
export abstract class BaseBar extends BaseFloat {
  private _buttons: readonly IBarButton[] = []
  private _row = h('ul', [], [], { role: 'toolbar' })

  constructor(vorna: Vorna, name: string, options: Partial<IFloatOptions> = {}) {
    super(vorna, name, options)
    this.floatBox.classList.add(`${name}-container`)
    this.container.append(this._row)
    this._row.addEventListener('click', (event) => {
      const button = this._buttons[this._indexOf(event.target)]
      if (button) this.selectItem(event, button)
    })
    this._row.addEventListener('keydown', (event) => this._steer(event))
  }

  /** A button was pressed. */
  abstract selectItem(event: Event, button: IBarButton): void

  protected draw(buttons: readonly IBarButton[]) {
    const focused = this._indexOf(document.activeElement)
    const items = buttons.map(({ type, icon, label, title, isActive }, index) => {
      const name = this.vorna.i18n.t(label)
      const state = isActive === undefined ? {} : { 'aria-pressed': String(isActive) }
      const tabindex = index === Math.max(focused, 0) ? 0 : -1
      const attributes = { role: 'button', 'aria-label': name, title: title ?? name, tabindex, ...state }
      return h('li', ['item', type, isActive ? 'active' : ''], [drawIcon(icon)], attributes)
    })
    this._buttons = buttons
    morph(this._row, h('ul', [], items))
    if (focused >= 0) this._focus(focused)
  }

  private _indexOf(target: EventTarget | null): number {
    const item = isElement(target) ? target.closest('.item') : null
    return item ? [...this._row.children].indexOf(item) : -1
  }

  private _focus(index: number) {
    const items = [...this._row.querySelectorAll<HTMLElement>('.item')]
    const focused = items.at(index % items.length)
    for (const item of items) item.tabIndex = item === focused ? 0 : -1
    focused?.focus({ preventScroll: true })
  }

  /** Keys while one of the buttons has the focus. */
  private _steer(event: KeyboardEvent) {
    const index = this._indexOf(event.target)
    const { key } = event
    if (key === 'ArrowRight') this._focus(index + 1)
    else if (key === 'ArrowLeft') this._focus(index - 1)
    else if (key === 'Enter' || key === ' ') {
      this._row.querySelectorAll<HTMLElement>('.item')[index]?.click()
      // A closed bar keeps no focus: the next key is the text's, unless the button opened something that has it.
      const isLeft = !this.status && this.container.contains(document.activeElement)
      if (isLeft) this.vorna.domNode.focus({ preventScroll: true })
    } else if (key === 'Escape') {
      this.hide()
      this.vorna.focus()
    } else return
    event.preventDefault()
    event.stopPropagation()
  }
}
