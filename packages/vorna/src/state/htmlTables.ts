/*
 * Writes HTML tables as Markdown tables with pipes, in one of two ways. `writePlainTable` turns a
 * simple grid into finished Markdown at once and leaves it in the page as a marked `pre`; the
 * rules of `addTableRules` let the converter build a table from its cells upwards. A marked `pre`
 * has to reach the converter unchanged, where the `writtenTable` rule copies its text. Both ways
 * pass their cells through `writeCell`, so that signs are escaped alike.
 */
import type TurndownService from 'turndown'
import { markSigns, settleSigns } from './pageSigns'
import { escapeText } from './tableToMarkdown'

function isHeader(row: HTMLTableRowElement | undefined): boolean {
  return (
    row !== undefined &&
    (row.parentElement?.localName === 'thead' || [...row.cells].every((cell) => cell.localName === 'th'))
  )
}

const DELIMITERS: Readonly<Record<string, string>> = { left: ':--', center: ':-:', right: '--:' }

/**
 * The `align` attribute goes before the style, and a value without an entry, such as `justify`,
 * gives `---`. Two cells, the second one aligned right, give `| --- | --: |`.
 */
function delimiters(row: Iterable<HTMLTableCellElement>): string {
  const cells = [...row].map((cell) => DELIMITERS[(cell.align || cell.style.textAlign).toLowerCase()] ?? '---')
  return `| ${cells.join(' | ')} |`
}

/** What the converter takes over as it stands. */
const WRITTEN = 'vn-written-table'
const hasSpan = (cell: HTMLTableCellElement) => cell.colSpan > 1 || cell.rowSpan > 1

/**
 * Cells of a spreadsheet: nothing but text. To clean and convert some ten thousand of them one by one would take
 * seconds; their table is written at once. Any other one is left as it is.
 */
export function writePlainTable(table: HTMLTableElement) {
  const rows = [...table.rows].map(({ cells }) => [...cells])
  const cells = rows.flat()
  const [first = []] = rows
  const isGrid = rows.every(({ length }) => length === first.length) && cells.length > 1 && !table.caption
  // The first row becomes the header here even if its cells are `td`. A row that begins with `th`
  // and goes on with `td` is refused.
  const isHeader = first[0]?.localName === 'td' || first.every(({ localName }) => localName === 'th')
  const isPlain = (cell: HTMLTableCellElement) =>
    !cell.firstElementChild && !hasSpan(cell) && !cell.textContent.trim().includes('\n')
  const isShown = !table.querySelector('[hidden], [style*="display"]')
  if (!isGrid || !isHeader || !isShown || !cells.every(isPlain)) return
  const lines = rows.map((row) => `|${row.map(({ textContent }) => ` ${writeText(textContent)} |`).join('')}`)
  const written = table.ownerDocument.createElement('pre')
  written.className = WRITTEN
  written.textContent = lines.toSpliced(1, 0, delimiters(first)).join('\n')
  table.replaceWith(written)
}

const writeCell = (text: string) => escapeText(settleSigns(text.trim(), { isCell: true }))
const writeText = (text: string) => writeCell(markSigns(text.replace(/[ \t\r\n]+/g, ' ').trim()))

export const isWrittenTable = (element: Element) => element.localName === 'pre' && element.classList.contains(WRITTEN)

/** Tables with pipes. One without a header gets an empty one, or it would be no table in Markdown. */
export function addTableRules(converter: TurndownService): void {
  converter.addRule('tableCell', {
    filter: ['th', 'td'],
    // A row has to stay on one line, so the paragraphs `1` and `2` in a cell become `1<br/>2`.
    replacement: (content) => ` ${writeCell(content.trim().replace(/\s*\n\s*/g, '<br/>'))} |`,
  })
  converter.addRule('tableRow', {
    filter: 'tr',
    replacement: (content, node) => {
      const table = node.closest('table')
      if (!(node instanceof HTMLTableRowElement)) return content
      // Delimiters may follow only the first row of the whole table, so a later row of `th` cells
      // is written as data.
      return `\n|${content}${node === table?.rows[0] && isHeader(node) ? `\n${delimiters(node.cells)}` : ''}`
    },
  })
  converter.addRule('writtenTable', {
    filter: isWrittenTable,
    replacement: (_content, node) => `\n\n${node.textContent}\n\n`,
  })
  converter.addRule('tableParts', { filter: ['thead', 'tbody', 'tfoot'], replacement: (content) => content })
  converter.addRule('tableColumns', { filter: ['caption', 'colgroup', 'col'], replacement: () => '' })
  converter.addRule('table', {
    filter: 'table',
    replacement: (content, node) => {
      if (!(node instanceof HTMLTableElement) || node.rows.length === 0) return `\n\n${content}\n\n`
      const [first] = node.rows
      const header =
        first && !isHeader(first) ? `\n|${'  |'.repeat(first.cells.length)}\n${delimiters(first.cells)}` : ''
      // The caption is written here, above the table, because `tableColumns` drops it from the
      // content.
      return `\n\n${node.caption?.textContent?.trim() ?? ''}\n\n${(header + content).trim()}\n\n`
    },
  })
}
