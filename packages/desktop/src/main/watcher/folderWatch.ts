/**
 * Follows a folder with all its folders and documents, ten thousand of them. Each folder has one watch of the system,
 * or the whole tree where that is possible, and whatever is noticed, the truth is read from the disk and compared with
 * what was known.
 */
import { type Dirent, type FSWatcher, type Stats, watch } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

export type FolderEvent = 'add' | 'change' | 'unlink' | 'addDir' | 'unlinkDir'

interface FolderWatchOptions {
  /** For networks and systems that notice nothing by themselves. */
  usePolling: boolean
  isIgnored(path: string, entry?: Pick<Stats, 'isDirectory'>): boolean
  /** Folders come before what is in them, and go after it. */
  report(event: FolderEvent, path: string, stats?: Stats): void
  /** A folder that is listed, but whose changes will go unnoticed. */
  failed(error: unknown): void
  noticed?(event: string, path: string): void
}

interface Folder {
  path: string
  /** Of this folder and those above it: a link may lead back up. */
  identities: string[]
  /** The watch of a folder above notices what happens here. */
  isInTree: boolean
  /**
   * A link led here. It may lead to the whole disk, whose every folder would take a watch, so that nothing of it is read
   * before somebody unfolds it.
   */
  isLinked: boolean
  isOpen: boolean
  files: Map<string, string>
  folders: Map<string, Folder>
  watcher?: FSWatcher
  /** Names to look at; all of them when the system could not tell. */
  changed: Set<string> | 'all'
  timer?: NodeJS.Timeout
  /** It has gone, or nobody listens any more; readings that are under way must not report. */
  isReleased: boolean
  /** Readings of one folder run one after the other. */
  work: Promise<void>
}

/** A program that replaces a file or writes it in pieces is done by then, in milliseconds. */
const SETTLING_TIME = 50
const POLLING_INTERVAL = 1000
const FILES_AT_ONCE = 32

/** A new folder may get the number of one that was just deleted. */
const identify = ({ dev, ino, birthtimeMs }: Stats): string => `${dev} ${ino} ${birthtimeMs}`
const describe = ({ ino, size, mtimeMs }: Stats): string => `${ino} ${size} ${mtimeMs}`

export class FolderWatch {
  /** Windows lets nobody rename a folder while anything below it is watched by itself. */
  private readonly watchesTrees = process.platform === 'win32'
  private root?: Folder
  private isClosed = false

  /** All that was there at the start has been reported. */
  readonly ready: Promise<void>

  constructor(
    private readonly path: string,
    private readonly options: FolderWatchOptions,
  ) {
    this.ready = this.findRoot()
    this.ready.then(() => this.follow()).catch((error) => options.failed(error))
  }

  close(): void {
    this.isClosed = true
    if (this.root) this.release(this.root)
  }

  /**
   * No watch tells that the folder itself has gone with its disk, has come back or was replaced. A disk that does not
   * answer has not gone.
   */
  private async findRoot(): Promise<void> {
    const stats = await unlessGone(stat(this.path)).catch(() => null)
    if (this.isClosed || stats === null) return
    const identity = stats?.isDirectory() ? identify(stats) : undefined
    if (this.root && this.root.identities[0] !== identity) {
      this.remove(this.root)
      this.root = undefined
    }
    if (this.root || !stats || !identity) return
    this.root = this.createFolder(this.path, [identity])
    this.options.report('addDir', this.path, stats)
    await this.open(this.root)
  }

  /** A large tree is looked through less often, so that this never takes more than a small part of the time. */
  private async follow(): Promise<void> {
    let took = 0
    while (!this.isClosed) {
      await delay(Math.max(POLLING_INTERVAL, took * 10), undefined, { ref: false })
      const start = performance.now()
      await this.findRoot()
      if (this.root && this.options.usePolling) await this.readAll(this.root)
      took = performance.now() - start
    }
  }

  /** To call when `isIgnored` has changed its mind: reports what is to be seen now and what is not any more. */
  async refresh(): Promise<void> {
    if (this.root) await this.readAll(this.root)
  }

  /** Somebody looks into a folder. */
  async unfold(path: string): Promise<void> {
    let folder = this.root
    for (const name of relative(this.path, path).split(sep)) if (name) folder = folder?.folders.get(name)
    if (folder && !folder.isOpen) await this.open(folder)
  }

  private async readAll(folder: Folder): Promise<void> {
    if (!folder.isOpen) return
    await this.read(folder)
    for (const inner of [...folder.folders.values()]) await this.readAll(inner)
  }

  private createFolder(path: string, identities: string[], isInTree = false, isLinked = false): Folder {
    return {
      path,
      identities,
      isInTree,
      isLinked,
      isOpen: false,
      files: new Map(),
      folders: new Map(),
      changed: new Set(),
      isReleased: false,
      work: Promise.resolve(),
    }
  }

  /** The watch comes first, so that nothing can happen between it and the reading. */
  private async open(folder: Folder): Promise<void> {
    folder.isOpen = true
    if (!this.options.usePolling && !folder.isInTree) this.watch(folder)
    await this.read(folder)
  }

  private watch(folder: Folder): void {
    try {
      folder.watcher = watch(folder.path, { recursive: this.watchesTrees }, (event, name) => {
        this.options.noticed?.(event, join(folder.path, name ?? ''))
        this.note(folder, event, name)
      }).on('error', (error) => {
        // Windows tells so that the folder has gone.
        if (isGone(error)) void this.read(folder)
        else this.options.failed(error)
      })
    } catch (error) {
      // It has just gone. Should it come back as it was, it has to count as new.
      if (isGone(error)) folder.identities[0] = ''
      else this.options.failed(error)
    }
  }

  /** The watch of a tree tells the way from its folder: it leads to the innermost one that is known. */
  private note(watched: Folder, event: string, way: string | null): void {
    const parts = way?.split(sep) ?? []
    let folder = watched
    while (parts.length > 1) {
      const inner = folder.folders.get(parts[0] ?? '')
      if (!inner) break
      folder = inner
      parts.shift()
    }
    const [name] = parts
    // What has changed in a folder is told by itself, and looking through all of it would take long.
    if (this.watchesTrees && event === 'change' && name && folder.folders.has(name)) return
    if (!name) folder.changed = 'all'
    else if (folder.changed !== 'all') folder.changed.add(name)
    folder.timer ??= setTimeout(() => {
      const { changed } = folder
      folder.changed = new Set()
      folder.timer = undefined
      void this.read(folder, changed)
    }, SETTLING_TIME)
  }

  /** Compares the folder, or the given names in it, with what is known, and reports the differences. */
  private read(folder: Folder, names: Iterable<string> | 'all' = 'all'): Promise<void> {
    folder.work = folder.work.then(() => this.compare(folder, names)).catch((error) => this.options.failed(error))
    return folder.work
  }

  private async compare(folder: Folder, names: Iterable<string> | 'all'): Promise<void> {
    const entries = await unlessGone(readdir(folder.path, { withFileTypes: true }))
    if (folder.isReleased) return
    if (!entries && folder === this.root) return
    const found = new Map(entries?.map((entry) => [entry.name, entry]))
    const all = () => new Set([...found.keys(), ...folder.files.keys(), ...folder.folders.keys()])
    const concerned = [...(names === 'all' ? all() : names)]
    const newFolders: Folder[] = []
    for (let start = 0; start < concerned.length; start += FILES_AT_ONCE) {
      const some = concerned.slice(start, start + FILES_AT_ONCE)
      await Promise.all(some.map((name) => this.check(folder, name, found.get(name), newFolders)))
    }
    for (const inner of newFolders) if (!inner.isReleased && !inner.isLinked) await this.open(inner)
  }

  private async check(folder: Folder, name: string, entry: Dirent | undefined, newFolders: Folder[]): Promise<void> {
    const path = join(folder.path, name)
    const stats = entry && !this.isIgnored(path, entry) ? await unlessGone(stat(path)) : undefined
    if (folder.isReleased) return
    const isSeen = stats && !this.options.isIgnored(path, stats) && (stats.isDirectory() || stats.isFile())
    const inner = folder.folders.get(name)
    const known = folder.files.get(name)
    if (inner && !(isSeen && stats.isDirectory() && inner.identities[0] === identify(stats))) {
      folder.folders.delete(name)
      this.remove(inner)
    }
    if (known !== undefined && !(isSeen && stats.isFile())) {
      folder.files.delete(name)
      this.options.report('unlink', path)
    }
    if (!isSeen) return
    if (stats.isFile()) {
      const state = describe(stats)
      folder.files.set(name, state)
      if (known !== state) this.options.report(known === undefined ? 'add' : 'change', path, stats)
    } else if (folder.folders.has(name)) {
      // It may have been elsewhere for a moment.
      if (inner?.isOpen && !this.options.usePolling) void this.read(inner)
    } else if (!folder.identities.includes(identify(stats))) {
      const isLink = entry?.isSymbolicLink() ?? false
      const identities = [identify(stats), ...folder.identities]
      const created = this.createFolder(path, identities, this.watchesTrees && !isLink, isLink || folder.isLinked)
      folder.folders.set(name, created)
      newFolders.push(created)
      this.options.report('addDir', path, stats)
    }
  }

  /** What a link leads to is not known yet. */
  private isIgnored(path: string, entry: Dirent): boolean {
    return this.options.isIgnored(path, entry.isSymbolicLink() ? undefined : entry)
  }

  private remove(folder: Folder): void {
    this.release(folder)
    for (const name of folder.files.keys()) this.options.report('unlink', join(folder.path, name))
    for (const inner of folder.folders.values()) this.remove(inner)
    this.options.report('unlinkDir', folder.path)
    folder.files.clear()
    folder.folders.clear()
  }

  private release(folder: Folder): void {
    folder.isReleased = true
    clearTimeout(folder.timer)
    folder.watcher?.close()
    for (const inner of folder.folders.values()) this.release(inner)
  }
}

/** Any other failure must not look like a removal: a busy system has too many files open for a moment. */
async function unlessGone<Value>(reading: Promise<Value>): Promise<Value | undefined> {
  try {
    return await reading
  } catch (error) {
    if (isGone(error)) return undefined
    throw error
  }
}

/** What we may not see is not there for us. */
const isGone = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  ['ENOENT', 'ENOTDIR', 'ELOOP', 'EACCES', 'EPERM'].includes(String(error.code))
