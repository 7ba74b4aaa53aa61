import { throttle } from 'es-toolkit'
import { BetweenVerticalEnd, BetweenVerticalStart, TextAlignCenter, TextAlignEnd, TextAlignStart, Trash2 } from 'lucide'
import type { TreeNode } from '../block/base/treeNode'
import type { TableBodyCell } from '../block/gfm/tableBodyCell'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'
import { BaseFloat } from './baseFloat'
import { isRightToLeft } from './tableLineDrag'
import { CONTENT_NAV_KEYS } from './ui'
import { findAt, isOverText } from './underPointer'

/** Pixels between the pointer and the cell below it. */
const OFFSET = 27
/** Milliseconds between two looks at what lies under the pointer. */
const PAUSE = 300

const BUTTONS: readonly IBarButton[] = [
  { type: 'left', icon: TextAlignStart, label: 'Align Left', isActive: false },
  { type: 'center', icon: TextAlignCenter, label: 'Align Center', isActive: false },
  { type: 'right', icon: TextAlignEnd, label: 'Align Right', isActive: false },
  { type: 'insert left', icon: BetweenVerticalStart, label: 'Insert Column left' },
  { type: 'insert right', icon: BetweenVerticalEnd, label: 'Insert Column right' },
  { type: 'remove', icon: Trash2, label: 'Remove Column' },
]

export const isCell = (node: TreeNode): node is TableBodyCell => node.is('table.cell')

/** The bar of a column, while the pointer rests just above its table, or when Escape and Tab lead there from a cell. */
export class TableColumnToolbar extends BaseBar {
  static pluginName = 'tableColumnTools'

  override capturesContentKeydown = true
  private _block: TableBodyCell | null = null
  private _follow = throttle((event: MouseEvent) => this._look(event), PAUSE)

  constructor(vorna: Vorna) {
    super(vorna, 'vn-table-column-tools', { placement: 'top', offsetOptions: 0 })
    const { eventCenter, domNode } = this.vorna
    eventCenter.attachDOMEvent(document.body, 'mousemove', this._follow)
    let goOn: (event: KeyboardEvent) => void = () => {}
    eventCenter.subscribe('vorna-column-tools', (event) => {
      if (!isCell(event.block)) return
      goOn = event.goOn
      this._open(event.block)
      if (this.status) this.container.querySelector<HTMLElement>('.item')?.focus({ preventScroll: true })
    })
    this.container.addEventListener('keydown', (event) => {
      const { key, shiftKey } = event
      const { _block: block } = this
      if (key !== 'Tab' && key !== 'ArrowDown') return
      this.hide()
      domNode.focus({ preventScroll: true })
      if (key === 'Tab' && !shiftKey) return goOn(event)
      event.preventDefault()
      // The menu of the row is below the cell.
      if (key === 'ArrowDown' && block)
        eventCenter.emit('vorna-table-bar', { reference: block.domNode, tableInfo: { barType: 'right' }, block })
    })
  }

  private _open(cell: TableBodyCell) {
    this._block = cell
    this.render()
    this.show(cell.domNode)
  }

  private _look({ target, clientX, clientY, buttons }: MouseEvent) {
    const { vorna } = this
    // The bar can be wider than its column: on the way to a button it stays with it.
    if (buttons !== 0 || (target instanceof Node && this.floatBox.contains(target))) return
    const isFree =
      isOverText(vorna, this.floatBox, target) && !this._isFormatting() && !findAt(clientX, clientY, isCell)
    const cell = isFree ? findAt(clientX, clientY + OFFSET * vorna.domNode.currentCSSZoom, isCell) : null
    if (!cell || cell.vorna !== vorna) return this.hide()
    if (this.status && cell === this._block) return
    this._open(cell)
    this.letMouseThrough()
  }

  private _isFormatting(): boolean {
    return [...this.vorna.ui.shownFloat].some((tool) => tool instanceof BaseFloat && tool.name === 'vn-format-picker')
  }

  render() {
    const align = this._block?.align
    this.draw(BUTTONS.map((button) => (button.type === align ? { ...button, isActive: true } : button)))
  }

  override selectItem(_event: Event, { type }: IBarButton) {
    const { _block: cell, vorna } = this
    if (!cell?.outMostBlock) return
    const { table, columnOffset } = cell
    vorna.editor.history.asOneStep(() => {
      if (type === 'left' || type === 'center' || type === 'right') return table.alignColumn(columnOffset, type)
      const content =
        type === 'remove'
          ? table.removeColumn(columnOffset)
          : table.insertColumn((type === 'insert left') === isRightToLeft(table) ? columnOffset + 1 : columnOffset)
      content?.enterWords()
      this.hide()
    })
    if (this.status) this.render()
  }

  /** It is there because the pointer rests, and whoever types wants the text: the key that it takes is its last. */
  keydownHandler({ key }: KeyboardEvent): boolean {
    this.hide()
    return CONTENT_NAV_KEYS.has(key)
  }

  override destroy() {
    this._follow.cancel()
    super.destroy()
  }
}
