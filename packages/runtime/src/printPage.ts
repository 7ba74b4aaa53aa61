/**
 * Prints in a browser process of its own: laying out a book takes long, and no window has to wait for it. Paper and
 * margins are those that the page's style names. Its pictures come from whoever asks, who knows which may be seen.
 */
import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { commonFlags } from './browser'
import { type EventParams, Pipe } from './pipe'
import type { FindPicture, PrintOptions } from './types'

/** Milliseconds after which pictures and fonts that have not come are left out. */
const LOADING_LIMIT = 20_000
/** Milliseconds that any page may take. A whole library takes minutes, and what takes longer than that has no end. */
const PRINTING_LIMIT = 40_000
const TIME_FOR_LETTER = 0.02
/** Of a picture: a few bytes can say that they are larger than any photo. */
const TIME_FOR_BYTE = 0.001
/** Kilobytes of memory for each of the browser's processes, where the system keeps to that. */
const MEMORY_LIMIT = 8 * 1024 * 1024
const PREFIX = 'print-'

/** `folder` is one that the browser can see: some are kept from all but their own. */
export async function printPage(
  browser: string,
  folder: string,
  html: string,
  find: FindPicture,
  { start = Date.now(), script = '' }: PrintOptions = {},
): Promise<Buffer> {
  const own = await mkdtemp(join(folder, PREFIX))
  try {
    const page = join(own, 'page.html')
    await writeFile(page, html)
    const patience = new Patience(start + PRINTING_LIMIT + TIME_FOR_LETTER * html.length)
    return await print(browser, own, { address: pathToFileURL(page).href, script }, patience, async (address) => {
      const picture = await find(address)
      patience.extend(TIME_FOR_BYTE * (picture?.data.length ?? 0))
      return picture
    })
  } finally {
    await rm(own, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** The document is one that has no end, or too much for this machine. */
export class PrintTooLong extends Error {
  override message = 'The browser has taken too long to print the document.'
}

/** Calls `onEnd` when it is at its end. */
class Patience {
  #timer: NodeJS.Timeout | undefined
  #onEnd = () => {}

  constructor(private end: number) {}

  begin(onEnd: () => void): void {
    this.#onEnd = onEnd
    this.extend(0)
  }

  extend(duration: number): void {
    this.end += duration
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.#onEnd, this.end - Date.now())
  }

  get isOver(): boolean {
    return Date.now() >= this.end
  }

  stop(): void {
    this.#onEnd = () => {}
    clearTimeout(this.#timer)
  }
}

/** The text of a print that was under way when the application was killed. */
export async function clearPrints(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => [])
  for (const name of names.filter((name) => name.startsWith(PREFIX)))
    await rm(join(folder, name), { recursive: true, force: true }).catch(() => {
      // Next time.
    })
}

/** The shell only sets the limit, and becomes the browser. */
const limited = (program: string, args: string[]): [program: string, args: string[]] =>
  process.platform === 'linux'
    ? ['/bin/sh', ['-c', `ulimit -d ${MEMORY_LIMIT}; exec "$0" "$@"`, program, ...args]]
    : [program, args]

interface ScriptedPage {
  address: string
  script: string
}

async function print(
  browser: string,
  folder: string,
  page: ScriptedPage,
  patience: Patience,
  find: FindPicture,
): Promise<Buffer> {
  const flags = [...commonFlags(join(folder, 'profile')), '--headless=new', '--disable-gpu']
  const child = spawn(...limited(browser, flags), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  const closed = new Promise<void>((resolve) => child.once('error', () => resolve()).once('close', () => resolve()))
  // Should we die without a word, it ends by itself with the pipe. Whoever ends us properly leaves no text behind either.
  const end = () => {
    child.kill('SIGKILL')
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    } catch {
      // The browser still writes while it dies. The text has gone by then.
    }
  }
  process.once('exit', end)
  patience.begin(() => child.kill('SIGKILL'))
  const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
  try {
    return await printIn(pipe, page, find)
  } catch (error) {
    if (patience.isOver) throw new PrintTooLong()
    throw new Error(`The browser has not printed the document. ${error instanceof Error ? error.message : ''}`.trim())
  } finally {
    patience.stop()
    process.off('exit', end)
    child.kill('SIGKILL')
    await closed
  }
}

async function printIn(pipe: Pipe, { address, script }: ScriptedPage, find: FindPicture): Promise<Buffer> {
  const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
  const loaded = new Promise<void>((resolve) => pipe.on('Page.loadEventFired', () => resolve()))
  pipe.on('Fetch.requestPaused', (paused) => {
    answer(pipe, sessionId, paused, address, find).catch(() => {
      // The browser has gone on without it.
    })
  })
  await pipe.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }, sessionId)
  await pipe.send('Page.enable', undefined, sessionId)
  await pipe.send('Page.navigate', { url: address }, sessionId)
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, LOADING_LIMIT)
  })
  await Promise.race([loaded, limit])
  clearTimeout(timer)
  await pipe.send('Emulation.setEmulatedMedia', { media: 'print' }, sessionId)
  await pipe.send('Runtime.evaluate', { expression: script }, sessionId)
  const options = { printBackground: true, preferCSSPageSize: true, generateDocumentOutline: true }
  const { data } = await pipe.send('Page.printToPDF', options, sessionId)
  return Buffer.from(data, 'base64')
}

/** Fonts and sheets are asked for by the user's theme only: a document has no sheet of its own. */
const OF_THEMES = ['Font', 'Stylesheet']

async function answer(
  pipe: Pipe,
  sessionId: string,
  { requestId, request, resourceType }: EventParams<'Fetch.requestPaused'>,
  page: string,
  find: FindPicture,
): Promise<void> {
  if (request.url === page || OF_THEMES.includes(resourceType)) {
    await pipe.send('Fetch.continueRequest', { requestId }, sessionId)
    return
  }
  const picture = resourceType === 'Image' ? await find(request.url) : null
  if (!picture) await pipe.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, sessionId)
  else {
    const responseHeaders = [{ name: 'content-type', value: picture.type }]
    const body = picture.data.toString('base64')
    await pipe.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body }, sessionId)
  }
}
