import type { ITableState, JSONPath, TableAlign } from '../../types'
import type { Vorna } from '../../vorna'
import type { Content } from '../base/content'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import type { TableBodyCell } from './tableBodyCell'
import { TableInner } from './tableInner'

export class Table extends Parent<TableInner> {
  static override blockName = 'table'

  static create(vorna: Vorna, state: ITableState): Table {
    return new Table(vorna, state)
  }

  /** The header row with these texts and a row of empty cells. */
  static createWithHeader(vorna: Vorna, header: string[]): Table {
    const row = (texts: string[]): ITableState['children'][number] => ({
      name: 'table.row',
      children: texts.map((text) => ({ name: 'table.cell', meta: { align: 'none' }, text })),
    })
    return Table.create(vorna, { name: 'table', children: [row(header), row(header.map(() => ''))] })
  }

  override get tagName() {
    return 'figure'
  }
  override get classList() {
    return ['vn-table']
  }

  protected override build(state: ITableState) {
    this.append(TableInner.create(this.vorna, state))
  }

  /** The holder of the rows: every table has exactly one. */
  get inner(): TableInner {
    return this.firstChild!
  }
  /** The header row included. */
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
    return this.inner.getState()
  }

  isEmpty(): boolean {
    throw new Error('soon')
  }
  override empty() {
    throw new Error('soon')
  }
  cellAt(_row: number, _column: number): TableBodyCell | null {
    throw new Error('soon')
  }
  insertRow(_offset: number): Content | null {
    throw new Error('soon')
  }
  insertColumn(_offset: number, _align: TableAlign = 'none'): Content | null {
    throw new Error('soon')
  }
  removeRow(_offset: number): Content | null | undefined {
    throw new Error('soon')
  }
  removeColumn(_offset: number): Content | null | undefined {
    throw new Error('soon')
  }
  alignColumn(_offset: number, _value: TableAlign) {
    throw new Error('soon')
  }
  getSubTableState(_startRow: number, _startColumn: number, _endRow: number, _endColumn: number): ITableState {
    throw new Error('soon')
  }
}
