import { getBlock } from '../block/base/treeNode'
import type { Table } from '../block/gfm/table'
import type { TableBodyCell } from '../block/gfm/tableBodyCell'
import { CLASS_NAMES } from '../config'
import type { ICaretOffset, ITableState } from '../types'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'

/** Offsets of rows and columns, both ends included. */
interface ICellRectangle {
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

/**
 * A rectangle of cells in one table. While it is shown the page has no text selection, the container keeps
 * the focus, and no content is active.
 */
export class TableRectSelection {
  static create(vorna: Vorna): TableRectSelection {
    const selection = new TableRectSelection(vorna)
    vorna.eventCenter.attachDOMEvent(vorna.domNode, 'mousedown', selection._onMouseDown)
    vorna.eventCenter.attachDOMEvent(vorna.domNode, 'dragstart', selection._onDragStart, true)
    return selection
  }

  private _table: Table | null = null
  private _anchor: TableBodyCell | null = null
  private _focus: TableBodyCell | null = null
  /** The rectangle is shown; before that a press is only the start of one. */
  private _isSelecting = false
  /** The caret that was committed before: each commit makes another. */
  private _formerCaret: ICaretOffset | null = null
  private _dragEventIds: string[] = []

  constructor(public vorna: Vorna) {}

  /** Null without a selection, and when an undo has taken its table or one of its corners away. */
  get rectangle(): ICellRectangle | null {
    const { _table, _anchor, _focus } = this
    if (!_table?.outMostBlock || !_anchor || !_focus) return null
    if ([_anchor, _focus].some((cell) => cell.closestBlock('table') !== _table)) return null
    const rows = [_anchor.rowOffset, _focus.rowOffset]
    const columns = [_anchor.columnOffset, _focus.columnOffset]
    return {
      top: Math.min(...rows),
      bottom: Math.max(...rows),
      left: Math.min(...columns),
      right: Math.max(...columns),
    }
  }
  get table(): Table | null {
    return this.rectangle && this._table
  }
  get hasSelection(): boolean {
    return this.rectangle !== null
  }
  get isLeftForText(): boolean {
    return this._isSelecting && this.vorna.editor.selection.anchor !== this._formerCaret
  }
  get isSingleCellSelected(): boolean {
    return this.hasSelection && this._anchor === this._focus
  }
  get isWholeTableSelected(): boolean {
    const { rectangle, _table } = this
    if (!rectangle || !_table) return false
    const { top, bottom, left, right } = rectangle
    return top === 0 && left === 0 && bottom === _table.rowCount - 1 && right === _table.columnCount - 1
  }

  selectTable(table: Table) {
    this.clear()
    const first = table.cellAt(0, 0)
    const last = table.cellAt(table.rowCount - 1, table.columnCount - 1)
    if (first && last) this._show(table, first, last)
  }

  selectWholeTable() {
    if (this._table) this.selectTable(this._table)
  }

  selectSingleCell(cell: TableBodyCell) {
    this.clear()
    this._show(cell.table, cell, cell)
  }

  /** Shift with an arrow moves a corner by one cell, as the mouse does. */
  extend(isVertical: boolean, isForward: boolean) {
    const { _table, _focus } = this
    if (!_table || !_focus) return
    const step = isForward ? 1 : -1
    const { rowOffset, columnOffset } = _focus
    this._focus = _table.cellAt(rowOffset + (isVertical ? step : 0), columnOffset + (isVertical ? 0 : step)) ?? _focus
    this._renderHighlight()
  }

  private _show(table: Table, anchor: TableBodyCell, focus: TableBodyCell) {
    this._table = table
    this._anchor = anchor
    this._focus = focus
    this._isSelecting = true
    this._freezeNativeSelection()
    this._renderHighlight()
  }

  /** The rectangle as a table of its own, its first row being the header. */
  getStateForCopy(): ITableState | null {
    const { rectangle, _table } = this
    if (!rectangle || !_table) return null
    return _table.getSubTableState(rectangle.top, rectangle.left, rectangle.bottom, rectangle.right)
  }

  /** In document order. */
  get cells(): TableBodyCell[] {
    const { rectangle, _table } = this
    const cells: TableBodyCell[] = []
    if (!rectangle || !_table) return cells
    for (let row = rectangle.top; row <= rectangle.bottom; row++) {
      for (let column = rectangle.left; column <= rectangle.right; column++) {
        const cell = _table.cellAt(row, column)
        if (cell) cells.push(cell)
      }
    }
    return cells
  }

  /** Whether any cell had text. The rectangle stays. */
  emptySelectedCells(): boolean {
    let hadText = false
    for (const { firstChild: content } of this.cells) {
      if (!content?.text) continue
      content.text = ''
      content.update()
      hadText = true
    }
    return hadText
  }

  clearSelectedCells() {
    if (!this.hasSelection) return
    const content = this._anchor?.firstChild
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

  private _onMouseDown = (event: MouseEvent) => {
    // The right button opens a menu for the rectangle.
    if (event.button === 2) return
    this.clear()
    const cell = cellUnder(event)
    if (!cell) return
    this._table = cell.table
    this._anchor = cell
    this._focus = cell
    const { eventCenter } = this.vorna
    this._detachDragEvents()
    this._dragEventIds = [
      eventCenter.attachDOMEvent(document, 'mousemove', this._onMouseMove),
      eventCenter.attachDOMEvent(document, 'mouseup', this._onMouseUp),
    ]
  }

  /** The words that were pressed go on a way of their own, at whose end no button is told to be released. */
  private _onDragStart = () => {
    this._detachDragEvents()
    this.clear()
  }

  private _onMouseMove = (event: MouseEvent) => {
    if (!this._anchor || !this._table) return
    const cell = cellUnder(event)
    const isOverTable = cell?.table === this._table
    if (!this._isSelecting && isOverTable && cell !== this._anchor) {
      this._isSelecting = true
      this._freezeNativeSelection()
    }
    // A drag inside one cell selects its text.
    if (!this._isSelecting) return
    this._suppressNativeRange()
    this._focus = isOverTable ? cell : null
    this._renderHighlight()
  }

  private _onMouseUp = () => {
    this._detachDragEvents()
    const isLeft = this._isSelecting && !this._focus
    const content = isLeft ? this._anchor?.firstChild : null
    if (isLeft || !this._isSelecting) this.clear()
    // The last movement has brought a caret at the start of the document, which the click would take for the user's.
    else this._suppressNativeRange()
    // The rectangle has taken the page's caret, and the next key would go to the start of the document.
    content?.setCursor(content.text.length, content.text.length, true)
  }

  private _freezeNativeSelection() {
    this.vorna.domNode.focus({ preventScroll: true })
    // The focus may have brought a caret along.
    this._suppressNativeRange()
    this.vorna.editor.activeContentBlock = null
    this.vorna.ui.hideAllFloatTools()
    const { selection } = this.vorna.editor
    // Commands for the block at the caret mean this table, not the paragraph where someone wrote before.
    const content = this._anchor?.firstChild
    if (content) selection.keepPlace(content, 0)
    selection.tellPlace()
    this._formerCaret = selection.anchor
  }

  private _suppressNativeRange() {
    document.getSelection()?.removeAllRanges()
  }

  private _detachDragEvents() {
    for (const id of this._dragEventIds) this.vorna.eventCenter.detachDOMEvent(id)
    this._dragEventIds = []
  }

  /** A cell asks when it is drawn: one that was far comes back as it was. */
  classesOf(cell: TableBodyCell): string[] {
    const rectangle = this._isSelecting && cell.closestBlock('table') === this._table ? this.rectangle : null
    return rectangle ? classesIn(rectangle, cell) : []
  }

  private _renderHighlight() {
    this._clearHighlight()
    const { rectangle } = this
    if (!rectangle) return
    for (const cell of this.cells) if (cell.isDrawn) cell.domNode.classList.add(...classesIn(rectangle, cell))
  }

  private _clearHighlight() {
    if (!this._table?.isDrawn) return
    for (const element of this._table.domNode.querySelectorAll(`.${CLASS_NAMES.VN_TABLE_CELL_SELECTED}`)) {
      element.classList.remove(...HIGHLIGHT_CLASSES)
    }
  }
}

function cellUnder({ target }: Event): TableBodyCell | null {
  const element = isElement(target) ? target.closest('td.vn-table-cell') : null
  const block = getBlock(element)
  return block?.is('table.cell') ? block : null
}

function classesIn({ top, right, bottom, left }: ICellRectangle, { rowOffset, columnOffset }: TableBodyCell): string[] {
  if (rowOffset < top || rowOffset > bottom || columnOffset < left || columnOffset > right) return []
  const edges = [rowOffset === top, columnOffset === right, rowOffset === bottom, columnOffset === left]
  return HIGHLIGHT_CLASSES.filter((_, index) => index === 0 || edges[index - 1])
}
