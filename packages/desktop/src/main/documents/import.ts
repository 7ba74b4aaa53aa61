import { extname, join } from 'node:path'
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
const AS_WRITTEN_HERE = ['-t', DIALECT, '--wrap=none', '--lua-filter', join(staticFolder, 'import.lua')]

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
    const reader = READERS[extname(path)]
    const markdown = await pandoc(path, 'markdown', ...AS_WRITTEN_HERE, ...(reader ? ['-f', reader] : []))()
    emitInternal('app-open-markdown-by-id', win.id, convertLineEndings(markdown, 'lf'))
  } catch (error) {
    log.error('Error while converting file:', error)
    const message = error instanceof Error ? error.message : String(error)
    push(win, 'ov::show-notification', { title: t('dialog.importWarning'), type: 'error', message })
  }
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
