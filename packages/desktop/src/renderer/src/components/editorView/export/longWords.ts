/** Letters of unbroken words that a row of a table has room for on a small sheet. */
const ROOM = 45
/** Numbers and most words. */
const SHORT = 10

/**
 * Paper cuts off what is too wide, so long addresses have to break. Numbers and short words stay whole: where all may
 * break, the browser breaks the narrowest first. Marks the cells that may.
 */
export function findLongWords(table: HTMLTableElement): void {
  const cells = [...table.rows].flatMap((row) => [...row.cells])
  const longestIn = (text: string) => text.split(/\s+/).reduce((most, { length }) => Math.max(most, length), 0)
  const longest: number[] = []
  for (const { cellIndex, textContent } of cells)
    longest[cellIndex] = Math.max(longest[cellIndex] ?? 0, longestIn(textContent))
  const columns = longest.map((length, index) => ({ length, index })).sort((one, other) => one.length - other.length)
  const long = new Set<number>()
  let room = ROOM
  for (const [at, { length, index }] of columns.entries()) {
    if (length > Math.max(SHORT, room / (columns.length - at))) long.add(index)
    else room -= length
  }
  for (const cell of cells)
    if (long.has(cell.cellIndex) && longestIn(cell.textContent) > SHORT) cell.classList.add('long-words')
}
