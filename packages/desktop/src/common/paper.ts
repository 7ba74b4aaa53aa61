/**
 * Fits a page to its paper. A browser prints everything smaller as soon as one formula or table is wider than the
 * sheet, and may cut it off all the same. So that one alone gives way.
 */

/** The narrower of the two that most printers hold: the system's dialog asks for the paper only later. */
const USUAL_WIDTH = '210mm'

interface Sheet {
  width: string
  left: string
  right: string
}

function readSheet(page: Document): Sheet {
  const sheet = { width: USUAL_WIDTH, left: '0px', right: '0px' }
  const read = (rules: CSSRuleList): void => {
    for (const rule of rules) {
      const { media, cssRules, selectorText, style } = rule as CSSMediaRule & CSSPageRule
      if (media && page.defaultView?.matchMedia(media.mediaText).matches) read(cssRules)
      else if (rule.cssText.startsWith('@page') && selectorText === '') {
        const [width = ''] = style.getPropertyValue('size').split(' ')
        if (/^\d/.test(width)) sheet.width = width
        sheet.left = style.getPropertyValue('margin-left') || sheet.left
        sheet.right = style.getPropertyValue('margin-right') || sheet.right
      }
    }
  }
  for (const { cssRules } of readableSheets(page)) read(cssRules)
  return sheet
}

/** One of the web is nobody's to read, and names no paper. */
const readableSheets = (page: Document): CSSStyleSheet[] =>
  [...page.styleSheets].filter((sheet) => {
    try {
      return sheet.cssRules.length > 0
    } catch {
      return false
    }
  })

/** What stands within a line belongs to it. */
const isBox = (part: Element): part is HTMLElement =>
  'offsetWidth' in part && !getComputedStyle(part).display.startsWith('inline')

/** Pixels that no eye misses: formulas have such edges. */
const SLACK = 5

const sticksOut = ({ scrollWidth, clientWidth }: Element): boolean =>
  clientWidth > 0 && scrollWidth > clientWidth + SLACK

/** Looks for what has no room in a box: a part that is wider than it, a box in it, or else the words of the box itself. */
function shrink(box: HTMLElement): void {
  const parts = [...box.children].filter(isBox)
  const wide = parts.filter(({ offsetWidth }) => offsetWidth > box.clientWidth + SLACK)
  const outer = parts.filter((part) => !wide.includes(part) && sticksOut(part))
  for (const part of wide) part.style.zoom = String((0.99 * box.clientWidth) / part.offsetWidth)
  for (const part of outer) shrink(part)
  if (wide.length + outer.length === 0) box.style.zoom = String((0.99 * box.clientWidth) / box.scrollWidth)
}

/** Pixels of a letter. Long words break before they get smaller than that; numbers and short words never do. */
const LEAST_LETTERS = 7
/** Letters of a word. What is longer is an address, and breaks anyway. */
const LONGEST_WORD = 24
const KEPT = /^(?:\P{L}*\d\P{L}*|.{1,8})$/u

interface Column {
  /** The longest word that never breaks, the longest of all, and the longest text. */
  kept: number
  word: number
  whole: number
}

const sum = (widths: readonly number[]): number => widths.reduce((all, width) => all + width, 0)

function measure(cells: readonly HTMLTableCellElement[]): Column[] {
  const pen = document.createElement('canvas').getContext('2d')
  const columns: Column[] = []
  for (const cell of cells) {
    const style = getComputedStyle(cell)
    if (pen) pen.font = `${style.fontWeight} ${style.fontSize} ${style.fontFamily}`
    // A little more than that: some words are code.
    const widthOf = (text: string) => 1.05 * (pen?.measureText(text).width ?? 0)
    const edges = [style.paddingLeft, style.paddingRight, style.borderLeftWidth, style.borderRightWidth]
    const room = sum(edges.map(Number.parseFloat)) + 1
    // biome-ignore lint/performance/useDomNodeTextContent: lines part words, too
    const text = cell.innerText.trim()
    const column = columns[cell.cellIndex] ?? { kept: 0, word: 0, whole: 0 }
    columns[cell.cellIndex] = column
    for (const word of text.split(/\s+/)) {
      const width = room + widthOf(word.slice(0, LONGEST_WORD))
      column.word = Math.max(column.word, width)
      if (KEPT.test(word)) column.kept = Math.max(column.kept, width)
    }
    column.whole = Math.max(column.whole, room + widthOf(text))
  }
  return columns
}

/** The longest words give way first. */
function breakWords(columns: readonly Column[], room: number): number[] {
  let [least, most] = [0, room]
  const widths = (limit: number) => columns.map(({ kept, word }) => Math.max(kept, Math.min(word, limit)))
  while (most - least > 1) {
    const limit = (least + most) / 2
    if (sum(widths(limit)) > room) most = limit
    else least = limit
  }
  return widths(least)
}

interface Crowded {
  table: HTMLTableElement
  cells: HTMLTableCellElement[]
  room: number
}

function findCrowded(table: HTMLTableElement): Crowded | [] {
  const room = table.parentElement?.clientWidth ?? 0
  if (room === 0 || table.offsetWidth <= room + 1) return []
  const cells = [...table.rows].flatMap((row) => [...row.cells])
  const isPlain = cells.every((cell) => cell.colSpan === 1 && !cell.querySelector('img, svg, pre, table, .katex'))
  return isPlain && cells.length > 0 ? { table, cells, room } : []
}

/** Each column has room for its words, as far as there is any, and what is left goes to those with long texts. */
function share({ cells, room }: Crowded): { widths: number[]; scale: number } {
  const columns = measure(cells)
  const letters = Math.max(...cells.map((cell) => Number.parseFloat(getComputedStyle(cell).fontSize)))
  let widths = columns.map(({ word }) => word)
  let scale = Math.min(1, room / sum(widths))
  if (letters * scale < LEAST_LETTERS) {
    const least = sum(columns.map(({ kept }) => Math.max(kept, 2 * letters)))
    scale = Math.min(LEAST_LETTERS / letters, room / least)
    widths = breakWords(columns, room / scale)
  }
  const rest = Math.max(0, room / scale - sum(widths))
  const wanted = columns.map(({ whole }, at) => Math.max(0, whole - (widths[at] ?? 0)))
  const part = rest / Math.max(1, sum(wanted))
  return { widths: widths.map((width, at) => width + part * (wanted[at] ?? 0)), scale }
}

/** All are measured before one of them changes: each change would have the whole page laid out anew. */
function fitTables(page: Document): void {
  const crowded = [...page.querySelectorAll('table')].flatMap(findCrowded)
  for (const { cells } of crowded) for (const { style } of cells) style.padding = '4px'
  const shares = crowded.map(share)
  for (const [index, { table, cells, room }] of crowded.entries()) {
    const { widths = [], scale = 1 } = shares[index] ?? {}
    for (const group of table.querySelectorAll(':scope > :is(colgroup, col)')) group.remove()
    const group = page.createElement('colgroup')
    for (const width of widths) group.append(Object.assign(page.createElement('col'), { width: Math.floor(width) }))
    table.prepend(group)
    for (const { style } of cells) Object.assign(style, { overflowWrap: 'anywhere', minWidth: '0' })
    const width = `${Math.floor(room / scale)}px`
    Object.assign(table.style, { display: 'table', tableLayout: 'fixed', width, maxWidth: 'none', zoom: String(scale) })
  }
}

/** The page is laid out as it will be printed. */
export function fitToPaper(page: Document): void {
  const { width, left, right } = readSheet(page)
  const { style } = page.body
  style.width = `calc(${width} - ${left} - ${right})`
  fitTables(page)
  if (sticksOut(page.body)) shrink(page.body)
  style.width = ''
}
