/*
 * Offers to insert a row above or below a table cell's row, or to remove that row. An event names
 * the cell and what the menu stands beside; the cell is kept until an item is chosen. The change
 * is one step of the history, and the caret goes into the content that the table returns.
 */
import type { TableBodyCell } from '../block/gfm/tableBodyCell'
import { h } from '../inlineRenderer/elements'
import type { Vorna } from '../vorna'
import { BaseMenu } from './baseMenu'

/**
 * `choose` gets a position in this list, so order matters. For row 2, above inserts at 2 and below
 * at 3.
 */
const ITEMS = [
  { label: 'Insert Row Above', action: 'insert', below: 0 },
  { label: 'Insert Row Below', action: 'insert', below: 1 },
  { label: 'Remove Row', action: 'remove', below: 0 },
]

/** The menu of a table's row, below its grip. */
export class TableRowColumMenu extends BaseMenu {
  static pluginName = 'tableBarTools'

  private _block: TableBodyCell | null = null

  constructor(vorna: Vorna) {
    super(vorna, 'vn-table-bar-tools')
    this.vorna.eventCenter.subscribe('vorna-table-bar', (event) => {
      if (event.reference === null || !event.block.is('table.cell')) return this.hide()
      this._block = event.block
      this.render()
      this.show(event.reference)
    })
  }

  render() {
    const items = ITEMS.map(({ label, action }) =>
      h('li', ['item'], [this.vorna.i18n.t(label)], { role: 'menuitem', 'data-label': action }),
    )
    this.container.replaceChildren(h('ul', [], items, { role: 'none' }))
  }

  protected override choose(index: number) {
    const { _block: cell, vorna } = this
    const item = ITEMS[index]
    this.hide()
    // The cell may have left the document while the menu was open.
    if (!item || !cell?.outMostBlock) return
    const { table, rowOffset } = cell
    vorna.editor.history.asOneStep(() => {
      const content = item.action === 'remove' ? table.removeRow(rowOffset) : table.insertRow(rowOffset + item.below)
      content?.enterWords()
    })
  }
}
