/**
 * How long a writer waits for the document: from the launch to the painted text, next to an empty app-mode
 * window of the same browser. The rounds are interleaved, so that a busy machine is unfair to both.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder, startApplication } from '../../../test/e2e/application'

const ROUNDS = 11
/** Of an empty window's time. */
const GOAL = 1.5

interface StartRow {
  name: string
  ms: number
  ratio: number
}

const text = 'The first paragraph fills some lines, so that nothing in the window is larger. '.repeat(8)

/** Moment of the paint that showed the largest part of the page, by the clock that the launch was read from. */
const paintedAt = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    const last = list.getEntries().at(-1)
    resolve(last.element?.closest('.vn-editor, .empty') ? performance.timeOrigin + last.startTime : null)
  }).observe({ type: 'largest-contentful-paint', buffered: true })
})`

async function openDocument(folder: string): Promise<number> {
  const start = Date.now()
  const application = await startApplication({ args: [join(folder, 'notes.md')], userData: join(folder, 'data') })
  let painted: number | null = null
  await application.until(async () => {
    painted = await application.evaluate<number | null>(paintedAt)
    return painted !== null
  })
  await application.quit()
  return (painted ?? Number.NaN) - start
}

/** The page tells by itself, so the browser runs as anybody would start it. */
async function openEmptyWindow(folder: string): Promise<number> {
  const page = `<!doctype html><p class="empty">${text}</p>
    <script>${paintedAt}.then((at) => fetch('/painted', { method: 'POST', body: String(at) }))</script>`
  let tell = (_painted: number): void => {}
  const told = new Promise<number>((resolve) => {
    tell = resolve
  })
  const server = createServer((request, response) => {
    response.setHeader('content-type', 'text/html').end(request.url === '/' ? page : '')
    if (request.url === '/painted') request.setEncoding('utf8').on('data', (at) => tell(Number(at)))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo

  const isRoot = process.getuid?.() === 0
  const start = Date.now()
  const browser = spawn(process.env.FOLIVANE_BROWSER ?? '/usr/bin/chromium', [
    `--app=http://127.0.0.1:${port}/`,
    `--user-data-dir=${join(folder, 'empty')}`,
    '--headless=new',
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    ...(isRoot ? ['--no-sandbox'] : []),
  ])
  const ended = new Promise((resolve) => browser.once('exit', resolve))
  const painted = await told
  browser.kill()
  await ended
  server.close()
  return painted - start
}

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1] ?? Number.NaN

export async function run(): Promise<StartRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'folivane-bench-'))
  writeFileSync(join(folder, 'notes.md'), text)
  const empty: number[] = []
  const documents: number[] = []
  try {
    for (let round = 0; round <= ROUNDS; round++) {
      const times = [await openEmptyWindow(folder), await openDocument(folder)] as const
      // The first start makes the browser's profile.
      if (round === 0) continue
      empty.push(times[0])
      documents.push(times[1])
    }
  } finally {
    await removeFolder(folder)
  }
  const row = (name: string, ms: number): StartRow => ({
    name,
    ms: Math.round(ms),
    ratio: Number((ms / median(empty)).toFixed(2)),
  })
  return [row('an empty window', median(empty)), row(`a document (goal: ${GOAL})`, median(documents))]
}
