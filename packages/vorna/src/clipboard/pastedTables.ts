/** Tables of other programs in the shape that Markdown has: a header, one line a cell, and no spans. */
import { written } from '../state/pageSigns'
import { appendAll, replaceWithAll } from '../utils/dom'
import { rename } from './webHtml'

/** What a browser accepts as one cell's span, and the cells up to which spans may widen a table. */
const MAX_SPAN = 1000
const MAX_CELLS = 5000

const spanOf = (cell: HTMLTableCellElement, name: string) => Math.trunc(Number(cell.getAttribute(name))) || 1

const HEADINGS = 'h1, h2, h3, h4, h5, h6'
const BLOCKS = `${HEADINGS}, p, div, ul, ol, table, blockquote, pre, hr`

const rowsOf = (table: HTMLTableElement) => [...table.rows].map(({ cells }) => [...cells])

/** Whether a table only lays out a page: mails do so, while no cell of a Markdown table holds a heading or a table. */
function isLayout(table: HTMLTableElement): boolean {
  const rows = rowsOf(table)
  const cells = rows.flat()
  if (table.caption || cells.length === 0) return false
  if (cells.length === 1) return true
  const isColumn = rows.every(({ length }) => length <= 1)
  return (
    cells.every(({ localName }) => localName === 'td') &&
    table.querySelector(isColumn ? BLOCKS : `table, ${HEADINGS}`) !== null
  )
}

function joinCells(
  { ownerDocument }: HTMLTableElement,
  cells: readonly HTMLTableCellElement[],
  name: 'div' | 'p',
): HTMLElement {
  const block = ownerDocument.createElement(name)
  for (const [index, { childNodes }] of cells.entries()) appendAll(block, index > 0 ? [' ', ...childNodes] : childNodes)
  return block
}

/** What such a table holds stands below each other, but words beside each other stay in a line. True for one. */
export function unwrapLayout(table: HTMLTableElement): boolean {
  if (!isLayout(table)) return false
  const blocks = rowsOf(table).flatMap((cells) => {
    const isWords = !cells.some((cell) => cell.querySelector(BLOCKS))
    return isWords ? joinCells(table, cells, 'div') : cells.map((cell) => joinCells(table, [cell], 'div'))
  })
  replaceWithAll(table, blocks)
  return true
}

/** A table within a cell: a line for each of its rows. */
function writeRows(table: HTMLTableElement) {
  replaceWithAll(
    table,
    rowsOf(table).map((cells) => joinCells(table, cells, 'p')),
  )
}

/** Empty cells stand for the rest of a wide or high one. */
export function expandTableColspans(table: HTMLTableElement) {
  const rows = [...table.rows]
  const widest = rows.reduce((width, { cells }) => Math.max(width, cells.length), 1)
  // All rows become as wide as the widest.
  const limit = Math.max(widest, Math.min(MAX_SPAN, Math.floor(MAX_CELLS / rows.length)))
  /** Of each column, the rows that a cell above still covers. */
  const covered: number[] = []
  for (const row of rows) {
    const expanded: Element[] = []
    const fill = (name: string) => {
      while ((covered[expanded.length] ?? 0) > 0 && expanded.length < limit) {
        covered[expanded.length] = (covered[expanded.length] ?? 0) - 1
        expanded.push(table.ownerDocument.createElement(name))
      }
    }
    for (const cell of [...row.cells]) {
      fill(cell.localName)
      const width = Math.max(1, Math.min(spanOf(cell, 'colspan'), limit - expanded.length))
      const height = Math.min(spanOf(cell, 'rowspan'), rows.length)
      cell.removeAttribute('colspan')
      cell.removeAttribute('rowspan')
      for (let column = 0; column < width; column++) {
        covered[expanded.length] = height - 1
        expanded.push(column === 0 ? cell : table.ownerDocument.createElement(cell.localName))
      }
    }
    fill('td')
    row.replaceChildren()
    appendAll(row, expanded)
  }
}

const BREAK = written('<br>')

/** The first row is the header, and each cell has one line. */
export function normalizeTable(table: HTMLTableElement) {
  for (const inner of [...table.querySelectorAll('table')].reverse()) writeRows(inner)
  const [header] = table.rows
  if (header?.firstElementChild?.localName !== 'th') {
    for (const cell of header?.cells ?? []) rename(cell, 'th')
  }
  for (const paragraph of table.querySelectorAll('p')) {
    if (paragraph.nextElementSibling?.localName === 'p') {
      if (paragraph.nextSibling instanceof Text) paragraph.nextSibling.remove()
      paragraph.after(BREAK)
    }
    rename(paragraph, 'span')
  }
  if (table.querySelectorAll('td, th').length > 1) {
    for (const pre of table.querySelectorAll('pre')) writeCodeInCell(pre)
  }
  for (const lineBreak of table.querySelectorAll('td br')) {
    const { previousSibling, nextSibling } = lineBreak
    if (previousSibling instanceof Text) previousSibling.data = previousSibling.data.trimEnd()
    if (nextSibling instanceof Text) nextSibling.data = nextSibling.data.trimStart()
    lineBreak.replaceWith(BREAK)
  }
}

/** Code of one line each. */
function writeCodeInCell(pre: HTMLPreElement) {
  const lines = pre.textContent.split('\n').map((line) => {
    const code = pre.ownerDocument.createElement('code')
    code.textContent = line
    return code
  })
  replaceWithAll(
    pre,
    lines.flatMap((line, index) => (index > 0 ? [BREAK, line] : [line])),
  )
}
