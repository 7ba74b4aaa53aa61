/** Tells the pages what happens in the folders of their side bars. */
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Win } from 'runtime'
import type { RawDocument } from '../../common/records'
import { clearLeftover } from '../filesystem/replaceFile'
import { Turns } from '../filesystem/turns'
import { log } from '../logger'
import { createExclusions } from './exclusions'
import { type FolderEvent, FolderWatch } from './folderWatch'
import { openFilesOf } from './openFiles'
import { findExclusions, loadDocument, tellFailedWatch, traceWatch, usesPolling } from './preferences'
import { TreeReports } from './treeReports'

interface OpenFolder {
  win: Win
  pathname: string
  started: number
  /** The first report is complete. */
  isScanned: boolean
  isClosed: boolean
  reports: TreeReports
  watch: FolderWatch
}

export class Watcher {
  /** Each window shows one. */
  private readonly folders = new Map<Win, OpenFolder>()
  /** Reports of one path keep the order of its changes, however long the file takes to read. */
  private readonly turns = new Turns()

  watch(win: Win, pathname: string): void {
    this.unwatch(win)
    const isExcluded = createExclusions(pathname, findExclusions)
    const folder: OpenFolder = {
      win,
      pathname,
      started: Date.now(),
      isScanned: false,
      isClosed: false,
      reports: new TreeReports(win),
      watch: new FolderWatch(pathname, {
        isIgnored: (path, entry) => {
          // Of a move from another disk that was killed.
          void clearLeftover(path)
          return isExcluded(path, entry)
        },
        usePolling: usesPolling(),
        report: (event, path) => this.report(folder, event, path),
        ready: () => {
          folder.isScanned = true
        },
        failed: tellFailedWatch(win),
        noticed: traceWatch,
      }),
    }
    this.folders.set(win, folder)
  }

  unwatch(win: Win): void {
    const folder = this.folders.get(win)
    if (!folder) return
    folder.isClosed = true
    folder.reports.stop()
    folder.watch.close()
    this.folders.delete(win)
  }

  close(): void {
    for (const win of this.folders.keys()) this.unwatch(win)
  }

  /** The patterns of what the trees leave out are others now. */
  async applyExclusions(): Promise<void> {
    await Promise.all([...this.folders.values()].map((folder) => this.look(folder, () => folder.watch.refresh())))
  }

  /** What lies behind a link is read when a window looks into it. */
  async unfold(win: Win, path: string): Promise<void> {
    const folder = this.folders.get(win)
    if (folder) await this.look(folder, () => folder.watch.unfold(path))
  }

  /** What comes to light is no news, as little as what was there at the start. */
  private async look(folder: OpenFolder, read: () => Promise<void>): Promise<void> {
    const { isScanned } = folder
    folder.isScanned = false
    await read()
    folder.isScanned ||= isScanned
  }

  private report(folder: OpenFolder, event: FolderEvent, path: string): void {
    const { isScanned } = folder
    this.turns
      .take([path], async () => {
        if (!folder.isClosed) await this.tell(folder, event, path, isScanned)
      })
      .catch((error) => log.error('Error while watching files:', error))
  }

  private async tell(folder: OpenFolder, event: FolderEvent, pathname: string, isScanned: boolean): Promise<void> {
    const { reports } = folder
    const name = basename(pathname)
    if (event === 'add') await this.add(folder, pathname, isScanned)
    else if (event === 'change') {
      const { mtimeMs } = await stat(pathname)
      reports.add({ type: event, change: { pathname, mtimeMs } })
    } else if (event === 'addDir') {
      const isFolder = { isCollapsed: true, isDirectory: true, isFile: false, isMarkdown: false } as const
      reports.add({ type: event, change: { pathname, name, ...isFolder, folders: [], files: [] } })
    } else {
      if (event === 'unlink') openFilesOf(folder.win)?.expectReturn(pathname)
      reports.add({ type: event, change: { pathname } })
    }
  }

  private async add({ started, reports }: OpenFolder, pathname: string, isScanned: boolean): Promise<void> {
    const stats = await stat(pathname).catch(() => undefined)
    if (!stats) return
    // The tree needs the text of new files only, and a folder may hold thousands of old ones.
    const isNew = isScanned || stats.ctimeMs >= started
    const data: RawDocument | undefined = isNew ? await loadDocument(pathname).catch(() => undefined) : undefined
    const entry = { pathname, name: basename(pathname), isFile: true, isDirectory: false, isMarkdown: true } as const
    const { birthtimeMs: birthTime, mtimeMs } = stats
    reports.add({ type: 'add', change: { ...entry, birthTime, mtimeMs, ...(data && { data }) } })
  }
}
