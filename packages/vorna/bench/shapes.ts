/**
 * Odd shapes of text, each doubled several times: what opening and a key cost has to grow with the length, not with
 * its square. A text that takes too long at one length is not tried at the next. Some alone:
 *   SHAPES='code|row' npm run bench -- shapes
 */
import { type CDPSession, chromium, type Page } from 'playwright'
import { servePage } from '../test/support/servePage'
import { taskTime } from './taskTime'

/**
 * Pieces are never cut, so the text may be longer than asked: 'lorem' for a size of 12 gives three
 * pieces and 15 characters.
 */
const repeat = (piece: string) => (size: number) => piece.repeat(Math.ceil(size / piece.length))
/**
 * For pieces that have to differ from each other. The length is added up after each push, with one
 * separator per piece: for a size of 10, pieces of four characters and a blank make 5, then 10,
 * and two pieces are joined to nine characters.
 */
const numbered = (piece: (index: number) => string, separator = ' ') => {
  return (size: number) => {
    const pieces: string[] = []
    for (let length = 0; length < size; length += (pieces.at(-1)?.length ?? 0) + separator.length)
      pieces.push(piece(pieces.length))
    return pieces.join(separator)
  }
}
/**
 * Half of the size, because a table needs two such rows, the header and the line of dashes. Both
 * cells in use are four characters long, so 12,500 gives 1562 of them in each row; cells of
 * unequal length would give unequal columns, and no table.
 */
const row = (size: number, cell: string) => `|${cell.repeat(size / cell.length / 2)}\n`

/** Ends in a text in which a key can be typed. */
export const SHAPES: Readonly<Record<string, (size: number) => string>> = {
  'plain paragraph': repeat('lorem ipsum dolor '),
  'one word': repeat('lorem'),
  'log without empty lines': numbered((index) => `2026-01-02 12:00:${index} INFO service: request ${index} ok`, '\n'),
  'code of one line': (size) =>
    `\`\`\`json\n${numbered((index) => `{"id":${index},"name":"item","on":true}`, ',')(size)}\n\`\`\``,
  'code of one word': (size) => `\`\`\`\n${'x'.repeat(size)}\n\`\`\``,
  'code of short lines': (size) => `\`\`\`js\n${'const a = 1\n'.repeat(size / 12)}\`\`\``,
  'row of cells': (size) => row(size, ' a |') + row(size, '---|'),
  'table of rows': (size) => `| a | b |\n|---|---|\n${'| c | d |\n'.repeat(size / 10)}`,
  'spreadsheet as a table': (size) =>
    `| id | name | date | amount | state | place |\n|---|---|---|---|---|---|\n${numbered(
      (index) => `| ${index} | Item ${index} | 2026-01-02 | ${index}.50 | open | New York |`,
      '\n',
    )(size)}`,
  escapes: repeat('\\* '),
  'character entities': repeat('&amp; '),
  formulas: repeat('$x$ '),
  fractions: repeat('$\\frac{a}{b}$ '),
  emoji: repeat(':smile: '),
  'emoji without blanks': repeat(':smile:'),
  pictures: repeat('![a](b.png) '),
  'pictures in HTML': repeat('<img src="b.png" width="10"> '),
  'HTML tags': repeat('<b>a</b> '),
  'line breaks in HTML': repeat('a<br>'),
  'half emphasis': repeat('*a**b'),
  'marks that nothing ends': repeat('~~a {++b '),
  'emphasis that other marks end': repeat('*a_ '),
  'letters and dots': repeat('a.b.'),
  'strong words': repeat('**a** '),
  'code spans': repeat('`a` '),
  links: repeat('[a](b) '),
  'bare addresses': repeat('https://a.bc '),
  'hard breaks': repeat('a  \n'),
  'footnote references': repeat('[^1] '),
  'review marks': repeat('{++a++} '),
  ruby: repeat('<ruby>a<rt>b</rt></ruby> '),
  'words in one emphasis': (size) => `**${repeat('a `b` ')(size)}c**`,
  'heading of many formats': (size) => `# ${repeat('*a* ')(size)}`,
  'lazy quotes': repeat('> a\nb\n'),
  'short paragraphs': repeat('a\n\n'),
  'long list': repeat('- a\n'),
  'deep list': (size) => numbered((index) => `${'  '.repeat(index % 40)}- a`, '\n')(size),
  'item of many paragraphs': (size) => `- a\n${'\n  a\n'.repeat(size / 5)}`,
  'long quote': repeat('> a\n>\n'),
  'linked pictures': repeat('[![a](b.png)](c) '),
  'links that name one definition': (size) => `${repeat('[a] ')(size)}\n\n[a]: b`,
  'inserted words of many formats': (size) => `{++${repeat('*a* b ')(size)}++}`,
  'XML of one line': repeat('<item id="1"><name>a</name></item>'),
  'used link definitions': (size) =>
    `${numbered((index) => `[a${index}]: b`, '\n')(size / 2)}\n\n${numbered((index) => `[a${index}]`)(size / 2)}`,
  'emphasis in emphasis': (size) => `${'*a **b '.repeat(size / 12)}c${'** d*'.repeat(size / 12)}`,
  'cell of many formats': (size) => `| a |\n|---|\n| ${repeat('*a* ')(size)}|\n`,
  'run of backslashes': (size) => `a ${'\\'.repeat(size)}`,
  'run of asterisks': (size) => `a ${'*'.repeat(size)}`,
  'drawing in HTML': (size) => `<svg>\n${'<rect width="1" height="1"/>\n'.repeat(size / 29)}</svg>`,
  'HTML block': (size) => `<div>\n${'<p>a</p>\n'.repeat(size / 9)}</div>`,
  'accents on one letter': (size) => `a${'\u0301'.repeat(size)}`,
  'emoji of several characters': repeat('\u{1f468}\u200d\u{1f469}\u200d\u{1f467} '),
  'English and Hebrew in turn': repeat('abc \u05e9\u05dc\u05d5\u05dd '),
  'Arabic without spaces': repeat('\u0628\u0633\u0645'),
  'many formats': repeat(
    'Lorem *ipsum* **dolor** `sit` [amet](b), $x$ <ruby>a<rt>b</rt></ruby> and _so_ on, https://a.bc too. ',
  ),
  'Chinese without spaces': repeat('编辑器保存每一个字符。'),
}

/**
 * Each length is twice the one before, and the growth is read on that assumption: other steps
 * given by a caller change what 2 means.
 */
const SIZES = [12_500, 25_000, 50_000, 100_000]
const KEYS = 5
/** Milliseconds of work from which on no longer text is tried, and those after which a busy machine gives up. */
const PATIENCE = 12_000
/**
 * Measured by the clock, unlike the limit above, which is compared with work on the thread.
 */
const END = 90_000

export interface IShapeRow {
  shape: string
  /** Milliseconds of work on the page's main thread at each length: other work on the machine does not count. */
  open: string
  'key at the end': string
  'key in the middle': string
  /** How often the worst of the three is done anew when the text doubles; 2 is linear. */
  growth: number
}

/**
 * Unrounded milliseconds of work at one length; the two for keys are means per key.
 */
interface IShapeTimes {
  open: number
  end: number
  middle: number
}

export async function run({
  sizes = SIZES,
  only = process.env.SHAPES,
  executablePath = process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium',
} = {}): Promise<IShapeRow[]> {
  const server = await servePage(new URL('page/', import.meta.url))
  try {
    // The pattern may match anywhere: 'row' also takes in 'table of rows'. Without one, every
    // shape is measured.
    const wanted = Object.entries(SHAPES).filter(([shape]) => !only || new RegExp(only).test(shape))
    const rows: IShapeRow[] = []
    for (const [shape, write] of wanted) {
      const times: IShapeTimes[] = []
      for (const size of sizes) {
        const taken = await measure(server.url, executablePath, write(size))
        // Nothing is recorded for a length that ran out of time, whereas one that was merely slow
        // to open is kept before the loop ends.
        if (!taken) break
        times.push(taken)
        if (taken.open > PATIENCE) break
      }
      // Goes through the lengths asked for, not those measured, so the columns stay in line: after
      // two of four it reads like '40 80 – –'.
      const all = (pick: (each: IShapeTimes) => number) =>
        sizes.map((_, index) => (times[index] ? Math.round(pick(times[index])) : '–')).join(' ')
      // Only the last doubling is judged, where fixed costs weigh least.
      const [last, before] = [times.at(-1), times.at(-2)]
      // If opening goes from 100 to 210, a key at the end from 4 to 8 and one in the middle from 5
      // to 15, these are 2.1, 2 and 3, and the growth is 3. A shape that did not reach the last
      // length counts as infinite instead.
      const worst = (['open', 'end', 'middle'] as const).map(
        (key) => (last?.[key] ?? 0) / (before?.[key] ?? Number.NaN),
      )
      rows.push({
        shape,
        open: all(({ open }) => open),
        'key at the end': all(({ end }) => end),
        'key in the middle': all(({ middle }) => middle),
        growth: times.length < sizes.length ? Number.POSITIVE_INFINITY : Math.round(Math.max(...worst) * 10) / 10,
      })
      // All of them take half an hour.
      console.log(Object.values(rows.at(-1) ?? {}).join(' | '))
    }
    return rows
  } finally {
    await server.close()
  }
}

/** In a browser of its own; null when it takes too long. */
async function measure(url: string, executablePath: string, text: string): Promise<IShapeTimes | null> {
  const browser = await chromium.launch({ executablePath })
  // Tells the two kinds of error apart: closing the browser makes the pending call fail, and only
  // that failure may become null.
  let isLate = false
  // Starts after the launch, so the limit covers loading the page, opening the text and typing.
  const timeout = setTimeout(() => {
    isLate = true
    void browser.close()
  }, END)
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
    await page.goto(url)
    await page.evaluate((markdown) => window.bench.write(markdown), text)
    const session = await page.context().newCDPSession(page)
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    // Read after the page and the text are in place, so only opening the editor is counted.
    const before = await taskTime(session)
    await page.evaluate(() => window.bench.open('vorna'))
    const open = (await taskTime(session)) - before
    // Evaluated in this order: the letters typed at the end are still in the text when the middle
    // is measured.
    return { open, end: await type(page, session, 1), middle: await type(page, session, 0.5) }
  } catch (error) {
    // An error that the time limit did not cause is a real one and ends the whole run.
    if (!isLate) throw error
    return null
  } finally {
    // Otherwise the timer would keep the process waiting after a quick measurement.
    clearTimeout(timeout)
    await browser.close()
  }
}

/**
 * Types a few letters at a share of the longest drawn text and gives the mean work per key.
 */
async function type(page: Page, session: CDPSession, share: number): Promise<number> {
  await page.evaluate((at) => window.bench.goTo(at), share)
  // Lets the work of placing the caret, and what opening left behind, pass before the first
  // reading.
  await page.waitForTimeout(200)
  const before = await taskTime(session)
  for (let count = 0; count < KEYS; count++) {
    await page.keyboard.press('x')
    // Gives each key time to be drawn, so that its rendering counts and several keys do not share
    // one frame.
    await page.waitForTimeout(30)
  }
  return ((await taskTime(session)) - before) / KEYS
}
