/**
 * `npm run walk -- FOLDER`: random edits in excerpts of all Markdown files below a folder, or in composed documents
 * where none is named. `--count 1000` documents, `--seed 1` for the first of them, `--steps 12` in each, in
 * `--pages 3` at once. A failure names its seed: `--seed 17 --count 1` shows it again. With `--field` keys and the mouse
 * are compared with a plain text field instead.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { chromium, type Page } from 'playwright'
import { randomMarkdown, choices as randomOf } from '../roundTrip/generate'
import { choices } from '../support/choices'
import type { IPoint } from '../support/mouse'
import { random } from '../support/random'
import { servePage } from '../support/servePage'

const LINES = 25
/**
 * Counts for one document, not for a page's whole run.
 */
const SECONDS = 60
/** A page keeps some of what it has shown. */
const PAGE_LASTS = 200

/**
 * Starts `--pages` workers that draw seeds from one counter until `last`, which is not included:
 * `--seed 17 --count 1` gives `last` 18, so one worker walks 17 and the others find nothing to do.
 */
export async function run(args: readonly string[]) {
  const { values, positionals } = parseArgs({
    args: [...args],
    allowPositionals: true,
    options: {
      count: { type: 'string', default: '1000' },
      seed: { type: 'string', default: '1' },
      steps: { type: 'string', default: '12' },
      pages: { type: 'string', default: '3' },
      field: { type: 'boolean', default: false },
    },
  })
  const [count, first, steps, pages] = [values.count, values.seed, values.steps, values.pages].map(Number)
  const files = positionals.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((name) => /\.(?:md|markdown)$/.test(name))
      .map((name) => join(folder, name)),
  )
  const documentOf = (seed: number) => (positionals.length > 0 ? excerpt(files, seed) : composed(seed))
  const server = await servePage(new URL('.', import.meta.url))
  let next = first!
  let failures = 0
  const last = next + count!
  await Promise.all(
    Array.from({ length: pages! }, async () => {
      while (next < last) {
        const browser = await chromium.launch({ executablePath: process.env.FOLIVANE_BROWSER })
        const page = await browser.newPage({ viewport: { width: 800, height: 600 } })
        // Both functions are there before the page loads. A call from the page comes back here,
        // and its promise settles once Playwright has sent the input.
        await page.exposeFunction('pressKey', (key: string) => press(page, key))
        await page.exposeFunction('clickAt', (count: number, from: IPoint, to: IPoint) => click(page, count, from, to))
        await page.goto(server.url)
        for (let left = PAGE_LASTS; left > 0 && next < last; left--) {
          // Nothing is awaited between the test of `next` and this step, so no two workers take
          // the same seed.
          const seed = next++
          const failure = await within(
            SECONDS,
            page.evaluate((given) => window.walks.walk(...given), [
              documentOf(seed),
              seed,
              steps!,
              values.field,
            ] as const),
          )
          if (!failure) continue
          failures++
          console.log(`=== seed ${seed}: ${failure}\n`)
          // The walk may still be running in that page, so its browser is given up and the worker
          // goes on with a new one.
          if (failure === STUCK) break
        }
        await browser.close()
      }
    }),
  )
  await server.close()
  console.log(`${failures} of ${count} documents failed.`)
}

const STUCK = 'It came to no end.'

/**
 * A rejected walk becomes a failure text, so one broken page does not end the run. The timer is
 * unreferenced and keeps no finished process alive.
 */
const within = (seconds: number, work: Promise<string>) =>
  Promise.race([
    work.catch(String),
    new Promise<string>((resolve) => setTimeout(() => resolve(STUCK), seconds * 1000).unref()),
  ])

/**
 * Names such as `Enter` or `Control+z` and printable ASCII go through as key presses. Another
 * single character, such as `é`, is put in as text, without key events.
 */
const press = async ({ keyboard }: Page, key: string) =>
  key.length > 1 || /[ -~]/.test(key) ? keyboard.press(key) : keyboard.insertText(key)

/**
 * Only the last press is held while the mouse moves, so different points drag out a selection: a
 * count of 2 clicks once at `from`, then presses again and drags to `to`.
 */
async function click({ mouse }: Page, count: number, from: IPoint, to: IPoint) {
  await mouse.move(from.x, from.y)
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    await mouse.down({ clickCount })
    if (clickCount === count) await mouse.move(to.x, to.y)
    await mouse.up({ clickCount })
  }
}

/** Begins where a block may begin. */
function excerpt(files: readonly string[], seed: number): string {
  const { below, pick } = choices(seed)
  const lines = readFileSync(pick(files), 'utf8').replaceAll('\r\n', '\n').split('\n')
  // A start is the first line, or a filled line after an empty one: `# A`, ``, `b`, `c` gives 0
  // and 2. The first line counts even when empty, so there is something to pick in an empty file
  // too.
  const starts = lines.flatMap((line, index) => (index === 0 || (!lines[index - 1] && line) ? [index] : []))
  const start = pick(starts)
  return lines.slice(start, start + 1 + below(LINES)).join('\n')
}

const composed = (seed: number) => randomMarkdown(randomOf(random(seed)))
