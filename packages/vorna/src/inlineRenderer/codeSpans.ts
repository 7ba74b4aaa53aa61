import { firstIndex } from '../utils/firstIndex'
import { isEscaped } from '../utils/text'

interface ICodeSpan {
  marker: string
  length: number
}

/** The code spans of a text: each ends at the next row of as many "`" as began it. */
export class CodeSpans {
  /** Where rows of a length begin. */
  #rows: Map<number, number[]> | null = null

  constructor(private readonly text: string) {}

  at(index: number): ICodeSpan | null {
    const { text } = this
    // In the middle of a row that began nothing.
    if (text.charAt(index - 1) === '`' && !isEscaped(text, index - 1)) return null
    let start = index
    while (text.charAt(start) === '`') start++
    const size = start - index
    this.#rows ??= readRows(text)
    const rows = this.#rows.get(size) ?? []
    const end = size > 0 ? rows[firstIndex(rows, (row) => row >= start)] : undefined
    return end === undefined ? null : { marker: text.slice(index, start), length: end + size - index }
  }
}

function readRows(text: string): Map<number, number[]> {
  const rows = new Map<number, number[]>()
  for (const { 0: row, index } of text.matchAll(/`+/g)) {
    const same = rows.get(row.length)
    if (same) same.push(index)
    else rows.set(row.length, [index])
  }
  return rows
}
