import type { Table } from './table'

/** With fewer rows a layout of them all at each key is not felt. */
const LONG_TABLE = 60
const PAUSE = 400

interface IHeld {
  /** Another row may be the first one by the time they are let go. */
  header: readonly HTMLElement[]
  timer: number
}
const held = new WeakMap<Table, IHeld>()

/**
 * While somebody writes in a long table, its columns keep their widths: a word that grows would move every cell at each
 * key. As soon as the writer pauses, they follow the text again.
 */
export function holdColumns(table: Table) {
  if (table.rowCount < LONG_TABLE) return
  const { header = hold(table), timer } = held.get(table) ?? {}
  clearTimeout(timer)
  held.set(table, { header, timer: window.setTimeout(() => release(table, header), PAUSE) })
}

function hold({ inner }: Table): HTMLElement[] {
  const header = inner.firstChild?.map((cell) => cell.domNode) ?? []
  const widths = header.map((cell) => getComputedStyle(cell).width)
  for (const [column, cell] of header.entries()) cell.style.width = widths[column] ?? ''
  inner.domNode.style.tableLayout = 'fixed'
  return header
}

function release(table: Table, header: readonly HTMLElement[]) {
  held.delete(table)
  for (const cell of header) cell.style.width = ''
  if (table.isDrawn) table.inner.domNode.style.tableLayout = ''
}
