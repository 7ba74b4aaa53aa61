/** The menu bar and the open pop-ups of one window, kept in step with what its page draws. */
import type { MenuChange, MenuWords, ToHost } from './inject/contract'
import { LiveMenu } from './menu'
import type { Menu, Win } from './types'

interface Popup {
  menu: LiveMenu
  stop: () => void
  closed: (() => void) | undefined
}

function asLive(menu: Menu): LiveMenu {
  if (menu instanceof LiveMenu) return menu
  throw new TypeError('A window shows only menus that buildMenu made.')
}

export class ShownMenus {
  #bar: { menu: LiveMenu; stop: () => void } | null = null
  #popups = new Map<number, Popup>()
  #lastPopup = 0

  constructor(
    /** False when nobody is there to draw. */
    private readonly tell: (message: ToHost) => boolean,
    private readonly words: () => MenuWords,
  ) {}

  setBar(menu: Menu | null): void {
    this.#bar?.stop()
    const live = menu && asLive(menu)
    this.#bar = live && { menu: live, stop: this.#follow(live) }
    this.drawBar()
  }

  drawBar(): void {
    const { checked, notChecked } = this.words()
    this.tell({ t: 'bar', items: this.#bar?.menu.entries() ?? null, words: { checked, notChecked } })
  }

  popup(menu: Menu, x: number | undefined, y: number | undefined, closed: (() => void) | undefined): void {
    const live = asLive(menu)
    const id = ++this.#lastPopup
    this.#popups.set(id, { menu: live, stop: this.#follow(live), closed })
    if (!this.tell({ t: 'popup', id, items: live.entries(), x: x ?? null, y: y ?? null })) this.popupClosed(id)
  }

  popupClosed(id: number): void {
    const popup = this.#popups.get(id)
    this.#popups.delete(id)
    popup?.stop()
    popup?.closed?.()
  }

  /** The document that drew them has gone. */
  closePopups(): void {
    for (const id of [...this.#popups.keys()]) this.popupClosed(id)
  }

  /** Only the menu that holds the item knows its key. */
  choose(key: number, win: Win): void {
    const menus = [...this.#popups.values()].map(({ menu }) => menu)
    if (this.#bar) menus.push(this.#bar.menu)
    for (const menu of new Set(menus)) menu.choose(key, win)
  }

  end(): void {
    this.#bar?.stop()
    this.closePopups()
  }

  #follow(menu: LiveMenu): () => void {
    return menu.watch((changes: MenuChange[]) => this.tell({ t: 'menu-change', changes }))
  }
}
