/**
 * The menus: one for each window, since the marks of an editor's follow its page. They are built anew when something
 * changes that they show; what the pages have said of themselves is kept and shown again.
 */
import { join } from 'node:path'
import type { Menu, Win } from 'runtime'
import { setLanguage } from '../i18n'
import { onMessage } from '../ipc'
import { checkKeyboardLayout } from '../keyboard'
import type { Preference } from '../preferences'
import type { Keybindings } from '../preferences/keybindings'
import { runtime } from '../runtime'
import { type PageReports, showReports } from './menuState'
import { putFirst, readRecentDocuments, writeRecentDocuments } from './recentDocuments'
import { configSettingMenu, configureMenu, type MenuContext } from './templates'

interface WindowMenu {
  menu: Menu
  /** What the menu was built from. */
  look: string
  configure: typeof configureMenu
  reports: PageReports
}

/** Preferences that a menu shows. */
const SHOWN_PREFERENCES = ['theme', 'followSystemTheme', 'editorLineWidth', 'showToolbar', 'language']

export class AppMenu {
  private readonly recentDocumentsFile: string
  private readonly menus = new WeakMap<Win, WindowMenu>()

  constructor(
    private readonly preferences: Preference,
    private readonly keybindings: Keybindings,
    userDataPath: string,
  ) {
    this.recentDocumentsFile = join(userDataPath, 'recently-used-documents.json')
    this.listenToPages()
    preferences.on('changed', (changes) => {
      if (typeof changes.language === 'string' && changes.language) setLanguage(changes.language)
      if (SHOWN_PREFERENCES.some((key) => key in changes)) this.update()
      if ('autoSave' in changes) this.showAutoSave(Boolean(changes.autoSave))
    })
  }

  of(win: Win): Menu | undefined {
    return this.menus.get(win)?.menu
  }

  addEditorMenu(win: Win): void {
    this.build(win, configureMenu, { view: { sourceCode: this.preferences.getItem('sourceCodeModeEnabled') } })
    this.keybindings.registerEditorKeyHandlers(win)
    win.on('focus', () => {
      checkKeyboardLayout()
      // Recent documents may have gone while another program was in front.
      this.update()
    })
  }

  /** macOS alone shows a menu while the preferences are in front. */
  addSettingMenu(win: Win): void {
    if (process.platform === 'darwin') this.build(win, configSettingMenu, { view: {} })
  }

  private build(
    win: Win,
    configure: WindowMenu['configure'],
    reports: PageReports,
    recentDocuments = this.getRecentlyUsedDocuments(),
  ): void {
    const context: MenuContext = {
      getAccelerator: (id) => this.keybindings.getAccelerator(id),
      preferences: this.preferences.getAll(),
      recentDocuments,
      clicked: (clicked) => this.report(clicked, {}),
    }
    const template = configure(context)
    // Most documents that are opened change nothing here, and a menu that is replaced closes under the pointer.
    const look = JSON.stringify(template)
    if (look === this.menus.get(win)?.look) return
    const menu = runtime.buildMenu(template)
    this.menus.set(win, { menu, look, configure, reports })
    showReports(menu, reports)
    win.setMenu(menu)
  }

  /** Call when keys or recent documents have changed. */
  update(recentDocuments = this.getRecentlyUsedDocuments()): void {
    for (const win of runtime.windows) {
      const known = this.menus.get(win)
      if (known) this.build(win, known.configure, known.reports, recentDocuments)
    }
  }

  private showAutoSave(isOn: boolean): void {
    for (const win of runtime.windows) {
      const item = this.of(win)?.getMenuItemById('autoSave')
      if (item) item.checked = isOn
    }
  }

  /** Keeps what a page says of itself, and shows it. */
  report(win: Win, reports: Partial<PageReports>): void {
    const known = this.menus.get(win)
    if (!known) return
    known.reports = { ...known.reports, ...reports, view: { ...known.reports.view, ...reports.view } }
    showReports(known.menu, known.reports)
  }

  private listenToPages(): void {
    // A page speaks for its own window only.
    onMessage('ov::update-line-ending-menu', (win, _id, lineEnding) => this.report(win, { lineEnding }))
    onMessage('ov::update-format-menu', (win, _id, formats) => this.report(win, { formats }))
    onMessage('ov::view-layout-changed', (win, _id, view) => this.report(win, { view }))
    onMessage('ov::editor-selection-changed', (win, _id, selection) =>
      this.report(win, { selection, isEditingEnabled: undefined }),
    )
    onMessage('ov::set-editor-format-menus-enabled', (win, _id, isEditingEnabled) =>
      this.report(win, { isEditingEnabled }),
    )
  }

  getRecentlyUsedDocuments(): string[] {
    return readRecentDocuments(this.recentDocumentsFile)
  }

  addRecentlyUsedDocument(path: string): void {
    const before = this.getRecentlyUsedDocuments()
    const documents = putFirst(path, before)
    this.update(documents)
    if (path !== before[0]) writeRecentDocuments(this.recentDocumentsFile, documents)
  }

  clearRecentlyUsedDocuments(): void {
    this.update([])
    writeRecentDocuments(this.recentDocumentsFile, [])
  }
}
