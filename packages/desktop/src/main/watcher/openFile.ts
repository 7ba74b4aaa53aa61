/**
 * All that the main process knows of a file that a window has open: what its page was told of it, what has been seen
 * since, and where it was before.
 */
import { existsSync, type Stats, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Win } from 'runtime'
import type { WatcherChange } from '../../common/records'
import { loadDocument } from '../documents/load'
import { describeState, type FileStamp } from '../filesystem/fileStamp'
import { getReadStamp } from '../filesystem/markdown'
import { Turns } from '../filesystem/turns'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { tellFailure } from '../tellFailure'

/** In milliseconds. Tests wait for shorter ones. */
export const PACE = {
  /** How often the disk is asked whether an open document is still the same. */
  idle: 500,
  /** Once it is not, it is looked at this often, … */
  look: 150,
  /** … and told when it has been at rest for this long: programs remove a file before they write it anew. */
  stable: 1000,
}
/** A message that crossed another one on its way has arrived by then, in milliseconds; nobody decides sooner. */
const CROSSING_TIME = 1000

/** Like no state of a file. */
const UNKNOWN = 'unknown'

/** Reports of one path keep the order of its changes, however long the file takes to read. */
const turns = new Turns()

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
  /** Of the bytes that the page knows of. */
  private digest?: string
  /** Something stands there that cannot be read, and the page has not got it. */
  private isUnread = false
  private isClosed = false
  private encoding?: string
  /** On which it was when it was last read or written. */
  private disk?: number

  /** `known` is the state in which its text was read or written: whatever the file becomes after that is news. */
  constructor(
    private readonly win: Win,
    public pathname: string,
    known?: FileStamp,
  ) {
    this.know(known)
    void this.follow()
  }

  // ---------------------------------------------------------------------------------------------
  // What its window does

  /** Whatever is reported while the file is as this save left it is the echo of the save. */
  saved(stamp: FileStamp): void {
    this.know(stamp)
    this.written = stamp
    this.isUnread = false
  }

  /** It goes on under another name. Whatever it has become since the page heard of it is news there, too. */
  moved(to: string, known = this.told): void {
    this.former = { pathname: this.pathname, time: performance.now() }
    this.pathname = to
    this.written = known
    this.know(known)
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
    this.seen = (await describeFile(this.pathname)) || this.seen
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
        this.gone()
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

  /** Asks the disk: the system's own reports get lost where files are replaced, and on the disks of other machines. */
  private async follow(): Promise<void> {
    let last: string | undefined
    let changedAt = 0
    while (!this.isClosed) {
      const found = await describeFile(this.pathname)
      const now = performance.now()
      if (found !== last) changedAt = now
      last = found
      this.seen ??= found
      const isNews = found !== undefined && found !== this.seen
      if (isNews && now - changedAt >= PACE.stable)
        await this.report().catch((error) => log.error('Error while watching files:', error))
      await delay(isNews ? PACE.look : PACE.idle, undefined, { ref: false })
    }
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

  private report(): Promise<unknown> {
    const { pathname } = this
    return turns.take([pathname], async () => {
      if (this.isClosed || this.pathname !== pathname) return
      if (existsSync(pathname)) await this.changed()
      else this.gone()
    })
  }

  private gone(): void {
    if (!this.seen) return
    this.expectReturn()
    this.seen = ''
    this.isUnread = false
    this.told = undefined
    this.send({ type: 'unlink', change: { pathname: this.pathname } })
  }

  /** False when the page has nothing to hear: it wrote the file itself, or the bytes are the same as before. */
  private async changed(): Promise<boolean> {
    const { pathname } = this
    const isNew = this.seen === ''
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
      const { birthtimeMs: birthTime, mtimeMs } = stats
      const change = { pathname, mtimeMs, data }
      const entry = { name: basename(pathname), isFile: true, isDirectory: false, isMarkdown: true, birthTime } as const
      this.send(isNew ? { type: 'add', change: { ...change, ...entry } } : { type: 'change', change })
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

  private know(stamp: FileStamp | undefined): void {
    this.seen = stamp && describeState(stamp)
    this.digest = stamp?.digest
    this.told = stamp
    this.encoding = stamp?.encoding ?? this.encoding
    this.disk = stamp?.dev ?? this.disk
  }
}
