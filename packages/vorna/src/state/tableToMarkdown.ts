import ranges from '../data/wide-ranges.json'
import type { ITableState, TableAlign } from '../types'
import { trim } from './trim'

/** Characters that take two columns; both ends belong to a range. */
export const WIDE_RANGES: ReadonlyArray<readonly [from: number, to: number]> = ranges.map(({ from, to }) => [from, to])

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

const MIN_WIDTH = 5

/** The rows of a table with aligned columns. The header decides how many columns there are. */
export function tableLines({ children: [header, ...rows] }: ITableState): string[] {
  if (!header) return []
  const aligns = header.children.map(({ meta }) => meta.align)
  const cells = [header, ...rows].map(({ children }) =>
    // A cell is one line; a line feed that got into it would end the table there.
    children.slice(0, aligns.length).map(({ text }) => escapeText(trim(text)).replaceAll('\n', '<br/>')),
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
