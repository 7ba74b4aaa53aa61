import { isOsx } from '../../config'
import type { IHighlight } from '../../types'
import { isKeyboardEvent } from '../../utils'
import type { Vorna } from '../../vorna'
import { replaceSelection } from '../base/breakText'
import type { Content, IRenderCursor } from '../base/content'
import { Format } from '../base/format'
import type { Parent } from '../base/parent'
import { steadyColumns } from '../gfm/steadyColumns'
import type { Table } from '../gfm/table'
import type { TableBodyCell } from '../gfm/tableBodyCell'
import { createBlock } from '../registry'
import { openAbove } from './insertParagraph'

const ZERO_WIDTH_SPACE = '\u200b'

/** Text alone: nothing that is typed in a cell makes a block. */
export class TableCellContent extends Format {
  static override blockName = 'table.cell.content'

  static create(vorna: Vorna, text: string): TableCellContent {
    return new TableCellContent(vorna, text)
  }

  /** An input method needs something to compose into, or the table's layout jumps. */
  private _hasZeroWidthSpaceAtBeginning = false

  override get classList(): readonly string[] {
    return [...super.classList, 'vn-table-cell-content']
  }

  // A cell is built inside its table and is never without one.
  get _cell(): TableBodyCell {
    return this.closestBlock('table.cell')!
  }
  get table(): Table {
    return this._cell.table
  }

  override getAnchor(): Parent | null {
    return this.table
  }

  override update(cursor?: IRenderCursor, highlights: IHighlight[] = []) {
    this.inlineRenderer.patch(this, cursor, highlights)
  }

  private _goTo(content: Content | null | undefined, offset = 0) {
    content?.setCursor(offset, offset, true)
  }

  /** What stands below the table; at the end of the document a new paragraph. */
  private _contentBelow(): Content | null {
    const below = this.table.lastContentInDescendant()?.nextContentInContext()
    if (below || !this.scrollPage) return below ?? null
    const paragraph = createBlock(this.vorna, { name: 'paragraph', text: '' })
    this.scrollPage.append(paragraph, 'user')
    return paragraph.firstContentInDescendant()
  }

  override beforeInputHandler(event: InputEvent) {
    steadyColumns(this.table)
    super.beforeInputHandler(event)
  }

  override enterHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    event.preventDefault()
    const { table } = this
    const { rowOffset, columnOffset } = this._cell
    const isTablesStart = rowOffset === 0 && columnOffset === 0 && this._isCaretAt(0)
    if (event.shiftKey) replaceSelection(this, '<br/>')
    else if (isOsx ? event.metaKey : event.ctrlKey) this._goTo(table.insertRow(rowOffset + 1))
    else if (this.text && isTablesStart && openAbove(this)) return
    else this._goTo(table.cellAt(rowOffset + 1, 0)?.firstChild ?? this._contentBelow())
  }

  /** Up and Down stay in their column, whatever the caret's line in the cell. */
  override arrowHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    // With Shift they mark.
    if ((event.key !== 'ArrowUp' && event.key !== 'ArrowDown') || event.shiftKey) return super.arrowHandler(event)
    event.preventDefault()
    const { table } = this
    const { rowOffset, columnOffset } = this._cell
    if (event.key === 'ArrowDown') {
      this._goTo(table.cellAt(rowOffset + 1, columnOffset)?.firstChild ?? this._contentBelow())
    } else {
      const cellAbove = rowOffset > 0 ? table.cellAt(rowOffset - 1, columnOffset)?.firstChild : null
      const above = cellAbove ?? table.firstContentInDescendant()?.previousContentInContext()
      if (above || !openAbove(this)) this._goTo(above, above?.text.length)
    }
  }

  override backspaceHandler(event: Event) {
    if (!this._isCaretAt(0)) return super.backspaceHandler(event)
    event.preventDefault()
    event.stopPropagation()
    const { table } = this
    const previous = this.previousContentInContext()
    if (table.isEmpty() && previous?.blockName !== this.blockName) {
      const paragraph = createBlock(this.vorna, { name: 'paragraph', text: '' })
      table.replaceWith(paragraph)
      this._goTo(paragraph.firstContentInDescendant())
    } else {
      this._goTo(previous, previous?.text.length)
    }
  }

  override tabHandler(event: Event) {
    event.preventDefault()
    event.stopPropagation()
    const isBack = isKeyboardEvent(event) && event.shiftKey
    this._goTo(isBack ? this.previousContentInContext() : (this.nextContentInContext() ?? this._contentBelow()))
  }

  override composeHandler(event: Event) {
    super.composeHandler(event)
    if (event.type === 'compositionstart' && this.text === '') {
      this._hasZeroWidthSpaceAtBeginning = true
      this.domNode.textContent = ZERO_WIDTH_SPACE
    } else if (event.type === 'compositionend' && this._hasZeroWidthSpaceAtBeginning) {
      this._hasZeroWidthSpaceAtBeginning = false
      // The page may have composed on either side of it.
      this.text = this.text.replace(ZERO_WIDTH_SPACE, '')
      this.setCursor(this.text.length, this.text.length, true)
    }
  }
}
