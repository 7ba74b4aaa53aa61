import type TurndownService from 'turndown'
import { escapeText } from './tableToMarkdown'

const layoutTables = new WeakMap<HTMLTableElement, boolean>()

/** Tables that only place things on a page: their cells are blocks of their own. */
function isLayout(table: HTMLTableElement | null): boolean {
  if (!table) return true
  let answer = layoutTables.get(table)
  if (answer === undefined) {
    const [row] = table.rows
    answer = !row || table.querySelector('table') !== null || (table.rows.length === 1 && row.cells.length === 1)
    layoutTables.set(table, answer)
  }
  return answer
}

function isHeader(row: HTMLTableRowElement | undefined): boolean {
  return (
    row !== undefined &&
    (row.parentElement?.localName === 'thead' || [...row.cells].every((cell) => cell.localName === 'th'))
  )
}

const DELIMITERS: Readonly<Record<string, string>> = { left: ':--', center: ':-:', right: '--:' }

function delimiters(row: HTMLTableRowElement): string {
  const cells = [...row.cells].map((cell) => DELIMITERS[(cell.align || cell.style.textAlign).toLowerCase()] ?? '---')
  return `| ${cells.join(' | ')} |`
}

/** Tables with pipes. One without a header gets an empty one, or it would be no table in Markdown. */
export function addTableRules(converter: TurndownService): void {
  converter.addRule('tableCell', {
    filter: ['th', 'td'],
    replacement: (content, node) =>
      isLayout(node.closest('table'))
        ? `\n\n${content}\n\n`
        : ` ${escapeText(content.trim().replace(/\s*\n\s*/g, '<br/>'))} |`,
  })
  converter.addRule('tableRow', {
    filter: 'tr',
    replacement: (content, node) => {
      const table = node.closest('table')
      if (!(node instanceof HTMLTableRowElement) || isLayout(table)) return content
      return `\n|${content}${node === table?.rows[0] && isHeader(node) ? `\n${delimiters(node)}` : ''}`
    },
  })
  converter.addRule('tableParts', { filter: ['thead', 'tbody', 'tfoot'], replacement: (content) => content })
  converter.addRule('tableColumns', { filter: ['caption', 'colgroup', 'col'], replacement: () => '' })
  converter.addRule('table', {
    filter: 'table',
    replacement: (content, node) => {
      if (!(node instanceof HTMLTableElement) || isLayout(node)) return `\n\n${content}\n\n`
      const [first] = node.rows
      const header = first && !isHeader(first) ? `\n|${'  |'.repeat(first.cells.length)}\n${delimiters(first)}` : ''
      return `\n\n${node.caption?.textContent?.trim() ?? ''}\n\n${(header + content).trim()}\n\n`
    },
  })
}
