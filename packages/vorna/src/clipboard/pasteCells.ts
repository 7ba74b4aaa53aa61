/** A table that is pasted into another one, such as cells of a spreadsheet, or those that were just cut. */
import type { Content } from '../block/base/content'
import { readMarkdown } from '../editor/readMarkdown'

/** Rows from which on the table is drawn anew in place of cell by cell. */
const MANY = 50

/**
 * Fills the cells from the given one on, and makes the table wider or longer where they do not suffice. False when
 * there is not one table to paste, or no cell to begin with.
 */
export function fillCells(content: Content, getSource: () => string): boolean {
  const start = content.parent
  if (!start?.is('table.cell')) return false
  const source = getSource()
  const rows = readTabs(source) ?? readTable(content, source)
  if (!rows) return false

  content.vorna.editor.selection.table.clear()
  const { table, rowOffset, columnOffset } = start
  const width = rows.reduce((widest, { length }) => Math.max(widest, length), 0)
  const room = table.rowCount - rowOffset
  let last = content
  const fill = () => {
    while (table.columnCount < columnOffset + width) table.insertColumn(table.columnCount)
    for (const [row, texts] of rows.slice(0, room).entries()) {
      for (const [column, text] of texts.entries()) {
        last = table.cellAt(rowOffset + row, columnOffset + column)?.firstChild ?? last
        last.text = text
        last.update()
      }
    }
    const before: string[] = Array(columnOffset).fill('')
    table.appendRows(rows.slice(room).map((texts) => [...before, ...texts]))
  }
  if (rows.length < MANY) fill()
  else table.inner.changeAtOnce(fill)
  if (rows.length > room) last = table.cellAt(table.rowCount - 1, columnOffset + width - 1)?.firstChild ?? last
  last.setCursor(last.text.length, last.text.length, true)
  return true
}

function readTable({ vorna }: Content, source: string): string[][] | null {
  if (!source.includes('|')) return null
  const [table, other] = readMarkdown(vorna, source)
  return table?.name === 'table' && !other
    ? table.children.map(({ children }) => children.map(({ text }) => text))
    : null
}

/** Spreadsheets and terminals write them as plain text. */
function readTabs(source: string): string[][] | null {
  const rows = source
    .replace(/\n$/, '')
    .split('\n')
    .map((line) => line.split('\t'))
  const [{ length } = []] = rows
  return length > 1 && rows.every((cells) => cells.length === length)
    ? rows.map((cells) => cells.map((text) => text.trim()))
    : null
}
