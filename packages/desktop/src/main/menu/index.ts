/**
 * The menus: one for each editor window, since its marks follow that window's page. They are built anew when
 * something changes that they show; what the pages have said of themselves is kept and shown again.
 */
import { join } from 'node:path'
import type { Menu, Win } from 'runtime'
import type { LineEnding } from '../../common/records'
import { setLanguage } from '../i18n'
import { onInternalChannel } from '../internalChannels'
import { onMessage } from '../ipc'
import { keyboardLayoutMonitor } from '../keyboard'
import { log } from '../logger'
import type { Preference } from '../preferences'
import type { Keybindings } from '../preferences/keybindings'
import { runtime } from '../runtime'
import { type PageReports, showReports } from './menuState'
import {
  putFirst,
  RECENTLY_USED_DOCUMENTS_FILE_NAME,
  readRecentDocuments,
  writeRecentDocuments,
} from './recentDocuments'
import { configSettingMenu, configureMenu, type MenuContext } from './templates'

enum MenuType {
  EDITOR = 1,
  SETTINGS = 2,
}

interface WindowMenu {
  type: MenuType
  /** The preferences window has one on macOS only. */
  menu: Menu | null
  win: Win | null
  reports: PageReports
  /** What the menu was built from. */
  look?: string
}

/** Preferences that a menu shows. */
const SHOWN_PREFERENCES = ['theme', 'followSystemTheme', 'editorLineWidth', 'showToolbar']

export class AppMenu {
  readonly RECENTS_PATH: string
  private activeWindowId = -1
  private readonly windowMenus = new Map<number, WindowMenu>()

  constructor(
    private readonly _preferences: Preference,
    private readonly _keybindings: Keybindings,
    userDataPath: string,
  ) {
    this.RECENTS_PATH = join(userDataPath, RECENTLY_USED_DOCUMENTS_FILE_NAME)
    this._initializeLanguage()
    this.listenToPages()
    this.listenToComponents()
  }

  private _initializeLanguage(): void {
    try {
      const language = this._preferences.getItem('language')
      if (!language) return
      setLanguage(language)
      log.info(`Main process language initialized to: ${language}`)
    } catch (error) {
      log.error('Failed to initialize main process language:', error)
    }
  }

  // -------------------------------------------------------------------------------------------
  // Windows

  has(windowId: number): boolean {
    return this.windowMenus.has(windowId)
  }

  getWindowMenuById(windowId: number): Menu | null {
    return this.find(windowId).menu
  }

  private find(windowId: number): WindowMenu {
    const entry = this.windowMenus.get(windowId)
    if (entry) return entry
    log.error(`getWindowMenuById: Cannot find window menu for window id ${windowId}.`)
    throw new Error(`Cannot find window menu for id ${windowId}.`)
  }

  /** The menu of the active window. */
  getApplicationMenu(): Menu | null {
    return this.windowMenus.get(this.activeWindowId)?.menu ?? null
  }

  addEditorMenu(win: Win, { sourceCodeModeEnabled = false }: { sourceCodeModeEnabled?: boolean } = {}): void {
    const reports: PageReports = { view: { sourceCode: sourceCodeModeEnabled } }
    const entry: WindowMenu = { type: MenuType.EDITOR, menu: null, win, reports }
    this.windowMenus.set(win.id, entry)
    this._buildEditorMenu(entry)
    this._keybindings.registerEditorKeyHandlers(win)
    // There the key would close the window before anybody has asked its page.
    if (process.platform === 'win32') this._keybindings.registerAccelerator(win, 'Alt+F4', () => win.close())
    win.on('focus', () => {
      keyboardLayoutMonitor.check()
      // Recent documents may have gone while another program was in front.
      this.updateAppMenu()
    })
  }

  addSettingMenu(win: Win): void {
    const entry: WindowMenu = { type: MenuType.SETTINGS, menu: null, win, reports: { view: {} } }
    this.windowMenus.set(win.id, entry)
    this._buildSettingMenu(entry)
  }

  addDefaultMenu(windowId: number): void {
    this.windowMenus.set(windowId, { type: MenuType.SETTINGS, menu: null, win: null, reports: { view: {} } })
  }

  removeWindowMenu(windowId: number): void {
    this.windowMenus.delete(windowId)
    if (this.activeWindowId === windowId) this.activeWindowId = -1
  }

  /** Each window shows its own menu all the time; the title bar's button opens that of the active one. */
  setActiveWindow(windowId: number): void {
    this.find(windowId)
    this.activeWindowId = windowId
  }

  // -------------------------------------------------------------------------------------------
  // Building

  private context(recentDocuments: readonly string[]): MenuContext {
    return {
      getAccelerator: (id) => this._keybindings.getAccelerator(id),
      preferences: this._preferences.getAll(),
      recentDocuments,
      clicked: (win) => {
        const entry = win && this.windowMenus.get(win.id)
        if (entry?.menu) showReports(entry.menu, entry.reports)
      },
    }
  }

  private _buildEditorMenu(entry: WindowMenu, recentDocuments = this.getRecentlyUsedDocuments()): void {
    const template = configureMenu(this.context(recentDocuments))
    // Most documents that are opened change nothing here, and a menu that is replaced closes under the pointer.
    const look = JSON.stringify(template)
    if (look === entry.look) return
    entry.look = look
    entry.menu = runtime.buildMenu(template)
    showReports(entry.menu, entry.reports)
    entry.win?.setMenu(entry.menu)
  }

  private _buildSettingMenu(entry: WindowMenu): void {
    if (process.platform !== 'darwin') return
    entry.menu = runtime.buildMenu(configSettingMenu(this.context([])))
    entry.win?.setMenu(entry.menu)
  }

  updateAppMenu(recentDocuments = this.getRecentlyUsedDocuments()): void {
    for (const entry of this.windowMenus.values())
      if (entry.type === MenuType.EDITOR) this._buildEditorMenu(entry, recentDocuments)
  }

  /** The menus of the preferences show keys too. */
  updateKeybindings(): void {
    this.updateAppMenu()
    for (const entry of this.windowMenus.values()) if (entry.type === MenuType.SETTINGS) this._buildSettingMenu(entry)
  }

  // -------------------------------------------------------------------------------------------
  // States

  /** Keeps what a page says of itself, and shows it. */
  private report(windowId: number, reports: Partial<PageReports>): void {
    const entry = this.windowMenus.get(windowId)
    if (!entry?.menu) {
      // Reports that were on their way when their window closed.
      log.info(`UpdateApplicationMenu: Cannot find window menu for window id ${windowId}.`)
      return
    }
    const view = { ...entry.reports.view, ...reports.view }
    entry.reports = { ...entry.reports, ...reports, view }
    showReports(entry.menu, entry.reports)
  }

  updateLineEndingMenu(windowId: number, lineEnding: LineEnding): void {
    this.find(windowId)
    this.report(windowId, { lineEnding })
  }

  updateAlwaysOnTopMenu(windowId: number, isAlwaysOnTop: boolean): void {
    this.find(windowId)
    this.report(windowId, { view: { isAlwaysOnTop } })
  }

  updateAutoSaveMenu(autoSave: boolean): void {
    for (const { menu } of this.windowMenus.values()) {
      const item = menu?.getMenuItemById('autoSave')
      if (item) item.checked = autoSave
    }
  }

  private listenToPages(): void {
    onMessage('ov::add-recently-used-document', (_win, path) => this.addRecentlyUsedDocument(path))
    // A page speaks for its own window only.
    onMessage('ov::update-line-ending-menu', ({ id }, _id, lineEnding) => this.report(id, { lineEnding }))
    onMessage('ov::update-format-menu', ({ id }, _id, formats) => this.report(id, { formats }))
    onMessage('ov::update-sidebar-menu', ({ id }, _id, showSideBar) => this.report(id, { view: { showSideBar } }))
    onMessage('ov::view-layout-changed', ({ id }, _id, view) => this.report(id, { view }))
    onMessage('ov::editor-selection-changed', ({ id }, _id, selection) =>
      this.report(id, { selection, isEditingEnabled: undefined }),
    )
    onMessage('ov::set-editor-format-menus-enabled', ({ id }, _id, isEditingEnabled) => {
      if (this.has(id)) this.report(id, { isEditingEnabled })
    })
  }

  private listenToComponents(): void {
    onInternalChannel('menu-add-recently-used', (path) => this.addRecentlyUsedDocument(path))
    onInternalChannel('menu-clear-recently-used', () => this.clearRecentlyUsedDocuments())
    onInternalChannel('broadcast-preferences-changed', (changes) => {
      if (SHOWN_PREFERENCES.some((key) => key in changes)) this.updateAppMenu()
      if ('autoSave' in changes) this.updateAutoSaveMenu(Boolean(changes.autoSave))
      if (typeof changes.language === 'string' && changes.language) {
        setLanguage(changes.language)
        this.updateAppMenu()
      }
    })
  }

  // -------------------------------------------------------------------------------------------
  // Recent documents

  getRecentlyUsedDocuments(): string[] {
    return readRecentDocuments(this.RECENTS_PATH)
  }

  addRecentlyUsedDocument(path: string): void {
    const before = this.getRecentlyUsedDocuments()
    const documents = putFirst(path, before)
    this.updateAppMenu(documents)
    if (path !== before[0]) writeRecentDocuments(this.RECENTS_PATH, documents)
  }

  clearRecentlyUsedDocuments(): void {
    this.updateAppMenu([])
    writeRecentDocuments(this.RECENTS_PATH, [])
  }
}
