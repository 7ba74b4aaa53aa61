import type { Table } from '../block/gfm/table'
import type { TableBodyCell } from '../block/gfm/tableBodyCell'
import { CLASS_NAMES } from '../config'
import type { IBlockState } from '../types'
import { getBlock, isElement } from '../utils'
import type { Vorna } from '../vorna'

interface ICellPosition {
  cell: TableBodyCell
  row: number
  column: number
}
interface IRectangle {
  top: number
  bottom: number
  left: number
  right: number
}

const HIGHLIGHT_CLASSES = [
  CLASS_NAMES.VN_TABLE_CELL_SELECTED,
  CLASS_NAMES.VN_TABLE_CELL_BORDER_TOP,
  CLASS_NAMES.VN_TABLE_CELL_BORDER_RIGHT,
  CLASS_NAMES.VN_TABLE_CELL_BORDER_BOTTOM,
  CLASS_NAMES.VN_TABLE_CELL_BORDER_LEFT,
]

const positionOf = (cell: TableBodyCell): ICellPosition => ({
  cell,
  row: cell.rowOffset,
  column: cell.columnOffset,
})

/**
 * A rectangle of cells in one table. While it is shown the page has no text selection, the container keeps
 * the focus, and no content is active.
 */
export class TableRectSelection {
  static create(vorna: Vorna): TableRectSelection {
    const selection = new TableRectSelection(vorna)
    vorna.eventCenter.attachDOMEvent(vorna.domNode, 'mousedown', selection._onMouseDown)
    return selection
  }

  private _table: Table | null = null
  private _anchor: ICellPosition | null = null
  private _focus: ICellPosition | null = null
  /** The rectangle is shown; before that a press is only the start of one. */
  private _isSelecting = false
  private _dragEventIds: string[] = []

  constructor(public vorna: Vorna) {}

  private get _rectangle(): IRectangle | null {
    const { _table, _anchor, _focus } = this
    if (!_table || !_anchor || !_focus) return null
    return {
      top: Math.min(_anchor.row, _focus.row),
      bottom: Math.max(_anchor.row, _focus.row),
      left: Math.min(_anchor.column, _focus.column),
      right: Math.max(_anchor.column, _focus.column),
    }
  }
  get hasSelection(): boolean {
    return this._rectangle !== null
  }
  get isSingleCellSelected(): boolean {
    return this.hasSelection && this._anchor?.cell === this._focus?.cell
  }
  get isWholeTableSelected(): boolean {
    const { _rectangle, _table } = this
    if (!_rectangle || !_table) return false
    const { top, bottom, left, right } = _rectangle
    return top === 0 && left === 0 && bottom === _table.rowCount - 1 && right === _table.columnCount - 1
  }

  selectTable(table: Table) {
    this.clear()
    const first = table.cellAt(0, 0)
    const last = table.cellAt(table.rowCount - 1, table.columnCount - 1)
    if (first && last) this._show(table, positionOf(first), positionOf(last))
  }

  selectWholeTable() {
    if (this._table) this.selectTable(this._table)
  }

  selectSingleCell(cell: TableBodyCell) {
    this.clear()
    const position = positionOf(cell)
    this._show(cell.table, position, position)
  }

  private _show(table: Table, anchor: ICellPosition, focus: ICellPosition) {
    this._table = table
    this._anchor = anchor
    this._focus = focus
    this._isSelecting = true
    this._freezeNativeSelection()
    this._renderHighlight()
  }

  /** The rectangle as a table of its own, its first row being the header. */
  getStateForCopy(): IBlockState | null {
    const { _table, _anchor, _focus } = this
    if (!_table || !_anchor || !_focus) return null
    return _table.getSubTableState(_anchor.row, _anchor.column, _focus.row, _focus.column)
  }

  /** Whether any cell had text. The rectangle stays. */
  emptySelectedCells(): boolean {
    let hadText = false
    for (const cell of this._selectedCells()) {
      const content = cell.firstContentInDescendant()
      if (!content?.text) continue
      content.text = ''
      content.update()
      hadText = true
    }
    return hadText
  }

  clearSelectedCells() {
    if (!this.hasSelection) return
    const content = this._anchor?.cell.firstContentInDescendant()
    this.emptySelectedCells()
    this.clear()
    content?.setCursor(0, 0, true)
  }

  /** The listeners of a drag under way go with its release. */
  clear() {
    this._clearHighlight()
    this._table = null
    this._anchor = null
    this._focus = null
    this._isSelecting = false
  }

  private _selectedCells(): TableBodyCell[] {
    const { _rectangle, _table } = this
    const cells: TableBodyCell[] = []
    if (!_rectangle || !_table) return cells
    for (let row = _rectangle.top; row <= _rectangle.bottom; row++) {
      for (let column = _rectangle.left; column <= _rectangle.right; column++) {
        const cell = _table.cellAt(row, column)
        if (cell) cells.push(cell)
      }
    }
    return cells
  }

  private _onMouseDown = (event: MouseEvent) => {
    // The right button opens a menu for the rectangle.
    if (event.button === 2) return
    this.clear()
    const position = this._cellPositionFromEvent(event)
    if (!position) return
    this._table = position.cell.table
    this._anchor = position
    this._focus = position
    const { eventCenter } = this.vorna
    this._detachDragEvents()
    this._dragEventIds = [
      eventCenter.attachDOMEvent(document, 'mousemove', this._onMouseMove),
      eventCenter.attachDOMEvent(document, 'mouseup', this._onMouseUp),
    ]
  }

  private _onMouseMove = (event: MouseEvent) => {
    if (!this._anchor || !this._table) return
    const position = this._cellPositionFromEvent(event)
    const isOverTable = position?.cell.table === this._table
    if (!this._isSelecting && isOverTable && position?.cell !== this._anchor.cell) {
      this._isSelecting = true
      this._freezeNativeSelection()
    }
    // A drag inside one cell selects its text.
    if (!this._isSelecting) return
    this._suppressNativeRange()
    this._focus = isOverTable ? position : null
    this._renderHighlight()
  }

  private _onMouseUp = () => {
    this._detachDragEvents()
    if (!this._isSelecting || !this._focus) this.clear()
  }

  private _cellPositionFromEvent({ target }: Event): ICellPosition | null {
    const element = isElement(target) ? target.closest('td.vn-table-cell') : null
    const block = getBlock(element)
    return block && isCell(block) ? positionOf(block) : null
  }

  private _freezeNativeSelection() {
    this._suppressNativeRange()
    this.vorna.domNode.focus({ preventScroll: true })
    this.vorna.editor.activeContentBlock = null
    this.vorna.ui.hideAllFloatTools()
  }

  private _suppressNativeRange() {
    document.getSelection()?.removeAllRanges()
  }

  private _detachDragEvents() {
    for (const id of this._dragEventIds) this.vorna.eventCenter.detachDOMEvent(id)
    this._dragEventIds = []
  }

  private _renderHighlight() {
    this._clearHighlight()
    const { _rectangle } = this
    if (!_rectangle) return
    const { top, bottom, left, right } = _rectangle
    for (const cell of this._selectedCells()) {
      const { rowOffset, columnOffset } = cell
      const { classList } = cell.domNode
      classList.add(CLASS_NAMES.VN_TABLE_CELL_SELECTED)
      classList.toggle(CLASS_NAMES.VN_TABLE_CELL_BORDER_TOP, rowOffset === top)
      classList.toggle(CLASS_NAMES.VN_TABLE_CELL_BORDER_RIGHT, columnOffset === right)
      classList.toggle(CLASS_NAMES.VN_TABLE_CELL_BORDER_BOTTOM, rowOffset === bottom)
      classList.toggle(CLASS_NAMES.VN_TABLE_CELL_BORDER_LEFT, columnOffset === left)
    }
  }

  private _clearHighlight() {
    if (!this._table?.isDrawn) return
    for (const element of this._table.domNode.querySelectorAll(`.${CLASS_NAMES.VN_TABLE_CELL_SELECTED}`)) {
      element.classList.remove(...HIGHLIGHT_CLASSES)
    }
  }
}

const isCell = (block: { blockName: string }): block is TableBodyCell => block.blockName === 'table.cell'
