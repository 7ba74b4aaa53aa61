/** The window's menu bar, as the system would draw it: at the top, with Alt, F10 and access keys. */
import type { MenuChange, MenuEntry } from './contract'
import { latinKey } from './layout'
import type { MenuStack } from './menuStack'
import type { Speaker } from './speaker'
import { element, keepMouse, labelNodes, readLabel, type Surface, whenRootExists } from './surface'

interface Title {
  entry: MenuEntry
  node: HTMLElement
  accessKey: string
}

const isMac = /^Mac/.test(navigator.platform)

/** Marked letters first; a title without a mark takes its first letter that is still free and on every keyboard. */
function assignKeys(entries: MenuEntry[]): string[] {
  const keys = entries.map((entry) => readLabel(entry.label).key.toLowerCase())
  const taken = new Set(keys.filter(Boolean))
  return keys.map((key, at) => {
    if (key) return key
    const letters = [...(entries[at]?.label ?? '').toLowerCase()]
    const free = letters.find((letter) => /[a-z\d]/.test(letter) && !taken.has(letter)) ?? ''
    taken.add(free)
    return free
  })
}

/** Underlines the access key, also one that the label does not mark. */
function titleNodes({ label }: MenuEntry, accessKey: string): (Node | string)[] {
  const at = label.toLowerCase().indexOf(accessKey)
  if (readLabel(label).key || !accessKey || at === -1) return labelNodes(label)
  return [label.slice(0, at), element('u', {}, label.charAt(at)), label.slice(at + 1)]
}

/** Known without a look at the page, which would have to lay itself out for it before it has anything to show. */
const HEIGHT = 30

export class MenuBar {
  #bar = element('div', { class: 'bar surface', role: 'menubar', hidden: true })
  #titles: Title[] = []
  #active: Title | null = null
  /** Alt went down, and nothing but its release has followed. */
  #isAltAlone = false

  constructor(
    surface: Surface,
    private readonly stack: MenuStack,
    private readonly speaker: Speaker,
    private readonly clicked: (key: number) => void,
  ) {
    this.#bar.style.height = `${HEIGHT}px`
    surface.root.append(this.#bar)
    this.#bar.addEventListener('mousedown', (event) => {
      if (event.isTrusted && event.button === 0) this.#openAt(event.clientX, event.clientY)
    })
    keepMouse(this.#bar)
    // In a narrow window, or an enlarged one, the last menus lie beyond the edge.
    this.#bar.addEventListener('wheel', ({ deltaX, deltaY }) => this.#bar.scrollBy(deltaX || deltaY, 0), {
      passive: true,
    })
    addEventListener('blur', (event) => event.target === window && this.#leave(), true)
    addEventListener('mousedown', () => this.#leave(), true)
    // Paper has no menu bar, so the page lays itself out without one.
    addEventListener('beforeprint', () => this.#publishHeight(0))
    addEventListener('afterprint', () => this.#publishHeight())
  }

  show(entries: MenuEntry[] | null): void {
    if (this.#active) this.stack.close()
    this.#active = null
    const keys = assignKeys(entries ?? [])
    this.#titles = (entries ?? []).map((entry, at) => {
      const accessKey = keys[at] ?? ''
      const node = element('div', { class: 'title', role: 'menuitem' }, ...titleNodes(entry, accessKey))
      return { entry, node, accessKey }
    })
    this.#bar.replaceChildren(...this.#titles.map(({ node }) => node))
    this.#bar.hidden = this.#titles.length === 0
    this.#showStates()
    whenRootExists(() => this.#publishHeight())
  }

  /** The entries themselves have changed already. */
  change(changes: MenuChange[]): void {
    for (const { key, label } of changes) {
      const title = this.#titles.find(({ entry }) => entry.key === key)
      if (title && label !== undefined) title.node.replaceChildren(...titleNodes(title.entry, title.accessKey))
    }
    this.#showStates()
  }

  #showStates(): void {
    for (const { entry, node } of this.#titles) node.classList.toggle('disabled', !entry.enabled)
  }

  #publishHeight(height = this.#bar.hidden ? 0 : HEIGHT): void {
    document.documentElement.style.setProperty('--rt-menu-height', `${height}px`)
  }

  // -------------------------------------------------------------------------------------------

  #usable(): Title[] {
    return this.#titles.filter(({ entry }) => entry.enabled)
  }

  #titleAt(x: number, y: number): Title | undefined {
    return this.#usable().find(({ node }) => {
      const { left, top, right, bottom } = node.getBoundingClientRect()
      return x >= left && x < right && y >= top && y < bottom
    })
  }

  #activate(title: Title | null, byKey = true): void {
    this.#active?.node.classList.remove('active')
    this.#active = title
    title?.node.classList.add('active')
    this.#bar.classList.toggle('keys', title !== null && byKey)
  }

  /** By the keyboard, and without its menu. */
  #enter(title: Title | null): void {
    title?.node.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    this.#activate(title)
    this.speaker.say(...(title ? [title.entry] : []))
  }

  #leave(): void {
    this.#isAltAlone = false
    if (!this.stack.isOpen && this.#active) this.#enter(null)
  }

  #openAt(x: number, y: number): void {
    const title = this.#titleAt(x, y)
    if (title) this.#open(title, false)
  }

  #open(title: Title, selectFirst: boolean): void {
    title.node.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    const { left, top, right, bottom } = title.node.getBoundingClientRect()
    const anchor = { left, top, right, bottom: bottom + 2, side: 'below' } as const
    this.stack.open(
      title.entry.submenu ?? [],
      anchor,
      {
        title: title.entry,
        chosen: (entry) => this.clicked(entry.key),
        closed: () => this.#activate(null),
        leave: (by) => this.#open(this.#neighbour(by), true),
        hover: (x, y) => {
          const other = this.#titleAt(x, y)
          if (other && other !== this.#active) this.#open(other, false)
        },
        press: (x, y) => {
          const other = this.#titleAt(x, y)
          return other !== undefined && other !== this.#active
        },
      },
      selectFirst,
    )
    this.#activate(title, selectFirst)
  }

  #neighbour(by: -1 | 1): Title {
    const titles = this.#usable()
    const at = this.#active ? titles.indexOf(this.#active) : 0
    return titles[(at + by + titles.length) % titles.length]!
  }

  /** After the application's own shortcuts; true when the key was for the bar. */
  key(event: KeyboardEvent): boolean {
    const first = this.#usable()[0]
    if (!first || isMac) return false
    if (event.key === 'Alt') return this.#altKey(event, first)
    if (event.type !== 'keydown') return false
    this.#isAltAlone = false
    if (event.key === 'F10' && !event.ctrlKey && !event.shiftKey && !event.altKey) {
      this.#enter(this.#active ? null : first)
      return true
    }
    const letter = event.key.length === 1 ? latinKey(event).toLowerCase() : ''
    if (event.altKey && !event.ctrlKey && !event.metaKey && !event.getModifierState('AltGraph')) {
      const title = letter && this.#usable().find(({ accessKey }) => accessKey === letter)
      if (title) this.#open(title, true)
      return Boolean(title)
    }
    return this.#active !== null && this.#activeKey(event, this.#active, letter)
  }

  /** Alt alone enters and leaves the bar, at its release: with another key it means something else. */
  #altKey(event: KeyboardEvent, first: Title): boolean {
    if (event.type === 'keydown') {
      if (!event.repeat) this.#isAltAlone = !event.ctrlKey && !event.shiftKey && !event.metaKey
      return false
    }
    if (!this.#isAltAlone) return false
    this.#isAltAlone = false
    this.#enter(this.#active ? null : first)
    return true
  }

  /** The bar has the keyboard, and none of its menus is open. */
  #activeKey(event: KeyboardEvent, active: Title, letter: string): boolean {
    switch (event.key) {
      case 'ArrowLeft':
        this.#enter(this.#neighbour(-1))
        return true
      case 'ArrowRight':
        this.#enter(this.#neighbour(1))
        return true
      case 'ArrowDown':
      case 'ArrowUp':
      case 'Enter':
      case ' ':
        this.#open(active, true)
        return true
      case 'Shift':
      case 'Control':
      case 'Meta':
        return false
    }
    const title = letter && this.#usable().find(({ accessKey }) => accessKey === letter)
    if (title) this.#open(title, true)
    else this.#enter(null)
    return true
  }
}
