import type { ITableCellState, JSONPath, TableAlign } from '../../types'
import { LeafQueryBlock } from '../base/leafQueryBlock'
import { loadBlock } from '../registry'
import type { Table } from './table'
import type { TableRow } from './tableRow'

export class TableBodyCell extends LeafQueryBlock<ITableCellState> {
  static override blockName = 'table.cell'

  override get tagName() {
    return 'td'
  }
  override get classList() {
    return [...super.classList, ...this.vorna.editor.selection.table.classesOf(this)]
  }
  /** The cells of the header are drawn like the others; a screen reader shall tell them apart. */
  override get attributes() {
    return { role: this.parent?.isFirstChild() ? 'columnheader' : 'cell' }
  }
  override get datasets() {
    return { align: this.meta.align }
  }
  /** A row's own path ends in its offset. */
  override get path(): JSONPath {
    return this.parent ? [...this.parent.path, 'children', this.parent.offset(this)] : []
  }

  // A cell is built inside its table and is never without one.
  get table(): Table {
    return this.closestBlock('table')!
  }
  get row(): TableRow {
    return this.closestBlock('table.row')!
  }
  get rowOffset(): number {
    return this.row.parent?.offset(this.row) ?? -1
  }
  get columnOffset(): number {
    return this.row.offset(this)
  }

  get align(): TableAlign {
    return this.meta.align
  }
  /** Records nothing: `alignColumn` does. */
  set align(align: TableAlign) {
    this.meta = { align }
    if (this.isDrawn) this.domNode.dataset.align = align
  }

  /** The row may have become the first one, or no longer be it. */
  showRole() {
    if (this.isDrawn) this.domNode.setAttribute('role', this.attributes.role)
  }

  protected override build({ text }: ITableCellState) {
    this.append(loadBlock('table.cell.content').create(this.vorna, text))
  }
}
