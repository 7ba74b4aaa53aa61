/**
 * The menus that are open, a menu and its submenus. They cover the page with a clear layer and take every
 * key; the focus stays where it is, so that the page keeps its selection and its caret.
 */
import type { MenuChange, MenuEntry } from './contract'
import { latinKey } from './layout'
import { MenuLevel, type Row } from './menuLevel'
import type { Speaker } from './speaker'
import { element, keepMouse, type Surface } from './surface'

/** Time to cross other rows on the way into a submenu. */
const HOVER_DELAY = 180
/** A press held longer than this opened the menu by dragging: its release chooses. */
const DRAG_TIME = 300

/** In the window's own pixels. */
interface Anchor {
  left: number
  top: number
  right: number
  bottom: number
  /** Where the menu goes first; it flips when there is no room. */
  side: 'below' | 'beside'
}

interface StackOwner {
  chosen(entry: MenuEntry): void
  closed(): void
  /** What leads to the menu: it is said before the first item. */
  title?: MenuEntry
  /** The keyboard wants to leave the first menu to a side. */
  leave?(by: -1 | 1): void
  hover?(x: number, y: number): void
  /** A press on the layer; true when it was not meant to close the menu. */
  press?(x: number, y: number): boolean
}

export class MenuStack {
  #levels: MenuLevel[] = []
  #layer = element('div', { class: 'layer', popover: 'manual' })
  #owner: StackOwner | null = null
  #hoverTimer = 0
  #openedAt = 0
  #pointer = { x: -1, y: -1 }
  #hasMoved = false
  /** The press that opened the menu may still be held, and its release is no choice. */
  #isOpening = false

  constructor(
    surface: Surface,
    private readonly speaker: Speaker,
  ) {
    surface.root.append(this.#layer)
    this.#layer.addEventListener('mousemove', (event) => this.#moved(event))
    this.#layer.addEventListener('mousedown', (event) => this.#pressed(event))
    this.#layer.addEventListener('mouseup', (event) => this.#released(event))
    this.#layer.addEventListener('wheel', (event) => event.stopPropagation(), { passive: true })
    keepMouse(this.#layer)
  }

  get isOpen(): boolean {
    return this.#owner !== null
  }

  get #last(): MenuLevel | undefined {
    return this.#levels.at(-1)
  }

  open(entries: MenuEntry[], anchor: Anchor, owner: StackOwner, selectFirst: boolean): void {
    this.close()
    this.#owner = owner
    this.#openedAt = performance.now()
    this.#pointer = { x: -1, y: -1 }
    this.#hasMoved = false
    this.#isOpening = true
    this.#layer.classList.toggle('keys', selectFirst)
    this.#layer.showPopover()
    this.#add(entries, anchor)
    if (selectFirst) this.#last?.selectEnd('first')
    const { selected } = this.#last ?? {}
    if (owner.title) this.speaker.say(owner.title, ...(selected ? [selected.entry] : []))
  }

  close(): void {
    const owner = this.#owner
    if (!owner) return
    this.#owner = null
    this.#cut(0)
    this.#layer.hidePopover()
    this.speaker.say()
    owner.closed()
  }

  change(changes: MenuChange[]): void {
    for (const level of this.#levels) level.change(changes)
  }

  #add(entries: MenuEntry[], anchor: Anchor): void {
    const level = new MenuLevel(entries, (entry) => this.speaker.say(entry))
    this.#levels.push(level)
    this.#layer.append(level.node)
    this.#place(level.node, anchor)
  }

  /** Beside its anchor, inside the window, on the other side when only that has room. */
  #place(node: HTMLElement, anchor: Anchor): void {
    // Lengths in styles are scaled by the page's zoom; the window's size and the pointer are not.
    const zoom = node.currentCSSZoom
    const { width, height } = node.getBoundingClientRect()
    const [roomX, roomY] = [innerWidth - width - 4, innerHeight - height - 4]
    let [x, y] = anchor.side === 'below' ? [anchor.left, anchor.bottom] : [anchor.right, anchor.top]
    if (anchor.side === 'beside' && x > roomX && anchor.left - width >= 0) x = anchor.left - width
    node.style.left = `${Math.max(4, Math.min(x, roomX)) / zoom}px`
    const hasHalf = anchor.side === 'below' && y < innerHeight / 2
    if (y > roomY && anchor.side === 'below' && anchor.top >= height) y = anchor.top - height
    // Rather scroll than cover the menu bar.
    else if (y > roomY && hasHalf) node.style.maxHeight = `${(innerHeight - y - 4) / zoom}px`
    else y = Math.max(4, Math.min(y, roomY))
    node.style.top = `${y / zoom}px`
  }

  #cut(length: number): void {
    clearTimeout(this.#hoverTimer)
    for (const level of this.#levels.splice(length)) level.node.remove()
    const last = this.#last
    if (last) last.opened = null
  }

  #openSubmenu(row: Row, selectFirst: boolean): void {
    const at = this.#levels.findIndex((level) => level.rows.includes(row))
    const level = this.#levels[at]
    if (!level || !row.entry.submenu || !row.entry.enabled) return
    if (level.opened !== row) {
      this.#cut(at + 1)
      const { left, top, right, bottom } = row.node.getBoundingClientRect()
      this.#add(row.entry.submenu, { left: left - 3, top: top - 5, right: right + 3, bottom, side: 'beside' })
      level.opened = row
    }
    if (selectFirst) this.#levels[at + 1]?.selectEnd('first')
  }

  #choose(row: Row): void {
    const { entry } = row
    if (!entry.enabled || entry.type === 'separator') return
    if (entry.submenu) {
      this.#openSubmenu(row, false)
      return
    }
    // The click goes out before the word that the menu has closed.
    this.#owner?.chosen(entry)
    this.close()
  }

  // -------------------------------------------------------------------------------------------
  // Mouse

  #find(event: MouseEvent): { level: MenuLevel; row: Row | null } | null {
    // Inside the closed root the path is whole only for listeners within it.
    const target = event.target
    const level = this.#levels.findLast(({ node }) => target instanceof Node && node.contains(target))
    return level ? { level, row: level.rowAt(target) } : null
  }

  #moved(event: MouseEvent): void {
    // A menu that opens under a resting pointer leaves the choice to the keyboard.
    const { clientX: x, clientY: y } = event
    const isFirst = this.#pointer.x === -1
    const isResting = x === this.#pointer.x && y === this.#pointer.y
    this.#pointer = { x, y }
    if (isFirst || isResting) return
    this.#hasMoved = true
    const found = this.#find(event)
    if (!found) {
      if (this.#levels.length > 0) this.#last?.select(null)
      this.#owner?.hover?.(x, y)
      return
    }
    const { level, row } = found
    if (row === level.selected) return
    level.select(row?.entry.type === 'separator' ? null : row)
    clearTimeout(this.#hoverTimer)
    this.#hoverTimer = window.setTimeout(() => {
      if (row === level.opened) return
      if (row?.entry.submenu && row.entry.enabled) this.#openSubmenu(row, false)
      else this.#cut(this.#levels.indexOf(level) + 1)
    }, HOVER_DELAY)
  }

  #pressed(event: MouseEvent): void {
    this.#isOpening = false
    if (!event.isTrusted || this.#find(event)) return
    if (!this.#owner?.press?.(event.clientX, event.clientY)) this.close()
  }

  #released(event: MouseEvent): void {
    if (!event.isTrusted) return
    const row = this.#find(event)?.row
    const wasDragged = this.#hasMoved && performance.now() - this.#openedAt > DRAG_TIME
    const isClick = event.button === 0 && !this.#isOpening
    this.#isOpening = false
    if (row && (isClick || wasDragged)) this.#choose(row)
  }

  // -------------------------------------------------------------------------------------------
  // Keyboard

  key(event: KeyboardEvent): void {
    const level = this.#last
    if (event.type !== 'keydown' || !level) return
    const selected = level.selected
    const depth = this.#levels.length
    this.#layer.classList.add('keys')
    // The mouse has opened a submenu and rests on its title: these keys lead into it.
    if (depth > 1 && !selected && ['ArrowRight', 'Enter', ' '].includes(event.key)) {
      level.selectEnd('first')
      return
    }
    switch (event.key) {
      case 'ArrowDown':
        level.step(1)
        break
      case 'ArrowUp':
        level.step(-1)
        break
      case 'Home':
      case 'PageUp':
        level.selectEnd('first')
        break
      case 'End':
      case 'PageDown':
        level.selectEnd('last')
        break
      case 'ArrowRight':
        if (selected?.entry.submenu) this.#openSubmenu(selected, true)
        else this.#owner?.leave?.(1)
        break
      case 'ArrowLeft':
        if (depth > 1) this.#leaveSubmenu()
        else this.#owner?.leave?.(-1)
        break
      case 'Enter':
      case ' ':
        if (selected?.entry.submenu) this.#openSubmenu(selected, true)
        else if (selected) this.#choose(selected)
        break
      case 'Escape':
        if (depth > 1) this.#leaveSubmenu()
        else this.close()
        break
      case 'Tab':
      case 'F10':
        this.close()
        break
      default:
        if (event.key.length === 1 && !event.ctrlKey && !event.metaKey)
          this.#letter(level, [event.key, latinKey(event)])
    }
  }

  #leaveSubmenu(): void {
    this.#cut(this.#levels.length - 1)
    const { selected } = this.#last ?? {}
    if (selected) this.speaker.say(selected.entry)
  }

  #letter(level: MenuLevel, readings: string[]): void {
    const isOnly = level.selectByLetter(readings)
    const row = level.selected
    if (!isOnly || !row) return
    if (row.entry.submenu) this.#openSubmenu(row, true)
    else this.#choose(row)
  }
}
