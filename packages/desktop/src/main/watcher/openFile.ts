/**
 * All that the main process knows of a file that a window has open: what its page was told of it, what has been seen
 * since, and where it was before.
 */
import { existsSync, type Stats, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { type FSWatcher, watch } from 'chokidar'
import type { Win } from 'runtime'
import type { WatcherChange } from '../../common/records'
import { describeState, type FileStamp } from '../filesystem/fileStamp'
import { getReadStamp } from '../filesystem/markdown'
import { Turns } from '../filesystem/turns'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { tellFailure } from '../tellFailure'
import { createExclusions } from './exclusions'
import { findExclusions, loadDocument, tellFailedWatch, traceWatch, usesPolling } from './preferences'

/** In milliseconds. Tests wait for shorter ones. */
export const PACE = {
  /** An open document is read again only when its size has been the same for this long, … */
  stable: 1000,
  /** … looked at this often. */
  look: 150,
  /**
   * How often open documents are compared with the disk. The watching library loses one now and then that is replaced
   * or removed time after time, and its tab would count as saved.
   */
  patrol: 2000,
  /** In this time a program that replaces a file has put the new one in its place. */
  replacement: 150,
  /** Some remove the file first and take as long as this to write it anew. */
  absence: 1000,
}
/** A message that crossed another one on its way has arrived by then, in milliseconds; nobody decides sooner. */
const CROSSING_TIME = 1000

/** Like no state of a file. */
const UNKNOWN = 'unknown'

type FileEvent = 'add' | 'change' | 'unlink'

/** Of all windows. */
const openFiles = new Set<OpenFile>()
/** Reports of one path keep the order of its changes, however long the file takes to read. */
const turns = new Turns()
let patrol: NodeJS.Timeout | undefined

function startPatrol(): void {
  if (patrol) return
  patrol = setTimeout(async () => {
    for (const file of [...openFiles]) await file.lookAfter()
    patrol = undefined
    if (openFiles.size > 0) startPatrol()
  }, PACE.patrol).unref()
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

export class OpenFile {
  /** Until the last rename or move; a message of the page may still name it. */
  private former = { pathname: '', time: 0 }
  /** The file as the page knows it. What was seen since then may still be on its way there. */
  private told?: FileStamp
  /** When the page was told of a change. */
  private toldAt = Number.NEGATIVE_INFINITY
  /** As this window left it on disk. */
  private written?: FileStamp
  /** As it was last seen; empty without a file. */
  private seen?: string
  /** What a patrol has found instead. */
  private suspected?: string
  /** Of the bytes that the page knows of. */
  private digest?: string
  /** Something stands there that cannot be read, and the page has not got it. */
  private isUnread = false
  private isClosed = false
  private encoding?: string
  /** On which it was when it was last read or written. */
  private disk?: number
  private watcher: FSWatcher
  private replaced?: NodeJS.Timeout
  private readonly failed: (error: unknown) => void

  /** `known` is the state in which its text was read or written: whatever the file becomes after that is news. */
  constructor(
    private readonly win: Win,
    public pathname: string,
    known?: FileStamp,
  ) {
    this.failed = tellFailedWatch(win)
    this.watcher = this.watch(known)
    openFiles.add(this)
    startPatrol()
  }

  // ---------------------------------------------------------------------------------------------
  // What its window does

  /** Whatever is reported while the file is as this save left it is the echo of the save. */
  saved(stamp: FileStamp): void {
    const wasMissing = this.seen === ''
    this.know(stamp)
    this.written = stamp
    this.isUnread = false
    // Nothing is noticed of a file whose folder was not there either when the watch began.
    if (wasMissing) this.watchAnew(stamp)
  }

  /** It goes on under another name. Whatever it has become since the page heard of it is news there, too. */
  moved(to: string, known = this.told): void {
    this.former = { pathname: this.pathname, time: performance.now() }
    this.pathname = to
    this.written = known
    this.watchAnew(known)
  }

  /** Whether a message with this path means it: the page may not have heard yet of the new one. */
  wasAt(pathname: string): boolean {
    if (this.former.pathname !== pathname) return false
    const isCrossing = performance.now() - this.former.time < CROSSING_TIME
    return isCrossing || (!existsSync(pathname) && existsSync(this.pathname))
  }

  /** What stands there could not be read. It is none of the page's text, and no automatic save may replace it. */
  async unreadable(): Promise<void> {
    this.isUnread = true
    this.seen = (await describeFile(this.pathname)) ?? this.seen
  }

  /**
   * Its folder is not there, or is the empty place of a disk that was taken out. What is written there would lie hidden
   * under the disk once it is back.
   */
  get hasVolumeGone(): boolean {
    if (existsSync(this.pathname)) return false
    const folder = statSync(dirname(this.pathname), { throwIfNoEntry: false })
    return !folder || (this.disk !== undefined && folder.dev !== this.disk)
  }

  close(): void {
    this.isClosed = true
    openFiles.delete(this)
    this.stopWatching()
  }

  // ---------------------------------------------------------------------------------------------
  // What others do

  /**
   * Changes are reported once the file is at rest, and a save may come before that. A window that has not heard of
   * one yet hears of it now; then the answer is true, and writing would take away another program's text. A file that
   * has gone is written again only when somebody wants that: its volume may come back with a newer text. `sentAt` is
   * when the text was sent: the page cannot know of later changes.
   */
  changedMeanwhile(isAutomatic = false, sentAt = performance.now()): Promise<boolean> {
    const { pathname } = this
    return turns.take([pathname], async () => {
      const stats = await findFile(pathname)
      if (!stats && isAutomatic) {
        if (this.seen) this.gone()
        return true
      }
      if (this.seen === undefined || !stats?.isFile()) return false
      if (this.isUnread && describeState(stats) === this.seen) {
        const isReadable = await loadDocument(pathname, this.encoding).then(
          () => true,
          () => false,
        )
        // Whoever saves all the same has been told.
        return isReadable ? this.changed() : isAutomatic
      }
      if (this.isEcho(stats)) return false
      const isTold = describeState(stats) === this.seen
      const { toldAt } = this
      if (isTold && sentAt - toldAt >= CROSSING_TIME) return false
      // What is told a second time is the same text.
      if (isTold) this.digest = undefined
      const isNews = await this.changed()
      // Saving again and again must not put off the decision.
      if (isTold) this.toldAt = toldAt
      return isNews
    })
  }

  /** What is found twice is at rest, and the library has had its time to report it. */
  async lookAfter(): Promise<void> {
    const found = await describeFile(this.pathname)
    if (found === undefined || this.isClosed) return
    this.seen ??= found
    const isMissed = found !== this.seen && found === this.suspected
    this.suspected = found
    if (!isMissed) return
    this.renew()
    this.report(!found ? 'unlink' : this.seen ? 'change' : 'add')
  }

  /**
   * The page counts its tab as unsaved when the file goes, so it has to hear of it again even when it comes back as it
   * was. The tree may be the only one that noticed.
   */
  expectReturn(): void {
    this.written = undefined
    this.digest = undefined
    this.seen &&= UNKNOWN
  }

  private report(event: FileEvent): void {
    const { pathname } = this
    turns
      .take([pathname], async () => {
        if (this.isClosed || this.pathname !== pathname) return
        if (event === 'add') await this.appeared()
        else if (event === 'change') await this.changed()
        else {
          await delay(PACE.absence)
          // What stands there then is reported by itself.
          if (!this.isClosed && this.pathname === pathname && !existsSync(pathname)) this.gone()
        }
      })
      .catch((error) => log.error('Error while watching files:', error))
  }

  /** The patrol and the library can both tell of it, one of them late. */
  private gone(): void {
    if (this.seen === '' && !this.isUnread) return
    this.expectReturn()
    this.seen = ''
    this.isUnread = false
    this.told = undefined
    this.send({ type: 'unlink', change: { pathname: this.pathname } })
  }

  private async appeared(): Promise<void> {
    const { pathname } = this
    const stats = await stat(pathname).catch(() => undefined)
    if (!stats || (describeState(stats) === this.seen && !this.isUnread)) return
    this.seen = describeState(stats)
    if (this.isEcho(stats)) return
    try {
      const data = await loadDocument(pathname, this.encoding)
      this.isUnread = false
      this.told = getReadStamp(data)
      this.digest = this.told?.digest
      this.encoding = this.told?.encoding
      const { birthtimeMs: birthTime, mtimeMs } = stats
      const entry = { pathname, name: basename(pathname), isFile: true, isDirectory: false, isMarkdown: true } as const
      this.send({ type: 'add', change: { ...entry, birthTime, mtimeMs, data } })
    } catch (error) {
      this.isUnread = true
      this.tellUnread(error)
    }
  }

  /** False when the page has nothing to hear: it wrote the file itself, or the bytes are the same as before. */
  private async changed(): Promise<boolean> {
    const { pathname } = this
    try {
      const stats = await stat(pathname)
      if (this.isEcho(stats)) return false
      this.seen = describeState(stats)
      const data = await loadDocument(pathname, this.encoding)
      // The window has saved it meanwhile.
      if (this.isEcho(stats)) return false
      this.isUnread = false
      const stamp = getReadStamp(data)
      if (!this.isClosed) this.told = stamp
      this.encoding = stamp?.encoding
      if (stamp && stamp.digest === this.digest) return false
      this.digest = stamp?.digest
      this.send({ type: 'change', change: { pathname, mtimeMs: stats.mtimeMs, data } })
    } catch (error) {
      // Whatever comes back to this place is news.
      await this.unreadable()
      this.tellUnread(error)
    }
    return true
  }

  private isEcho(stats: Stats): boolean {
    return this.written !== undefined && describeState(this.written) === describeState(stats)
  }

  private send(change: WatcherChange): void {
    if (this.isClosed) return
    this.toldAt = performance.now()
    push(this.win, 'ov::update-file', change)
  }

  private tellUnread(error: unknown): void {
    // A file that has gone meanwhile is reported as removed.
    if (this.isClosed || !(error instanceof Error) || ('code' in error && error.code === 'ENOENT')) return
    tellFailure(this.win, t('dialog.watchFailure'), error, true)
  }

  // ---------------------------------------------------------------------------------------------
  // The watching library

  private know(stamp: FileStamp | undefined): void {
    this.seen = stamp && describeState(stamp)
    this.digest = stamp?.digest
    this.told = stamp
    this.encoding = stamp?.encoding ?? this.encoding
    this.disk = stamp?.dev ?? this.disk
  }

  private watch(known?: FileStamp): FSWatcher {
    this.know(known)
    const { pathname } = this
    const watcher = watch(pathname, {
      ignored: createExclusions(pathname, findExclusions),
      ignoreInitial: true,
      persistent: true,
      ignorePermissionErrors: true,
      depth: process.platform === 'darwin' ? 1 : 0,
      awaitWriteFinish: {
        stabilityThreshold: PACE.stable,
        pollInterval: PACE.look,
      },
      // While a folder is held by a watch, Windows lets nobody rename those above it.
      usePolling: process.platform === 'win32' || usesPolling(),
    })
    watcher
      .on('add', () => this.report('add'))
      .on('change', () => this.report('change'))
      .on('unlink', () => this.report('unlink'))
      .on('error', this.failed)
      .on('raw', (event, path) => {
        traceWatch(event, path)
        if (process.platform !== 'linux' || event !== 'rename') return
        clearTimeout(this.replaced)
        this.replaced = setTimeout(() => {
          if (existsSync(pathname)) this.renew()
        }, PACE.replacement)
      })
    if (!known) void describeFile(pathname).then((found) => (this.seen ??= found))
    return watcher
  }

  private watchAnew(known?: FileStamp): void {
    this.stopWatching()
    this.watcher = this.watch(known)
  }

  private stopWatching(): void {
    clearTimeout(this.replaced)
    this.watcher.close().catch(this.failed)
  }

  /**
   * The system watches the file that was there, not its name. All watches of one document share that one, and it
   * ends only when none of them holds it any more.
   */
  private renew(): void {
    const { pathname } = this
    const watchers = [...openFiles].flatMap((file) => (file.pathname === pathname ? [file.watcher] : []))
    for (const watcher of watchers) watcher.unwatch(pathname)
    for (const watcher of watchers) watcher.add(pathname)
  }
}
