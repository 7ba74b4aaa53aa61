/** Live menus: built from templates, shown by any number of windows, changed in place. */
import type { MenuChange, MenuEntry } from './inject/contract'
import type { Menu, MenuItem, MenuItemTemplate, MenuTemplate, Win } from './types'

/**
 * Shared by all menus, so no two items have the same key.
 */
let lastKey = 0

/** What all items of one menu share, its submenus included. */
class Tree {
  /**
   * Flat, with the items of submenus, so `choose` on the top menu finds a nested item by its key.
   */
  readonly items = new Map<number, LiveItem>()
  readonly watchers = new Set<(changes: MenuChange[]) => void>()
  #changes = new Map<number, MenuChange>()

  /** Changes made in one go travel together. */
  changed(change: MenuChange): void {
    // Only the first change of a batch queues the telling. Later ones are merged per item:
    // `checked: false` and then `label: 'B'` on key 5 travel as one change with both, and of two
    // labels the later wins.
    if (this.#changes.size === 0) queueMicrotask(() => this.#tell())
    this.#changes.set(change.key, { ...this.#changes.get(change.key), ...change })
  }

  #tell(): void {
    const changes = [...this.#changes.values()]
    // Emptied before the watchers run, so that a change made by one of them starts a new batch.
    this.#changes.clear()
    for (const watcher of this.watchers) watcher(changes)
  }
}

/** What changes in place wherever the menu is shown. */
type ItemState = Pick<MenuItem, 'label' | 'enabled' | 'checked'>

class LiveItem implements MenuItem {
  readonly key = ++lastKey
  readonly id: string
  readonly type: MenuItem['type']
  readonly accelerator: string | undefined
  readonly submenu: LiveMenu | undefined
  readonly click: MenuItem['click']
  readonly #state: ItemState

  constructor(
    template: MenuItemTemplate,
    private readonly tree: Tree,
    private readonly menu: LiveMenu,
  ) {
    this.id = template.id ?? ''
    this.type = template.type ?? (template.submenu ? 'submenu' : 'normal')
    this.accelerator = template.accelerator
    this.submenu = template.submenu && new LiveMenu(template.submenu, tree)
    this.click = template.click
    const { label = '', enabled = true, checked = false } = template
    this.#state = { label, enabled, checked }
    tree.items.set(this.key, this)
  }

  get label(): string {
    return this.#state.label
  }
  set label(label: string) {
    this.#change('label', label)
  }
  get enabled(): boolean {
    return this.#state.enabled
  }
  set enabled(enabled: boolean) {
    this.#change('enabled', enabled)
  }
  get checked(): boolean {
    return this.#state.checked
  }
  set checked(checked: boolean) {
    if (checked && this.type === 'radio') for (const other of this.menu.groupOf(this)) other.#change('checked', false)
    this.#change('checked', checked)
  }

  #change<Name extends keyof ItemState>(name: Name, value: ItemState[Name]): void {
    // An equal value ends here, so unmarking a whole radio group sends a change only for an item
    // that was marked.
    if (value === this.#state[name]) return
    this.#state[name] = value
    this.tree.changed({ key: this.key, [name]: value })
  }

  /**
   * A snapshot without `click`, which stays behind. A missing accelerator or submenu leaves no
   * property at all.
   */
  entry(): MenuEntry {
    const { key, type } = this
    return {
      key,
      type,
      ...this.#state,
      ...(this.accelerator && { accelerator: acceleratorText(this.accelerator) }),
      ...(this.submenu && { submenu: this.submenu.entries() }),
    }
  }
}

export class LiveMenu implements Menu {
  readonly items: LiveItem[]

  constructor(
    template: MenuTemplate,
    private readonly tree = new Tree(),
  ) {
    this.items = []
    for (const item of template) this.items.push(new LiveItem(item, tree, this))
  }

  /**
   * Depth first in menu order: of equal ids the first wins, and an item comes before its own
   * submenu.
   */
  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id)
      if (found) return found
    }
    return null
  }

  entries(): MenuEntry[] {
    return this.items.map((item) => item.entry())
  }

  /** Gives the remover. */
  watch(watcher: (changes: MenuChange[]) => void): () => void {
    this.tree.watchers.add(watcher)
    return () => this.tree.watchers.delete(watcher)
  }

  /** The other radio items between the same two separators. */
  groupOf(item: LiveItem): LiveItem[] {
    const at = this.items.indexOf(item)
    const isEdge = ({ type }: LiveItem) => type !== 'radio'
    // Any item that is no radio ends a group. For the last radio in radio, radio, separator,
    // radio, radio, normal, `at` is 4: the edge before it is 2, so `start` is 3; the next edge is
    // 1 further, so the slice is 3 to 5 and the item at 3 remains. With no edge before, -1 + 1
    // starts at 0.
    const start = this.items.slice(0, at).findLastIndex(isEdge) + 1
    const length = this.items.slice(at).findIndex(isEdge)
    return this.items.slice(start, length === -1 ? undefined : at + length).filter((other) => other !== item)
  }

  /** The user chose an item: its mark changes first, so that `click` reads the new one. */
  choose(key: number, win: Win): void {
    const item = this.tree.items.get(key)
    if (!item?.enabled || item.submenu) return
    if (item.type === 'checkbox') item.checked = !item.checked
    if (item.type === 'radio') item.checked = true
    // The state is new already, but the watchers hear of it in a microtask, after `click` has
    // returned.
    item.click?.(item, win)
  }
}

const isMac = process.platform === 'darwin'

const KEY_TEXTS: Record<string, string> = {
  cmdorctrl: isMac ? '⌘' : 'Ctrl',
  commandorcontrol: isMac ? '⌘' : 'Ctrl',
  cmd: '⌘',
  command: '⌘',
  ctrl: isMac ? '⌃' : 'Ctrl',
  control: isMac ? '⌃' : 'Ctrl',
  alt: isMac ? '⌥' : 'Alt',
  option: isMac ? '⌥' : 'Alt',
  altgr: 'AltGr',
  shift: isMac ? '⇧' : 'Shift',
  meta: isMac ? '⌘' : 'Super',
  super: isMac ? '⌘' : 'Super',
  plus: '+',
  return: isMac ? '↩' : 'Enter',
  enter: isMac ? '↩' : 'Enter',
  escape: 'Esc',
  left: '←',
  right: '→',
  up: '↑',
  down: '↓',
  pageup: 'Page Up',
  pagedown: 'Page Down',
}

/** "CmdOrCtrl+Shift+P" as people read it on this system. */
export function acceleratorText(accelerator: string): string {
  // A plus at the very end is a key, not a divider: "Ctrl++" gives "Ctrl" and "+".
  // "CmdOrCtrl+Shift+P" becomes "⌘⇧P" on a Mac and "Ctrl+Shift+P" elsewhere. Names that the table
  // lacks stay as written.
  const parts = accelerator.split(/\+(?!$)/).map((part) => KEY_TEXTS[part.toLowerCase()] ?? part)
  return isMac ? parts.join('') : parts.join('+')
}
