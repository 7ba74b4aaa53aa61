/**
 * Runs in a page that is about to be printed. A browser prints everything smaller as soon as one formula or table is
 * wider than the sheet, and may cut it off all the same. So that one alone gets smaller.
 */
const paper: Record<string, string> = { size: '', 'margin-left': '0px', 'margin-right': '0px' }

function readPaper(rules: CSSRuleList): void {
  for (const rule of rules) {
    if (rule instanceof CSSMediaRule && matchMedia(rule.conditionText).matches) readPaper(rule.cssRules)
    else if (rule instanceof CSSPageRule && rule.selectorText === '')
      for (const name of Object.keys(paper)) paper[name] = rule.style.getPropertyValue(name) || (paper[name] ?? '')
  }
}

/** What stands within a line belongs to it. */
const isBox = (part: Element): part is HTMLElement =>
  part instanceof HTMLElement && !getComputedStyle(part).display.startsWith('inline')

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

/** Pixels. Smaller letters are read by nobody. */
const LEAST_LETTERS = 9
/** Longer than any word: an address can break. */
const ADDRESS = /\S{25}/

/** Where words of a table may break anywhere, they do as soon as it is full. A table that gets a little smaller needs none of it. */
function keepWords(table: HTMLTableElement): void {
  const cells = [...table.querySelectorAll<HTMLElement>('td, th')].filter(
    (cell) => getComputedStyle(cell).overflowWrap === 'anywhere' && !ADDRESS.test(cell.textContent),
  )
  const [cell] = cells
  const room = table.parentElement?.clientWidth
  if (!cell || !room) return
  for (const { style } of cells) style.overflowWrap = 'normal'
  const letters = Number.parseFloat(getComputedStyle(cell).fontSize)
  if ((letters * room) / table.offsetWidth >= LEAST_LETTERS) return
  for (const { style } of cells) style.overflowWrap = ''
}

for (const sheet of document.styleSheets)
  try {
    readPaper(sheet.cssRules)
  } catch {
    // One of the web is nobody's to read, and names no paper.
  }
const [width = ''] = (paper.size ?? '').split(' ')
if (/^\d/.test(width)) {
  const { style } = document.body
  style.width = `calc(${width} - ${paper['margin-left']} - ${paper['margin-right']})`
  for (const table of document.querySelectorAll('table')) keepWords(table)
  if (sticksOut(document.body)) shrink(document.body)
  style.width = ''
}
