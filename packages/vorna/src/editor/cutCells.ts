/** What cutting and deleting do to a rectangle of table cells. */
import { isSideways, leadsForward } from '../selection/arrowKeys'
import { SelectionType } from '../types'
import { isTyping } from '../utils'
import type { Vorna } from '../vorna'

/** False when there was nothing but text to take: the cells are emptied instead. */
export function cutTableStructure(vorna: Vorna): boolean {
  const { table } = vorna.editor.selection
  if (table.isWholeTableSelected) return removeWholeTable(vorna)
  return table.cells.every((cell) => !cell.firstChild?.text) && removeEmptyTableStructure(vorna)
}

/**
 * Deletions empty the cells, and what is typed takes the place of their texts. Arrows lead to an end of what is marked,
 * as in any text. Other keys that lead elsewhere go on from the first cell: true when that is to be done.
 */
export function keyOverCells(vorna: Vorna, event: KeyboardEvent): boolean {
  const { key, metaKey } = event
  if (/^Arrow/.test(key)) {
    event.preventDefault()
    const { table } = vorna.editor.selection
    const isForward = leadsForward(event, table.cells[0]?.firstChild)
    const content = table.cells.at(isForward ? -1 : 0)?.firstChild
    if (event.shiftKey) table.extend(!isSideways(event), isForward)
    else {
      vorna.editor.selection.activate(SelectionType.TEXT)
      content?.enterWords(isForward)
    }
    return false
  }
  if (/^(?:Home|End|Page|Tab|Enter|Escape)/.test(key)) {
    const content = vorna.editor.selection.table.cells[0]?.firstChild
    vorna.editor.selection.activate(SelectionType.TEXT)
    content?.setCursor(content.text.length, content.text.length, true)
    return key !== 'Escape'
  }
  // An input method gives its own keys, and begins where the caret is.
  const isTyped = isTyping(event) || key === 'Process' || key === 'Dead'
  if (isTyped && !vorna.suggestInitials) {
    const { history, selection } = vorna.editor
    const hadText = selection.table.cells.some((cell) => cell.firstChild?.text)
    history.asOneStep(() => selection.table.clearSelectedCells())
    // Else it would belong to whatever was done before.
    if (hadText) history.continueStep()
    return false
  }
  if (!isTyped && ((key !== 'Backspace' && key !== 'Delete') || metaKey)) return false
  event.preventDefault()
  if (vorna.suggestInitials) vorna.eventCenter.emit('suggest-blocked', 'cross-paragraph')
  else vorna.editor.history.asOneStep(() => deleteTableSelection(vorna))
  return false
}

/** The first press empties the cells, the next one removes the rows, the columns or the table that they fill. */
function deleteTableSelection(vorna: Vorna) {
  const { table } = vorna.editor.selection
  if (!table.emptySelectedCells() && !removeEmptyTableStructure(vorna)) table.clear()
}

function removeWholeTable({ editor: { selection } }: Vorna): boolean {
  const { table } = selection.table
  if (!table) return false
  selection.table.clear()
  table.removeAll()?.enterWords()
  return true
}

/** True when the rectangle spans whole rows or columns. The last one first, so that the offsets of the others hold. */
function removeEmptyTableStructure(vorna: Vorna): boolean {
  const { rectangle, table, isWholeTableSelected } = vorna.editor.selection.table
  if (!rectangle || !table) return false
  if (isWholeTableSelected) return removeWholeTable(vorna)

  const { top, bottom, left, right } = rectangle
  const hasAllRows = top === 0 && bottom === table.rowCount - 1
  const hasAllColumns = left === 0 && right === table.columnCount - 1
  if (!hasAllRows && !hasAllColumns) return false
  vorna.editor.selection.table.clear()
  let neighbor = null
  for (let column = right; hasAllRows && column >= left; column--) neighbor = table.removeColumn(column)
  for (let row = bottom; hasAllColumns && row >= top; row--) neighbor = table.removeRow(row)
  neighbor?.setCursor(0, 0, true)
  return true
}
