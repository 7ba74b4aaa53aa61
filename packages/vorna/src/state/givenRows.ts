/** Rows of tables in the widths that their author gave them, with the cells that no column shows. */
import { BAR, stringWidth } from './tableToMarkdown'

const RULE = /^\|(?:[ :]-{3,}[ :]\|)+$/

/** Of the writer's rows, which have a bar at both ends. */
const cellsOf = (written: string) =>
  written
    .split(BAR)
    .slice(1, -1)
    .map((cell) => cell.trim())

/** The line under the header says nothing but where text stands in its columns. */
export const isRule = (written: string) => RULE.test(written)
const alignOf = (cell: string) => cell.replace(/-+/, '-')

function sameCell(written: string): (one: string, other: string) => boolean {
  return isRule(written) ? (one, other) => alignOf(one) === alignOf(other) : (one, other) => one === other
}

/** Whether a line has the cells that the writer writes. Those beyond the last column show nowhere. */
export function isSameRow(given: string, written: string): boolean {
  if (!written.startsWith('|')) return false
  const own = given.split(BAR).slice(given.startsWith('|') ? 1 : 0)
  const isSame = sameCell(written)
  return cellsOf(written).every((cell, index) => isSame(cell, own[index]?.trim() ?? ''))
}

/** Whether a row has the same cells in another order. */
export function hasMovedCells(before: string, written: string): boolean {
  const [usual, cells] = [cellsOf(before), cellsOf(written)]
  return usual.join(' | ') !== cells.join(' | ') && usual.sort().join(' | ') === cells.sort().join(' | ')
}

/** A row after an edit: `given` with what the writer has changed since `before`. Null when there are other columns. */
export function inCellsOf(given: string, before: string, written: string): string | null {
  const usual = cellsOf(before)
  const cells = cellsOf(written)
  if (usual.length !== cells.length) return null
  const parts = given.split(BAR)
  const first = given.startsWith('|') ? 1 : 0
  const isSame = sameCell(written)
  // The last cell shows what stands beyond it, with the bars between.
  const last = first + cells.length - 1
  const end = parts.length - (parts.at(-1)?.trim() ? 0 : 1)
  const hasSurplus = end > last + 1
  if (hasSurplus) parts.splice(last, end - last, parts.slice(last, end).join('|'))
  for (const [index, written] of cells.entries()) {
    if (isSame(written, usual[index]!)) continue
    const cell = hasSurplus && first + index === last ? written.replaceAll('\\|', '|') : written
    const part = parts[first + index]
    // A row may end before the last column.
    if (part === undefined || (!part.trim() && first + index === parts.length - 1)) return null
    parts[first + index] = inWidthOf(part, cell)
  }
  return parts.join('|')
}

/** A new row under a header and its line: as wide where those two are so, else without more space than they have. */
export function inColumnsUnder(header: string, rule: string, written: string): string | null {
  const [names, lines, cells] = [header.split(BAR), rule.split(BAR), cellsOf(written)]
  if (names[0] !== '' || lines[0] !== '' || names.length !== cells.length + 2) return null
  const parts = cells.map((cell, index) => {
    const name = names[index + 1]!
    const part = cell && name.startsWith(' ') ? ` ${cell} ` : cell || ' '
    const width = stringWidth(name)
    return width === lines[index + 1]?.length ? part + ' '.repeat(Math.max(0, width - stringWidth(part))) : part
  })
  return `|${parts.join('|')}|`
}

function inWidthOf(part: string, cell: string): string {
  const old = part.trim()
  if (!old) return ` ${cell} `.padEnd(part.length)
  const start = part.slice(0, part.indexOf(old))
  const end = part.slice(start.length + old.length)
  if (end.length < 2) return start + cell + end
  return start + cell + ' '.repeat(Math.max(end.length + stringWidth(old) - stringWidth(cell), 1))
}
