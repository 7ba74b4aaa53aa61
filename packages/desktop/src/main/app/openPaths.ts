/** In which windows the paths of a launch open. */
import { resolve } from 'node:path'
import { maxBy, partition } from 'es-toolkit'
import { app } from '../application'
import { tellRefused } from '../documents/open'
import { isChildOfDirectory, normalizeMarkdownPath, type OpenPathInfo } from '../filesystem'
import type { EditorWindow } from '../windows/editor'

/** Options that nobody knows stand among the paths. */
const pathsOf = (args: string[], cwd: string): string[] =>
  args.filter((path) => path !== '' && !path.startsWith('--')).map((path) => resolve(cwd, path))

/** Folders and Markdown files. */
export const findOpenable = (args: string[], cwd = process.cwd()): OpenPathInfo[] =>
  pathsOf(args, cwd).flatMap((path) => normalizeMarkdownPath(path) ?? [])

export function tellNotOpened(
  args: string[],
  cwd = process.cwd(),
  win = app.windowManager.activeEditor?.nativeWindow,
): void {
  const refused = pathsOf(args, cwd).filter((path) => normalizeMarkdownPath(path) === null)
  if (refused.length === 0) return
  console.error(`Not found, or no Markdown document: ${refused.join(', ')}`)
  if (win) tellRefused(win, refused)
}

/** What is open already is brought to the front. */
export async function openPaths(given: OpenPathInfo[], inOneNewWindow = false): Promise<void> {
  const { windowManager, preferences } = app
  const isAlone = preferences.getItem('openFilesInNewWindow')
  const pathsIn = (some: OpenPathInfo[]) => [...new Set(some.map(({ path }) => path))]
  let files = pathsIn(given.filter(({ isDir }) => !isDir))
  const folders = pathsIn(given.filter(({ isDir }) => isDir)).filter((folder) => !windowManager.showFolder(folder))
  if (inOneNewWindow || isAlone) files = files.filter((file) => !windowManager.showOpen(file))
  if (inOneNewWindow) {
    if (given.length === 0 || files.length + folders.length > 0) await openWindow(files, folders[0])
    return
  }
  // The first windows: a folder that holds one of the files takes them all.
  const owner = windowManager.activeEditor
    ? undefined
    : (folders.find((folder) => files.some((file) => isChildOfDirectory(folder, file))) ?? folders[0])
  const projects = folders.map((folder): [string, string[]] => {
    const isIn = (file: string) => (owner ? folder === owner : isChildOfDirectory(folder, file))
    const [own, others] = isAlone ? [[], files] : partition(files, isIn)
    files = others
    return [folder, own]
  })
  if (isAlone) for (const file of files) await openWindow([file])
  else await openInBestWindows(files)
  for (const [folder, own] of projects) await openWindow(own, folder)
}

const openWindow = (files: string[], folder?: string): Promise<EditorWindow> =>
  app.createEditorWindow((editor) => {
    if (folder) editor.openFolder(folder)
    editor.openTabsFromPaths(files)
  })

/** A file that is open already belongs to the window that shows it, and one that fits nowhere to the active one. */
async function openInBestWindows(files: string[]): Promise<void> {
  const editors = app.windowManager.getEditors()
  const byWindow = new Map<EditorWindow | undefined, string[]>()
  for (const file of files) {
    const owner = editors.find((editor) => editor.holds(file))
    const nearest = maxBy(editors, (editor) => editor.nearness(file))
    const best = owner ?? (nearest?.nearness(file) ? nearest : app.windowManager.activeEditor)
    byWindow.set(best, [...(byWindow.get(best) ?? []), file])
  }
  for (const [editor, paths] of byWindow) {
    editor?.openTabsFromPaths(paths)
    if (editor) editor.bringToFront()
    else await openWindow(paths)
  }
}
