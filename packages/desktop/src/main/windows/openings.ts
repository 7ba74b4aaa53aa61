/** Documents on their way from the disk into the tabs of a window. */
import { realpathSync } from 'node:fs'
import { basename } from 'node:path'
import type { Win } from 'runtime'
import type { RawDocument, TabOptions } from '../../common/records'
import { applyChange } from '../../common/textChange'
import { app } from '../application'
import { loadDocument } from '../documents/load'
import { isSymbolicLink } from '../filesystem'
import { getReadStamp } from '../filesystem/markdown'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { tellFailure } from '../tellFailure'
import { type OpenFiles, openFilesOf } from '../watcher'

interface Request {
  options: TabOptions
  selected: boolean
}

interface Receiver {
  /** Null until it is there, and when it has gone. */
  readonly nativeWindow: Win | null
  whenReady(show: () => void): void
}

function realPath(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

export class Openings {
  /** Documents that have no tab yet, so that a second request for one joins the first. */
  private readonly loading = new Map<string, Request>()
  /** Tabs stand in the order in which they were asked for, whichever document is read first. */
  private last: Promise<unknown> = Promise.resolve()

  constructor(private readonly receiver: Receiver) {}

  private get files(): OpenFiles | undefined {
    const { nativeWindow: win } = this.receiver
    return win ? openFilesOf(win) : undefined
  }

  private get opened(): string[] {
    return this.files?.paths ?? []
  }

  get isEmpty(): boolean {
    return this.loading.size === 0
  }

  /** What has been asked for has its tabs. */
  settled(): Promise<unknown> {
    return this.last
  }

  holds(path: string): boolean {
    const name = this.findName(path)
    return this.opened.includes(name) || this.loading.has(name)
  }

  /** What is still being read then comes all the same, but nobody waits for it. */
  forget(): void {
    this.loading.clear()
  }

  add(givenPath: string, options: TabOptions, selected: boolean): void {
    const path = this.findName(givenPath)
    const waiting = this.loading.get(path)
    if (waiting) {
      waiting.selected ||= selected
      waiting.options = { ...waiting.options, ...options }
    } else if (this.opened.includes(path)) this.receiver.whenReady(() => this.switchTo(path, options))
    else this.load(path, { options, selected })
  }

  private load(path: string, request: Request): void {
    this.loading.set(path, request)
    this.last = Promise.allSettled([loadDocument(path), this.last]).then(([read]) =>
      this.receiver.whenReady(() => {
        this.loading.delete(path)
        if (read.status === 'fulfilled') this.show(read.value, request)
        else {
          log.error('Cannot open a document:', read.reason)
          tellFailure(this.receiver.nativeWindow, t('dialog.cannotOpenTab'), read.reason, true)
        }
      }),
    )
  }

  /** The name under which the file is open already, when a symbolic link leads to it. */
  private findName(path: string): string {
    const names = [...this.opened, ...this.loading.keys()]
    if (names.includes(path)) return path
    const file = realPath(path)
    const mayBe = (name: string) => basename(name) === basename(file) || isSymbolicLink(name)
    return names.find((name) => mayBe(name) && realPath(name) === file) ?? path
  }

  private switchTo(path: string, { anchor }: TabOptions): void {
    push(this.receiver.nativeWindow, 'ov::switch-tab-by-file_path', path, ...(anchor ? [anchor] : []))
  }

  private show(doc: RawDocument, { options, selected }: Request): void {
    const { nativeWindow: win } = this.receiver
    // The page may have saved another document to this path while it was read.
    if (this.opened.includes(doc.pathname)) {
      this.switchTo(doc.pathname, options)
      return
    }
    const { menu, editorBufferStore } = app
    menu.addRecentlyUsedDocument(doc.pathname)
    this.files?.add(doc.pathname, getReadStamp(doc))
    const [kept] = win ? editorBufferStore.closedWindows.give(win, ({ pathname }) => pathname === doc.pathname) : []
    if (!kept) {
      push(win, 'ov::open-new-tab', doc, options, selected)
      return
    }
    // What has become of the file since then is told as any other change.
    const markdown = kept.toDisk ? applyChange(kept.markdown, kept.toDisk) : ''
    push(win, 'ov::open-new-tab', { ...doc, markdown }, { ...options, keptText: kept.markdown }, selected)
    if (markdown !== doc.markdown)
      push(win, 'ov::update-file', { type: 'change', change: { pathname: doc.pathname, mtimeMs: 0, data: doc } })
  }
}
