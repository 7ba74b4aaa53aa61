/** Turns documents of other formats into such as are written here. */
import { copyFile, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import { app } from '../application'
import { convertLineEndings } from '../filesystem'
import { log } from '../logger'
import importFilter from './filters/import.lua?raw'
import { readableArchive } from './foreignArchive'
import { readableLatex } from './foreignLatex'
import { readablePage } from './foreignPage'
import { pandocToMarkdown } from './pandoc'
import { quote } from './pandocFilter'
import { sizeOfPicture } from './sizeOfPicture'
import { makeWorkFolder } from './workFolder'

/**
 * Pandoc's own Markdown has tables drawn with blanks, attributes and boxes that no other program reads, writes dashes and
 * quotes as plain ones, breaks lines after 72 characters, and asks for others by a backslash, which shows here.
 */
const DIALECT = [
  'markdown-smart-simple_tables-multiline_tables-grid_tables-table_captions-line_blocks-fancy_lists-example_lists',
  '-escaped_line_breaks-definition_lists-implicit_figures-citations-superscript-subscript-raw_tex-raw_attribute-header_attributes',
  '-link_attributes-fenced_code_attributes-inline_code_attributes-bracketed_spans-native_spans-fenced_divs-native_divs',
].join('')
/** Pandoc takes a file whose ending it does not know for Markdown, and formulas of pages for words. */
const READERS: Readonly<Record<string, string>> = { '.rest': 'rst', '.html': 'html+tex_math_single_backslash' }

const READABLE: Readonly<Record<string, (text: string) => string | null>> = {
  '.html': readablePage,
  '.latex': readableLatex,
  '.ltx': readableLatex,
  '.tex': readableLatex,
}

/** Bytes of pictures that a text can hold without becoming slow. */
const MOST_WITHIN = 8_000_000
/** How often a file can hold its own size in pictures, and the bytes that nobody minds. Photos hardly shrink in it. */
const MOST_TIMES = 50
const HARMLESS = 50_000_000

/** Fails with pandoc's own words. */
export async function readForeignText(path: string): Promise<string> {
  const folder = await makeWorkFolder()
  try {
    const filter = join(folder, 'import.lua')
    await writeFile(filter, `local SOURCE = ${quote(path)}\n${importFilter}`)
    const input = await prepare(path, folder)
    const reader = READERS[extname(path)]
    const args = ['-t', DIALECT, '--wrap=none', '--preserve-tabs', ...(reader ? ['-f', reader] : [])]
    const markdown = await pandocToMarkdown(input, ...args, '--lua-filter', filter).catch((error) => {
      // Some are built without the language of filters.
      if (!/\bfilter/i.test(String(error))) throw error
      log.warn('Imported without the filter:', error)
      return pandocToMarkdown(path, ...args)
    })
    return await insertPictures(convertLineEndings(markdown, 'lf'), folder, (await stat(path)).size)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The file, or a copy of which pandoc understands more. */
async function prepare(path: string, folder: string): Promise<string> {
  try {
    const read = READABLE[extname(path)]
    // Its signs can be those of any language: they stay the bytes that they are.
    const readable = read ? read(await readFile(path, 'latin1')) : await readableArchive(path)
    if (!readable) return path
    const copy = join(folder, `document${extname(path)}`)
    await writeFile(copy, readable, 'latin1')
    return copy
  } catch (error) {
    // Pandoc says why it cannot be read.
    log.warn(`"${path}" is imported as it is:`, error)
    return path
  }
}

/** The filter has put the pictures of the file into its own folder, and names them after both. */
async function insertPictures(markdown: string, folder: string, fileSize: number): Promise<string> {
  const names = (await readdir(folder)).filter((name) => /^\d+\./.test(name))
  const addresses = await findAddresses(folder, names, fileSize)
  const [start = '', ...parts] = (await writeSizes(markdown, folder)).split(`${basename(folder)}:`)
  return start + parts.map((part) => part.replace(/^\d+\.[\w+.-]+/, (name) => addresses.get(name) ?? name)).join('')
}

const SIZED =
  /!\[((?:[^\]\\]|\\.)*)\]\(([^)\s]+)(?: "((?:[^"\\]|\\.)*)")?\)\uFDD0size:([\d.%]+),[\d.%]*\uFDD1|\uFDD0size:[\d.,%]*\uFDD1/g
/** Pixels that fill a sheet: the picture was only made to fit. */
const SHEET = { width: 540, height: 700 }

/** Programs disagree on how many pixels an inch has in a picture that does not tell. */
const DENSITIES = [1, 96 / 72]

/** Pictures that somebody has made smaller or larger. Markdown has no size for them, but tags do. */
async function writeSizes(markdown: string, folder: string): Promise<string> {
  const sizes = new Map<string, number>()
  for (const name of (await readdir(folder)).filter((name) => /^\d+\./.test(name)))
    sizes.set(`${basename(folder)}:${name}`, sizeOfPicture(await readFile(join(folder, name)))?.width ?? 0)
  const read = (text = '') => escapeHtml(text.replace(/\\(.)/g, '$1'))
  return markdown.replace(SIZED, (found, alt, address, title, width) => {
    if (address === undefined) return ''
    const [image = ''] = found.split('\uFDD0')
    const own = sizes.get(address)
    const shown = Number(width)
    const [, height = ''] = /,([\d.]*)\uFDD1$/.exec(found) ?? []
    const isFitted = own !== undefined && own > shown && (shown >= SHEET.width || Number(height) >= SHEET.height)
    const isWhole = own !== undefined && DENSITIES.some((density) => Math.abs(own * density - shown) <= 2)
    if (own === 0 || isFitted || isWhole) return image
    return `<img alt="${read(alt)}" src="${address}"${title ? ` title="${read(title)}"` : ''} width="${width}" />`
  })
}

async function findAddresses(folder: string, names: string[], fileSize: number): Promise<Map<string, string>> {
  const sizes = await Promise.all(names.map(async (name) => (await stat(join(folder, name))).size))
  const size = sizes.reduce((sum, size) => sum + size, 0)
  if (size > Math.max(HARMLESS, MOST_TIMES * fileSize)) throw new Error('Its pictures would fill the disk.')
  const isLarge = size > MOST_WITHIN
  const home = join(app.dataCenter.getItem('imageFolderPath'), basename(folder))
  if (isLarge) await mkdir(home, { recursive: true })
  const addresses = new Map<string, string>()
  for (const name of names) {
    if (isLarge) {
      await copyFile(join(folder, name), join(home, name))
      addresses.set(name, encodePath(join(home, name)))
    } else {
      const type = name.slice(name.indexOf('.') + 1)
      addresses.set(name, `data:image/${type};base64,${await readFile(join(folder, name), 'base64')}`)
    }
  }
  return addresses
}

/** As it can stand in Markdown and in HTML. */
const encodePath = (path: string): string =>
  path.replace(/[%?#\s()<>"]/g, (char) => `%${char.charCodeAt(0).toString(16).padStart(2, '0')}`)
