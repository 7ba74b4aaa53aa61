/**
 * The pictures of a document that leaves this machine. It may be a stranger's: what it calls a picture can be any file
 * of the user, a page that only this machine reaches, or without an end. Every export has its pictures from here.
 */
import { constants } from 'node:fs'
import { open, realpath } from 'node:fs/promises'
import { isAbsolute, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { escape as escapeHtml } from 'es-toolkit'
import { fetchOutside, readDrawing, type Win } from 'runtime'
import { t } from '../i18n'
import { push } from '../ipc'
import { sizeOfPicture } from './sizeOfPicture'

export interface Picture {
  data: Buffer
  type: string
}

/** One that holds it. */
export const addressOf = ({ data, type }: Picture): string => `data:${type};base64,${data.toString('base64')}`

/** Why one stays behind. */
type Refusal = 'missing' | 'refused'

/** Bytes. Photos and plans stay far below. */
const MOST = 200 * 1024 * 1024
/** Some pictures of a few bytes fill the memory once they are unpacked. Large ones of paper or people have more. */
const MOST_PIXELS = 50_000_000
const MOST_PIXELS_OF_BYTE = 500
/** Milliseconds after which an export no longer waits for servers. */
const PATIENCE = 20_000

interface PictureOptions {
  /** Where the document lies. */
  folder?: string
  /** The format takes PDFs for pictures. Those beside the text may go along. */
  takesPdf?: boolean
}

/** Looks for the pictures of one export, and tells which it has left out. */
export class PictureFinder {
  readonly #patience = AbortSignal.timeout(PATIENCE)
  readonly #ofWeb = new Map<string, Promise<Buffer>>()
  readonly #leftOut = new Map<string, Refusal>()

  constructor(
    private readonly win: Win,
    private readonly options: PictureOptions = {},
  ) {}

  async find(address: string): Promise<Picture | Refusal> {
    const found = await this.#look(address)
    if (typeof found === 'string') this.leaveOut(address, found)
    return found
  }

  leaveOut(address: string, refusal: Refusal): void {
    this.#leftOut.set(address, refusal)
  }

  /** Of the page itself, or of a server that the user has chosen. */
  readOwn(address: string): Promise<Buffer> {
    return readAnswer(address, /^data:/i.test(address) ? undefined : this.#patience)
  }

  /** The document goes out all the same. */
  tell(): void {
    const problems = [...this.#leftOut].map(([address, refusal]) => {
      const reason = t(refusal === 'missing' ? 'dialog.fileNotFound' : 'dialog.imageNotLoaded')
      return `${reason}: ${escapeHtml(nameOf(address))}`
    })
    if (problems.length === 0) return
    const message = [...new Set(problems)].join('<br>')
    push(this.win, 'ov::show-notification', { title: t('dialog.exportWarning'), type: 'warning', message })
  }

  async #look(address: string): Promise<Picture | Refusal> {
    const { folder, takesPdf } = this.options
    const found = await this.#read(address)
    if (typeof found === 'string') return found
    const { data, path } = found
    const { width = 0, height = 0 } = sizeOfPicture(data) ?? {}
    if (width * height > Math.max(MOST_PIXELS, data.length * MOST_PIXELS_OF_BYTE)) return 'refused'
    const type = typeOfPicture(data)
    if (type) return type === 'image/svg+xml' && (await this.#isEndless(data)) ? 'refused' : { data, type }
    const isPdf = takesPdf && data.toString('latin1', 0, 4) === '%PDF'
    return isPdf && folder && path && (await isWithin(folder, path)) ? { data, type: 'application/pdf' } : 'refused'
  }

  /** Nobody is held up by it once the window has closed. */
  #isEndless(data: Buffer): Promise<boolean> {
    return this.win.isEndlessDrawing(readDrawing(data)).catch(() => false)
  }

  async #read(address: string): Promise<{ data: Buffer; path?: string } | Refusal> {
    try {
      if (/^data:/i.test(address)) return { data: await readAnswer(address) }
      if (/^https?:/i.test(address)) return { data: await this.#readOfWeb(address) }
    } catch {
      return 'missing'
    }
    let refusal: Refusal = 'missing'
    for (const path of pathsOf(address, this.options.folder)) {
      const data = await readWhole(path)
      if (typeof data !== 'string') return { data, path }
      if (data === 'refused') refusal = data
    }
    return refusal
  }

  /** A document that is printed twice waits once. */
  #readOfWeb(address: string): Promise<Buffer> {
    const known = this.#ofWeb.get(address) ?? fetchOutside(address, MOST, this.#patience)
    this.#ofWeb.set(address, known)
    return known
  }
}

const readAnswer = async (address: string, signal?: AbortSignal): Promise<Buffer> =>
  Buffer.from(await (await fetch(address, { signal })).arrayBuffer())

/** A picture may stand in its address, and so do the signs of a formula that is to become one. */
function nameOf(address: string): string {
  const path = /^file:/i.test(address) && orNothing(() => fileURLToPath(address))
  const name = path || address.replace(/^data:application\/x-tex,(?:\\displaystyle\s*)?/, '')
  return name.length > 100 ? `${name.slice(0, 60)}…` : name
}

/** What an address may mean: some write the name of a file as it is, others with escapes. */
function pathsOf(address: string, folder?: string): string[] {
  const names = /^[a-z][a-z\d+.-]+:/i.test(address)
    ? [orNothing(() => fileURLToPath(address))]
    : [orNothing(() => decodeURIComponent(address.replace(/[?#].*/s, ''))), address]
  return names
    .filter((name) => name !== '' && (folder || isAbsolute(name)))
    .map((name) => (folder ? resolve(folder, name) : name))
    .filter((path) => !/^[\\/]{2}/.test(path))
}

function orNothing(read: () => string): string {
  try {
    return read()
  } catch {
    return ''
  }
}

/** Only of plain files: devices and pipes have no end, and to open one may wait for ever. */
async function readWhole(path: string): Promise<Buffer | Refusal> {
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)).catch(() => undefined)
  if (!file) return 'missing'
  try {
    const status = await file.stat()
    return status.isFile() && status.size <= MOST ? await file.readFile() : 'refused'
  } catch {
    return 'refused'
  } finally {
    await file.close()
  }
}

async function isWithin(folder: string, path: string): Promise<boolean> {
  const [outer, inner] = await Promise.all([realpath(folder), realpath(path)])
  return inner.startsWith(outer + sep)
}

/** The first bytes of pictures, as hexadecimal numbers. */
const BEGINNINGS: ReadonlyArray<readonly [type: string, beginning: RegExp]> = [
  ['image/png', /^89504e47/],
  ['image/jpeg', /^ffd8ff/],
  ['image/gif', /^47494638/],
  ['image/webp', /^52494646.{8}57454250/],
  ['image/avif', /^.{8}66747970(?:61|68|6d)(?:65|69|73|76)/],
  ['image/bmp', /^424d.{8}00000000/],
  ['image/x-icon', /^00000100/],
  ['image/tiff', /^(?:49492a00|4d4d002a)/],
  ['image/x-wmf', /^d7cdc69a/],
  ['image/x-emf', /^01000000.{72}20454d46/],
]

/** Undefined for what is none. */
export function typeOfPicture(data: Buffer): string | undefined {
  const start = data.toString('hex', 0, 64)
  const [type] = BEGINNINGS.find(([, beginning]) => beginning.test(start)) ?? []
  return type ?? (isDrawing(readDrawing(data)) ? 'image/svg+xml' : undefined)
}

const BEFORE_ROOT = [/\s+/y, /<\?.*?\?>/sy, /<!--.*?-->/sy, /<!DOCTYPE[^[>]*(?:\[.*?\]\s*)?>/isy]

/** By its first element: a page or a letter may hold a drawing, too. */
function isDrawing(text: string): boolean {
  let at = 0
  const skip = (part: RegExp): boolean => {
    part.lastIndex = at
    const isThere = part.test(text)
    if (isThere) at = part.lastIndex
    return isThere
  }
  while (BEFORE_ROOT.some(skip));
  return /^<(?:[\w.-]+:)?svg[\s/>]/.test(text.slice(at, at + 100))
}
