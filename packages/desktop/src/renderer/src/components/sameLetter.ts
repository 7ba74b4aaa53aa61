/**
 * The editor writes some things in another form than a file has them: other blank lines, even columns in a table.
 * A caret by line and column is carried from one form to the other by what does not differ: the order of the lines
 * that hold something, and the letters in them.
 */
import type { IIndexCursor, ILineColumn } from 'vorna'

/** The blocks of a quote may stand apart in one form and not in the other. */
const isBlank = (line: string | undefined): boolean => /^[\s>]*$/.test(line ?? '')

function findLine(lines: readonly string[], place: number): number {
  let left = place
  const found = lines.findIndex((line) => !isBlank(line) && left-- === 0)
  return found < 0 ? lines.length - 1 : found
}

/** The bars of a table count no more than its padding: a last row can do without. */
const PADDING = /[\s|]/

function findColumn(text: string, own: string, ch: number): number {
  const before = own.slice(0, ch)
  let left = before.replace(/[\s|]/g, '').length
  let column = 0
  while (left > 0 && column < text.length) if (!PADDING.test(text[column++] ?? '')) left--
  const gap = text.slice(column)
  // Padding stands before the first letter of a cell, and behind its last one.
  const isCellStart = /(?:^|\|)\s*$/.test(before) && /^[^\s|]/.test(own.slice(ch))
  if (isCellStart) return column + (/^[\s|]*/.exec(gap)?.[0].length ?? 0)
  // In an empty cell there is no letter to go by, but a bar on each side of it.
  const bars = /[\s|]*$/.exec(before)?.[0].replace(/\s/g, '').length ?? 0
  const isEmptyCell = bars > 0 && /^\s*\|/.test(own.slice(ch))
  if (isEmptyCell) return column + (new RegExp(`^(?:\\s*\\|){${bars}}\\s?`).exec(gap)?.[0].length ?? 0)
  const spaces = /\s*$/.exec(before)?.[0].length ?? 0
  return column + Math.min(spaces, /^\s*/.exec(gap)?.[0].length ?? 0)
}

export function sameLetter(cursor: IIndexCursor, text: string, otherText: string): IIndexCursor {
  if (text === otherText) return cursor
  // Carets in the text of an old Mac count the lines that it has in the engine.
  const lines = text.split(text.includes('\n') ? '\n' : '\r')
  const others = otherText.split('\n')
  const carry = ({ line, ch }: ILineColumn): ILineColumn => {
    const own = lines[line] ?? ''
    const place = lines.slice(0, line).filter((before) => !isBlank(before)).length
    if (isBlank(own)) {
      // Code keeps its empty lines.
      const above = place > 0 ? findLine(others, place - 1) : -1
      const behind = line - lines.slice(0, line).findLastIndex((before) => !isBlank(before))
      const same = others.slice(above + 1, above + behind + 1)
      if (same.length === behind && same.every(isBlank)) return { line: above + behind, ch }
    }
    const found = findLine(others, place)
    const other = others[found] ?? ''
    return { line: found, ch: own === other ? ch : findColumn(other, own, ch) }
  }
  return { anchor: carry(cursor.anchor), focus: carry(cursor.focus) }
}
