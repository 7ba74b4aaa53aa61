/** Brings HTML from other programs into the shape that is turned into Markdown. Nothing of it ever runs or loads. */
import { PREVIEW_PROFILE, URL_REG } from '../config'
import { withoutDeepNesting } from '../state/deepHtml'
import { sanitize } from '../utils'
import { mendOfficeHtml } from './officeHtml'
import { getPageTitle } from './pageTitle'

/** Milliseconds for which a paste waits for the titles of pages. */
export const TIMEOUT = 1500
/** The titles that one paste asks for. */
const MAX_TITLES = 20

/** What a browser accepts as one cell's span, and the cells up to which spans may widen a table. */
const MAX_SPAN = 1000
const MAX_CELLS = 5000

const parse = (html: string): HTMLElement => new DOMParser().parseFromString(html, 'text/html').body

export interface INormalizeOptions {
  /** A link that shows its own address stays one, although its page has no title. */
  preserveBareUrlLinks?: boolean
}

export async function normalizePastedHTML(
  html: string,
  { preserveBareUrlLinks = false }: INormalizeOptions = {},
): Promise<string> {
  const source = parse(withoutDeepNesting(html))
  mendOfficeHtml(source)
  for (const element of source.querySelectorAll('style, script, title, link, meta')) element.remove()
  const body = parse(sanitize(source.innerHTML, PREVIEW_PROFILE))
  for (const table of body.querySelectorAll('table')) {
    expandTableColspans(table)
    normalizeTable(table)
  }
  const bareLinks = [...body.querySelectorAll('a')].filter(showsItsAddress)
  await Promise.all(
    bareLinks.map(async (link, index) => {
      const title = index < MAX_TITLES ? await titleInTime(link.textContent) : ''
      if (title) link.textContent = title
      else if (!preserveBareUrlLinks) rename(link, 'span')
    }),
  )
  return body.innerHTML
}

/** Markdown has no spans: empty cells stand for the rest of a wide one. */
export function expandTableColspans(table: HTMLTableElement) {
  const rows = [...table.rows]
  const widest = rows.reduce((width, { cells }) => Math.max(width, cells.length), 1)
  // All rows become as wide as the widest.
  const limit = Math.max(widest, Math.min(MAX_SPAN, Math.floor(MAX_CELLS / rows.length)))
  for (const row of rows) {
    for (const cell of [...row.cells]) {
      const span = Math.trunc(Number(cell.getAttribute('colspan')))
      cell.removeAttribute('colspan')
      const count = Math.min(span - 1, limit - row.cells.length)
      if (count > 0)
        cell.after(...Array.from({ length: count }, () => cell.ownerDocument.createElement(cell.localName)))
    }
  }
}

/** The first row is the header, and each cell has one line. */
function normalizeTable(table: HTMLTableElement) {
  const [header] = table.rows
  if (header?.firstElementChild?.localName !== 'th') {
    for (const cell of header?.cells ?? []) rename(cell, 'th')
  }
  for (const paragraph of table.querySelectorAll('p')) {
    if (paragraph.nextElementSibling?.localName === 'p') {
      if (paragraph.nextSibling instanceof Text) paragraph.nextSibling.remove()
      paragraph.after('<br>')
    }
    rename(paragraph, 'span')
  }
  for (const lineBreak of table.querySelectorAll('td br')) lineBreak.replaceWith('<br>')
}

function rename(element: Element, name: string) {
  const renamed = element.ownerDocument.createElement(name)
  for (const { name: attribute, value } of element.attributes) renamed.setAttribute(attribute, value)
  renamed.append(...element.childNodes)
  element.replaceWith(renamed)
}

function showsItsAddress(link: HTMLAnchorElement): boolean {
  const address = link.getAttribute('href') ?? ''
  return URL_REG.test(address) && link.textContent === address
}

function titleInTime(address: string): Promise<string> {
  const nothing = new Promise<string>((resolve) => setTimeout(resolve, TIMEOUT, ''))
  return Promise.race([getPageTitle(address), nothing])
}

/** The source of one table and nothing else. */
export function isStandaloneTableHtml(text: string): boolean {
  const source = text.trim()
  return /^<table\b/i.test(source) && /<\/table>$/i.test(source) && parse(source).childElementCount === 1
}
