import { type IExpectedSize, type IOrdinal, LongBlock } from '../../offscreen/longBlock'
import type { ITableState, JSONPath } from '../../types'
import { setAttribute, type TreeNode } from '../base/treeNode'
import { TableRow } from './tableRow'
import { widestRows } from './widestRows'

/** The grid inside a table's figure: holds the rows and has no state of its own. */
export class TableInner extends LongBlock<TableRow, ITableState> {
  static override blockName = 'table.inner'

  override get tagName() {
    return 'table'
  }
  override get path(): JSONPath {
    return this.parent ? [...this.parent.path, 'children'] : []
  }

  protected readonly farTagName = 'tr'
  /** A line of text, until it was seen. */
  protected expectSize(): IExpectedSize {
    return { lines: 5 / 3, pixels: 1 }
  }
  protected tellPlace(element: HTMLElement, place: IOrdinal | null) {
    setAttribute(element, 'aria-rowindex', place?.number)
    setAttribute(this.domNode, 'aria-rowcount', place?.count)
  }
  /** The columns must not move when rows come: those that make them as wide as they are always stay. */
  protected override childrenToKeep(rows: readonly TableRow[]): Iterable<TableRow> {
    return [...rows.slice(0, 1), ...widestRows(rows)]
  }
  /** For good, since the caret may have come and what is typed may widen the column. */
  override revealChild(row: TreeNode) {
    super.revealChild(row)
    if (row.is('table.row')) this.keep(row)
  }

  /** Runs a change of many rows, which are drawn once it is done: then those far from the window have no cells. */
  changeAtOnce(change: () => void) {
    const before = this.isDrawn ? this.domNode : null
    this.forget()
    try {
      change()
    } finally {
      before?.replaceWith(this.domNode)
    }
  }

  protected override place(row: TableRow, next: TableRow | null) {
    super.place(row, next)
    this.#nameHeader()
  }
  override displace(row: TreeNode) {
    super.displace(row)
    this.#nameHeader()
  }
  /** Any row can become the first one, and stop being it. */
  #nameHeader() {
    if (!this.isDrawn) return
    // Its cells have the widths of the columns.
    if (this.firstChild) this.keep(this.firstChild)
    const rows = [this.find(0), this.find(1)]
    for (const cell of rows.flatMap((row) => [...(row?.children ?? [])])) cell.showRole()
  }

  protected override build({ children }: ITableState) {
    for (const row of children) this.append(TableRow.create(this.vorna, row))
  }
}
