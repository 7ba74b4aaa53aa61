/**
 * Finds, fetches and installs newer versions. An installer that has a release feed leaves a file beside the
 * application that names the feed's folder; there a small file for each system tells the newest version.
 */
import { createHash } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { chmod, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'

export interface Release {
  version: string
  /** Relative to the feed's folder, or a whole address. */
  file: string
  sha256: string
}

const PATIENCE = 30_000
const MOST_MOVES = 10
const LOCAL = new Set(['localhost', '127.0.0.1', '[::1]'])

function toAddress(path: string, base?: URL): URL {
  const address = new URL(path, base)
  // What arrives is run, so nobody on the way may have changed it. Only a feed of this machine leads to others here.
  const isLocal = LOCAL.has(address.hostname)
  if (isLocal ? base && !LOCAL.has(base.hostname) : address.protocol !== 'https:')
    throw new Error(`Updates do not come from ${address.origin}, which is not secure.`)
  return address
}

/** Each place that a server leads on to passes the same test. */
async function request(address: URL, signal?: AbortSignal, moves = 0): Promise<Response> {
  const response = await fetch(address, { signal, redirect: 'manual' })
  const location = response.headers.get('location')
  if (location && response.status >= 300 && response.status < 400) {
    if (moves === MOST_MOVES) throw new Error(`${address.href} only leads on.`)
    return request(toAddress(location, address), signal, moves + 1)
  }
  if (!response.ok) throw new Error(`${address.href} answers ${response.status} ${response.statusText}`.trim())
  return response
}

function readRelease(text: string): Release | null {
  try {
    const release = JSON.parse(text)
    return ['version', 'file', 'sha256'].every((name) => typeof release[name] === 'string') ? release : null
  } catch {
    // As where a network asks for a login first and answers everything with its own page.
    return null
  }
}

export class UpdateService {
  constructor(
    private readonly applicationFolder: string,
    private readonly version: string,
  ) {}

  private async readFeed(): Promise<URL> {
    const file = join(this.applicationFolder, 'app-update.yml')
    if (!existsSync(file)) throw new Error('This installation has no release feed.')
    const url = /^url:\s*['"]?([^\s'"]+)/m.exec(await readFile(file, 'utf8'))?.[1]
    if (!url) throw new Error('The release feed of this installation has no address.')
    return toAddress(`${url.replace(/\/$/, '')}/`)
  }

  /** Null when there is nothing newer. */
  async findRelease(): Promise<Release | null> {
    const address = new URL(`latest-${process.platform}.json`, await this.readFeed())
    const answer = await request(address, AbortSignal.timeout(PATIENCE))
    const release = readRelease(await answer.text())
    if (!release) throw new Error(`${address.href} names no release.`)
    return release.version.localeCompare(this.version, 'en', { numeric: true }) > 0 ? release : null
  }

  /** The file that was fetched: whole, and the one that the feed names. */
  async download({ file, sha256 }: Release): Promise<string> {
    const address = toAddress(file, await this.readFeed())
    // The application's own file is replaced in one step, which needs both in one place.
    const target = process.env.APPIMAGE ? `${process.env.APPIMAGE}.update` : join(tmpdir(), basename(address.pathname))
    const { body } = await request(address)
    if (!body) throw new Error(`${address.href} is empty.`)
    const hash = createHash('sha256')
    async function* measured(chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        hash.update(chunk)
        yield chunk
      }
    }
    try {
      await pipeline(measured(body), createWriteStream(target))
      if (hash.digest('hex') !== sha256.toLowerCase()) throw new Error('The update arrived damaged.')
      await chmod(target, 0o755)
      return target
    } catch (error) {
      await rm(target, { force: true })
      throw error
    }
  }
}
