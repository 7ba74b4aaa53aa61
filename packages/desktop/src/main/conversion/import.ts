import { basename } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import { openFileOrFolder, openMarkdown, tellRefused } from '../documents/open'
import { normalizeMarkdownPath } from '../filesystem'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { tellFailure } from '../tellFailure'
import { readForeignText } from './foreignText'
import { hasPandoc, noticePandocNotFound } from './pandoc'

const PANDOC_EXTENSIONS = 'html docx odt latex tex ltx rst rest org wiki dokuwiki textile opml epub'.split(' ')
/** Milliseconds after which a user wonders whether anything is happening. */
const PATIENCE = 1000

export async function importFile(win: Win): Promise<void> {
  if (!hasPandoc()) {
    noticePandocNotFound(win)
    return
  }
  const [path] = await runtime.dialog.open(win, {
    filters: [{ name: t('dialog.allFiles'), extensions: PANDOC_EXTENSIONS }],
  })
  if (path) await openPandocFile(win, path)
}

/** Converts one file to Markdown and opens the text as a new document. */
async function openPandocFile(win: Win, path: string): Promise<void> {
  const tellWork = () =>
    push(win, 'ov::show-notification', {
      title: `${t('menu.file.import')} …`,
      type: 'info',
      message: escapeHtml(basename(path)),
      time: 5000,
    })
  const patience = setTimeout(tellWork, PATIENCE)
  try {
    openMarkdown(win, await readForeignText(path))
  } catch (error) {
    log.error('Error while converting file:', error)
    tellFailure(win, t('dialog.importWarning'), error)
  } finally {
    clearTimeout(patience)
  }
}

/**
 * Opens the documents and folders up to the first file of another format; that one is imported, the rest is left. Where
 * there is nothing to open, whoever dropped it is told.
 */
export async function openDropped(win: Win, paths: string[]): Promise<void> {
  const isOpenable = (path: string) => normalizeMarkdownPath(path) !== null
  for (const path of paths) {
    if (isOpenable(path)) openFileOrFolder(win, path)
    else if (PANDOC_EXTENSIONS.some((extension) => path.endsWith(extension))) {
      if (hasPandoc()) await openPandocFile(win, path)
      else noticePandocNotFound(win)
      return
    }
  }
  if (paths.length === 0 || paths.some(isOpenable)) return
  tellRefused(win, paths)
}
