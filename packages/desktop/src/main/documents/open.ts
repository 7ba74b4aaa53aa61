import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { escape as escapeHtml, partition } from 'es-toolkit'
import type { Win } from 'runtime'
import { hasMarkdownExtension, MARKDOWN_EXTENSIONS } from '../../common/filesystem'
import { isDirectory, isFile, normalizeAndResolvePath } from '../filesystem'
import { t } from '../i18n'
import { emitInternal } from '../internalChannels'
import { push } from '../ipc'
import { runtime } from '../runtime'

/** A menu command may come when no window is left; then there is nothing to do. */
type MaybeWin = Win | null | undefined

export async function openFile(win: MaybeWin): Promise<void> {
  if (!win) return
  const filters = [{ name: t('dialog.markdownDocument'), extensions: [...MARKDOWN_EXTENSIONS] }]
  const paths = await runtime.dialog.open(win, { multiple: true, filters })
  if (paths.length > 0) emitInternal('app-open-files-by-id', win.id, paths)
}

export async function openFolder(win: MaybeWin): Promise<void> {
  if (!win) return
  const [path] = await runtime.dialog.open(win, { directories: true })
  if (path) openFileOrFolder(win, path)
}

/** Says of each path why nothing opens. */
export function tellRefused(win: Win, paths: string[]): void {
  const [there, missing] = partition(paths, existsSync)
  if (missing.length > 0) tellMissing(win, missing.join(', '))
  if (there.length === 0) return
  const reasons = there.map((path) => {
    const name = escapeHtml(basename(path))
    return hasMarkdownExtension(path) || isDirectory(path) ? name : t('dialog.notMarkdown', { name })
  })
  push(win, 'ov::show-notification', {
    title: t('dialog.cannotOpenTab'),
    type: 'error',
    message: reasons.join('<br>'),
  })
}

export function openFileOrFolder(win: MaybeWin, path: string, anchor?: string): void {
  if (!win) return
  const resolved = normalizeAndResolvePath(path)
  if (isFile(resolved)) emitInternal('app-open-file-by-id', win.id, resolved, ...(anchor ? [anchor] : []))
  else if (isDirectory(resolved)) emitInternal('app-open-directory-by-id', win.id, resolved)
  else {
    console.error(`[ERROR] Cannot open unknown file: "${path}"`)
    tellMissing(win, path)
  }
}

/** Recent documents and the targets of links can have gone. */
export function tellMissing(win: Win, path: string): void {
  push(win, 'ov::show-notification', { title: t('dialog.fileNotFound'), type: 'error', message: escapeHtml(path) })
}

/** The chosen folder always replaces that of this window, whatever the preferences say of other folders. */
export async function openProject(win: Win): Promise<void> {
  const [path] = await runtime.dialog.open(win, { directories: true })
  const folder = path && normalizeAndResolvePath(path)
  if (folder) emitInternal('app-open-directory-by-id', win.id, folder, true)
}

export function newEditorWindow(): void {
  emitInternal('app-create-editor-window')
}
