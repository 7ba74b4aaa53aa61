import type { TableRow } from './tableRow'

/** Those with the longest line and the longest word of a column. */
export function widestRows(rows: readonly TableRow[]): Set<TableRow> {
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
