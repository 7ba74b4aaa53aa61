/** The open windows, which of them is active, and which one a file from outside fits best. */
import { EventEmitter } from 'node:events'
import type { Win } from 'runtime'
import type { TabOptions } from '../../common/records'
import { quitApplication } from '../app/quit'
import type { EditorBufferStore } from '../editorBufferStore'
import { t } from '../i18n'
import { onInternalChannel } from '../internalChannels'
import { onMessage, push } from '../ipc'
import { log } from '../logger'
import type { AppMenu } from '../menu'
import type { Preference } from '../preferences'
import { Watcher } from '../watcher'
import { WindowActivityList } from './activityList'
import { type BaseWindow, ignoreClosed, WindowType } from './base'
import { EditorWindow } from './editor'
import { getRestoreBufferId } from './restoreBufferId'

/** Files for one window; no id means a new window. */
interface Assignment {
  windowId: number | null
  fileList: string[]
}

const isWindowType = (type: string): type is WindowType => Object.values<string>(WindowType).includes(type)

export class WindowManager extends EventEmitter<{ activeWindowChanged: [id: number | null] }> {
  private _activeWindowId: number | null = null
  private readonly _windows = new Map<number, BaseWindow>()
  private readonly _windowActivity = new WindowActivityList()
  readonly watcher: Watcher
  private readonly windowsOnTop = new WeakSet<Win>()

  constructor(
    private readonly _appMenu: AppMenu,
    preferences: Preference,
    readonly editorBufferStore: EditorBufferStore,
  ) {
    super()
    this.watcher = new Watcher(preferences)
    this.listenToPages()
    this.listenToComponents()
  }

  get windows(): ReadonlyMap<number, BaseWindow> {
    return this._windows
  }

  get windowCount(): number {
    return this._windows.size
  }

  /** The window has its native window by now. */
  add(window: BaseWindow): void {
    const { id } = window
    if (id === null) throw new Error('A window is registered after it was created.')
    this._windows.set(id, window)
    if (!this._appMenu.has(id)) this._appMenu.addDefaultMenu(id)
    if (this._windows.size === 1) this.setActiveWindow(id)
    window.on('window-focus', () => this.setActiveWindow(id))
    window.on('window-closed', () => {
      this.remove(id)
      this.watcher.unwatchByWindowId(id)
    })
  }

  get(id: number | null | undefined): BaseWindow | undefined {
    return id === null || id === undefined ? undefined : this._windows.get(id)
  }

  getEditor(id: number | null | undefined): EditorWindow | undefined {
    const window = this.get(id)
    return window instanceof EditorWindow ? window : undefined
  }

  getNativeWindow(id: number | null | undefined): Win | undefined {
    return this.get(id)?.nativeWindow ?? undefined
  }

  remove(id: number): BaseWindow | undefined {
    const window = this._windows.get(id)
    if (!window) return undefined
    window.removeAllListeners('window-focus')
    this._windowActivity.delete(id)
    this._windows.delete(id)
    this.setActiveWindow(this._windowActivity.getNewest())
    return window
  }

  setActiveWindow(id: number | null): void {
    if (id === this._activeWindowId) return
    this._activeWindowId = id
    this._windowActivity.setNewest(id)
    if (id !== null) this._appMenu.setActiveWindow(id)
    this.emit('activeWindowChanged', id)
  }

  getActiveWindow(): BaseWindow | undefined {
    return this.get(this._activeWindowId)
  }

  getActiveWindowId(): number | null {
    return this._activeWindowId
  }

  /** The active window, or the one before it while the preferences are in front. */
  getActiveEditor(): EditorWindow | undefined {
    const active = this.getActiveWindow()
    if (!active || active instanceof EditorWindow) return active
    return this.getEditor(this._windowActivity.getSecondNewest())
  }

  getActiveEditorId(): number | null {
    return this.getActiveEditor()?.id ?? null
  }

  getWindowsByType(type: string): Array<{ id: number; win: BaseWindow }> {
    if (!isWindowType(type)) console.error(`"${type}" is not a valid window type.`)
    return [...this._windows].filter(([, win]) => win.type === type).map(([id, win]) => ({ id, win }))
  }

  getEditors(): EditorWindow[] {
    return [...this._windows.values()].filter((window) => window instanceof EditorWindow)
  }

  /** A file that is open already belongs to the window that shows it. */
  findBestWindowToOpenIn(fileList: string[]): Assignment[] {
    if (fileList.length === 0) return []
    const fallback = this.getActiveEditorId()
    if (this._windows.size <= 1) return [{ windowId: fallback, fileList }]

    const scores = this.getEditors().map((editor) => editor.getCandidateScores(fileList))
    const assignments = new Map<number | null, string[]>()
    fileList.forEach((path, at) => {
      const candidates = scores.flatMap((ofWindow) => ofWindow[at] ?? [])
      const best = Math.max(0, ...candidates.map(({ score }) => score))
      const owner = candidates.find(({ score }) => score === -1)
      const fitting = owner ?? (best > 0 ? candidates.find(({ score }) => score === best) : undefined)
      const id = fitting?.id ?? fallback
      const files = assignments.get(id)
      if (files) files.push(path)
      else assignments.set(id, [path])
    })
    return [...assignments].map(([windowId, files]) => ({ windowId, fileList: files }))
  }

  /**
   * Brings the document forward in the window that has it, if there is one: two windows would each go on with a text of
   * their own.
   */
  showOpen(path: string, options: TabOptions = {}): boolean {
    const owner = this.getEditors().find((editor) => editor.holds(path))
    owner?.openTab(path, options)
    if (owner && owner !== this.getActiveWindow()) owner.bringToFront()
    return owner !== undefined
  }

  closeWatcher(): void {
    this.watcher.close()
  }

  /** Neither the page nor the user is asked. The last window takes the application with it. */
  forceClose(win: Win | null | undefined): boolean {
    if (!win) return false
    this.drop(win)
    if (this._windows.size === 0) quitApplication()
    return true
  }

  /** The browser has gone, and all windows with it. */
  dropAll(): void {
    for (const { nativeWindow } of [...this._windows.values()]) if (nativeWindow) this.drop(nativeWindow)
  }

  private drop(win: Win): void {
    const { id } = win
    this.watcher.unwatchByWindowId(id)
    this._appMenu.removeWindowMenu(id)
    const window = this.remove(id)
    if (window) window.destroy()
    else {
      log.error('Something went wrong: Cannot find associated application window!')
      win.destroy().catch(ignoreClosed)
    }
  }

  forceCloseById(id: number): boolean {
    return this.forceClose(this.getNativeWindow(id))
  }

  private async toggleAlwaysOnTop(win: Win): Promise<void> {
    const isOnTop = !this.windowsOnTop.has(win)
    if (!(await win.setAlwaysOnTop(isOnTop))) {
      // The click has marked the item.
      this._appMenu.updateAlwaysOnTopMenu(win.id, !isOnTop)
      const [title, message] = [t('menu.window.alwaysOnTop'), t('dialog.notOnTop')]
      push(win, 'ov::show-notification', { title, type: 'warning', message })
      return
    }
    if (isOnTop) this.windowsOnTop.add(win)
    else this.windowsOnTop.delete(win)
    this._appMenu.updateAlwaysOnTopMenu(win.id, isOnTop)
  }

  private listenToPages(): void {
    onMessage('ov::window-initialized', () => {
      // Nothing here waits for a page's first tab.
    })
    onMessage('ov::close-window', (win) => {
      this.editorBufferStore.handleClose(getRestoreBufferId(win), this.getWindowsByType(WindowType.EDITOR))
      this.forceClose(win)
    })
    onMessage('ov::open-file', (win, path, options) => {
      const editor = this.getEditor(win.id)
      if (this.showOpen(path, options)) return
      if (editor) editor.openTab(path, options, true)
      else log.error(`Cannot find window id "${win.id}" to open file.`)
    })
    onMessage('ov::window-tab-closed', (win, path) => this.getEditor(win.id)?.removeFromOpenedFiles(path))
    onMessage('ov::folder-unfolded', (win, path) => this.watcher.unfold(win, path))
    onMessage('ov::window-add-file-path', (win, path, oldPath) => {
      const editor = this.getEditor(win.id)
      if (oldPath === undefined) editor?.addToOpenedFiles(path)
      else editor?.changeOpenedFilePath(path, oldPath)
    })
    onMessage('ov::window-toggle-always-on-top', (win) => this.toggleAlwaysOnTop(win))
  }

  private listenToComponents(): void {
    onInternalChannel('window-texts-decided', (win) => this.editorBufferStore.discard(getRestoreBufferId(win)))
    onInternalChannel('window-close-by-id', (id) => this.forceCloseById(id))
    onInternalChannel('window-reload-by-id', (id) => this.get(id)?.reload())
    onInternalChannel('window-toggle-always-on-top', (win) => void this.toggleAlwaysOnTop(win).catch(ignoreClosed))
    onInternalChannel('broadcast-preferences-changed', ({ titleBarStyle, ...changes }) => {
      if (Object.keys(changes).length > 0) this.tellAll(changes)
      if ('treePathExcludePatterns' in changes) void this.watcher.applyExclusions()
    })
    onInternalChannel('broadcast-user-data-changed', (changes) => this.tellAll({ ...changes }))
  }

  private tellAll(changes: Record<string, unknown>): void {
    for (const { nativeWindow } of this._windows.values()) push(nativeWindow, 'ov::user-preference', changes)
  }
}
