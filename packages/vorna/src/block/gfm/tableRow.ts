import { type IExpectedSize, type IOrdinal, LongBlock, MANY } from '../../offscreen/longBlock'
import type { ITableRowState } from '../../types'
import { setAttribute, type TreeNode } from '../base/treeNode'
import { TableBodyCell } from './tableBodyCell'

/** More would be as narrow as a word. */
const FEW_COLUMNS = 6

/** The first row is the header; it is built like the others. */
export class TableRow extends LongBlock<TableBodyCell, ITableRowState> {
  static override blockName = 'table.row'

  protected override get longFrom() {
    return MANY.cells
  }
  /** The columns would move again. */
  protected override readonly canLeave = false
  protected readonly farTagName = 'td'
  protected expectSize(): IExpectedSize {
    return { pixels: 80, lines: 0 }
  }
  protected tellPlace(element: HTMLElement, place: IOrdinal | null) {
    setAttribute(element, 'aria-colindex', place?.number)
  }
  /** Its cells stand side by side. */
  protected override fitFar(element: HTMLElement, size: string, cells: readonly TableBodyCell[]) {
    element.style.minWidth = size
    element.setAttribute('colspan', String(cells.length))
  }

  override get tagName() {
    return 'tr'
  }
  override get classList() {
    return [...super.classList, ...(this.length() > FEW_COLUMNS ? ['vn-wide-row'] : [])]
  }

  protected override place(cell: TableBodyCell, next: TableBodyCell | null) {
    super.place(cell, next)
    this.#showWidth()
  }
  override displace(cell: TreeNode) {
    super.displace(cell)
    this.#showWidth()
  }
  /** A selector that counts the cells does so for each of them. */
  #showWidth() {
    if (this.isDrawn) this.domNode.classList.toggle('vn-wide-row', this.length() > FEW_COLUMNS)
  }

  protected override build({ children }: ITableRowState) {
    for (const cell of children) this.append(TableBodyCell.create(this.vorna, cell))
  }
}
