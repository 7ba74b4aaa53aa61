/*
 * Asks for the size of a new table and hands it to a callback as the indexes of its last row and
 * last column. An event brings the present size, the element to stand beside and the callback.
 * Mouse, number fields and arrow keys then write to the same `_select`, and `render` draws squares
 * and fields from it. `selectItem` ends the choice: it hides the picker and calls back with
 * indexes of at least 0.
 */
import { h } from '../inlineRenderer/elements'
import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import { BaseFloat } from './baseFloat'
import { watchPointer } from './underPointer'

/** The last row and the last column, counted from 0. */
interface ILastCell {
  row: number
  column: number
}
type Side = keyof ILastCell

/**
 * Unlike in `MOST`, these are counts and not last indexes: the squares carry rows 0 to 5 and
 * columns 0 to 7.
 */
const GRID: Readonly<ILastCell> = { row: 6, column: 8 }
/** What can be typed: a thousand rows and a hundred columns. */
const MOST: Readonly<ILastCell> = { row: 999, column: 99 }

const STEPS: Readonly<Record<string, readonly [Side, number]>> = {
  ArrowUp: ['row', -1],
  ArrowDown: ['row', 1],
  ArrowLeft: ['column', -1],
  ArrowRight: ['column', 1],
}

/** The size of a new table: by a sweep over squares, with the arrows, or typed. */
export class TablePicker extends BaseFloat<[row: number, column: number]> {
  static pluginName = 'tablePicker'

  override capturesContentKeydown = true
  /**
   * -1 stands for no choice yet: no square is lit and the fields show 0.
   */
  private _current: ILastCell = { row: -1, column: -1 }
  private _select: ILastCell = { row: -1, column: -1 }
  private _fields: Readonly<Record<Side, HTMLInputElement>> = {
    row: this._makeField('row'),
    column: this._makeField('column'),
  }

  private _hasMoved: (event: MouseEvent) => boolean

  constructor(vorna: Vorna) {
    super(vorna, 'vn-table-picker')
    this._hasMoved = watchPointer(vorna)
    this.vorna.eventCenter.subscribe('vorna-table-picker', (current, reference, choose) => {
      // While the picker is open, a second event closes it instead of moving it.
      if (this.status || !reference) return this.hide()
      this._current = current
      this._select = { ...current }
      // The squares and fields are built at the first opening and kept, so their listeners are
      // added once.
      if (!this.container.hasChildNodes()) this._build()
      this.render()
      this.show(reference, choose)
    })
  }

  private _build() {
    const range = (length: number) => Array.from({ length }, (_, index) => index)
    const rows = range(GRID.row).map((row) => {
      const cells = range(GRID.column).map((column) =>
        h('div', ['vn-table-picker-cell'], [], { 'data-row': row, 'data-column': column }),
      )
      return h('div', ['vn-table-picker-row', row === 0 ? 'vn-table-picker-header' : ''], cells)
    })
    const checker = h('div', ['checker'], rows, { 'aria-hidden': 'true' })
    const sweep = ({ target }: MouseEvent) => {
      // The gaps between squares carry no `data-row`, and over them the last size stays.
      if (!isHTMLElement(target) || target.dataset.row === undefined) return
      this._select = { row: Number(target.dataset.row), column: Number(target.dataset.column) }
      this.render()
    }
    checker.addEventListener('mouseover', (event) => {
      // It can open under a mouse that rests.
      if (this._hasMoved(event)) sweep(event)
    })
    checker.addEventListener('click', (event) => {
      // A mouse that rested since the opening has swept nothing, so the click has to take its
      // square itself.
      sweep(event)
      this.selectItem()
    })
    const button = h('button', [], ['OK'], { type: 'button' })
    button.addEventListener('click', () => this.selectItem())
    const { row, column } = this._fields
    row.ariaLabel = this.vorna.i18n.t('Rows')
    column.ariaLabel = this.vorna.i18n.t('Columns')
    this.container.append(checker, h('div', ['footer'], [row, 'x', column, button]))
  }

  private _makeField(side: Side): HTMLInputElement {
    const field = document.createElement('input')
    field.className = `${side}-input`
    field.inputMode = 'numeric'
    field.autocomplete = 'off'
    field.addEventListener('focus', () => field.select())
    field.addEventListener('input', () => {
      // An emptied field counts as 0, which `_resize` lifts to one line. Letters give NaN and
      // leave the size as it was.
      const count = Number(field.value)
      if (!Number.isNaN(count)) this._resize(side, count - 1)
    })
    field.addEventListener('keydown', (event) => {
      const { key } = event
      if (key === 'Enter') this.selectItem()
      else if (key === 'ArrowUp') this._resize(side, this._select[side] + 1)
      else if (key === 'ArrowDown') this._resize(side, this._select[side] - 1)
      else if (key === 'Escape') {
        this.hide()
        this.vorna.focus()
      } else return
      // Reached for the four handled keys, so digits and Tab keep their usual effect in the field.
      event.preventDefault()
    })
    return field
  }

  private _resize(side: Side, last: number) {
    // A typed 99999 rows arrives as 99998, is cut to 999, and `render` writes 1000 back into the
    // field.
    this._select = { ...this._select, [side]: Math.min(Math.max(last, 0), MOST[side]) }
    this.render()
  }

  render() {
    const { _current: current, _select: select, _fields: fields } = this
    for (const cell of this.container.querySelectorAll<HTMLElement>('.vn-table-picker-cell')) {
      const [row, column] = [Number(cell.dataset.row), Number(cell.dataset.column)]
      cell.classList.toggle('current', row <= current.row && column <= current.column)
      cell.classList.toggle('selected', row <= select.row && column <= select.column)
    }
    for (const side of ['row', 'column'] as const) {
      const count = String(select[side] + 1)
      // A field that was just emptied waits for the next digit.
      const isEmptied = fields[side].value === '' && document.activeElement === fields[side]
      if (fields[side].value !== count && !isEmptied) fields[side].value = count
    }
  }

  /** In the text the arrows change the size too. */
  keydownHandler({ key }: KeyboardEvent): boolean {
    const [side, step] = STEPS[key] ?? []
    if (key === 'Enter') this.selectItem()
    else if (side && step) {
      const { row, column } = this._select
      // Both sides enter the grid together, because `_resize` sets one of them. From -1 and -1,
      // ArrowDown gives 0 and 0, and the next one row 1, column 0.
      this._select = { row: Math.max(row, 0), column: Math.max(column, 0) }
      // The first arrow only enters the grid.
      this._resize(side, Math.min(row, column) < 0 ? 0 : this._select[side] + step)
    } else return false
    return true
  }

  selectItem() {
    // Both are read before `hide`, so that nothing changed by closing reaches the callback.
    const { cb, _select: select } = this
    this.hide()
    cb(Math.max(select.row, 0), Math.max(select.column, 0))
  }
}
