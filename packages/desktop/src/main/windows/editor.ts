/**
 * The main process's side of one editor window, from its frame to the state that it leaves for the next start. What
 * its page is to show waits here until the page has loaded.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import type { TabOptions } from '../../common/records'
import { app } from '../application'
import { unfollowedMoves } from '../documents/unfollowedMoves'
import { isChildOfDirectory, isSamePathSync } from '../filesystem'
import { t } from '../i18n'
import { ignoreClosed, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { showEditorContextMenu } from '../services/contextMenu'
import { OpenFiles } from '../watcher'
import { lookOfWindow } from './look'
import { Openings } from './openings'
import { PageFailures } from './pageFailures'
import { besideOthers, ensureWindowPosition, knownScreens, type StoredBounds } from './placement'
import { getRestoreBufferId, setRestoreBufferId } from './restoreBufferId'
import { refreshTabs } from './restoredTabs'
import { readableState, type StoredState } from './storedState'
import { keepWindowState, readWindowState } from './windowState'
import { zoomWindow } from './zoom'

/** In which a page that has loaded shows its document; whatever can wait that long would delay it. */
const PAINTING_TIME = 1000

export class EditorWindow {
  /** Null until it is there, and when it has gone. */
  nativeWindow: Win | null = null
  private lifecycle: 'loading' | 'ready' | 'closed' = 'loading'
  /** Of the side bar, or about to be shown there. */
  openedRootDirectory = ''
  /** What the page is to show as soon as it is there and has its stored state. */
  private waiting: Array<() => void> = []
  private files: OpenFiles | null = null
  private readonly openings = new Openings(this)
  private failures: PageFailures | null = null
  /** The page waits for its stored state; what is asked for meanwhile comes after it. */
  private isRestoring = false

  /** `storedState` names what the page is to get back; what else is asked for comes after it. */
  constructor(private storedState?: string) {}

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
    this.sendBootstrap(win, !storedState && this.waiting.length === 0 && this.openings.isEmpty)
    if (storedState) {
      this.isRestoring = true
      await this.restore(win, storedState)
      this.isRestoring = false
    }
    if (this.lifecycle === 'ready') for (const show of this.waiting.splice(0)) show()
    await this.openings.settled()
    push(win, 'ov::content-shown')
  }

  /** What is to be shown comes after the stored state, and never to a window that has closed. */
  whenReady(show: () => void): void {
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

  openTab(path: string, options: TabOptions = {}, selected = true): void {
    this.openings.add(path, options, selected)
  }

  openTabsFromPaths(paths: string[]): void {
    for (const [at, path] of paths.entries()) this.openTab(path, {}, at === 0)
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

  // -------------------------------------------------------------------------------------------
  // What the page has open

  holds(path: string): boolean {
    return this.openings.holds(path)
  }

  /** How well a file fits here. */
  nearness(path: string): number {
    const neighbours = this.files?.paths.filter((opened) => isChildOfDirectory(dirname(opened), path)) ?? []
    return neighbours.length + (isChildOfDirectory(this.openedRootDirectory, path) ? 5 : 0)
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
    this.openings.forget()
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
