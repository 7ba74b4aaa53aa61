/** Opens what a menu, a link or a dialog names, in the window that asks or in one of its own. */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { escape as escapeHtml, partition } from 'es-toolkit'
import type { Win } from 'runtime'
import { hasMarkdownExtension, MARKDOWN_EXTENSIONS } from '../../common/filesystem'
import type { TabOptions } from '../../common/records'
import { app } from '../application'
import { isDirectory, isFile, isMarkdownFile, normalizeAndResolvePath } from '../filesystem'
import { t } from '../i18n'
import { push } from '../ipc'
import { runtime } from '../runtime'
import type { EditorWindow } from '../windows/editor'

/** What is a document opens in a new window when the user prefers that. */
function openIn(win: Win, open: (editor: EditorWindow) => void): void {
  // A window without an editor can still cause a new one to open, but when the preference is off,
  // nothing happens for it.
  const editor = app.windowManager.getEditor(win)
  if (app.preferences.getItem('openFilesInNewWindow')) void app.openEditorWindow(open)
  else if (editor) open(editor)
}

export const openMarkdown = (win: Win, markdown: string): void =>
  openIn(win, (editor) => editor.openUntitledTab(true, markdown))

function openDocument(win: Win, path: string, options: TabOptions = {}): void {
  // `showOpen` is asked before any window is chosen, so that a document that is already open does
  // not get a second tab, whatever the preference says.
  if (!app.windowManager.showOpen(path, options)) openIn(win, (editor) => editor.openTab(path, options))
}

/**
 * A window without an editor cannot take the folder, so a new one opens for it even when this
 * window was meant.
 */
function openInSideBar(win: Win, path: string, isForThisWindow: boolean): void {
  const editor = app.windowManager.getEditor(win)
  if (editor && isForThisWindow) editor.openFolder(path)
  else void app.openEditorWindow((opened) => opened.openFolder(path))
}

export async function openFile(win: Win): Promise<void> {
  const filters = [{ name: t('dialog.markdownDocument'), extensions: [...MARKDOWN_EXTENSIONS] }]
  const chosen = await runtime.dialog.open(win, { multiple: true, filters })
  const [documents, refused] = partition(chosen, isMarkdownFile)
  if (refused.length > 0) tellRefused(win, refused)
  // The filter also acts: `showOpen` shows a document that is open already, and only the others
  // are left to be opened. Paths that resolve to nothing drop out before that.
  const closed = documents.map(normalizeAndResolvePath).filter((path) => path && !app.windowManager.showOpen(path))
  // One call for all of them: three chosen files share a single new window when the preference
  // asks for one.
  if (closed.length > 0) openIn(win, (editor) => editor.openTabsFromPaths(closed))
}

export async function openFolder(win: Win): Promise<void> {
  const [path] = await runtime.dialog.open(win, { directories: true })
  if (path) openFileOrFolder(win, path)
}

/** Says of each path why nothing opens. */
export function tellRefused(win: Win, paths: string[]): void {
  // Missing files get a notice of their own, so a mixed list leads to two.
  const [there, missing] = partition(paths, existsSync)
  if (missing.length > 0) tellMissing(win, missing.join(', '))
  if (there.length === 0) return
  const reasons = there.map((path) => {
    // The reasons are joined with `<br>` and shown as HTML, so a name with `<` in it must be
    // escaped.
    const name = escapeHtml(basename(path))
    // For a folder, or a file with the right extension, "not Markdown" would be no true reason;
    // only its name is shown.
    return hasMarkdownExtension(path) || isDirectory(path) ? name : t('dialog.notMarkdown', { name })
  })
  push(win, 'ov::show-notification', {
    title: t('dialog.cannotOpenTab'),
    type: 'error',
    message: reasons.join('<br>'),
  })
}

export function openFileOrFolder(win: Win, path: string, options?: TabOptions): void {
  const resolved = normalizeAndResolvePath(path)
  // The disk decides here, not the extension: any existing file opens as a document. Who wants
  // Markdown only must ask `isMarkdownFile` first, as `followLink` does.
  if (isFile(resolved)) openDocument(win, resolved, options)
  else if (isDirectory(resolved)) openInSideBar(win, resolved, !app.preferences.getItem('openFolderInNewWindow'))
  else {
    console.error(`[ERROR] Cannot open unknown file: "${path}"`)
    // Shows the path as it was given, since resolving may have left nothing to show.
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
  if (folder) openInSideBar(win, folder, true)
}
