import { getBlock } from '../../utils'
import type { TableInner } from './tableInner'
import type { TableRow } from './tableRow'

/** With fewer rows nothing is gained. */
const LONG = 120
/** Rows that fill the window before anything is known about it. */
const FIRST = 50
/** On either side of one that is shown: what is read around a match or a caret. */
const AROUND = 30

/**
 * The browser lays out a table as a whole: with some thousand rows opening it takes a second, and each key a tenth.
 * So the rows far from the window are as high as they will be, and have no cells. The columns must not move when they
 * come: the rows that make them as wide as they are always have theirs.
 */
export function leaveOutFarRows(inner: TableInner) {
  if (inner.length() < LONG) return
  const rows = [...inner.children]
  const wide = widestRows(rows)
  for (const [index, row] of rows.entries()) {
    if (index === 0 || wide.has(row)) row.keepCells()
    else if (row.stays || index < FIRST) row.showCells()
    else row.hideCells()
  }
}

/** Once the rows stand in the table. */
export function watchRows(inner: TableInner) {
  if (inner.length() < LONG) return
  observer ??= startObserver()
  for (const { domNode } of inner.children) observer.observe(domNode)
}

/** With its neighbours; for good, since the caret may have come and what is typed may widen the column. */
export function showRow(row: TableRow) {
  row.keepCells()
  for (const side of ['prev', 'next'] as const) {
    let near = row[side]
    for (let count = 0; count < AROUND && near?.is('table.row'); count++) {
      near.showCells()
      near = near[side]
    }
  }
}

let observer: IntersectionObserver | null = null

function startObserver(): IntersectionObserver {
  return new IntersectionObserver(
    (entries) => {
      const selection = getSelection()
      // To read of a table in which something has changed already would lay it out again each time.
      const changes = entries.map(({ target, isIntersecting, boundingClientRect: { height } }) => {
        const isSelected = [selection?.anchorNode, selection?.focusNode].some((node) => node && target.contains(node))
        return { target, isNear: isIntersecting || isSelected, height: height / target.currentCSSZoom }
      })
      for (const { target, isNear, height } of changes) {
        const row = getBlock(target)
        if (!row?.is('table.row') || !row.isDrawn || row.domNode !== target) continue
        if (isNear) row.showCells()
        // Nothing is high while another document is shown.
        else if (height > 0 && !row.stays) row.hideCells(height)
      }
    },
    { rootMargin: '100%', scrollMargin: '100%' },
  )
}

/** Those with the longest line and the longest word of a column. */
function widestRows(rows: readonly TableRow[]): Set<TableRow> {
  const widthOf = startMeasuring(rows[0]?.vorna.domNode)
  const widest: Array<{ row: TableRow; width: number }> = []
  for (const row of rows) {
    for (const [column, { text }] of row.peekState().children.entries()) {
      const { line, word } = widthOf(text)
      for (const [index, width] of [line, word].entries()) {
        const place = 2 * column + index
        if (width > (widest[place]?.width ?? 0)) widest[place] = { row, width }
      }
    }
  }
  return new Set(widest.flatMap((each) => each?.row ?? []))
}

/** Letter by letter, which is thousands of times quicker than to lay the texts out. */
function startMeasuring(element: HTMLElement | undefined) {
  const context = new OffscreenCanvas(1, 1).getContext('2d')
  if (context && element) context.font = getComputedStyle(element).font
  const widths: number[] = []
  const widthOf = (code: number) => {
    // Chinese, Japanese and Korean letters have one width; to measure each would take longer than all the rest.
    const key = Math.min(code, WIDE)
    widths[key] ??= context?.measureText(String.fromCharCode(code)).width ?? 1
    return widths[key]
  }
  return (text: string) => {
    const seen = /[[<*`\\]/.test(text) ? text.replace(/\]\([^)]*\)|<[^>]*>|[[*`\\]/g, '') : text
    let [line, word, current] = [0, 0, 0]
    for (let index = 0; index < seen.length; index++) {
      const code = seen.charCodeAt(index)
      const width = widthOf(code)
      line += width
      current = code === SPACE ? 0 : current + width
      word = Math.max(word, current)
    }
    return { line, word }
  }
}
const SPACE = 32
const WIDE = 0x2e80
