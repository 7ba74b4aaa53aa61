/** One open menu: its rows, drawn once and then changed in place. */
import type { MenuChange, MenuEntry } from './contract'
import { element, icon, labelNodes, readLabel } from './surface'

const CHECK = 'M3.5 8.5l3 3 6-7'
const DOT = 'M8 5.5a2.5 2.5 0 1 0 0 5 2.5 2.5 0 0 0 0-5z'
const ARROW = 'M4.5 2.5L8 6l-3.5 3.5'

export interface Row {
  entry: MenuEntry
  node: HTMLElement
}

/**
 * Draws only what stays fixed for the row's life. The label span is left empty because showState
 * fills it, so a drawn row needs that call before it can be read.
 */
function drawRow(entry: MenuEntry): HTMLElement {
  if (entry.type === 'separator') return element('div', { class: 'line', role: 'separator' })
  const isRadio = entry.type === 'radio'
  const role = isRadio ? 'menuitemradio' : entry.type === 'checkbox' ? 'menuitemcheckbox' : 'menuitem'
  const node = element('div', { class: 'item', role }, icon(isRadio ? 'mark dot' : 'mark', isRadio ? DOT : CHECK))
  node.append(
    element('span', { class: 'label' }),
    element('span', { class: 'accelerator' }, entry.accelerator ?? ''),
    icon('arrow', ARROW, 12),
  )
  if (entry.submenu) node.setAttribute('aria-haspopup', 'menu')
  node.classList.toggle('parent', entry.submenu !== undefined)
  return node
}

/**
 * Reads everything anew from the entry, so it serves both the first drawing and later changes, and
 * may run any number of times. Accelerator and submenu are not among what it updates.
 */
function showState({ entry, node }: Row): void {
  if (entry.type === 'separator') return
  node.classList.toggle('checked', entry.checked)
  node.classList.toggle('disabled', !entry.enabled)
  node.ariaDisabled = String(!entry.enabled)
  if (entry.type === 'checkbox' || entry.type === 'radio') node.ariaChecked = String(entry.checked)
  node.querySelector('.label')?.replaceChildren(...labelNodes(entry.label))
}

export class MenuLevel {
  readonly node = element('div', { class: 'menu surface', role: 'menu' })
  readonly rows: Row[]
  selected: Row | null = null
  /** The row of this menu whose submenu is open. */
  opened: Row | null = null

  constructor(
    readonly entries: MenuEntry[],
    private readonly isSelected: (entry: MenuEntry) => void,
  ) {
    this.rows = entries.map((entry) => ({ entry, node: drawRow(entry) }))
    for (const row of this.rows) showState(row)
    this.node.append(...this.rows.map(({ node }) => node))
    const hasMarks = entries.some(({ type, checked }) => type === 'checkbox' || type === 'radio' || checked)
    this.node.classList.toggle('marked', hasMarks)
  }

  /** The entries themselves have changed already. */
  change(changes: MenuChange[]): void {
    // The stack hands the same list to each open level, so keys that belong to another menu are
    // expected here and passed over.
    for (const { key } of changes) {
      const row = this.rows.find(({ entry }) => entry.key === key)
      if (row) showState(row)
    }
  }

  /**
   * A hit on the label or an icon inside a row counts as the row; the menu's own edge gives null.
   */
  rowAt(target: EventTarget | null): Row | null {
    if (!(target instanceof Element)) return null
    return this.rows.find(({ node }) => node.contains(target)) ?? null
  }

  select(row: Row | null): void {
    // Without this the same entry would be announced again. Null clears the selection silently,
    // and a disabled row is accepted, since the mouse may rest on one.
    if (row === this.selected) return
    this.selected?.node.classList.remove('selected')
    this.selected = row
    row?.node.classList.add('selected')
    if (row) this.isSelected(row.entry)
  }

  #choosable(): Row[] {
    return this.rows.filter(({ entry }) => entry.type !== 'separator' && entry.enabled)
  }

  /** By the keyboard: 1 is the next row, -1 the one before; past an end it goes on at the other. */
  step(by: number): void {
    const rows = this.#choosable()
    if (rows.length === 0) return
    // Also -1 when the selected row is disabled; the step then starts from an end. With four
    // choosable rows, 1 from the last gives (3 + 1 + 4) % 4 = 0, and -1 from the first gives 3.
    const at = this.selected ? rows.indexOf(this.selected) : -1
    this.#reveal(rows[at === -1 ? (by > 0 ? 0 : rows.length - 1) : (at + by + rows.length) % rows.length])
  }

  selectEnd(end: 'first' | 'last'): void {
    this.#reveal(this.#choosable().at(end === 'first' ? 0 : -1))
  }

  #reveal(row: Row | undefined): void {
    if (!row) return
    this.select(row)
    row.node.scrollIntoView({ block: 'nearest' })
  }

  /**
   * Selects what a typed letter means, and tells whether that is the only row it can mean. Of several readings of
   * one key the first that means anything counts.
   */
  selectByLetter(readings: string[]): boolean {
    const matches = readings.map((letter) => this.#meantBy(letter.toLowerCase())).find(({ length }) => length > 0) ?? []
    const at = this.selected ? matches.indexOf(this.selected) : -1
    // Repeating a letter walks through its matches: with three and the second selected, (1 + 1) %
    // 3 picks the third. Without matches the index is NaN, and #reveal ignores the undefined row.
    this.#reveal(matches[(at + 1) % matches.length])
    // On true the stack chooses the row at once or opens its submenu; otherwise the selection has
    // merely moved.
    return matches.length === 1
  }

  #meantBy(letter: string): Row[] {
    const rows = this.#choosable()
    // A marked letter hides rows that merely begin with it, so one marked row stays the only
    // match.
    const byKey = rows.filter(({ entry }) => readLabel(entry.label).key.toLowerCase() === letter)
    if (byKey.length > 0) return byKey
    return rows.filter(({ entry }) => entry.label.replaceAll('&', '').trim().toLowerCase().startsWith(letter))
  }
}
