import { isOsx } from '../../config'
import { textBeside } from '../../selection/enterText'
import { revealInTable } from '../../selection/revealCaret'
import type { IInlineToken } from '../../types'
import { isKeyboardEvent } from '../../utils'
import type { Content } from '../base/content'
import { Format } from '../base/format'
import type { Parent } from '../base/parent'
import { steadyColumns } from '../gfm/steadyColumns'
import type { Table } from '../gfm/table'
import type { TableBodyCell } from '../gfm/tableBodyCell'
import { createParagraph } from '../registry'
import { openAbove } from './insertParagraph'
import { partWrittenRow, takeWrittenRow } from './writtenTable'

/** Text alone: nothing that is typed in a cell makes a block. */
export class TableCellContent extends Format {
  static override blockName = 'table.cell.content'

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

  /** The page scrolls a wide table for the caret that it moves itself, but not for one that is set. */
  override setCursor(begin: number, end: number, needUpdate = false) {
    super.setCursor(begin, end, needUpdate)
    revealInTable()
  }

  /** What stands below the table; at the end of the document a new paragraph. */
  private _contentBelow(): Content | null {
    const last = this.table.lastContentInDescendant()
    const below = last && textBeside(last, true)
    if (below || !this.scrollPage) return below ?? null
    const paragraph = createParagraph(this.vorna)
    this.scrollPage.append(paragraph, 'user')
    return paragraph.firstContentInDescendant()
  }

  override blurHandler() {
    super.blurHandler()
    if (this.outMostBlock) partWrittenRow(this._cell)
  }

  /** The last row of a table may be saved before anybody has left it. */
  override settle() {
    super.settle()
    if (this.isComposed || !partWrittenRow(this._cell)) return
    const last = this._cell.row.map(({ firstChild }) => firstChild).findLast((content) => content?.text)
    last?.setCursor(last.text.length, last.text.length, true)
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
    const isTablesStart = rowOffset === 0 && columnOffset === 0 && this.isCaretAt(0)
    if (event.shiftKey) this._breakLine()
    else if (isOsx ? event.metaKey : event.ctrlKey) table.insertRow(rowOffset + 1)?.enterWords()
    else if (this.text && isTablesStart && openAbove(this)) return
    else if (!this.vorna.suggestInitials && takeWrittenRow(this)) return
    else (table.cellAt(rowOffset + 1, 0)?.firstChild ?? this._contentBelow())?.enterWords()
  }

  /** In code a tag would be characters: what stands behind it is code of its own. */
  private _breakLine() {
    const cursor = this.getCursor()
    if (!cursor) return
    const [start, end] = [cursor.start.offset, cursor.end.offset]
    const isIn = (type: IInlineToken['type']) => this._checkCursorInTokenType(this.text, start, type) !== undefined
    if (!isIn('inline_code') && !isIn('inline_math')) return this.replaceSelected('<br/>')
    const before = `${this.textBetween(0, start)}<br/>`
    this.write(before + this.textBetween(end, this.text.length), before.length)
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
      const below = table.cellAt(rowOffset + 1, columnOffset)?.firstChild ?? this._contentBelow()
      below?.enterWords()
    } else {
      const cellAbove = rowOffset > 0 ? table.cellAt(rowOffset - 1, columnOffset)?.firstChild : null
      const first = table.firstContentInDescendant()
      const above = cellAbove ?? (first && textBeside(first, false))
      if (above || !openAbove(this)) above?.enterWords(true)
    }
  }

  override backspaceHandler(event: Event) {
    if (!this.isCaretAt(0)) return
    event.preventDefault()
    event.stopPropagation()
    const { table } = this
    const previous = this.previousContentInContext()
    if (table.isEmpty() && previous?.blockName !== this.blockName) {
      const paragraph = createParagraph(this.vorna)
      table.replaceWith(paragraph)
      paragraph.firstContentInDescendant()?.enterWords()
    } else {
      previous?.enterWords(true)
    }
  }

  override tabHandler(event: Event) {
    event.preventDefault()
    event.stopPropagation()
    const isBack = isKeyboardEvent(event) && event.shiftKey
    const next = isBack ? textBeside(this, false) : (textBeside(this, true) ?? this._contentBelow())
    // Whoever comes to a cell wants to read it, too. Of one wider than the table the caret counts, which is set last.
    if (next) revealInTable(next.domNode)
    next?.enterWords()
  }

  override composeHandler(event: Event) {
    super.composeHandler(event)
    if (event.type !== 'compositionstart' || this.text !== '') return
    this.domNode.replaceChildren()
    const range = document.createRange()
    range.selectNodeContents(this.domNode)
    this.composing.besideSign(range)
  }
}
