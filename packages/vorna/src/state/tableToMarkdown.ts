import ranges from '../data/wide-ranges.json'
import type { ITableState, TableAlign } from '../types'
import { trim } from './trim'

/** Characters that take two columns; both ends belong to a range. */
const WIDE_RANGES: ReadonlyArray<readonly [from: number, to: number]> = ranges.map(({ from, to }) => [from, to])

const ZERO_WIDTH = /[\u200b-\u200f\ufeff\p{Mn}\p{Me}]/u

/** The columns that a text takes in a fixed-width font. */
export function stringWidth(text: string): number {
  if (/^[\x20-\x7e]*$/.test(text)) return text.length
  let width = 0
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0
    if (WIDE_RANGES.some(([from, to]) => from <= code && code <= to)) width += 2
    else if (code < 0x300 || !ZERO_WIDTH.test(character)) width += 1
  }
  return width
}

/** Escapes each "|" that is not escaped yet. Backslashes before one escape each other by pairs. */
export function escapeText(text: string): string {
  return text.replace(/(\\*)\|/g, (pipe, { length }: string) => (length % 2 === 0 ? `${pipe.slice(0, -1)}\\|` : pipe))
}

/** Code and formulas, in which a backslash stands for itself. */
const LITERAL = /(`+)(?!`).*?[^`]\1(?!`)|(\${1,2})(?!\$).*?[^\\$]\2/g

/** A cell's text as it is written. The backslash of `$\|v\|$` is not the table's. */
function writeCell(text: string): string {
  const cell = text.includes('|') ? text.replace(LITERAL, (literal) => literal.replace(/\\+(?=\|)/g, '$&$&')) : text
  // A cell is one line; a line feed that got into it would end the table there.
  return escapeText(trim(cell)).replaceAll('\n', '<br/>')
}

/** The other way round. The bars are not escaped any more. */
export function readCell(text: string): string {
  if (!text.includes('\\|')) return text
  return text.replace(LITERAL, (literal) => literal.replace(/(\\+)\1(?=\|)/g, '$1'))
}

/** A bar that no backslash escapes. */
export const BAR = /(?<=(?:^|[^\\])(?:\\\\)*)\|/

/**
 * The last cell of a row with all that stands beyond the last column: nobody would see it, and it would go with the
 * next edit. Null for a row without.
 */
export function readSurplus(row: string, columns: number): string | null {
  let bars = 0
  for (let at = row.indexOf('|'); at >= 0; at = row.indexOf('|', at + 1)) bars += 1
  if (bars < columns) return null
  const cells = row.trim().replace(/^\|/, '').split(BAR)
  if (cells.at(-1) === '') cells.pop()
  if (cells.slice(columns).every((cell) => !cell.trim())) return null
  return readCell(trim(cells.slice(columns - 1).join('|')).replace(/\\\|/g, '|'))
}

const MIN_WIDTH = 5

/** The rows of a table with aligned columns. The header decides how many columns there are. */
export function tableLines({ children: [header, ...rows] }: ITableState): string[] {
  if (!header) return []
  const aligns = header.children.map(({ meta }) => meta.align)
  const cells = [header, ...rows].map(({ children }) =>
    children.slice(0, aligns.length).map(({ text }) => writeCell(text)),
  )
  const widths = aligns.map((_, column) =>
    cells.reduce((width, row) => Math.max(width, stringWidth(row[column] ?? '') + 2), MIN_WIDTH),
  )
  const line = (parts: string[]) => `|${parts.join('|')}|`
  const [first = '', ...more] = cells.map((row) =>
    line(row.map((cell, column) => ` ${cell}${' '.repeat((widths[column] ?? 0) - 1 - stringWidth(cell))}`)),
  )
  return [first, line(widths.map((width, column) => delimiter(width, aligns[column]))), ...more]
}

function delimiter(width: number, align?: TableAlign): string {
  const hyphens = '-'.repeat(width - 2)
  const start = align === 'left' || align === 'center' ? ':' : ' '
  const end = align === 'right' || align === 'center' ? ':' : ' '
  return start + hyphens + end
}
