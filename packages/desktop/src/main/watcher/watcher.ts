/** Tells the pages of changes that other programs make to their documents and folders. */

import { existsSync, type Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { type FSWatcher, watch } from 'chokidar'
import type { Win } from 'runtime'
import type { Preferences } from '../../common/preferences'
import type { LineEnding, RawDocument, WatcherChange } from '../../common/records'
import { processFlags } from '../environment'
import { loadMarkdownFile } from '../filesystem'
import { describeState, type FileStamp } from '../filesystem/fileStamp'
import { getReadStamp } from '../filesystem/markdown'
import { Turns } from '../filesystem/turns'
import { getWrittenStamp } from '../filesystem/writeFile'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { tellFailure } from '../tellFailure'
import { createExclusions } from './exclusions'
import { type FolderEvent, FolderWatch } from './folderWatch'
import { TreeReports } from './treeReports'

/** An open document is read again only when its size has been the same for this long, in milliseconds. */
const WATCHER_STABILITY_THRESHOLD = 1000
const WATCHER_STABILITY_POLL_INTERVAL = 150
/**
 * How often open documents are compared with the disk, in milliseconds. The watching library loses one now and then
 * that is replaced or removed time after time, and its tab would count as saved.
 */
const PATROL_INTERVAL = 2000
/** A save that the page sent before it heard of a change has arrived by then, in milliseconds; nobody decides sooner. */
const CROSSING_TIME = 1000
/** The time in which a program that replaces a file has put the new one in its place. */
const REPLACEMENT_DELAY = 150

/** What the watcher reads of the preferences. */
export interface WatcherPreferences {
  getPreferredEol(): LineEnding
  getItem<Key extends keyof Preferences>(key: Key): Preferences[Key]
}

/** Like no state of a file. */
const UNKNOWN = 'unknown'

type WatchType = 'file' | 'dir'

interface WatchEntry {
  win: Win
  pathname: string
  type: WatchType
  started: number
  /** The first report of a folder is complete. */
  isScanned: boolean
  isDisposed: boolean
  treeReports: TreeReports
  /** The document as it was last reported; empty without a file. */
  seen?: string
  /** Of the bytes that the page knows of. */
  digest?: string
  /** The file as the page knows it; what was seen since then may still be on its way there. */
  told?: FileStamp
  /** Another program has put there what cannot be read, and the page has not got it. */
  isUnread?: boolean
  /** When the page was told of that state. */
  toldAt?: number
  /** What a patrol has found instead. */
  suspected?: string
  /** Of a document. */
  library?: FSWatcher
  /** Of a folder. */
  folder?: FolderWatch
  close: () => void
}

/** Undefined without a file. Fails when the disk does not answer, which is no removal. */
const findFile = (path: string): Promise<Stats | undefined> =>
  stat(path).catch((error) => {
    if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error
    return undefined
  })

const describeFile = (path: string): Promise<string | undefined> =>
  findFile(path).then(
    (stats) => (stats ? describeState(stats) : ''),
    () => undefined,
  )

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
  private patrol: NodeJS.Timeout | undefined

  constructor(private readonly preferences: WatcherPreferences) {}

  /** Returns the way to stop this watch. */
  watch(win: Win, pathname: string, type: WatchType = 'dir', read?: FileStamp): () => void {
    const known = read ?? this.saved.get(win.id)?.get(pathname)
    const entry: WatchEntry = {
      // Whatever the file becomes after its text was read or written here is news, also before the watch began.
      ...(type === 'file' && known && { seen: describeState(known), digest: known.digest, told: known }),
      win,
      pathname,
      type,
      started: Date.now(),
      isScanned: type === 'file',
      isDisposed: false,
      treeReports: new TreeReports(win),
      close: () => {
        entry.isDisposed = true
        entry.treeReports.stop()
        this.entries.delete(entry)
        stop()
      },
    }
    const follower = this.createFollower(entry)
    const stop = type === 'file' ? this.watchFile(entry, follower) : this.watchFolder(entry, follower)
    this.entries.add(entry)
    if (type === 'file') {
      this.startPatrol()
      if (entry.seen === undefined) void describeFile(pathname).then((found) => (entry.seen ??= found))
    }
    return entry.close
  }

  private startPatrol(): void {
    this.patrol ??= setTimeout(async () => {
      const documents = [...this.entries].filter(({ type }) => type === 'file')
      for (const entry of documents) await this.lookAfter(entry)
      this.patrol = undefined
      if (documents.length > 0) this.startPatrol()
    }, PATROL_INTERVAL).unref()
  }

  /** What is found twice is at rest, and the library has had its time to report it. */
  private async lookAfter(entry: WatchEntry): Promise<void> {
    const found = await describeFile(entry.pathname)
    if (found === undefined || entry.isDisposed) return
    entry.seen ??= found
    const isMissed = found !== entry.seen && found === entry.suspected
    entry.suspected = found
    if (!isMissed) return
    const event = !found ? 'unlink' : entry.seen ? 'change' : 'add'
    entry.seen = found
    this.renew(entry.pathname)
    this.createFollower(entry).report(event, entry.pathname)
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
          title: t('dialog.watchLimit'),
          type: 'warning',
          message: t('dialog.watchLimitDetail'),
        })
      },
    }
  }

  private watchFile(entry: WatchEntry, { report, failed }: Follower): () => void {
    const { pathname } = entry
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
      // While a folder is held by a watch, Windows lets nobody rename those above it.
      usePolling: process.platform === 'win32' || this.usesPolling(),
    })
    entry.library = watcher
    let replaced: NodeJS.Timeout | undefined
    watcher
      .on('add', (path) => report('add', path))
      .on('change', (path) => report('change', path))
      .on('unlink', (path) => report('unlink', path))
      .on('error', failed)
      .on('raw', (event, path) => {
        trace(event, path)
        if (process.platform !== 'linux' || event !== 'rename') return
        clearTimeout(replaced)
        replaced = setTimeout(() => {
          if (existsSync(pathname)) this.renew(pathname)
        }, REPLACEMENT_DELAY)
      })
    return () => {
      clearTimeout(replaced)
      watcher.close().catch(failed)
    }
  }

  /**
   * The system watches the file that was there, not its name. All watches of one document share that one, and it
   * ends only when none of them holds it any more.
   */
  private renew(pathname: string): void {
    const libraries = [...this.entries].flatMap((entry) =>
      entry.library && entry.pathname === pathname ? [entry.library] : [],
    )
    for (const library of libraries) library.unwatch(pathname)
    for (const library of libraries) library.add(pathname)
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
    entry.folder = watcher
    return () => watcher.close()
  }

  /** The patterns of what the trees leave out are others now. */
  async applyExclusions(): Promise<void> {
    await Promise.all([...this.entries].map((entry) => this.look(entry, (folder) => folder.refresh())))
  }

  /** What lies behind a link is read when a window looks into it. */
  async unfold(win: Win, path: string): Promise<void> {
    const entries = [...this.entries].filter((entry) => entry.win === win)
    await Promise.all(entries.map((entry) => this.look(entry, (folder) => folder.unfold(path))))
  }

  /** What comes to light is no news, as little as what was there at the start. */
  private async look(entry: WatchEntry, read: (folder: FolderWatch) => Promise<void>): Promise<void> {
    if (!entry.folder) return
    const { isScanned } = entry
    entry.isScanned = false
    await read(entry.folder)
    entry.isScanned ||= isScanned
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
    clearTimeout(this.patrol)
    this.patrol = undefined
  }

  /**
   * The window has just saved this document. Whatever is reported of the file while it is as that save
   * left it is the echo of the save; any later change is another program's, however soon it comes.
   */
  ignoreChangedEvent(windowId: number, pathname: string): void {
    const stamp = getWrittenStamp(pathname)
    if (!stamp) return
    this.savedBy(windowId).set(pathname, stamp)
    for (const entry of this.documentEntries(windowId, pathname)) {
      entry.seen = describeState(stamp)
      entry.digest = stamp.digest
      entry.told = stamp
      entry.isUnread = false
    }
  }

  private savedBy(windowId: number): Map<string, FileStamp> {
    const saved = this.saved.get(windowId) ?? new Map<string, FileStamp>()
    this.saved.set(windowId, saved)
    return saved
  }

  /**
   * The document goes on under another name, of which the watch begins next. Whatever the file has become since the
   * window heard of it is news there, too.
   */
  follow(windowId: number, from: string, to: string): void {
    const [entry] = this.documentEntries(windowId, from)
    if (entry?.told) this.savedBy(windowId).set(to, entry.told)
    else this.savedBy(windowId).delete(to)
  }

  private documentEntries(windowId: number, path: string): WatchEntry[] {
    return [...this.entries].filter(
      ({ type, win, pathname }) => type === 'file' && win.id === windowId && pathname === path,
    )
  }

  /**
   * Changes are reported once the file is at rest, and a save may come before that. A window that has not heard of
   * one yet hears of it now; then the answer is true, and writing would take away another program's text. A file that
   * has gone is written again only when somebody wants that: its volume may come back with a newer text.
   */
  tellMissedChange(win: Win, pathname: string, isAutomatic = false, sentAt = performance.now()): Promise<boolean> {
    return this.turns.take([pathname], async () => {
      const [entry] = this.documentEntries(win.id, pathname)
      const stats = await findFile(pathname)
      if (!stats && isAutomatic) {
        if (entry?.seen) await this.tell(entry, 'unlink', pathname, true)
        return true
      }
      if (entry?.seen === undefined || !stats?.isFile()) return false
      if (entry.isUnread && describeState(stats) === entry.seen) {
        const isReadable = await this.load(pathname).then(
          () => true,
          () => false,
        )
        // Whoever saves all the same has been told.
        return isReadable ? this.change(entry, pathname) : isAutomatic
      }
      if (this.isEcho(entry, pathname, stats)) return false
      const isTold = describeState(stats) === entry.seen
      const { toldAt = Number.NEGATIVE_INFINITY } = entry
      if (isTold && sentAt - toldAt >= CROSSING_TIME) return false
      // What is told a second time is the same text.
      if (isTold) entry.digest = undefined
      const isNews = await this.change(entry, pathname)
      // Saving again and again must not put off the decision.
      if (isTold) entry.toldAt = toldAt
      return isNews
    })
  }

  private async tell(entry: WatchEntry, event: FolderEvent, path: string, isScanned: boolean): Promise<void> {
    if (event === 'add') await this.add(entry, path, isScanned)
    else if (event === 'change') await this.change(entry, path)
    else if (event === 'addDir') this.addDir(entry, path)
    else {
      if (entry.type === 'file') {
        entry.seen = ''
        entry.told = undefined
      }
      if (event === 'unlink') this.expectReturn(entry.win.id, path)
      this.send(entry, { type: event, change: { pathname: path } })
    }
  }

  /** The page counts its tab as unsaved now, so it has to hear of the file again even when it comes back as it was. */
  private expectReturn(windowId: number, path: string): void {
    this.saved.get(windowId)?.delete(path)
    for (const entry of this.documentEntries(windowId, path)) {
      entry.digest = undefined
      // The tree may be the only one that noticed.
      entry.seen &&= UNKNOWN
    }
  }

  private isEcho({ type, win }: WatchEntry, pathname: string, stats: Stats): boolean {
    const stamp = type === 'file' ? this.saved.get(win.id)?.get(pathname) : undefined
    return stamp !== undefined && describeState(stamp) === describeState(stats)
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
    if (!stats) return
    entry.seen = describeState(stats)
    if (this.isEcho(entry, pathname, stats)) return
    // The tree needs the text of new files only, and a folder may hold thousands of old ones.
    const isNew = isScanned || stats.ctimeMs >= entry.started
    let data: RawDocument | undefined
    try {
      if (entry.type === 'file' || isNew) data = await this.load(pathname)
      entry.isUnread = false
    } catch (error) {
      entry.isUnread = true
      if (entry.type === 'file') return this.reportFailure(entry, error)
    }
    entry.told = data && getReadStamp(data)
    entry.digest = entry.told?.digest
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

  /** False when the page has nothing to hear: it wrote the file itself, or the bytes are the same as before. */
  private async change(entry: WatchEntry, pathname: string): Promise<boolean> {
    try {
      const stats = await stat(pathname)
      if (this.isEcho(entry, pathname, stats)) return false
      entry.seen = describeState(stats)
      const data = entry.type === 'file' ? await this.load(pathname) : undefined
      // The window has saved it meanwhile.
      if (this.isEcho(entry, pathname, stats)) return false
      entry.isUnread = false
      const stamp = data && getReadStamp(data)
      if (!entry.isDisposed) entry.told = stamp
      if (stamp && stamp.digest === entry.digest) return false
      entry.digest = stamp?.digest
      this.send(entry, { type: 'change', change: { pathname, mtimeMs: stats.mtimeMs, ...(data && { data }) } })
    } catch (error) {
      entry.isUnread = true
      if (entry.type === 'file') {
        // Whatever comes back to this place is news.
        entry.seen = (await describeFile(pathname)) ?? entry.seen
        this.reportFailure(entry, error)
      }
    }
    return true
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

  private send(entry: WatchEntry, change: WatcherChange): void {
    if (entry.isDisposed) return
    entry.toldAt = performance.now()
    if (entry.type === 'file') push(entry.win, 'ov::update-file', change)
    else entry.treeReports.add(change)
  }

  private reportFailure({ win, isDisposed }: WatchEntry, error: unknown): void {
    // A file that has gone meanwhile is reported as removed.
    if (isDisposed || !(error instanceof Error) || ('code' in error && error.code === 'ENOENT')) return
    tellFailure(win, t('dialog.watchFailure'), error)
  }
}
