/**
 * Moves a caret of the source text to a place that exists in the rendered document: not on a blank
 * line, a fence or a table's frame, and not before a list marker.
 */
import type { ILineColumn } from 'vorna'

type LineReader = (line: number) => string | null | undefined

const isBlank = (text: string | null | undefined): text is null | undefined | '' => !text || text.trim() === ''

/** The nearest line with text; the earlier one of two at the same distance. */
export function getNearestAvailableCursor(
  cursor: ILineColumn,
  getLine?: LineReader | null,
  lineCount = 0,
): ILineColumn {
  if (getLine && lineCount > 0) {
    const start = Math.min(Math.max(cursor.line, 0), lineCount - 1)
    const text = getLine(start)
    if (!isBlank(text)) return { line: start, ch: Math.min(cursor.ch, text.length) }
    for (let distance = 1; distance < lineCount; distance++) {
      const above = start - distance >= 0 ? getLine(start - distance) : null
      if (!isBlank(above)) return { line: start - distance, ch: above.length }
      const below = start + distance < lineCount ? getLine(start + distance) : null
      if (!isBlank(below)) return { line: start + distance, ch: 0 }
    }
  }
  return { line: Math.max(cursor.line, 0), ch: 0 }
}

const FENCE = /^[\s>]*(`{3,}|~{3,})(.*)/

/** Whether a line is one of code, where each place is one of the rendered document too. */
export function isInCode(line: number, getLine: LineReader): boolean {
  let open = ''
  for (let at = 0; at <= line; at++) {
    const [, fence = '', rest = ''] = FENCE.exec(getLine(at) ?? '') ?? []
    const isOnFence = fence !== '' && (!open || (fence.startsWith(open) && rest.trim() === ''))
    if (isOnFence) open = open ? '' : fence
    if (at === line) return open !== '' && !isOnFence
  }
  return false
}

// Both are asked only of lines that end in "|", which keeps them from searching a long line in vain.
const TABLE_ROW = /\|[^|]+\|.+\|$/
const DELIMITER_ROW = /\|\s*:?-+:?\s*\|[:\-\s|]+\|$/
const LIST_MARKER = /^\s*[*+-]\s.+/

/** Every test looks at the given line, also after a step has moved the caret to another one. */
export function adjustCursor(
  cursor: ILineColumn,
  previousLine: string | null | undefined,
  line: string | null | undefined,
  nextLine: string | null | undefined,
  getLine?: LineReader | null,
  lineCount = 0,
): ILineColumn {
  if (isBlank(line)) {
    const nearest = getNearestAvailableCursor(cursor, getLine, lineCount)
    const found = getLine?.(nearest.line)
    if (!getLine || isBlank(found)) return nearest
    return adjustCursor(nearest, getLine(nearest.line - 1), found, getLine(nearest.line + 1), getLine, lineCount)
  }

  const caret = { line: cursor.line, ch: cursor.ch }
  const row = line.trimEnd()
  const isTableRow = row.endsWith('|') && TABLE_ROW.test(row)
  const isDelimiterRow = isTableRow && DELIMITER_ROW.test(row)
  if (isDelimiterRow) {
    if (!isBlank(nextLine)) {
      caret.line += 1
      caret.ch = nextLine.indexOf('|') + 1
    }
  } else if (isTableRow) {
    caret.ch = Math.min(Math.max(caret.ch, line.indexOf('|') + 1), line.lastIndexOf('|'))
  }

  if (line.includes('```') || line === '$$') {
    if (!isBlank(nextLine)) {
      caret.line = cursor.line + 1
      caret.ch = 0
    } else if (!isBlank(previousLine)) {
      caret.line = cursor.line - 1
      caret.ch = previousLine.length
    }
  }

  // The dashes of a delimiter row look like a list marker and are none.
  if (!isDelimiterRow && LIST_MARKER.test(line) && (caret.ch === 0 || caret.ch === 1)) caret.ch = 2
  return caret
}
