/** Tells the pages of changes that other programs make to their documents and folders. */
import { existsSync, type Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { watch } from 'chokidar'
import type { Win } from 'runtime'
import type { Preferences } from '../../common/preferences'
import type { LineEnding, RawDocument, WatcherChange } from '../../common/records'
import { processFlags } from '../environment'
import { loadMarkdownFile } from '../filesystem'
import type { FileStamp } from '../filesystem/replaceFile'
import { Turns } from '../filesystem/turns'
import { getWrittenStamp } from '../filesystem/writeFile'
import { push } from '../ipc'
import { log } from '../logger'
import { createExclusions } from './exclusions'
import { type FolderEvent, FolderWatch } from './folderWatch'

/** An open document is read again only when its size has been the same for this long, in milliseconds. */
const WATCHER_STABILITY_THRESHOLD = 1000
const WATCHER_STABILITY_POLL_INTERVAL = 150
/** The time in which a program that replaces a file has put the new one in its place. */
const REPLACEMENT_DELAY = 150

/** What the watcher reads of the preferences. */
export interface WatcherPreferences {
  getPreferredEol(): LineEnding
  getItem<Key extends keyof Preferences>(key: Key): Preferences[Key]
}

type WatchType = 'file' | 'dir'

interface WatchEntry {
  win: Win
  pathname: string
  type: WatchType
  started: number
  /** The first report of a folder is complete. */
  isScanned: boolean
  isDisposed: boolean
  close: () => void
}

/** What the watch of a file or a folder tells. */
interface Follower {
  report(event: FolderEvent, path: string): void
  failed(error: unknown): void
}

const trace = (event: string, path: string): void => {
  if (processFlags.ORVELLA_DEBUG_VERBOSE >= 3) console.log('watcher: ', event, path)
}

export class Watcher {
  private readonly entries = new Set<WatchEntry>()
  /** How each window last left its documents on disk. */
  private readonly saved = new Map<number, Map<string, FileStamp>>()
  /** Reports of one path keep the order of its changes, however long the file takes to read. */
  private readonly turns = new Turns()

  constructor(private readonly preferences: WatcherPreferences) {}

  /** Returns the way to stop this watch. */
  watch(win: Win, pathname: string, type: WatchType = 'dir'): () => void {
    const entry: WatchEntry = {
      win,
      pathname,
      type,
      started: Date.now(),
      isScanned: type === 'file',
      isDisposed: false,
      close: () => {
        entry.isDisposed = true
        this.entries.delete(entry)
        stop()
      },
    }
    const follower = this.createFollower(entry)
    const stop = type === 'file' ? this.watchFile(pathname, follower) : this.watchFolder(entry, follower)
    this.entries.add(entry)
    return entry.close
  }

  private createFollower(entry: WatchEntry): Follower {
    let hasReachedLimit = false
    return {
      report: (event, path) => {
        const { isScanned } = entry
        this.turns
          .take([path], async () => {
            if (!entry.isDisposed) await this.tell(entry, event, path, isScanned)
          })
          .catch((error) => log.error('Error while watching files:', error))
      },
      failed: (error) => {
        if (!(error instanceof Error && 'code' in error && error.code === 'ENOSPC')) {
          log.error('Error while watching files:', error)
          return
        }
        if (hasReachedLimit) return
        hasReachedLimit = true
        log.warn('inotify limit reached: Too many file descriptors are opened.')
        push(entry.win, 'ov::show-notification', {
          title: 'inotify limit reached',
          type: 'warning',
          message: 'Cannot watch all files and file changes because too many file descriptors are opened.',
        })
      },
    }
  }

  private watchFile(pathname: string, { report, failed }: Follower): () => void {
    const watcher = watch(pathname, {
      ignored: this.createExclusions(pathname),
      ignoreInitial: true,
      persistent: true,
      ignorePermissionErrors: true,
      depth: process.platform === 'darwin' ? 1 : 0,
      awaitWriteFinish: {
        stabilityThreshold: WATCHER_STABILITY_THRESHOLD,
        pollInterval: WATCHER_STABILITY_POLL_INTERVAL,
      },
      usePolling: this.usesPolling(),
    })
    let replaced: NodeJS.Timeout | undefined
    watcher
      .on('add', (path) => report('add', path))
      .on('change', (path) => report('change', path))
      .on('unlink', (path) => report('unlink', path))
      .on('error', failed)
      .on('raw', (event, path) => {
        trace(event, path)
        if (process.platform !== 'linux' || event !== 'rename') return
        // The system watches the file that was there, not its name: two watches of one document
        // would both go on watching the file that another program has replaced.
        clearTimeout(replaced)
        replaced = setTimeout(() => {
          if (existsSync(pathname)) watcher.unwatch(pathname).add(pathname)
        }, REPLACEMENT_DELAY)
      })
    return () => {
      clearTimeout(replaced)
      watcher.close().catch(failed)
    }
  }

  private watchFolder(entry: WatchEntry, { report, failed }: Follower): () => void {
    const watcher = new FolderWatch(entry.pathname, {
      isIgnored: this.createExclusions(entry.pathname),
      usePolling: this.usesPolling(),
      report,
      ready: () => {
        entry.isScanned = true
      },
      failed,
      noticed: trace,
    })
    return () => watcher.close()
  }

  private usesPolling(): boolean {
    return process.platform === 'darwin' || this.preferences.getItem('watcherUsePolling')
  }

  private createExclusions(pathname: string) {
    return createExclusions(pathname, () => this.preferences.getItem('treePathExcludePatterns'))
  }

  /** A window may watch one path more than once: this ends the first of the watches. */
  unwatch(win: Win, pathname: string, type: WatchType = 'dir'): void {
    for (const entry of this.entries)
      if (entry.win === win && entry.pathname === pathname && entry.type === type) {
        entry.close()
        return
      }
  }

  unwatchByWindowId(windowId: number): void {
    this.saved.delete(windowId)
    for (const entry of this.entries) if (entry.win.id === windowId) entry.close()
  }

  close(): void {
    this.saved.clear()
    for (const entry of this.entries) entry.close()
  }

  /**
   * The window has just saved this document. Whatever is reported of the file while it is as that save
   * left it is the echo of the save; any later change is another program's, however soon it comes.
   */
  ignoreChangedEvent(windowId: number, pathname: string): void {
    const stamp = getWrittenStamp(pathname)
    if (!stamp) return
    const saved = this.saved.get(windowId) ?? new Map<string, FileStamp>()
    this.saved.set(windowId, saved.set(pathname, stamp))
  }

  private async tell(entry: WatchEntry, event: FolderEvent, path: string, isScanned: boolean): Promise<void> {
    if (event === 'add') await this.add(entry, path, isScanned)
    else if (event === 'change') await this.change(entry, path)
    else if (event === 'addDir') this.addDir(entry, path)
    else this.send(entry, { type: event, change: { pathname: path } })
  }

  private isEcho({ type, win }: WatchEntry, pathname: string, stats: Stats): boolean {
    const stamp = type === 'file' ? this.saved.get(win.id)?.get(pathname) : undefined
    return stamp?.ino === stats.ino && stamp.size === stats.size && stamp.mtimeMs === stats.mtimeMs
  }

  private load(pathname: string): Promise<RawDocument> {
    const { preferences } = this
    return loadMarkdownFile(
      pathname,
      preferences.getPreferredEol(),
      preferences.getItem('autoGuessEncoding'),
      preferences.getItem('trimTrailingNewline'),
      preferences.getItem('autoNormalizeLineEndings'),
    )
  }

  private async add(entry: WatchEntry, pathname: string, isScanned: boolean): Promise<void> {
    const stats = await stat(pathname).catch(() => undefined)
    if (!stats || this.isEcho(entry, pathname, stats)) return
    // The tree needs the text of new files only, and a folder may hold thousands of old ones.
    const isNew = isScanned || stats.ctimeMs >= entry.started
    let data: RawDocument | undefined
    try {
      if (entry.type === 'file' || isNew) data = await this.load(pathname)
    } catch (error) {
      if (entry.type === 'file') return this.reportFailure(entry, error)
    }
    this.send(entry, {
      type: 'add',
      change: {
        pathname,
        name: basename(pathname),
        isFile: true,
        isDirectory: false,
        birthTime: stats.birthtimeMs,
        mtimeMs: stats.mtimeMs,
        isMarkdown: true,
        ...(data && { data }),
      },
    })
  }

  private async change(entry: WatchEntry, pathname: string): Promise<void> {
    try {
      const stats = await stat(pathname)
      if (this.isEcho(entry, pathname, stats)) return
      const data = entry.type === 'file' ? await this.load(pathname) : undefined
      this.send(entry, { type: 'change', change: { pathname, mtimeMs: stats.mtimeMs, ...(data && { data }) } })
    } catch (error) {
      if (entry.type === 'file') this.reportFailure(entry, error)
    }
  }

  private addDir(entry: WatchEntry, pathname: string): void {
    this.send(entry, {
      type: 'addDir',
      change: {
        pathname,
        name: basename(pathname),
        isCollapsed: true,
        isDirectory: true,
        isFile: false,
        isMarkdown: false,
        folders: [],
        files: [],
      },
    })
  }

  private send({ win, type, isDisposed }: WatchEntry, change: WatcherChange): void {
    if (!isDisposed) push(win, type === 'file' ? 'ov::update-file' : 'ov::update-object-tree', change)
  }

  private reportFailure({ win, isDisposed }: WatchEntry, error: unknown): void {
    // A file that has gone meanwhile is reported as removed.
    if (isDisposed || !(error instanceof Error) || ('code' in error && error.code === 'ENOENT')) return
    push(win, 'ov::show-notification', { title: 'Watcher I/O error', type: 'error', message: error.message })
  }
}
