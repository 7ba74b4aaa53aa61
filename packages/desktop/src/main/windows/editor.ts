/**
 * The main process's side of one editor window. What it is asked to open waits here until the page has
 * loaded; afterwards it knows which files the page's tabs and which folder its side bar show.
 */

import { existsSync, realpathSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win, WindowOptions } from 'runtime'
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
import { unfollowedMoves } from '../documents/unfollowedMoves'
import type { BufferStoreInfo } from '../editorBufferStore'
import { isSymbolicLink } from '../filesystem'
import type { FileStamp } from '../filesystem/fileStamp'
import { getReadStamp } from '../filesystem/markdown'
import { t } from '../i18n'
import { emitInternal } from '../internalChannels'
import { push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { showEditorContextMenu } from '../services/contextMenu'
import { isChildOfDirectory, isSamePathSync } from '../services/files'
import { tellFailure } from '../tellFailure'
import { loadDocument, OpenFiles } from '../watcher'
import { BaseWindow, editorWinOptions, ignoreClosed, WindowLifecycle, WindowType } from './base'
import { besideOthers, ensureWindowPosition, knownScreens, type StoredBounds } from './placement'
import { setRestoreBufferId } from './restoreBufferId'
import { readableState, type StoredState } from './storedState'
import { keepWindowState, readWindowState } from './windowState'
import { zoomWindow } from './zoom'

type LoadedDocument = { doc: RawDocument; options: TabOptions; selected: boolean }
type WindowBufferInfo = { id: string; filePath: string | null }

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

export class EditorWindow extends BaseWindow {
  override type = WindowType.EDITOR
  bufferStoreInfo: WindowBufferInfo | null = null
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
  /** Nothing was asked for, so the page begins with an empty document. */
  private opensBlank = true

  /** Exact paths, in the order in which they were opened. */
  private get _openedFiles(): string[] {
    return this.files?.paths ?? []
  }

  private get canOpen(): boolean {
    return this.lifecycle === WindowLifecycle.READY && !this.isRestoring
  }

  /** Of the side bar, or about to be shown there. */
  get openedRootDirectory(): string {
    return this._openedRootDirectory || this._directoryToOpen || ''
  }

  /** With a stored state the window restores that; the other items are for windows without one. */
  async createWindow(
    rootDirectory: string | null = null,
    fileList: string[] = [],
    markdownList: string[] = [],
    options: Partial<WindowOptions> = {},
    bufferStoreInfo: BufferStoreInfo | null = null,
  ): Promise<Win> {
    const { env, preferences, menu, editorBufferStore } = this._accessor
    const { userDataPath } = env.paths
    this._markdownToOpen = [...markdownList]
    this.opensBlank = !bufferStoreInfo && !rootDirectory && fileList.length === 0 && markdownList.length === 0

    const buffer = bufferStoreInfo ?? { id: editorBufferStore.getUnUsedBufferUUID(), filePath: null }
    const { state, ...stored } = readWindowState(userDataPath, buffer.id)
    // A stored place is hardly ever off the screens, and asking for them first would take longer than the page does.
    const hasPlace = stored.x !== undefined && stored.y !== undefined
    const others = runtime.windows.filter((win) => win.state === 'normal').map(({ bounds }) => bounds)
    const place = besideOthers(hasPlace ? stored : ensureWindowPosition(stored, await knownScreens()), others)
    this.lifecycle = WindowLifecycle.LOADING
    // The documents are read while the window opens; they wait here until its page is ready.
    this._directoryToOpen = rootDirectory
    this.openTabsFromPaths(fileList)
    const win = await runtime.openWindow({
      ...place,
      state,
      ...editorWinOptions,
      backgroundColor: this._getPreferredBackgroundColor(preferences.getItem('theme')),
      zoom: preferences.getItem('zoom'),
      url: (id) => this._buildUrlString(id, this._accessor),
      ...options,
    })
    this.nativeWindow = win
    this.id = win.id
    this.files = new OpenFiles(win, preferences)
    if (!bufferStoreInfo) {
      const notes = editorBufferStore.closedWindows.give(win, ({ pathname }) => !pathname)
      this._markdownToOpen.push(...notes.map(({ markdown }) => markdown))
      if (notes.length > 0) this.opensBlank = false
    }
    this.setBuffer(win, buffer)
    keepWindowState(win, userDataPath, buffer.id)
    menu.addEditorMenu(win, { sourceCodeModeEnabled: preferences.getItem('sourceCodeModeEnabled') })
    this.followPage(win)
    this.followFrame(win)
    if (hasPlace) win.once('ready', () => setTimeout(() => this.bringOntoScreen(win, place), PAINTING_TIME).unref())
    return win
  }

  /** The display that the window was on may have gone. */
  private async bringOntoScreen(win: Win, stored: StoredBounds): Promise<void> {
    if (win.isDestroyed) return
    const place = ensureWindowPosition(stored, await knownScreens())
    if (place !== stored && win.state === 'normal') await win.setBounds(place).catch(ignoreClosed)
  }

  private setBuffer(win: Win, info: WindowBufferInfo): void {
    this.bufferStoreInfo = info
    setRestoreBufferId(win, info.id)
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
      if (performance.now() - this.closeAskedAt < SILENCE) emitInternal('window-close-by-id', win.id)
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
    const { preferences } = this._accessor
    win.on('context-menu', (request) => showEditorContextMenu(win, request, preferences.getItem('spellcheckerEnabled')))
  }

  private followFrame(win: Win): void {
    this.followFocus(win)
    let shown = win.state
    win.on('state', (state: Win['state']) => {
      if (shown === 'maximized') push(win, 'ov::window-unmaximize')
      if (shown === 'fullscreen') push(win, 'ov::window-leave-full-screen')
      if (state === 'maximized') push(win, 'ov::window-maximize')
      if (state === 'fullscreen') push(win, 'ov::window-enter-full-screen')
      shown = state
    })
    win.on('close-request', () => {
      this.emit('window-close')
      // One window closes; when all are to go, the application says so afterwards.
      this._accessor.editorBufferStore.isQuitting = false
      // A page that never loaded holds nothing, and one that is gone or hangs cannot answer; its stored state remains.
      if (this.hasCrashed || this.isHanging || this.lifecycle !== WindowLifecycle.READY)
        emitInternal('window-close-by-id', win.id)
      else {
        this.closeAskedAt = performance.now()
        push(win, 'ov::ask-for-close')
      }
    })
    win.on('closed', () => {
      this.lifecycle = WindowLifecycle.QUITTED
      this.emit('window-closed')
    })
  }

  private pageLoaded(win: Win): void {
    const { menu, preferences } = this._accessor
    this.lifecycle = WindowLifecycle.READY
    this.emit('window-ready')
    this.bringToFront()
    menu.updateLineEndingMenu(win.id, preferences.getPreferredEol())
    this.showContent(win)
  }

  private showContent(win: Win): void {
    const stored = this.bufferStoreInfo?.filePath
    if (stored) {
      this.isRestoring = true
      this.sendBootstrap(win, [])
      this._restoreAllState(stored).finally(() => {
        this.isRestoring = false
        if (this.lifecycle === WindowLifecycle.READY) this._doOpenFilesToOpen()
      })
    } else {
      this.sendBootstrap(win, this._markdownToOpen.splice(0))
      this._doOpenFilesToOpen()
    }
  }

  private pageReloaded(win: Win): void {
    // The page can also reload without having been told to.
    if (this.lifecycle === WindowLifecycle.READY) this.startAnew(win)
    this.lifecycle = WindowLifecycle.READY
    this.opensBlank = !this.bufferStoreInfo?.filePath && this._markdownToOpen.length === 0
    this.showContent(win)
  }

  private sendBootstrap(win: Win, markdownList: string[]): void {
    const { preferences } = this._accessor
    push(win, 'ov::bootstrap-editor', {
      addBlankTab: this.opensBlank,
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
    if (response === 0) emitInternal('window-close-by-id', win.id)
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
    if (this.lifecycle === WindowLifecycle.QUITTED) return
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
        const loaded = this.load(filePath)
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

  private load(path: string, own?: string): Promise<RawDocument> {
    return loadDocument(path, this._accessor.preferences, own)
  }

  private documentLoaded(loaded: LoadedDocument): void {
    if (this.lifecycle === WindowLifecycle.QUITTED) return
    if (this.canOpen) this._doOpenTab(loaded.doc, loaded.options, loaded.selected)
    else this._filesToOpen.push(loaded)
  }

  private loadFailed(error: unknown): void {
    log.error(`[ERROR] Cannot open file or directory: ${describe(error)}`)
    tellFailure(this.nativeWindow, t('dialog.cannotOpenTab'), error)
  }

  openUntitledTab(selected = true, markdown = ''): void {
    if (this.canOpen) push(this.nativeWindow, 'ov::new-untitled-tab', selected, markdown)
    else if (this.lifecycle !== WindowLifecycle.QUITTED) this._markdownToOpen.push(markdown)
  }

  openFolder(path: string, isRestored = false): void {
    const { nativeWindow: win } = this
    if (!path || this.lifecycle === WindowLifecycle.QUITTED || isSamePathSync(path, this._openedRootDirectory)) return
    if (this.lifecycle !== WindowLifecycle.READY || !win) {
      this._directoryToOpen = path
      return
    }
    const { preferences, menu, windowManager } = this._accessor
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
    const { menu, editorBufferStore } = this._accessor
    menu.addRecentlyUsedDocument(doc.pathname)
    this.addToOpenedFiles(doc.pathname, getReadStamp(doc))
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
    if (this.lifecycle !== WindowLifecycle.READY) throw new Error('Invalid state.')
    if (this._directoryToOpen) this.openFolder(this._directoryToOpen)
    this._directoryToOpen = null
    for (const { doc, options, selected } of this._filesToOpen.splice(0)) this._doOpenTab(doc, options, selected)
    for (const markdown of this._markdownToOpen.splice(0)) this.openUntitledTab(true, markdown)
  }

  // -------------------------------------------------------------------------------------------
  // What the page has open

  addToOpenedFiles(filePath: string, read?: FileStamp): void {
    this.files?.add(filePath, read)
  }

  changeOpenedFilePath(pathname: string, oldPathname: string): void {
    this.files?.moved(oldPathname, pathname)
  }

  removeFromOpenedFiles(pathname: string): void {
    this.files?.remove(pathname)
  }

  /** How well each file fits here; -1 when it is open here already. */
  holds(path: string): boolean {
    const name = this.findOpened(path)
    return this._openedFiles.includes(name) || this.findWaiting(name) !== undefined
  }

  getCandidateScores(filePaths: string[]): Array<{ id: number | null; score: number }> {
    return filePaths.map((path) => {
      const neighbours = this._openedFiles.filter((opened) => isChildOfDirectory(dirname(opened), path)).length
      const inFolder = isChildOfDirectory(this.openedRootDirectory, path) ? 5 : 0
      return { id: this.id, score: this.holds(path) ? -1 : inFolder + neighbours }
    })
  }

  // -------------------------------------------------------------------------------------------
  // Life

  /** The page starts anew with a blank tab. */
  override reload(): void {
    const { nativeWindow: win } = this
    if (!win) return
    this.startAnew(win)
    this.lifecycle = WindowLifecycle.LOADING
    super.reload()
  }

  /** The new page gets the tabs of the old one back, as it last stored them. */
  private reloadCrashed(win: Win): void {
    const { editorBufferStore } = this._accessor
    const stored = this.bufferStoreInfo && editorBufferStore.getBufferStoreInfo(this.bufferStoreInfo.id)
    if (!stored || !existsSync(stored.filePath)) {
      this.reload()
      return
    }
    this._accessor.windowManager.watcher.unwatchByWindowId(win.id)
    editorBufferStore.expectRestore(stored.filePath)
    this.forgetAll()
    this.bufferStoreInfo = stored
    this.opensBlank = false
    this.hasCrashed = false
    this.isHanging = false
    this.lifecycle = WindowLifecycle.LOADING
    super.reload()
  }

  private startAnew(win: Win): void {
    this._accessor.windowManager.watcher.unwatchByWindowId(win.id)
    // Unsaved text of the page that goes stays stored for the next start, as that of a window that closes
    // beside another: the page that comes.
    const { editorBufferStore } = this._accessor
    editorBufferStore.handleClose(this.bufferStoreInfo?.id, [this, this])
    this.setBuffer(win, { id: editorBufferStore.getUnUsedBufferUUID(), filePath: null })
    this.forgetAll()
    this.opensBlank = true
    this.hasCrashed = false
    this.isHanging = false
  }

  override destroy(): void {
    super.destroy()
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

  private async _restoreAllState(filePath: string): Promise<void> {
    if (this.lifecycle !== WindowLifecycle.READY) throw new Error('Invalid state.')
    try {
      const storedAt = statSync(filePath, { throwIfNoEntry: false })?.mtimeMs ?? Number.POSITIVE_INFINITY
      const stored = this.readStoredState(filePath)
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

  private readStoredState(filePath: string): StoredState | null {
    const { editorBufferStore } = this._accessor
    try {
      return editorBufferStore.readBufferStoreFile(filePath)
    } catch (error) {
      log.error('Failed to read the whole editor state:', error)
      // Else it would bring an empty window with every start.
      const kept = editorBufferStore.keepUnreadable(filePath)
      if (!kept) return null
      push(this.nativeWindow, 'ov::show-notification', {
        title: t('error.textsUnreadable'),
        type: 'warning',
        message: t('error.textsUnreadableDetail', { path: escapeHtml(kept.keptAs) }),
        time: 0,
      })
      return kept.state
    }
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
          const doc = await this.load(tab.pathname, tab.encoding?.encoding)
          if (!this._openedFiles.includes(tab.pathname)) this.addToOpenedFiles(tab.pathname, getReadStamp(doc))
          this._accessor.menu.addRecentlyUsedDocument(tab.pathname)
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
          if (!this._openedFiles.includes(pathname)) this.addToOpenedFiles(pathname)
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
