/**
 * Prints in a browser process of its own: laying out a book takes long, and no window has to wait for it. Paper and
 * margins are those that the page's style names.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { systemFlags } from './browser'

/** Milliseconds after which pictures that have not come are left out. */
const LOADING_LIMIT = 30_000

/** `folder` is one that the browser can see: some are kept from all but their own. */
export async function printPage(browser: string, folder: string, html: string): Promise<Buffer> {
  const own = await mkdtemp(join(folder, 'print-'))
  try {
    const [page, output] = [join(own, 'page.html'), join(own, 'page.pdf')]
    await writeFile(page, html)
    const child = spawn(browser, [...flags(own, output), pathToFileURL(page).href], {
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    })
    const end = () => leave(child, own)
    process.once('exit', end)
    const [complaint] = await Promise.all([
      text(child.stderr),
      new Promise((resolve, reject) => child.once('error', reject).once('close', resolve)),
    ]).finally(() => process.off('exit', end))
    return await readFile(output).catch(() => {
      throw new Error(`The browser has not printed the document. ${complaint.trim().split('\n').at(-1)}`.trim())
    })
  } finally {
    await rm(own, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** Whoever ends the application while it prints leaves neither a browser nor the text behind. */
function leave(child: ChildProcess, folder: string): void {
  child.kill('SIGKILL')
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  } catch {
    // The browser still writes while it dies. The text has gone by then.
  }
}

const flags = (folder: string, output: string): string[] => [
  '--headless=new',
  `--user-data-dir=${join(folder, 'profile')}`,
  `--print-to-pdf=${output}`,
  '--no-pdf-header-footer',
  '--generate-pdf-document-outline',
  `--timeout=${LOADING_LIMIT}`,
  '--no-first-run',
  '--no-default-browser-check',
  '--password-store=basic',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-extensions',
  '--disable-gpu',
  // The browser refuses to run its sandbox for root.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ...systemFlags(),
]
