import diff from 'fast-diff'
import { diffToTextOp } from '../../state/jsonState'
import type { ITableCellState, ITableRowState, ITableState, JSONPath, TableAlign } from '../../types'
import { namespace } from '../../utils/logger'
import type { Vorna } from '../../vorna'
import type { Content } from '../base/content'
import { insertRow as insertBlocks, joinNeighborLists } from '../base/lists'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { createParagraph } from '../registry'
import { TableBodyCell } from './tableBodyCell'
import { TableInner } from './tableInner'
import { TableRow } from './tableRow'

const debug = namespace('table:')

/**
 * Rows and columns count from 0, and row 0 is the header. What an operation returns is where its caller puts
 * the caret.
 */
export class Table extends Parent<TableInner, ITableState> {
  static override blockName = 'table'

  /** The header row with these texts, and a row of empty cells. */
  static createWithHeader(vorna: Vorna, header: string[]): Table {
    const rows = [header.map((text) => cellState(text)), header.map(() => cellState())]
    return Table.create(vorna, { name: 'table', children: rows.map(rowState) })
  }

  override get tagName() {
    return 'figure'
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.addEventListener('mousedown', (event) => {
      // Only beside the grid.
      if (event.target !== element) return
      event.preventDefault()
      const last = this.lastContentInDescendant()
      last?.setCursor(last.text.length, last.text.length, true)
    })
    return element
  }

  protected override build(state: ITableState) {
    this.append(TableInner.create(this.vorna, state))
  }

  /** The holder of the rows: every table has exactly one. */
  get inner(): TableInner {
    return this.firstChild!
  }
  get rowCount(): number {
    return this.inner.length()
  }
  get columnCount(): number {
    return this.inner.firstChild?.length() ?? 0
  }

  override queryBlock(path: JSONPath): TreeNode | null {
    return path.length > 0 ? this.inner.queryBlock(path) : this
  }

  override getState(): ITableState {
    return this.stateWith({ children: this.inner.map((row) => row.getState()) })
  }

  cellAt(row: number, column: number): TableBodyCell | null {
    return this.inner.find(row)?.find(column) ?? null
  }

  #cells(): TableBodyCell[] {
    return [...this.inner.children].flatMap((row) => [...row.children])
  }

  isEmpty(): boolean {
    return this.#cells().every((cell) => cell.firstChild?.text === '')
  }

  /** Empties the texts; the cells stay. */
  override empty() {
    for (const { firstChild: content } of this.#cells()) {
      if (!content?.text) continue
      content.text = ''
      content.update()
    }
  }

  /** Offset 0 makes a new header. */
  insertRow(offset: number): Content | null {
    const cells = this.inner.firstChild?.map((cell) => cellState('', cell.align)) ?? []
    const row = TableRow.create(this.vorna, rowState(cells))
    if (offset > 0) this.inner.insertAfter(row, this.inner.find(offset - 1))
    else this.inner.insertBefore(row, this.inner.firstChild)
    return row.firstContentInDescendant()
  }

  /** At the end, with these texts in the first cells of each. */
  appendRows(texts: readonly (readonly string[])[]) {
    const { lastChild, firstChild: header } = this.inner
    if (!lastChild || texts.length === 0) return
    const aligns = header?.map(({ align }) => align) ?? []
    const cellsOf = (row: readonly string[]) => aligns.map((align, column) => cellState(row[column], align))
    insertBlocks(
      texts.map((row) => TableRow.create(this.vorna, rowState(cellsOf(row)))),
      lastChild,
    )
  }

  insertColumn(offset: number, align: TableAlign = 'none'): Content | null {
    this.inner.forEach((row) => {
      row.insertBefore(TableBodyCell.create(this.vorna, cellState('', align)), row.find(offset))
    })
    const header = this.inner.firstChild
    return (header?.find(offset) ?? header?.lastChild)?.firstChild ?? null
  }

  /** Nothing, and undefined, when there is no such row. */
  removeRow(offset: number): Content | null | undefined {
    const row = this.inner.find(offset)
    if (!row) return
    const survivor = this.inner.find(offset + 1) ?? this.inner.find(offset - 1)
    if (!survivor) return this.removeAll()
    row.remove()
    return survivor.firstContentInDescendant()
  }

  /** Nothing, and undefined, when there is no such column. */
  removeColumn(offset: number): Content | null | undefined {
    if (!this.#hasColumn(offset)) return
    const survivor = this.cellAt(0, offset + 1) ?? this.cellAt(0, offset - 1)
    if (!survivor) return this.removeAll()
    this.inner.forEach((row) => {
      row.find(offset)?.remove()
    })
    return survivor.firstChild
  }

  /** The caret goes to what follows the table, else to what precedes it. */
  removeAll(): Content | null {
    // A document, a quote or an item is never left empty.
    if (this.isOnlyChild()) {
      const paragraph = createParagraph(this.vorna)
      this.replaceWith(paragraph)
      return paragraph.firstContentInDescendant()
    }
    const outside =
      this.lastContentInDescendant()?.nextContentInContext() ??
      this.firstContentInDescendant()?.previousContentInContext()
    const { next } = this
    this.remove()
    joinNeighborLists(next)
    return outside ?? null
  }

  #hasColumn(offset: number): boolean {
    const exists = offset >= 0 && offset < this.columnCount
    if (!exists) debug.warn(`Column at ${offset} is not existed.`)
    return exists
  }

  /** The alignment that a cell has already is taken off it. */
  alignColumn(offset: number, value: TableAlign) {
    if (!this.#hasColumn(offset)) return
    this.inner.forEach((row) => {
      const cell = row.find(offset)
      if (!cell) return
      const old = cell.align
      cell.align = old === value ? 'none' : value
      if (cell.align === old) return
      this.jsonState.editOperation([...cell.path, 'meta', 'align'], diffToTextOp(diff(old, cell.align)))
    })
  }

  /** A rectangle of cells as a table of its own; the corners may come in any order. */
  getSubTableState(startRow: number, startColumn: number, endRow: number, endColumn: number): ITableState {
    const [top, bottom] = rangeWithin(startRow, endRow, this.rowCount)
    const [left, right] = rangeWithin(startColumn, endColumn, this.columnCount)
    const rows = this.getState().children.slice(top, bottom + 1)
    return { name: 'table', children: rows.map(({ children }) => rowState(children.slice(left, right + 1))) }
  }
}

const cellState = (text = '', align: TableAlign = 'none'): ITableCellState => ({
  name: 'table.cell',
  meta: { align },
  text,
})

const rowState = (children: ITableCellState[]): ITableRowState => ({ name: 'table.row', children })

function rangeWithin(a: number, b: number, count: number): readonly [number, number] {
  const clamp = (offset: number) => Math.min(Math.max(offset, 0), count - 1)
  return [clamp(Math.min(a, b)), clamp(Math.max(a, b))]
}
