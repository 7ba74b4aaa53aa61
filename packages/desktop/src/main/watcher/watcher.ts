/** Tells the pages what happens in the folders of their side bars. */
import type { Stats } from 'node:fs'
import { basename } from 'node:path'
import type { Win } from 'runtime'
import type { WatcherChange } from '../../common/records'
import { app } from '../application'
import { flags } from '../environment'
import { clearLeftover } from '../filesystem/replaceFile'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { createExclusions } from './exclusions'
import { type FolderEvent, FolderWatch } from './folderWatch'
import { openFilesOf } from './openFiles'
import { TreeReports } from './treeReports'

interface OpenFolder {
  reports: TreeReports
  watch: FolderWatch
}

function toChange(type: FolderEvent, pathname: string, stats?: Stats): WatcherChange {
  const name = basename(pathname)
  const { birthtimeMs: birthTime = 0, mtimeMs = 0 } = stats ?? {}
  if (type === 'add') {
    const isDocument = { isFile: true, isDirectory: false, isMarkdown: true } as const
    return { type, change: { pathname, name, ...isDocument, birthTime, mtimeMs } }
  }
  if (type === 'addDir') {
    const isFolder = { isCollapsed: true, isDirectory: true, isFile: false, isMarkdown: false } as const
    return { type, change: { pathname, name, ...isFolder, folders: [], files: [] } }
  }
  // What is neither an addition nor a change, such as `unlink`, carries only the path.
  return type === 'change' ? { type, change: { pathname, mtimeMs } } : { type, change: { pathname } }
}

/** Says once that the system follows no more files. */
function tellUnwatched(win: Win): (error: unknown) => void {
  // Lives as long as the returned function. `watch` asks for a new one each time, so a window that
  // opens another folder can be told again.
  let hasReachedLimit = false
  return (error) => {
    // ENOSPC is how Linux answers when no inotify watches are left. Three such errors give one
    // notification; three others give three log entries.
    if (!(error instanceof Error && 'code' in error && error.code === 'ENOSPC')) {
      log.error('Error while watching files:', error)
      return
    }
    if (hasReachedLimit) return
    hasReachedLimit = true
    log.warn('inotify limit reached: Too many file descriptors are opened.')
    push(win, 'ov::show-notification', {
      title: t('dialog.watchLimit'),
      type: 'warning',
      message: t('dialog.watchLimitDetail'),
    })
  }
}

export class Watcher {
  /** Each window shows one. */
  private readonly folders = new Map<Win, OpenFolder>()

  watch(win: Win, pathname: string): void {
    // The map holds one entry for a window. Setting a new one over it would leave the old watch
    // running with nothing left to close it.
    this.unwatch(win)
    const isExcluded = createExclusions(pathname, () => app.preferences.getItem('treePathExcludePatterns'))
    const reports = new TreeReports(win)
    const watch = new FolderWatch(pathname, {
      isIgnored: (path, entry) => {
        // Of a move from another disk that was killed.
        void clearLeftover(path)
        return isExcluded(path, entry)
      },
      usePolling: process.platform === 'darwin' || app.preferences.getItem('watcherUsePolling'),
      report: (event, path, stats) => {
        // An open file can go and come back between two looks at the disk, which are 500 ms apart.
        // Forgetting its digest and the window's own write makes even the same bytes count as
        // news.
        if (event === 'unlink') openFilesOf(win)?.expectReturn(path)
        reports.add(toChange(event, path, stats))
      },
      failed: tellUnwatched(win),
      noticed: (event, path) => {
        if (flags.verbosity >= 3) console.log('watcher: ', event, path)
      },
    })
    this.folders.set(win, { reports, watch })
  }

  unwatch(win: Win): void {
    const folder = this.folders.get(win)
    folder?.watch.close()
    // Changes still waiting for their bundle are dropped with the timer, so none of the old folder
    // arrives among those of the next.
    folder?.reports.stop()
    this.folders.delete(win)
  }

  close(): void {
    // A Map allows entries to be deleted while its keys are being walked.
    for (const win of this.folders.keys()) this.unwatch(win)
  }

  /** The patterns of what the trees leave out are others now. */
  async applyExclusions(): Promise<void> {
    // Rejects with the first refresh that fails; the others go on.
    await Promise.all(Array.from(this.folders.values(), ({ watch }) => watch.refresh()))
  }

  /** What lies behind a link is read when a window looks into it. */
  async unfold(win: Win, path: string): Promise<void> {
    await this.folders.get(win)?.watch.unfold(path)
  }
}
