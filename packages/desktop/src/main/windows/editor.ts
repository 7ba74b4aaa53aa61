/**
 * The main process's side of one editor window. What it is asked to open waits here until the page has
 * loaded; afterwards it knows which files the page's tabs and which folder its side bar show.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, realpathSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import {
  type BufferedRestoreWarning,
  type BufferedState,
  type BufferedTabState,
  FILE_CHANGED,
  type FileOpenRequest,
  type RawDocument,
  type TabOptions,
  type WatcherChange,
} from '../../common/records'
import { applyChange } from '../../common/textChange'
import { app } from '../application'
import { unfollowedMoves } from '../documents/unfollowedMoves'
import { isSymbolicLink } from '../filesystem'
import { getReadStamp } from '../filesystem/markdown'
import { t } from '../i18n'
import { ignoreClosed, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { showEditorContextMenu } from '../services/contextMenu'
import { isChildOfDirectory, isSamePathSync } from '../services/files'
import { tellFailure } from '../tellFailure'
import { loadDocument, OpenFiles } from '../watcher'
import { lookOfWindow } from './look'
import { besideOthers, ensureWindowPosition, knownScreens, type StoredBounds } from './placement'
import { getRestoreBufferId, setRestoreBufferId } from './restoreBufferId'
import { readableState, type StoredState } from './storedState'
import { keepWindowState, readWindowState } from './windowState'
import { zoomWindow } from './zoom'

type LoadedDocument = { doc: RawDocument; options: TabOptions; selected: boolean }

/** In which a page that has loaded shows its document; whatever can wait that long would delay it. */
const PAINTING_TIME = 1000

/** Until somebody who waits for a page that hangs is asked again. */
const PATIENCE = 20_000
/** A page has been silent for up to so long when it counts as hanging. */
const SILENCE = 20_000

const describe = (error: unknown): string =>
  error instanceof Error ? `${error.message}\n\n${error.stack}` : `${error}`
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
  private _directoryToOpen: string | null = null
  private _filesToOpen: LoadedDocument[] = []
  private _markdownToOpen: string[] = []
  private _openedRootDirectory = ''
  private files: OpenFiles | null = null
  /** Documents being read, so that a second request for one joins the first. */
  private readonly loading = new Map<string, FileOpenRequest>()
  /** Tabs stand in the order in which they were asked for, whichever document is read first. */
  private lastOpening: Promise<unknown> = Promise.resolve()
  private isHanging = false
  private hasCrashed = false
  private closeAskedAt = Number.NEGATIVE_INFINITY
  /** The page waits for its stored state; what is asked for meanwhile comes after it. */
  private isRestoring = false

  /** `storedState` names what the page is to get back; what else is asked for comes after it. */
  constructor(private storedState?: string) {}

  /** Exact paths, in the order in which they were opened. */
  private get _openedFiles(): string[] {
    return this.files?.paths ?? []
  }

  private get canOpen(): boolean {
    return this.lifecycle === 'ready' && !this.isRestoring
  }

  /** Of the side bar, or about to be shown there. */
  get openedRootDirectory(): string {
    return this._openedRootDirectory || this._directoryToOpen || ''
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
      this._markdownToOpen.push(...notes.map(({ markdown }) => markdown))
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
    win.once('ready', () => {
      this.pageLoaded(win)
      win.on('ready', () => this.pageReloaded(win))
    })
    win.on('load-failed', (reason: string) => log.error(`The window failed to load or was cancelled: ${reason}`))
    win.on('unresponsive', () => {
      this.isHanging = true
      log.warn(`The page of window ${win.id} does not answer.`)
      // Somebody who has asked for the close already needs no second question.
      if (performance.now() - this.closeAskedAt < SILENCE) app.windowManager.close(win)
      else this.pageHangs(win).catch(ignoreClosed)
    })
    win.on('responsive', () => {
      this.isHanging = false
    })
    win.on('crashed', () => {
      this.isHanging = false
      this.hasCrashed = true
      this.pageCrashed(win).catch(ignoreClosed)
    })
    win.on('zoom-gesture', (direction: 'in' | 'out') => void zoomWindow(win, direction).catch(ignoreClosed))
    win.on('context-menu', (request) => showEditorContextMenu(win, request))
  }

  private followFrame(win: Win): void {
    let shown = win.state
    win.on('state', (state: Win['state']) => {
      if (shown === 'maximized') push(win, 'ov::window-unmaximize')
      if (shown === 'fullscreen') push(win, 'ov::window-leave-full-screen')
      if (state === 'maximized') push(win, 'ov::window-maximize')
      if (state === 'fullscreen') push(win, 'ov::window-enter-full-screen')
      shown = state
    })
    win.on('close-request', () => {
      // One window closes; when all are to go, the application says so afterwards.
      app.editorBufferStore.isQuitting = false
      // A page that never loaded holds nothing, and one that is gone or hangs cannot answer; its stored state remains.
      if (this.hasCrashed || this.isHanging || this.lifecycle !== 'ready') app.windowManager.close(win)
      else {
        this.closeAskedAt = performance.now()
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

  private showContent(win: Win): void {
    if (this.storedState) {
      this.isRestoring = true
      this.sendBootstrap(win, false, [])
      this._restoreAllState(this.storedState).finally(() => {
        this.isRestoring = false
        if (this.lifecycle === 'ready') this._doOpenFilesToOpen()
      })
    } else {
      const hasFiles = this.loading.size > 0 || this._filesToOpen.length > 0
      const isBlank = !hasFiles && !this._directoryToOpen && this._markdownToOpen.length === 0
      this.sendBootstrap(win, isBlank, this._markdownToOpen.splice(0))
      this._doOpenFilesToOpen()
    }
  }

  private pageReloaded(win: Win): void {
    // The page can also reload without having been told to.
    if (this.lifecycle === 'ready') this.startAnew(win)
    this.lifecycle = 'ready'
    this.showContent(win)
  }

  private sendBootstrap(win: Win, addBlankTab: boolean, markdownList: string[]): void {
    const { preferences } = app
    push(win, 'ov::bootstrap-editor', {
      addBlankTab,
      markdownList,
      lineEnding: preferences.getPreferredEol(),
      defaultEncoding: preferences.getItem('defaultEncoding'),
      sideBarVisibility: preferences.getItem('restoreLayoutState') && preferences.getItem('sideBarVisibility'),
      tabBarVisibility: preferences.getItem('tabBarVisibility'),
      sourceCodeModeEnabled: preferences.getItem('sourceCodeModeEnabled'),
    })
  }

  private async pageCrashed(win: Win): Promise<void> {
    log.error('The renderer process has crashed unexpected or is killed (crashed).')
    const { response } = await runtime.dialog.message(win, {
      type: 'warning',
      message: t('crash.title'),
      detail: t('crash.pageEnded'),
      buttons: [t('dialog.close'), t('crash.reload'), t('crash.keepOpen')],
      defaultId: 1,
      cancelId: 2,
    })
    if (win.isDestroyed) return
    if (response === 0) app.windowManager.close(win)
    if (response === 1) this.reloadCrashed(win)
  }

  /** Its frame's button does nothing meanwhile: the browser waits for the page's word. */
  private async pageHangs(win: Win): Promise<void> {
    while (this.isHanging && !win.isDestroyed) {
      const { response } = await runtime.dialog.message(win, {
        type: 'warning',
        message: t('crash.hangs'),
        detail: t('crash.hangsDetail'),
        buttons: [t('crash.wait'), t('dialog.close')],
        defaultId: 0,
        cancelId: 0,
      })
      if (response === 1) win.close()
      await sleep(PATIENCE, undefined, { ref: false })
    }
  }

  // -------------------------------------------------------------------------------------------
  // Opening

  openTab(filePath: string, options: TabOptions = {}, selected = true): void {
    this.openTabs([{ filePath, options, selected }])
  }

  openTabsFromPaths(filePaths: string[]): void {
    this.openTabs(filePaths.map((filePath, at) => ({ filePath, options: {}, selected: at === 0 })))
  }

  openTabs(requests: FileOpenRequest[]): void {
    if (this.lifecycle === 'closed') return
    for (const given of requests) {
      const request = { ...given, filePath: this.findOpened(given.filePath) }
      const { filePath, options, selected } = request
      const isShown = !this.isRestoring && this._openedFiles.includes(filePath)
      const waiting = this.findWaiting(filePath)
      if (isShown) this.switchTo(filePath, options)
      else if (waiting) {
        waiting.selected ||= selected
        waiting.options = { ...waiting.options, ...options }
      } else {
        this.loading.set(filePath, request)
        const loaded = loadDocument(filePath)
        this.lastOpening = Promise.allSettled([loaded, this.lastOpening])
          .finally(() => this.loading.delete(filePath))
          .then(() => loaded)
          .then((doc) => this.documentLoaded({ doc, options: request.options, selected: request.selected }))
          .catch((error) => this.loadFailed(error))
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

  /** A document that is being read, or that waits for the page. */
  private findWaiting(path: string): { options: TabOptions; selected: boolean } | undefined {
    return this.loading.get(path) ?? this._filesToOpen.find(({ doc }) => doc.pathname === path)
  }

  private documentLoaded(loaded: LoadedDocument): void {
    if (this.lifecycle === 'closed') return
    if (this.canOpen) this._doOpenTab(loaded.doc, loaded.options, loaded.selected)
    else this._filesToOpen.push(loaded)
  }

  private loadFailed(error: unknown): void {
    log.error(`[ERROR] Cannot open file or directory: ${describe(error)}`)
    tellFailure(this.nativeWindow, t('dialog.cannotOpenTab'), error)
  }

  openUntitledTab(selected = true, markdown = ''): void {
    if (this.canOpen) push(this.nativeWindow, 'ov::new-untitled-tab', selected, markdown)
    else if (this.lifecycle !== 'closed') this._markdownToOpen.push(markdown)
  }

  openFolder(path: string, isRestored = false): void {
    const { nativeWindow: win } = this
    if (!path || this.lifecycle === 'closed' || isSamePathSync(path, this._openedRootDirectory)) return
    if (this.lifecycle !== 'ready' || !win) {
      this._directoryToOpen = path
      return
    }
    const { preferences, menu, windowManager } = app
    if (this._openedRootDirectory) windowManager.watcher.unwatch(win, this._openedRootDirectory)
    preferences.setItems({ lastOpenedFolder: path })
    menu.addRecentlyUsedDocument(path)
    this._openedRootDirectory = path
    windowManager.watcher.watch(win, path)
    push(win, 'ov::open-directory', path)
    if (!isRestored) this.finishMoves()
  }

  /** When the tabs are there, whose texts take part. */
  private finishMoves(): void {
    for (const move of unfollowedMoves.takeWithin(this._openedRootDirectory))
      push(this.nativeWindow, 'ov::follow-move', move)
  }

  private _doOpenTab(doc: RawDocument, options: TabOptions, selected: boolean): void {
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

  private _doOpenFilesToOpen(): void {
    if (this.lifecycle !== 'ready') throw new Error('Invalid state.')
    if (this._directoryToOpen) this.openFolder(this._directoryToOpen)
    this._directoryToOpen = null
    for (const { doc, options, selected } of this._filesToOpen.splice(0)) this._doOpenTab(doc, options, selected)
    for (const markdown of this._markdownToOpen.splice(0)) this.openUntitledTab(true, markdown)
  }

  // -------------------------------------------------------------------------------------------
  // What the page has open

  holds(path: string): boolean {
    const name = this.findOpened(path)
    return this._openedFiles.includes(name) || this.findWaiting(name) !== undefined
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
    app.windowManager.watcher.unwatchAll(win)
    this.forgetAll()
    this.hasCrashed = false
    this.isHanging = false
  }

  /** The object is of no use afterwards. */
  closed(): void {
    this.lifecycle = 'closed'
    this.nativeWindow = null
    this.forgetAll()
  }

  private forgetAll(): void {
    this._directoryToOpen = null
    this._filesToOpen = []
    this._markdownToOpen = []
    this._openedRootDirectory = ''
    this.files?.close()
  }

  // -------------------------------------------------------------------------------------------
  // The state of the last run

  private async _restoreAllState(id: string): Promise<void> {
    try {
      const path = app.editorBufferStore.pathOf(id)
      const storedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Number.POSITIVE_INFINITY
      const stored = this.readStoredState(id)
      if (!stored) return
      const state = readableState(stored)
      if (state.project?.rootDirectory) this.openFolder(state.project.rootDirectory, true)
      for (const tab of state.tabs) tab.pathname = unfollowedMoves.placeOf(tab.pathname)
      const changes = await this.refreshTabs(state, storedAt)
      push(this.nativeWindow, 'ov::load-state', state)
      for (const change of changes) push(this.nativeWindow, 'ov::update-file', change)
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

  /**
   * Saved tabs show what is on disk now; unsaved ones keep their own text. Answers what their files hold that were
   * written since the state was stored, or about which the user had not decided then: saving the tab must not take
   * away another program's text unasked.
   */
  private async refreshTabs(state: BufferedState, storedAt: number): Promise<WatcherChange[]> {
    const changes: WatcherChange[] = []
    // The change itself, told anew, brings a notice that can reload the tab.
    const isOpenQuestion = ({ exclusiveType }: BufferedRestoreWarning) => exclusiveType === FILE_CHANGED
    const undecided = new Set(state.restoreWarnings.filter(isOpenQuestion).map(({ tabId }) => tabId))
    state.restoreWarnings = state.restoreWarnings.filter((warning) => !isOpenQuestion(warning))
    state.tabs = await Promise.all(
      state.tabs.map(async (tab) => {
        if (!tab.pathname) return tab
        try {
          // What was stored by an earlier version may not say it.
          const doc = await loadDocument(tab.pathname, tab.encoding?.encoding)
          if (!this._openedFiles.includes(tab.pathname)) this.files?.add(tab.pathname, getReadStamp(doc))
          app.menu.addRecentlyUsedDocument(tab.pathname)
          if (tab.isSaved) return fromDisk(tab, doc)
          const { mtimeMs } = await stat(tab.pathname)
          // Programs that copy files often keep the old time.
          const isNews = tab.toDisk ? doc.markdown !== applyChange(tab.markdown, tab.toDisk) : mtimeMs > storedAt
          if (isNews || undecided.has(tab.id))
            changes.push({ type: 'change', change: { pathname: tab.pathname, mtimeMs, data: doc } })
          return tab
        } catch (error) {
          log.error(`[ERROR] Cannot open file: ${describe(error)}`)
          const { pathname } = tab
          if (!this._openedFiles.includes(pathname)) this.files?.add(pathname)
          // An automatic save does not bring it back; the question whether to write it stays with the tab.
          const isMissing = !existsSync(pathname)
          if (isMissing) changes.push({ type: 'unlink', change: { pathname } })
          else await this.files?.find(pathname)?.unreadable()
          const title = isMissing ? 'dialog.fileMissing' : 'dialog.cannotOpenTab'
          tellFailure(this.nativeWindow, t(title, { name: escapeHtml(tab.filename) }), error)
          return { ...tab, isSaved: false }
        }
      }),
    )
    return changes
  }
}

function fromDisk(tab: BufferedTabState, doc: RawDocument): BufferedTabState {
  const { markdown, encoding, lineEnding, trimTrailingNewline, adjustLineEndingOnSave } = doc
  return { ...tab, markdown, encoding, lineEnding, trimTrailingNewline, adjustLineEndingOnSave }
}
