import type { Table } from './table'

/** With fewer rows a layout of them all at each key is not felt. */
const LONG_TABLE = 60
const PAUSE = 400

interface ISteady {
  /** Another row may be the first one by the time they are let go. */
  header: readonly HTMLElement[]
  timer: number
}
const steady = new WeakMap<Table, ISteady>()

/**
 * While somebody writes in a long table, its columns keep their widths: a word that grows would move every cell at each
 * key. As soon as the writer pauses, they follow the text again.
 */
export function steadyColumns(table: Table) {
  if (table.rowCount < LONG_TABLE) return
  const { header = fix(table), timer } = steady.get(table) ?? {}
  clearTimeout(timer)
  steady.set(table, { header, timer: window.setTimeout(() => release(table, header), PAUSE) })
}

function fix({ inner }: Table): HTMLElement[] {
  const header = inner.firstChild?.map((cell) => cell.domNode) ?? []
  const widths = header.map((cell) => getComputedStyle(cell).width)
  for (const [column, cell] of header.entries()) cell.style.width = widths[column] ?? ''
  inner.domNode.style.tableLayout = 'fixed'
  return header
}

function release(table: Table, header: readonly HTMLElement[]) {
  steady.delete(table)
  for (const cell of header) cell.style.width = ''
  if (table.isDrawn) table.inner.domNode.style.tableLayout = ''
}
