import type { Table } from '../block/gfm/table'
import type { TableBodyCell } from '../block/gfm/tableBodyCell'
import type { TableRow } from '../block/gfm/tableRow'
import { createBlock } from '../block/registry'
import type { ITableState } from '../types'
import { findScrollContainer } from '../utils'
import type { IDrag } from './holdDrag'

/** Below a table are the grips of its columns, to the right those of its rows. */
export type BarType = 'bottom' | 'right'

/** Pixels from which on the line moves. */
const START = 5
/** Milliseconds in which the cells slide: `vn-cell-transform` says the same. */
const SLIDE = 300

/** Where a line lands that was dragged this far: it passes a neighbour when half of itself has gone over it. */
export function targetOf(sizes: readonly number[], index: number, offset: number): number {
  const step = Math.sign(offset)
  let rest = Math.abs(offset) - Math.floor((sizes[index] ?? 0) / 2)
  let target = index
  while (step !== 0 && rest >= 0 && sizes[target + step] !== undefined) {
    target += step
    rest -= sizes[target] ?? 0
  }
  return target
}

/** Where the line at an offset is after another one has moved. */
export function offsetAfter(offset: number, from: number, to: number): number {
  if (offset === from) return to
  if (from < offset && offset <= to) return offset - 1
  if (to <= offset && offset < from) return offset + 1
  return offset
}

function moved<T>(list: readonly T[], from: number, to: number): T[] {
  const line = list.slice(from, from + 1)
  return list.toSpliced(from, 1).toSpliced(to, 0, ...line)
}

/** A row or a column on its way. The cells are only drawn elsewhere; the table changes once, at the end. */
export class TableLineDrag implements IDrag {
  readonly axis: 'x' | 'y'
  readonly scroller: HTMLElement
  readonly within: HTMLElement
  private _page: HTMLElement
  /** From the first real movement on. */
  isMoving = false
  /** Until the table has changed. */
  isBusy = false
  private _table: Table
  private _index: number
  private _target: number
  /** What moves of each line: a row as a whole, of a column the cells near the window. */
  private _lines: HTMLElement[][]
  private _sizes: number[]
  private _scrolled: number
  /** How far the line has gone towards the last one. */
  private _offset = 0
  /** Columns run to the left where text does. */
  private _sign: 1 | -1

  constructor(
    cell: TableBodyCell,
    barType: BarType,
    private press: MouseEvent,
  ) {
    const isColumn = barType === 'bottom'
    const { table } = cell
    this._table = table
    this.axis = isColumn ? 'x' : 'y'
    this._page = findScrollContainer(cell.vorna.domNode)
    this.scroller = isColumn ? table.domNode : this._page
    this.within = table.inner.domNode
    this._sign = isColumn && isRightToLeft(table) ? -1 : 1
    this._scrolled = this._scroll
    this._index = isColumn ? cell.columnOffset : cell.rowOffset
    this._target = this._index
    if (isColumn) {
      const rows = table.inner.shownChildren().filter(isNear)
      for (const row of rows) row.revealAll()
      this._lines = [...cell.row.children].map((_, column) => rows.flatMap((row) => row.find(column)?.domNode ?? []))
      this._sizes = cell.row.map(({ domNode }) => domNode.offsetWidth)
    } else {
      // It is dragged over others, which are to tell their height and to stay where they have gone.
      table.inner.revealAll()
      for (const row of table.inner.children) table.inner.revealChild(row)
      this._lines = table.inner.map(({ domNode }) => [domNode])
      this._sizes = table.inner.map(({ domNode }) => domNode.offsetHeight)
    }
  }

  private get _scroll(): number {
    return this.axis === 'x' ? this.scroller.scrollLeft : this.scroller.scrollTop
  }

  move({ clientX, clientY }: MouseEvent) {
    const { press, axis, _index: index } = this
    const way = axis === 'x' ? clientX - press.clientX : clientY - press.clientY
    const free = (way / this.scroller.currentCSSZoom + this._scroll - this._scrolled) * this._sign
    // Beyond the table's edge it would only make more to scroll to.
    const offset = Math.max(-this._extent(0, index), Math.min(free, this._extent(index + 1)))
    if (offset === this._offset || (!this.isMoving && Math.abs(offset) < START)) return
    this._offset = offset
    if (!this.isMoving) this._begin()
    for (const cell of this._lines[index] ?? []) this._shift(cell, offset)
    const target = targetOf(this._sizes, index, offset)
    if (target === this._target) return
    this._target = target
    const size = this._sizes[index] ?? 0
    for (const [line, cells] of this._lines.entries()) {
      if (line === index) continue
      const way = (offsetAfter(line, index, target) - line) * size
      for (const cell of cells) this._shift(cell, way)
    }
  }

  private _begin() {
    this.isMoving = true
    this.isBusy = true
    const { domNode } = this._table
    // A cell that leaves the table would make it scroll, or the text around it.
    domNode.style.overflow = domNode.scrollWidth > domNode.clientWidth ? 'auto hidden' : 'visible'
    this._page.style.overflowX = 'clip'
    for (const [line, cells] of this._lines.entries()) {
      const classes =
        line === this._index
          ? ['vn-drag-cell', `vn-drag-${this.axis === 'x' ? 'bottom' : 'right'}`]
          : ['vn-cell-transform']
      for (const cell of cells) cell.classList.add(...classes)
    }
  }

  /** Of the lines from one to before another. */
  private _extent(start: number, end?: number): number {
    return this._sizes.slice(start, end).reduce((all, size) => all + size, 0)
  }

  private _shift(cell: HTMLElement, way: number) {
    cell.style.transform = `translate${this.axis.toUpperCase()}(${way * this._sign}px)`
  }

  /** The line slides into its place, and then the table is written. */
  drop() {
    this._settle(this._target)
  }

  cancel() {
    this._settle(this._index)
  }

  private _settle(target: number) {
    if (!this.isMoving) return
    const { _index: index, _lines: lines } = this
    const way = target > index ? this._extent(index + 1, target + 1) : -this._extent(target, index)
    for (const [line, cells] of lines.entries()) {
      for (const cell of cells) {
        cell.classList.remove('vn-drag-cell', 'vn-drag-bottom', 'vn-drag-right')
        cell.classList.add('vn-cell-transform')
        if (line === index) this._shift(cell, way)
        else if (target === index) this._shift(cell, 0)
      }
    }
    const finish = () => {
      clearTimeout(timer)
      window.removeEventListener('keydown', finish, true)
      this.isBusy = false
      this._table.domNode.style.overflow = ''
      this._page.style.overflowX = ''
      for (const cell of lines.flat()) {
        cell.classList.remove('vn-cell-transform')
        cell.style.transform = ''
      }
      if (target !== index) moveLine(this._table, this.axis, index, target)
    }
    const timer = setTimeout(finish, SLIDE)
    // A key finds the line where it was dropped, so that undo takes this move back and not what was before it.
    window.addEventListener('keydown', finish, true)
  }
}

export function moveLine(table: Table, axis: 'x' | 'y', from: number, to: number) {
  const { vorna } = table
  const count = axis === 'x' ? table.columnCount : table.rowCount
  // It may have changed while the cells were sliding.
  if (!table.outMostBlock || Math.max(from, to) >= count) return
  const { anchor, anchorBlock, focus, focusBlock } = vorna.editor.selection
  const cell = anchorBlock?.isInBlock(table) ? anchorBlock.closestBlock('table.cell') : null
  const place = cell && { row: cell.rowOffset, column: cell.columnOffset }
  const offsets = anchorBlock === focusBlock ? [anchor?.offset ?? 0, focus?.offset ?? 0] : [0]

  const state = table.getState()
  const children =
    axis === 'y'
      ? moved(state.children, from, to)
      : state.children.map((row) => ({ ...row, children: moved(row.children, from, to) }))
  const next: ITableState = { ...state, children }
  const { scrollLeft } = table.domNode
  const created = createBlock(vorna, next)
  vorna.editor.history.asOneStep(() => {
    table.replaceWith(created)
    if (!place || !created.is('table')) return
    const row = axis === 'y' ? offsetAfter(place.row, from, to) : place.row
    const column = axis === 'x' ? offsetAfter(place.column, from, to) : place.column
    created.cellAt(row, column)?.firstChild?.setCursor(Math.min(...offsets), Math.max(...offsets), true)
  })
  // Whoever has moved a line looks at where it is now, not at the caret.
  created.domNode.scrollLeft = scrollLeft
}

function isNear({ domNode }: TableRow): boolean {
  const { top, bottom } = domNode.getBoundingClientRect()
  return bottom > -innerHeight && top < 2 * innerHeight
}

export const isRightToLeft = (table: Table) => getComputedStyle(table.domNode).direction === 'rtl'
