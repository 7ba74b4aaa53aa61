/**
 * The main process's side of one editor window. What it is asked to open waits here until the page has
 * loaded; afterwards it knows which files the page's tabs and which folder its side bar show.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import type { RawDocument, TabOptions } from '../../common/records'
import { applyChange } from '../../common/textChange'
import { app } from '../application'
import { loadDocument } from '../documents/load'
import { unfollowedMoves } from '../documents/unfollowedMoves'
import { isChildOfDirectory, isSamePathSync, isSymbolicLink } from '../filesystem'
import { getReadStamp } from '../filesystem/markdown'
import { t } from '../i18n'
import { ignoreClosed, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { showEditorContextMenu } from '../services/contextMenu'
import { tellFailure } from '../tellFailure'
import { OpenFiles } from '../watcher'
import { lookOfWindow } from './look'
import { PageFailures } from './pageFailures'
import { besideOthers, ensureWindowPosition, knownScreens, type StoredBounds } from './placement'
import { getRestoreBufferId, setRestoreBufferId } from './restoreBufferId'
import { refreshTabs } from './restoredTabs'
import { readableState, type StoredState } from './storedState'
import { keepWindowState, readWindowState } from './windowState'
import { zoomWindow } from './zoom'

interface FileOpenRequest {
  filePath: string
  options: TabOptions
  selected: boolean
}

/** In which a page that has loaded shows its document; whatever can wait that long would delay it. */
const PAINTING_TIME = 1000

function realPath(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

export class EditorWindow {
  /** Null until it is there, and when it has gone. */
  nativeWindow: Win | null = null
  private lifecycle: 'loading' | 'ready' | 'closed' = 'loading'
  /** Of the side bar, or about to be shown there. */
  openedRootDirectory = ''
  /** What the page is to show as soon as it is there and has its stored state. */
  private waiting: Array<() => void> = []
  private files: OpenFiles | null = null
  /** Documents that have no tab yet, so that a second request for one joins the first. */
  private readonly loading = new Map<string, FileOpenRequest>()
  /** Tabs stand in the order in which they were asked for, whichever document is read first. */
  private lastOpening: Promise<unknown> = Promise.resolve()
  private failures: PageFailures | null = null
  /** The page waits for its stored state; what is asked for meanwhile comes after it. */
  private isRestoring = false

  /** `storedState` names what the page is to get back; what else is asked for comes after it. */
  constructor(private storedState?: string) {}

  /** Exact paths, in the order in which they were opened. */
  private get _openedFiles(): string[] {
    return this.files?.paths ?? []
  }

  async createWindow(): Promise<Win> {
    const { preferences, menu, editorBufferStore } = app
    const { userDataPath } = app.paths
    const id = this.storedState ?? randomUUID()
    const { state, ...stored } = readWindowState(userDataPath, id)
    // A stored place is hardly ever off the screens, and asking for them first would take longer than the page does.
    const hasPlace = stored.x !== undefined && stored.y !== undefined
    const others = runtime.windows.filter((win) => win.state === 'normal').map(({ bounds }) => bounds)
    const place = besideOthers(hasPlace ? stored : ensureWindowPosition(stored, await knownScreens()), others)
    const win = await runtime.openWindow({
      ...place,
      state,
      minWidth: 550,
      minHeight: 350,
      zoom: preferences.getItem('zoom'),
      ...lookOfWindow('editor'),
    })
    this.nativeWindow = win
    this.files = new OpenFiles(win)
    if (!this.storedState) {
      const notes = editorBufferStore.closedWindows.give(win, ({ pathname }) => !pathname)
      for (const [at, { markdown }] of notes.entries()) this.openUntitledTab(at === 0, markdown)
    }
    setRestoreBufferId(win, id)
    keepWindowState(win, userDataPath, id)
    menu.addEditorMenu(win)
    this.followPage(win)
    this.followFrame(win)
    if (hasPlace) win.once('ready', () => setTimeout(() => this.bringOntoScreen(win, place), PAINTING_TIME).unref())
    return win
  }

  bringToFront(): void {
    this.nativeWindow?.focus().catch(ignoreClosed)
  }

  /** The display that the window was on may have gone. */
  private async bringOntoScreen(win: Win, stored: StoredBounds): Promise<void> {
    if (win.isDestroyed) return
    const place = ensureWindowPosition(stored, await knownScreens())
    if (place !== stored && win.state === 'normal') await win.setBounds(place).catch(ignoreClosed)
  }

  private followPage(win: Win): void {
    this.failures = new PageFailures(win, () => this.reloadCrashed(win))
    win.once('ready', () => {
      this.pageLoaded(win)
      win.on('ready', () => this.pageReloaded(win))
    })
    win.on('load-failed', (reason: string) => log.error(`The window failed to load or was cancelled: ${reason}`))
    win.on('zoom-gesture', (direction: 'in' | 'out') => void zoomWindow(win, direction).catch(ignoreClosed))
    win.on('context-menu', (request) => showEditorContextMenu(win, request))
  }

  private followFrame(win: Win): void {
    win.on('close-request', () => {
      // One window closes; when all are to go, the application says so afterwards.
      app.editorBufferStore.isQuitting = false
      // A page that never loaded holds nothing, and one that is gone or hangs cannot answer; its stored state remains.
      if (!this.failures?.canAnswer || this.lifecycle !== 'ready') app.windowManager.close(win)
      else {
        this.failures.closeAsked()
        push(win, 'ov::ask-for-close')
      }
    })
  }

  private pageLoaded(win: Win): void {
    const { menu, preferences } = app
    this.lifecycle = 'ready'
    this.bringToFront()
    menu.report(win, { lineEnding: preferences.getPreferredEol() })
    this.showContent(win)
  }

  private async showContent(win: Win): Promise<void> {
    const { storedState } = this
    this.sendBootstrap(win, !storedState && this.waiting.length === 0 && this.loading.size === 0)
    if (storedState) {
      this.isRestoring = true
      await this.restore(win, storedState)
      this.isRestoring = false
    }
    if (this.lifecycle === 'ready') for (const show of this.waiting.splice(0)) show()
    await this.lastOpening
    push(win, 'ov::content-shown')
  }

  private whenReady(show: () => void): void {
    if (this.lifecycle === 'ready' && !this.isRestoring) show()
    else if (this.lifecycle !== 'closed') this.waiting.push(show)
  }

  private pageReloaded(win: Win): void {
    // The page can also reload without having been told to.
    if (this.lifecycle === 'ready') this.startAnew(win)
    this.lifecycle = 'ready'
    this.showContent(win)
  }

  private sendBootstrap(win: Win, addBlankTab: boolean): void {
    const { preferences } = app
    push(win, 'ov::bootstrap-editor', {
      addBlankTab,
      markdownList: [],
      lineEnding: preferences.getPreferredEol(),
      defaultEncoding: preferences.getItem('defaultEncoding'),
      sideBarVisibility: preferences.getItem('restoreLayoutState') && preferences.getItem('sideBarVisibility'),
      tabBarVisibility: preferences.getItem('tabBarVisibility'),
      sourceCodeModeEnabled: preferences.getItem('sourceCodeModeEnabled'),
    })
  }

  // -------------------------------------------------------------------------------------------
  // Opening

  openTab(filePath: string, options: TabOptions = {}, selected = true): void {
    this.openTabs([{ filePath, options, selected }])
  }

  openTabsFromPaths(filePaths: string[]): void {
    this.openTabs(filePaths.map((filePath, at) => ({ filePath, options: {}, selected: at === 0 })))
  }

  private openTabs(requests: FileOpenRequest[]): void {
    for (const given of requests) {
      const request = { ...given, filePath: this.findOpened(given.filePath) }
      const { filePath, options, selected } = request
      const isShown = !this.isRestoring && this._openedFiles.includes(filePath)
      const waiting = this.loading.get(filePath)
      if (isShown) this.switchTo(filePath, options)
      else if (waiting) {
        waiting.selected ||= selected
        waiting.options = { ...waiting.options, ...options }
      } else {
        this.loading.set(filePath, request)
        this.lastOpening = Promise.allSettled([loadDocument(filePath), this.lastOpening]).then(([read]) =>
          this.whenReady(() => {
            this.loading.delete(filePath)
            if (read.status === 'fulfilled') this.showDocument(read.value, request)
            else this.loadFailed(read.reason)
          }),
        )
      }
    }
  }

  private switchTo(path: string, { anchor }: TabOptions): void {
    push(this.nativeWindow, 'ov::switch-tab-by-file_path', path, ...(anchor ? [anchor] : []))
  }

  /** The name under which the file is open already, when a symbolic link leads to it. */
  private findOpened(path: string): string {
    const names = [...this._openedFiles, ...this.loading.keys()]
    if (names.includes(path)) return path
    const file = realPath(path)
    const mayBe = (name: string) => basename(name) === basename(file) || isSymbolicLink(name)
    return names.find((name) => mayBe(name) && realPath(name) === file) ?? path
  }

  private loadFailed(error: unknown): void {
    log.error('Cannot open a document:', error)
    tellFailure(this.nativeWindow, t('dialog.cannotOpenTab'), error, true)
  }

  openUntitledTab(selected = true, markdown = ''): void {
    this.whenReady(() => push(this.nativeWindow, 'ov::new-untitled-tab', selected, markdown))
  }

  openFolder(path: string): void {
    if (!path || isSamePathSync(path, this.openedRootDirectory)) return
    this.openedRootDirectory = path
    this.whenReady(() => {
      this.showFolder(path)
      this.finishMoves()
    })
  }

  private showFolder(path: string): void {
    const { nativeWindow: win } = this
    if (!win) return
    this.openedRootDirectory = path
    app.preferences.setItem('lastOpenedFolder', path)
    app.menu.addRecentlyUsedDocument(path)
    app.windowManager.watcher.watch(win, path)
    push(win, 'ov::open-directory', path)
  }

  /** When the tabs are there, whose texts take part. */
  private finishMoves(): void {
    for (const move of unfollowedMoves.takeWithin(this.openedRootDirectory))
      push(this.nativeWindow, 'ov::follow-move', move)
  }

  private showDocument(doc: RawDocument, { options, selected }: FileOpenRequest): void {
    const { nativeWindow: win } = this
    // The page may have saved another document to this path while it was read.
    if (this._openedFiles.includes(doc.pathname)) {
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

  // -------------------------------------------------------------------------------------------
  // What the page has open

  holds(path: string): boolean {
    const name = this.findOpened(path)
    return this._openedFiles.includes(name) || this.loading.has(name)
  }

  /** How well a file fits here. */
  nearness(path: string): number {
    const neighbours = this._openedFiles.filter((opened) => isChildOfDirectory(dirname(opened), path)).length
    return neighbours + (isChildOfDirectory(this.openedRootDirectory, path) ? 5 : 0)
  }

  // -------------------------------------------------------------------------------------------
  // Life

  /** The page starts anew with a blank tab. */
  reload(): void {
    const { nativeWindow: win } = this
    if (!win) return
    this.startAnew(win)
    this.reloadPage(win)
  }

  private reloadPage(win: Win): void {
    this.lifecycle = 'loading'
    win.reload().catch(ignoreClosed)
  }

  /** The new page gets the tabs of the old one back, as it last stored them. */
  private reloadCrashed(win: Win): void {
    const stored = getRestoreBufferId(win)
    if (!existsSync(app.editorBufferStore.pathOf(stored))) {
      this.reload()
      return
    }
    app.editorBufferStore.expectRestore(stored)
    this.forgetPage(win)
    this.storedState = stored
    this.reloadPage(win)
  }

  private startAnew(win: Win): void {
    // Unsaved text of the page that goes stays stored for the next start, as that of a window that closes
    // beside another: the page that comes.
    app.editorBufferStore.handleClose(getRestoreBufferId(win), true)
    setRestoreBufferId(win, randomUUID())
    this.forgetPage(win)
    this.storedState = undefined
  }

  private forgetPage(win: Win): void {
    app.windowManager.watcher.unwatch(win)
    this.forgetAll()
    this.failures?.forget()
  }

  /** The object is of no use afterwards. */
  closed(): void {
    this.lifecycle = 'closed'
    this.nativeWindow = null
    this.forgetAll()
  }

  private forgetAll(): void {
    this.waiting = []
    this.loading.clear()
    this.openedRootDirectory = ''
    this.files?.close()
  }

  // -------------------------------------------------------------------------------------------
  // The state of the last run

  private async restore(win: Win, id: string): Promise<void> {
    try {
      const path = app.editorBufferStore.pathOf(id)
      const storedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Number.POSITIVE_INFINITY
      const stored = this.readStoredState(id)
      if (!stored) return
      const state = readableState(stored)
      if (state.project?.rootDirectory) this.showFolder(state.project.rootDirectory)
      for (const tab of state.tabs) tab.pathname = unfollowedMoves.placeOf(tab.pathname)
      const changes = await refreshTabs(win, state, storedAt)
      push(win, 'ov::load-state', state)
      for (const change of changes) push(win, 'ov::update-file', change)
      this.finishMoves()
    } catch (error) {
      log.error('Failed to restore editor state:', error)
    }
  }

  private readStoredState(id: string): StoredState | null {
    // What cannot be read would else bring an empty window with every start.
    const { state, keptAs } = app.editorBufferStore.restore(id)
    if (keptAs)
      push(this.nativeWindow, 'ov::show-notification', {
        title: t('error.textsUnreadable'),
        type: 'warning',
        message: t('error.textsUnreadableDetail', { path: escapeHtml(keptAs) }),
        time: 0,
      })
    return state
  }
}
