import type { ITableRowState } from '../../types'
import type { Vorna } from '../../vorna'
import { IContainerQueryBlock } from '../base/containerQueryBlock'
import { TableBodyCell } from './tableBodyCell'

/** The first row is the header; it is built like the others. */
export class TableRow extends IContainerQueryBlock<TableBodyCell> {
  static override blockName = 'table.row'

  static create(vorna: Vorna, state: ITableRowState): TableRow {
    return new TableRow(vorna, state)
  }

  override get tagName() {
    return 'tr'
  }
  override get classList() {
    return ['vn-table-row']
  }

  protected override build({ children }: ITableRowState) {
    this.append(...children.map((cell) => TableBodyCell.create(this.vorna, cell)))
  }

  override getState(): ITableRowState {
    return { name: 'table.row', children: this.map((cell) => cell.getState()) }
  }
}
