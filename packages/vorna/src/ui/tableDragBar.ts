import type { TableBodyCell } from '../block/gfm/tableBodyCell'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'
import { BaseFloat } from './baseFloat'
import { HoldDrag } from './holdDrag'
import { isCell } from './tableColumnToolbar'
import { type BarType, TableLineDrag } from './tableLineDrag'
import { findAt, isOverText } from './underPointer'

/** Pixels between the pointer and the cell above it or to its left. */
const OFFSET = 20

/** The grip below a column or beside a row, while the pointer is there: held, it moves the line. */
export class TableDragBar extends BaseFloat {
  static pluginName = 'tableDragBar'

  /** Over the cells it would vanish on the way to it. */
  override staysInWindow = false
  private _block: TableBodyCell | null = null
  private _barType: BarType = 'bottom'
  private _drag: TableLineDrag | null = null
  private _hold: HoldDrag

  constructor(vorna: Vorna) {
    super(vorna, 'vn-table-drag-bar', { offsetOptions: 0 })
    this.floatBox.classList.add('vn-table-drag-container')
    this.container.role = 'button'
    this._hold = new HoldDrag(vorna, this.container, (press) => {
      if (!this._block?.outMostBlock) return null
      this._drag = new TableLineDrag(this._block, this._barType, press)
      return this._drag
    })
    const { eventCenter } = this.vorna
    eventCenter.attachDOMEvent(document.body, 'mousemove', (event) => this._look(event))
    eventCenter.attachDOMEvent(this.container, 'click', () => this._openMenu())
  }

  private _look({ target, clientX, clientY, buttons }: MouseEvent) {
    // The line that was pressed is the one that moves, wherever the pointer goes meanwhile.
    if (this._hold.isPressed) {
      if (this._drag?.isMoving) this.hide()
      return
    }
    const isOver = isOverText(this.vorna, this.floatBox, target)
    const isInCell = isElement(target) && target.closest('.vn-table-cell') !== null
    if (buttons !== 0 || !isOver || isInCell || this._drag?.isBusy) return this.hide()
    const offset = OFFSET * this.vorna.domNode.currentCSSZoom
    const above = findAt(clientX, clientY - offset, isCell)
    const cell = above ?? findAt(clientX - offset, clientY, isCell)
    if (!cell || cell.vorna !== this.vorna) return this.hide()
    const barType = above ? 'bottom' : 'right'
    if (this.status && cell === this._block && barType === this._barType) return
    this._block = cell
    this._barType = barType
    this.options.placement = barType
    this.container.dataset.drag = barType
    this.container.ariaLabel = this.vorna.i18n.t(above ? 'Columns' : 'Rows')
    const { domNode } = above ? cell : cell.row
    const place = cell.table.domNode
    this.show({
      // Of a table that is wider than its place, the cells go on behind its edge.
      getBoundingClientRect() {
        const { left, top, right, bottom } = domNode.getBoundingClientRect()
        const edges = place.getBoundingClientRect()
        const [start, end] = [Math.max(left, edges.left), Math.min(right, edges.right)]
        return new DOMRect(start, top, end - start, bottom - top)
      },
      contextElement: domNode,
    })
  }

  private _openMenu() {
    const { _block: block } = this
    if (this._hold.wasHeld || this._barType !== 'right' || !block) return
    const cell = block.domNode
    const from = cell.getBoundingClientRect()
    const grip = this.container.getBoundingClientRect()
    const reference = {
      // The grip goes with the pointer, its place beside the row stays.
      getBoundingClientRect() {
        const { x, y } = cell.getBoundingClientRect()
        return new DOMRect(grip.x + x - from.x, grip.y + y - from.y, grip.width, grip.height)
      },
      contextElement: cell,
    }
    this.vorna.eventCenter.emit('vorna-table-bar', { reference, tableInfo: { barType: 'right' }, block })
  }

  override destroy() {
    this._hold.hide()
    super.destroy()
  }
}
