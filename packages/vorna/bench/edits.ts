/**
 * Keys that change more than a word, between two words in the middle of one paragraph of 100 kB: milliseconds of work on
 * the page's main thread. Some shapes alone:
 *   SHAPES='links|ruby' npm run bench -- edits
 */
import { type CDPSession, chromium, type Page } from 'playwright'
import { servePage } from '../test/support/servePage'
import { SHAPES } from './shapes'
import { taskTime } from './taskTime'

/**
 * Characters on each side of the two words; a shape made of whole pieces may run a little over.
 */
const HALF = 50_000
/**
 * Matches the beginnings of names, so 'links' also takes in 'links that name one definition'. A
 * pattern from outside may match anywhere in the name.
 */
const USUAL = /^(plain|log|formulas|HTML tags|strong words|code spans|links|review marks|ruby|many formats)/
const MARKERS = ['*', '_', '`', '[', '$']
/** Changes that are farther apart are undone one by one. */
const APART = 1100

export async function run({
  only = process.env.SHAPES,
  executablePath = process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium',
} = {}): Promise<Array<Record<string, string | number>>> {
  const server = await servePage(new URL('page/', import.meta.url))
  try {
    const wanted = Object.keys(SHAPES).filter((shape) => (only ? new RegExp(only) : USUAL).test(shape))
    const rows: Array<Record<string, string | number>> = []
    for (const shape of wanted) {
      rows.push({ shape, ...(await measure(server.url, executablePath, SHAPES[shape]?.(HALF) ?? '')) })
      console.log(Object.values(rows.at(-1) ?? {}).join(' | '))
    }
    return rows
  } finally {
    await server.close()
  }
}

async function measure(url: string, executablePath: string, half: string): Promise<Record<string, number>> {
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
    await page.goto(url)
    const text = `${half} two words ${half}`
    await page.evaluate((markdown) => window.bench.write(markdown), text)
    await page.evaluate(() => window.bench.open('vorna'))
    // With halves of 50,000 the share points at 50,005.5, which goTo rounds down to 50,005: just
    // before 'words'. The extra half keeps a rounding error from landing one character earlier.
    await page.evaluate((share) => window.bench.goTo(share), (half.length + 5.5) / text.length)
    const session = await page.context().newCDPSession(page)
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    const take = async (key: string) => {
      await page.waitForTimeout(APART)
      return workOf(page, session, key)
    }
    // The order matters, as each step works on what the one before left. The second Enter stays,
    // so that Backspace has two paragraphs to join.
    const times: Record<string, number> = {
      Enter: await take('Enter'),
      'undo Enter': await take('undo'),
      'Enter again': await take('Enter'),
      Backspace: await take('Backspace'),
      'undo Backspace': await take('undo'),
    }
    // Takes back the second Enter, so the markers are typed into the original paragraph.
    await take('undo')
    for (const marker of MARKERS) {
      times[marker] = await take(marker)
      await take('undo')
    }
    return times
  } finally {
    await browser.close()
  }
}

async function workOf(page: Page, session: CDPSession, key: string): Promise<number> {
  const before = await taskTime(session)
  if (key === 'undo') await page.evaluate(() => window.bench.undo())
  else await page.keyboard.press(key)
  // Work that the page puts off for a moment still counts, up to these 60 milliseconds.
  await page.waitForTimeout(60)
  return Math.round((await taskTime(session)) - before)
}
