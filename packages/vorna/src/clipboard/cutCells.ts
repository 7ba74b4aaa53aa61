/** What cutting and deleting do to a rectangle of table cells. */
import type { Clipboard } from '.'

/** False when there was nothing but text to take: the cells are emptied instead. */
export function cutTableStructure(hub: Clipboard): boolean {
  const { table } = hub.selection
  if (table.isWholeTableSelected) return removeWholeTable(hub)
  return table.cells.every((cell) => !cell.firstChild?.text) && removeEmptyTableStructure(hub)
}

/** The first press empties the cells, the next one removes the rows, the columns or the table that they fill. */
export function deleteTableSelection(hub: Clipboard) {
  const { table } = hub.selection
  if (!table.emptySelectedCells() && !removeEmptyTableStructure(hub)) table.clear()
}

function removeWholeTable({ selection }: Clipboard): boolean {
  const { table } = selection.table
  if (!table) return false
  selection.table.clear()
  table.removeAll()?.setCursor(0, 0, true)
  return true
}

/** True when the rectangle spans whole rows or columns. The last one first, so that the offsets of the others hold. */
function removeEmptyTableStructure(hub: Clipboard): boolean {
  const { rectangle, table, isWholeTableSelected } = hub.selection.table
  if (!rectangle || !table) return false
  if (isWholeTableSelected) return removeWholeTable(hub)

  const { top, bottom, left, right } = rectangle
  const hasAllRows = top === 0 && bottom === table.rowCount - 1
  const hasAllColumns = left === 0 && right === table.columnCount - 1
  if (!hasAllRows && !hasAllColumns) return false
  hub.selection.table.clear()
  let neighbor = null
  for (let column = right; hasAllRows && column >= left; column--) neighbor = table.removeColumn(column)
  for (let row = bottom; hasAllColumns && row >= top; row--) neighbor = table.removeRow(row)
  neighbor?.setCursor(0, 0, true)
  return true
}
