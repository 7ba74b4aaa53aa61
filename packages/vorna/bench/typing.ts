/**
 * How a long document feels: real key events in Chromium, side by side with plain CodeMirror 6 on the same
 * text. Each measurement has a browser of its own, and the rounds are interleaved, so that a busy machine is
 * unfair to both.
 */
import { readFile } from 'node:fs/promises'
import { type CDPSession, chromium } from 'playwright'
import { servePage } from '../test/support/servePage'
import { taskTime } from './taskTime'

/**
 * The names go to the page as they stand, through `window.bench.open`, and they are also the keys
 * under which `run` collects its measurements. Within a round the editors take turns in this
 * order.
 */
const EDITORS = ['vorna', 'codemirror'] as const
type EditorName = (typeof EDITORS)[number]

/**
 * Only small letters and spaces, since `press` works out key codes for nothing else. The 57
 * characters make 57 counted key presses for each measurement.
 */
const KEYS = 'the quick brown fox jumps over the lazy dog and types on '
/**
 * The first ten characters, "the quick ", are typed once beforehand and left out of the figures.
 * They stay in the document, which has grown by 67 characters at the end.
 */
const WARM_UP = 10

export interface IBenchRow {
  name: string
  unit: 'ms' | 'MB'
  vorna: number
  codemirror: number
  /**
   * Below 1 the first editor needed less than CodeMirror, above 1 it needed more.
   */
  ratio: number
}

interface IMeasurement {
  open: number
  keys: number[]
  /** Main-thread time per key. */
  work: number
  text: number
  memory: number
}

export interface IBenchOptions {
  /** Characters of Markdown. */
  sizes?: readonly number[]
  rounds?: number
  executablePath?: string
}

export async function run({
  sizes = [10_000, 1_000_000, 5_000_000],
  rounds = 5,
  executablePath = process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium',
}: IBenchOptions = {}): Promise<IBenchRow[]> {
  const server = await servePage(new URL('page/', import.meta.url))
  try {
    const rows: IBenchRow[] = []
    for (const size of sizes) {
      const taken: Record<EditorName, IMeasurement[]> = { vorna: [], codemirror: [] }
      for (let round = 0; round < rounds; round++) {
        // One at a time: two browsers running at once would take processor time from each other. A
        // measurement that throws ends the whole run, and no rows come back.
        for (const name of EDITORS) taken[name].push(await measure(server.url, executablePath, name, size))
      }
      rows.push(...compare(size, taken))
    }
    return rows
  } finally {
    await server.close()
  }
}

async function measure(url: string, executablePath: string, name: EditorName, size: number): Promise<IMeasurement> {
  const browser = await chromium.launch({ executablePath })
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
    await page.goto(url)
    await page.evaluate((length) => window.bench.prepare(length), size)
    const open = await page.evaluate((editor) => window.bench.open(editor), name)
    await page.evaluate(() => window.bench.goToMiddle())
    await page.waitForTimeout(500)

    const session = await page.context().newCDPSession(page)
    // The thread's own time, so that other work on the machine does not count.
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    // A host reads the text after each edit, so the blocks that are not edited have been written before.
    await page.evaluate(() => window.bench.read())
    for (const key of KEYS.slice(0, WARM_UP)) await press(session, key)
    await page.waitForTimeout(200)
    await page.evaluate(() => {
      // The page's list starts anew, so that the warm-up presses count neither in the percentiles
      // nor in the check of the number of keys below.
      window.bench.keys = []
    })
    // The metric adds up from the start, so only the difference of two readings tells what the
    // typing took. With 400 ms before, 970 ms after and 57 keys, the work is 10 ms per key.
    const before = await taskTime(session)
    for (const key of KEYS) {
      await press(session, key)
      // Not in step with the frames.
      await page.waitForTimeout(30 + Math.random() * 30)
    }
    // Leaves time for the frame of the last key, whose work belongs in the second reading.
    await page.waitForTimeout(100)
    const work = (await taskTime(session)) - before
    const keys = await page.evaluate(() => window.bench.keys)
    // A key that was lost or recorded twice would make the two editors incomparable. Past this
    // check the division by `keys.length` below cannot be one by zero.
    if (keys.length !== KEYS.length) throw new Error(`${name} saw ${keys.length} of ${KEYS.length} keys.`)

    const { milliseconds: text, length } = await page.evaluate(() => window.bench.read())
    // Only a text that is too short fails: the typed characters make it longer than it was.
    if (length < size) throw new Error(`${name} gave ${length} characters back of ${size}.`)
    const system = await browser.newBrowserCDPSession()
    const { processInfo } = await system.send('SystemInfo.getProcessInfo')
    const renderers = processInfo.filter(({ type }) => type === 'renderer')
    // There can be more than one renderer process; the largest is taken for the one that holds the
    // document.
    const memory = Math.max(...(await Promise.all(renderers.map(({ id }) => residentMemory(id)))))
    return { open, keys, work: work / keys.length, text, memory }
  } finally {
    await browser.close()
  }
}

async function press(session: CDPSession, key: string) {
  // "t" becomes `KeyT` with key code 84, a space becomes `Space` with 32. For letters and the
  // space the character code of the capital is the virtual key code; punctuation would need a
  // table.
  const code = key === ' ' ? 'Space' : `Key${key.toUpperCase()}`
  const windowsVirtualKeyCode = key.toUpperCase().charCodeAt(0)
  // It is `text` on the way down that makes Chromium insert the character, so the key that goes up
  // carries none.
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, code, text: key, windowsVirtualKeyCode })
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', key, code, windowsVirtualKeyCode })
}

/** In MB, without what other processes share. */
async function residentMemory(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8')
  // "RssAnon: 204800 kB" gives 204800, which is 200 MB. A field that is not found counts as 0.
  const kilobytes = (field: string) => Number(new RegExp(`${field}:\\s+(\\d+)`).exec(status)?.[1] ?? 0)
  return kilobytes('RssAnon') / 1024
}

function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b)
  // Takes a value that was measured, without interpolating. Five rounds give index 2, the middle
  // one; 285 keys at 0.95 give index 270. Of an even number the median is the upper of the two in
  // the middle, and an empty list gives 0.
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? 0
}

function compare(size: number, taken: Record<EditorName, IMeasurement[]>): IBenchRow[] {
  const label = size < 1_000_000 ? `${size / 1000} KB` : `${size / 1_000_000} MB`
  const row = (name: string, unit: IBenchRow['unit'], pick: (all: IMeasurement[]) => number): IBenchRow => {
    const vorna = pick(taken.vorna)
    const codemirror = pick(taken.codemirror)
    return { name: `${label}, ${name}`, unit, vorna, codemirror, ratio: vorna / codemirror }
  }
  const median = (pick: (one: IMeasurement) => number) => (all: IMeasurement[]) => percentile(all.map(pick), 0.5)
  // Puts the keys of all rounds together before it takes the percentile, so a slow key counts the
  // same in whichever round it came. `median` takes one figure from each round instead.
  const allKeys = (share: number) => (all: IMeasurement[]) =>
    percentile(
      all.flatMap(({ keys }) => keys),
      share,
    )
  return [
    row(
      'time to open',
      'ms',
      median(({ open }) => open),
    ),
    row('key to frame, median', 'ms', allKeys(0.5)),
    row('key to frame, 95th percentile', 'ms', allKeys(0.95)),
    row(
      'main-thread work per key',
      'ms',
      median(({ work }) => work),
    ),
    row(
      'whole Markdown after an edit',
      'ms',
      median(({ text }) => text),
    ),
    row(
      'memory of the page',
      'MB',
      median(({ memory }) => memory),
    ),
  ]
}
