/** A table in the widths that its author gave it, with the cells that no column shows. */
import type { ITableState } from '../../types'
import { BAR, stringWidth, tableLines } from '../tableToMarkdown'
import type { ILine } from './lines'
import { pair } from './pairs'

/** Under the header stands a line that is no row. */
const lineOf = (row: number) => (row > 0 ? row + 1 : 0)

/** Null when the writer has to lay it out. */
export function editedTable(own: readonly ILine[], old: ITableState, next: ITableState): ILine[] | null {
  const [before, after] = [tableLines(old), tableLines(next)]
  if (own.length !== before.length) return null
  if (own.every(({ text }, index) => index === 1 || text === before[index]))
    return after.map((text, index) => (text === before[index] ? own[index]! : { text }))
  const sources = columnsFrom(old, next)
  if (sources) return inColumns(own, sources, after)
  const lines: ILine[] = []
  const add = (text: string, place: number | undefined) => {
    const line = place === undefined ? undefined : own[place]!
    const [header, rule] = lines.length > 1 ? lines : own
    const written = line
      ? inCellsOf(line.text, before[place!]!, text, isTight(own[0]!.text))
      : inColumnsUnder(header!.text, rule!.text, text)
    lines.push(written === line?.text ? line : { ...line, text: written ?? text })
  }
  for (const [row, known] of pair(old.children, next.children).entries()) {
    add(after[lineOf(row)]!, known && lineOf(known.place))
    if (row === 0) add(after[1]!, 1)
  }
  return lines
}

const RULE = /^\|(?:[ :]-{3,}[ :]\|)+$/

/** Of the writer's rows, which have a bar at both ends. */
const cellsOf = (written: string) =>
  written
    .split(BAR)
    .slice(1, -1)
    .map((cell) => cell.trim())

/** The line under the header says nothing but where text stands in its columns. */
const isRule = (written: string) => RULE.test(written)
const alignOf = (cell: string) => cell.replace(/-+/, '-')

function sameCell(written: string): (one: string, other: string) => boolean {
  return isRule(written) ? (one, other) => alignOf(one) === alignOf(other) : (one, other) => one === other
}

/** Where each column was, and -1 for a new one. Null when all stand where they did, or something else was edited. */
function columnsFrom(old: ITableState, next: ITableState): number[] | null {
  const [from, to] = [old, next].map(({ children }) => children[0]?.children.length ?? 0) as [number, number]
  const hasSameRows = old.children.length === next.children.length
  const isSameHeader =
    from === to && old.children[0]?.children.every(({ text }, at) => text === next.children[0]?.children[at]?.text)
  if (!hasSameRows || isSameHeader) return null
  const columnsOf = ({ children }: ITableState, count: number) =>
    Array.from({ length: count }, (_, column) =>
      JSON.stringify(children.map((row) => row.children[column]?.text ?? '')),
    )
  const sources = sourcesOf(columnsOf(old, from), columnsOf(next, to))
  const isMoved = sources.filter((source) => source >= 0).length === Math.min(from, to)
  return isMoved ? sources : null
}

function sourcesOf(old: readonly string[], next: readonly string[]): number[] {
  const left: Array<string | null> = [...old]
  return next.map((column) => {
    const source = left.indexOf(column)
    if (source >= 0) left[source] = null
    return source
  })
}

/** Each column goes with the spaces that it has. A new one is as tight as the others. */
function inColumns(own: readonly ILine[], sources: readonly number[], written: readonly string[]): ILine[] | null {
  const count = sources.filter((source) => source >= 0).length
  const lines = own.map((line, row) => {
    const parts = partsOf(line.text)
    const [, start = '', end = ''] = /^(\s*\|).*(\|\s*)$/.exec(line.text) ?? []
    if (!start || !end || parts.length < Math.max(count, ...sources.map((source) => source + 1))) return null
    const cells = written[row]!.split(BAR).slice(1, -1)
    const next = sources.map((source, column) => {
      if (source >= 0) return parts[source]!
      const cell = cells[column]!
      if (!isTight(line.text)) return cell
      const isShortRule = isRule(written[row]!) && !parts[0]!.includes('---')
      return isShortRule ? cell.trim().replace(/-+/, '-') : cell.trim() || ' '
    })
    return { ...line, text: start + next.join('|') + end }
  })
  return lines.every((line) => line !== null) ? lines : null
}

/** A row after an edit: `given` with what the writer has changed since `before`. Null when there are other columns. */
function inCellsOf(given: string, before: string, written: string, isTight: boolean): string | null {
  const usual = cellsOf(before)
  const cells = cellsOf(written)
  if (usual.length !== cells.length) return null
  const parts = given.split(BAR)
  const first = hasBar(given) ? 1 : 0
  const isSame = sameCell(written)
  const isDashes = isRule(written)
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
    // An empty cell does not tell whether its table has spaces, and a single dash is enough for some.
    if (isTight && !part.trim()) parts[first + index] = cell || ' '
    else if (isDashes && isTight && !part.includes('---')) parts[first + index] = cell.replace(/-+/, '-')
    else parts[first + index] = inWidthOf(part, cell)
  }
  return parts.join('|')
}

const isTight = (row: string) => !/^ | $/.test(partsOf(row)[0] ?? '')

const hasBar = (row: string) => row.trimStart().startsWith('|')

/** What stands between the bars of a row, whether or not it has some at its ends. */
const partsOf = (row: string) =>
  row
    .trim()
    .split(BAR)
    .slice(Number(hasBar(row)), /(?<!\\)\|$/.test(row.trim()) ? -1 : undefined)

/** A new row under a header and its line: as wide where those two are so, else without more space than they have. */
function inColumnsUnder(header: string, rule: string, written: string): string | null {
  const [names, lines, cells] = [partsOf(header), partsOf(rule), cellsOf(written)]
  if (hasBar(header) !== hasBar(rule) || names.length !== cells.length) return null
  const parts = cells.map((cell, index) => {
    const name = names[index]!
    const isSpaced = name.startsWith(' ') || (index === 0 && !hasBar(header) && name.endsWith(' '))
    const part = cell && isSpaced ? ` ${cell} ` : cell || ' '
    const width = stringWidth(name)
    return width === lines[index]?.length ? part + ' '.repeat(Math.max(0, width - stringWidth(part))) : part
  })
  const row = parts.join('|')
  if (hasBar(header)) return `|${row}${header.trimEnd().endsWith('|') ? '|' : ''}`
  return cells[0] ? row.trim() : `|${row.trimEnd()}`
}

function inWidthOf(part: string, cell: string): string {
  const old = part.trim()
  if (!old) return ` ${cell} ${' '.repeat(Math.max(part.length - 2 - stringWidth(cell), 0))}`
  const start = part.slice(0, part.indexOf(old))
  const end = part.slice(start.length + old.length)
  if (end.length < 2) return start + cell + end
  return start + cell + ' '.repeat(Math.max(end.length + stringWidth(old) - stringWidth(cell), 1))
}
