import { copyFile, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, extname, join } from 'node:path'
import type { Win } from 'runtime'
import pandocFormats from '../../common/data/pandoc.json'
import { staticFolder } from '../environment'
import { convertLineEndings, isMarkdownFile } from '../filesystem'
import { t } from '../i18n'
import { emitInternal } from '../internalChannels'
import { push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { openFileOrFolder } from './open'
import { noticePandocNotFound, pandoc } from './pandoc'

const PANDOC_EXTENSIONS = pandocFormats.importExtensions

/**
 * Pandoc's own Markdown has tables drawn with blanks, attributes and boxes that no other program reads, writes dashes and
 * quotes as plain ones, and breaks lines after 72 characters.
 */
const DIALECT = [
  'markdown-smart-simple_tables-multiline_tables-grid_tables-table_captions-line_blocks-fancy_lists-example_lists',
  '-definition_lists-implicit_figures-citations-superscript-subscript-raw_tex-raw_attribute-header_attributes',
  '-link_attributes-fenced_code_attributes-inline_code_attributes-bracketed_spans-native_spans-fenced_divs-native_divs',
].join('')
/** Pandoc takes a file whose ending it does not know for Markdown. */
const READERS: Readonly<Record<string, string>> = { '.rest': 'rst' }

export async function importFile(win: Win | null | undefined): Promise<void> {
  if (!win) return
  if (!pandoc.exists()) {
    noticePandocNotFound(win)
    return
  }
  const [path] = await runtime.dialog.open(win, {
    filters: [{ name: t('dialog.allFiles'), extensions: PANDOC_EXTENSIONS }],
  })
  if (path) await openPandocFile(win, path)
}

/** Converts one file to Markdown and opens the text as a new document. */
export async function openPandocFile(win: Win, path: string): Promise<void> {
  try {
    emitInternal('app-open-markdown-by-id', win.id, await convert(path))
  } catch (error) {
    log.error('Error while converting file:', error)
    const message = error instanceof Error ? error.message : String(error)
    push(win, 'ov::show-notification', { title: t('dialog.importWarning'), type: 'error', message })
  }
}

async function convert(path: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'folivane-import-'))
  try {
    const filter = join(folder, 'import.lua')
    await copyFile(join(staticFolder, 'import.lua'), filter)
    const reader = READERS[extname(path)]
    const args = ['-t', DIALECT, '--wrap=none', ...(reader ? ['-f', reader] : [])]
    const markdown = await pandoc(path, 'markdown', ...args, '--lua-filter', filter)().catch((error) => {
      // Some are built without the language of filters.
      if (!/\bfilter/i.test(String(error))) throw error
      log.warn('Imported without the filter:', error)
      return pandoc(path, 'markdown', ...args)()
    })
    return await insertPictures(convertLineEndings(markdown, 'lf'), folder)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The filter has put the pictures of the file into its own folder, and names them after both. */
async function insertPictures(markdown: string, folder: string): Promise<string> {
  const parts = markdown.split(`${basename(folder)}:`)
  const pictures = parts.slice(1).map(async (part) => {
    const [name = '', type = ''] = /^\d+\.([\w+.-]+)/.exec(part) ?? []
    const data = await readFile(join(folder, name), 'base64')
    return `data:image/${type};base64,${data}${part.slice(name.length)}`
  })
  return parts[0] + (await Promise.all(pictures)).join('')
}

/** Opens the documents up to the first file of another format; that one is imported, the rest is left. */
export async function openDropped(win: Win, paths: string[]): Promise<void> {
  for (const path of paths) {
    if (isMarkdownFile(path)) openFileOrFolder(win, path)
    else if (PANDOC_EXTENSIONS.some((extension) => path.endsWith(extension))) {
      if (pandoc.exists()) await openPandocFile(win, path)
      else noticePandocNotFound(win)
      return
    }
  }
}
