/** Brings HTML from other programs into the shape that is turned into Markdown. Nothing of it ever runs or loads. */

import { PREVIEW_PROFILE, URL_REG } from '../config'
import { withoutDeepNesting } from '../state/deepHtml'
import { gatherCode } from '../state/htmlCode'
import { writePlainTable } from '../state/htmlTables'
import { sanitizeToPage } from '../utils'
import { appendAll, replaceWithAll } from '../utils/dom'
import { parsePage } from '../utils/foreignPage'
import { nextTask } from '../utils/nextTask'
import { mendOfficeHtml } from './officeHtml'
import { mapPieces } from './pagePieces'
import { getPageTitle } from './pageTitle'
import { mendNotes } from './pastedNotes'
import { expandTableColspans, normalizeTable, unwrapLayout } from './pastedTables'
import { mendWebHtml, rename } from './webHtml'

/** Milliseconds for which a paste waits for the titles of pages. */
const TIMEOUT = 1500
/** Characters of HTML from which on each step takes so long that the window gets a turn behind it. */
export const LONG_PAGE = 500_000
/** The titles that one paste asks for. */
const MAX_TITLES = 20

interface INormalizeOptions {
  /** A link that shows its own address stays one, although its page has no title. */
  preserveBareUrlLinks?: boolean
  /** Whether the document knows notes. */
  hasNotes?: boolean
}

/** The page stays as it was parsed: to write a long one out and parse it again takes seconds each time. */
export async function normalizePastedHTML(
  html: string,
  { preserveBareUrlLinks = false, hasNotes = false }: INormalizeOptions = {},
): Promise<HTMLElement> {
  const isLong = html.length > LONG_PAGE
  const source = parsePage(withoutDeepNesting(html))
  if (isLong) await nextTask()
  if (hasNotes) mendNotes(source)
  mendOfficeHtml(source)
  gatherCode(source)
  for (const table of source.querySelectorAll('table')) if (!table.matches('table table')) writePlainTable(table)
  if (isLong) await nextTask()
  mendWebHtml(source)
  for (const element of source.querySelectorAll('style, script, title, link, meta')) element.remove()
  if (isLong) await nextTask()
  const clean = (page: HTMLElement) => sanitizeToPage(page.innerHTML, PREVIEW_PROFILE)
  const body = isLong ? joinPages(await mapPieces(source, clean)) : clean(source)
  // Their addresses led to places that no other document has.
  for (const link of body.querySelectorAll('a:not([href])')) replaceWithAll(link, link.childNodes)
  for (const table of body.querySelectorAll('table')) {
    if (!body.contains(table) || unwrapLayout(table)) continue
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
  return body
}

function joinPages([first = parsePage(''), ...others]: readonly HTMLElement[]): HTMLElement {
  for (const { childNodes } of others) appendAll(first, childNodes)
  return first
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
  return /^<table\b/i.test(source) && /<\/table>$/i.test(source) && parsePage(source).childElementCount === 1
}
