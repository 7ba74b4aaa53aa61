/**
 * What is pasted from other programs, and the keys in the table that comes of it: milliseconds of work on the page's
 * main thread, so that other work on the machine does not count.
 */
import { chromium } from 'playwright'
import { generateText } from '../test/page/generateText'
import { servePage } from '../test/support/servePage'
import { taskTime } from './taskTime'

const KEYS = 10
const COLUMNS = ['id', 'name', 'date', 'amount', 'place']
/**
 * The filled cells hold one letter each, and goTo keeps the first of equally long texts.
 */
const EMPTY_TABLE = '| a | b |\n|---|---|\n| c |   |\n'

/**
 * The header counts as a row: 2000 gives it and 1999 rows of data, numbered from 0.
 */
const sheet = (rows: number) => [
  COLUMNS,
  ...Array.from({ length: rows - 1 }, (_, row) => [`${row}`, `Item ${row}`, '2026-01-02', `${row}.50`, 'New York']),
]
const tabs = (rows: readonly string[][]) => `${rows.map((cells) => cells.join('\t')).join('\n')}\n`
/**
 * Cells go in unescaped, which holds as long as the made-up values contain no markup.
 */
const page = (rows: readonly string[][]) =>
  `<html><body><table border="0">${rows
    .map((cells) => `<tr height="20">${cells.map((text) => `<td class="xl65">${text}</td>`).join('')}</tr>`)
    .join('\n')}</table></body></html>`

const SHEET = sheet(2000)
const AS_TEXT = { 'text/plain': tabs(SHEET) }
/**
 * Carries both forms at once, so the editor has to choose between them.
 */
const AS_PAGE = { ...AS_TEXT, 'text/html': page(SHEET) }

const LINES = Array.from({ length: 100_000 }, (_, index) => `  const value${index} = read(${index}) // a note`).join(
  '\n',
)
const PARAGRAPH = `<p style="margin: 0">${'Some words, <b>bold</b> and <a href="https://example.com">linked</a>. '.repeat(8)}</p>`
/**
 * Whole paragraphs only, so the text comes out at 5,000,000 characters or slightly more.
 */
const WEB_PAGE = PARAGRAPH.repeat(Math.ceil(5_000_000 / PARAGRAPH.length))

interface IPaste {
  what: string
  /** The caret stands in its longest text. */
  into: string
  /**
   * From media type to data; the page puts each entry into the clipboard data of a made-up paste
   * event.
   */
  copied: Readonly<Record<string, string>>
  /**
   * Handed on beside the measured time; a paste that exceeds it does not fail the run.
   */
  goal: number
}
const PASTES: readonly IPaste[] = [
  { what: '228 kB of text', into: 'a', copied: { 'text/plain': generateText(228_000) }, goal: 500 },
  { what: '2,000 rows of a spreadsheet', into: 'a', copied: AS_PAGE, goal: 1000 },
  { what: 'the same into a table', into: EMPTY_TABLE, copied: AS_PAGE, goal: 1000 },
  { what: 'the same as plain text', into: 'a', copied: AS_TEXT, goal: 1000 },
  { what: 'the same as plain text into a table', into: EMPTY_TABLE, copied: AS_TEXT, goal: 1000 },
  { what: '500 rows of a spreadsheet', into: 'a', copied: { 'text/html': page(sheet(500)) }, goal: 1000 },
  { what: '5 MB of text', into: 'a', copied: { 'text/plain': generateText(5_000_000) }, goal: 3000 },
  { what: '5 MB of a web page', into: 'a', copied: { 'text/html': WEB_PAGE }, goal: 5000 },
  { what: '100,000 lines into code', into: '```js\nabc\n```\n', copied: { 'text/plain': LINES }, goal: 2000 },
]

export interface IPasteRow {
  what: string
  paste: number
  goal: number
  /** Each key typed afterwards. */
  key: number
}

export async function run({
  executablePath = process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium',
} = {}): Promise<IPasteRow[]> {
  const server = await servePage(new URL('page/', import.meta.url))
  try {
    const rows: IPasteRow[] = []
    // One after the other, each in a browser of its own, so no paste inherits memory or waiting
    // work from the one before.
    for (const { what, goal, ...given } of PASTES)
      rows.push({ what, goal, ...(await measure(server.url, executablePath, given)) })
    return rows
  } finally {
    await server.close()
  }
}

async function measure(url: string, executablePath: string, { into, copied }: Pick<IPaste, 'into' | 'copied'>) {
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
    await page.goto(url)
    await page.evaluate((markdown) => window.bench.write(markdown), into)
    await page.evaluate(() => window.bench.open('vorna'))
    // The full share puts the caret at the end of the longest text.
    await page.evaluate(() => window.bench.goTo(1))
    const session = await page.context().newCDPSession(page)
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    const start = await taskTime(session)
    // Resolves only once the editor's Markdown differs from before, so the reading after it
    // includes the change. A paste that changes nothing would keep this waiting.
    await page.evaluate((data) => window.bench.paste(data), copied)
    const pasted = await taskTime(session)
    // What the page still does after the paste falls into this rest and is charged neither to the
    // paste nor to the keys.
    await page.waitForTimeout(600)
    const rested = await taskTime(session)
    for (let count = 0; count < KEYS; count++) {
      await page.keyboard.press('x')
      await page.waitForTimeout(30)
    }
    const typed = await taskTime(session)
    // The mean over all keys: 95 milliseconds for ten of them are shown as 10. The pauses between
    // them cost nothing, since only work on the thread is counted.
    return { paste: Math.round(pasted - start), key: Math.round((typed - rested) / KEYS) }
  } finally {
    await browser.close()
  }
}
