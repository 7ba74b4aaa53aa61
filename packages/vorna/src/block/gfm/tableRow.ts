import type { ITableRowState } from '../../types'
import type { Vorna } from '../../vorna'
import { IContainerQueryBlock } from '../base/containerQueryBlock'
import type { TreeNode } from '../base/treeNode'
import { TableBodyCell } from './tableBodyCell'

/** More would be as narrow as a word. */
const FEW_COLUMNS = 6

/** The first row is the header; it is built like the others. */
export class TableRow extends IContainerQueryBlock<TableBodyCell> {
  static override blockName = 'table.row'

  static create(vorna: Vorna, state: ITableRowState): TableRow {
    return new TableRow(vorna, state)
  }

  /** Its cells are in the page wherever it is. */
  stays = false
  /** Without cells in the page it is so high: a line of text, until it was seen. */
  #height: string | null = null

  override get tagName() {
    return 'tr'
  }
  override get classList() {
    return ['vn-table-row', ...(!this.isHollow && this.length() > FEW_COLUMNS ? ['vn-wide-row'] : [])]
  }

  override get isHollow(): boolean {
    return this.#height !== null
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    element.style.height = this.#height ?? ''
    return element
  }

  override peekState(): ITableRowState {
    const state = super.peekState()
    return state.name === 'table.row' ? state : this.getState()
  }

  hideCells(height?: number) {
    if (this.isHollow) return
    this.#height = height === undefined ? 'calc(2.5em + 1px)' : `${height}px`
    if (!this.isDrawn) return
    for (const cell of this.children) cell.forget()
    this.domNode.replaceChildren()
    this.domNode.style.height = this.#height
  }

  keepCells() {
    this.stays = true
    this.showCells()
  }

  showCells() {
    if (!this.isHollow) return
    this.#height = null
    if (!this.isDrawn) return
    this.domNode.style.height = ''
    this.domNode.append(...this.map((cell) => cell.domNode))
    this.#showWidth()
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
    if (this.isDrawn && !this.isHollow) this.domNode.classList.toggle('vn-wide-row', this.length() > FEW_COLUMNS)
  }

  protected override build({ children }: ITableRowState) {
    this.append(...children.map((cell) => TableBodyCell.create(this.vorna, cell)))
  }

  override getState(): ITableRowState {
    return { name: 'table.row', children: this.map((cell) => cell.getState()) }
  }
}
