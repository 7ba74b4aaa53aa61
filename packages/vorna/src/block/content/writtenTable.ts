/**
 * Who knows Markdown by heart writes a table line by line: with its line of dashes, and with the bars of each row, though
 * the table on the page has them already.
 */
import type { TableAlign } from '../../types'
import { placeCursorIn } from '../base/breakText'
import type { Parent } from '../base/parent'
import { Table } from '../gfm/table'
import type { TableBodyCell } from '../gfm/tableBodyCell'
import { createParagraph } from '../registry'
import { parseTableHeader } from './blockOpeners'
import type { TableCellContent } from './tableCellContent'

/** In others a bar is a character of the cell. */
const written = new WeakSet<Table>()

const cellsOf = (line: string) => parseTableHeader(line.trim()).map((cell) => cell.trim())

/** What a line of dashes says of the columns; null for any other line. */
function alignsOf(line: string, columns: number): TableAlign[] | null {
  const cells = cellsOf(line)
  if (columns === 0 || cells.length !== columns || !cells.every((cell) => /^:?-+:?$/.test(cell))) return null
  return cells.map((cell) =>
    cell.endsWith(':') ? (cell.startsWith(':') ? 'center' : 'right') : cell.startsWith(':') ? 'left' : 'none',
  )
}

function begin(table: Table, aligns: readonly TableAlign[]) {
  written.add(table)
  for (const [column, align] of aligns.entries()) if (align !== 'none') table.alignColumn(column, align)
}

/** Enter behind a line of dashes under a line of names. */
export function openWrittenTable(paragraph: Parent): boolean {
  const { prev } = paragraph
  const [line, names] = [paragraph, prev].map((block) =>
    block?.is('paragraph') ? (block.firstContentInDescendant()?.text ?? '') : '',
  ) as [string, string]
  if (!line.includes('|') || !prev?.isParent() || names.includes('\n')) return false
  const header = cellsOf(names)
  const aligns = names.includes('|') ? alignsOf(line, header.length) : null
  if (!aligns) return false
  const table = Table.createWithHeader(paragraph.vorna, header)
  prev.remove()
  paragraph.replaceWith(table)
  begin(table, aligns)
  table.cellAt(1, 0)?.firstChild?.setCursor(0, 0, true)
  return true
}

/** Enter in a table: false when the row is like any other. */
export function takeWrittenRow({ text, table, _cell: cell }: TableCellContent): boolean {
  const { rowOffset, columnOffset, row } = cell
  const contents = row.map((each) => each.firstChild)
  if (columnOffset > 0 || rowOffset === 0 || contents.slice(1).some((content) => content?.text)) return false
  const [first] = contents
  const aligns = rowOffset === 1 && text.startsWith('|') ? alignsOf(text, table.columnCount) : null
  if (first && aligns) {
    begin(table, aligns)
    first.write('', 0)
    return true
  }
  if (!written.has(table)) return false
  if (!text && rowOffset === table.rowCount - 1 && rowOffset > 1) {
    // The empty line that ends it.
    const below = createParagraph(table.vorna)
    table.parent?.insertAfter(below, table)
    table.removeRow(rowOffset)
    placeCursorIn(below)
    return true
  }
  if (!partWrittenRow(cell)) return false
  const next = table.cellAt(rowOffset + 1, 0)?.firstChild ?? table.insertRow(rowOffset + 1)
  next?.setCursor(0, 0, true)
  return true
}

/** A row that was written into its first cell, bars and all. */
export function partWrittenRow({ table, columnOffset, row }: TableBodyCell): boolean {
  const contents = row.map((each) => each.firstChild)
  if (!written.has(table) || columnOffset > 0 || contents.slice(1).some((content) => content?.text)) return false
  const cells = cellsOf(contents[0]?.text ?? '')
  if (cells.length < 2) return false
  // What is too much for the row stays in its last cell.
  const texts = [...cells.slice(0, contents.length - 1), cells.slice(contents.length - 1).join(' | ')]
  for (const [column, content] of contents.entries()) {
    if (!content) continue
    content.text = texts[column] ?? ''
    content.update()
  }
  return true
}
