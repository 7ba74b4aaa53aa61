/** The open windows, and which of them is active. */
import type { Win } from 'runtime'
import type { TabOptions } from '../../common/records'
import { quitApplication } from '../app/quit'
import { app } from '../application'
import { t } from '../i18n'
import { ignoreClosed, onMessage, push } from '../ipc'
import type { Preference } from '../preferences'
import type { DataCenter } from '../preferences/dataCenter'
import { runtime } from '../runtime'
import { openFilesOf, Watcher } from '../watcher'
import type { EditorWindow } from './editor'
import { getRestoreBufferId } from './restoreBufferId'

export class WindowManager {
  readonly watcher = new Watcher()
  /** In the order in which they were opened. */
  private readonly editors = new Map<Win, EditorWindow>()
  /** Those of the preferences too, from the oldest to the newest activation. */
  private byActivity: Win[] = []
  private readonly windowsOnTop = new WeakSet<Win>()

  constructor(preferences: Preference, dataCenter: DataCenter) {
    preferences.on('changed', (changes) => {
      this.tellAll(changes)
      if ('treePathExcludePatterns' in changes) void this.watcher.applyExclusions()
    })
    dataCenter.on('changed', (changes) => this.tellAll(changes))
    this.listenToPages()
  }

  private tellAll(changes: Readonly<Record<string, unknown>>): void {
    for (const win of runtime.windows) push(win, 'ov::user-preference', changes)
  }

  add(win: Win, editor?: EditorWindow): void {
    if (editor) this.editors.set(win, editor)
    this.byActivity.unshift(win)
    win.on('focus', () => {
      this.byActivity = [...this.byActivity.filter((other) => other !== win), win]
    })
    win.on('closed', () => this.forget(win))
  }

  get activeWindow(): Win | undefined {
    return this.byActivity.at(-1)
  }

  /** The one that was in front last while the preferences are there. */
  get activeEditor(): EditorWindow | undefined {
    return this.getEditor(this.byActivity.findLast((win) => this.editors.has(win)))
  }

  getEditor(win: Win | undefined): EditorWindow | undefined {
    return win && this.editors.get(win)
  }

  get editorWindows(): Win[] {
    return [...this.editors.keys()]
  }

  getEditors(): EditorWindow[] {
    return [...this.editors.values()]
  }

  /**
   * Brings the document forward in the window that has it, if there is one: two windows would each go on with a text of
   * their own.
   */
  showOpen(path: string, options: TabOptions = {}): boolean {
    const owner = this.getEditors().find((editor) => editor.holds(path))
    owner?.openTab(path, options)
    if (owner?.nativeWindow !== this.activeWindow) owner?.bringToFront()
    return owner !== undefined
  }

  showFolder(path: string): boolean {
    const owner = this.getEditors().find((editor) => editor.openedRootDirectory === path)
    owner?.bringToFront()
    return owner !== undefined
  }

  /** Neither the page nor the user is asked. The last window takes the application with it. */
  close(win: Win): void {
    this.forget(win)
    win.destroy().catch(ignoreClosed)
    if (this.byActivity.length === 0) quitApplication()
  }

  /** The browser has gone, and all windows with it. */
  forgetAll(): void {
    for (const win of this.byActivity) this.forget(win)
  }

  private forget(win: Win): void {
    this.watcher.unwatch(win)
    this.editors.get(win)?.closed()
    this.editors.delete(win)
    this.byActivity = this.byActivity.filter((other) => other !== win)
  }

  async toggleAlwaysOnTop(win: Win): Promise<void> {
    const isOnTop = !this.windowsOnTop.has(win)
    if (!(await win.setAlwaysOnTop(isOnTop))) {
      // The click has marked the item.
      app.menu.report(win, { view: { isAlwaysOnTop: !isOnTop } })
      const [title, message] = [t('menu.window.alwaysOnTop'), t('dialog.notOnTop')]
      push(win, 'ov::show-notification', { title, type: 'warning', message })
      return
    }
    if (isOnTop) this.windowsOnTop.add(win)
    else this.windowsOnTop.delete(win)
    app.menu.report(win, { view: { isAlwaysOnTop: isOnTop } })
  }

  private listenToPages(): void {
    onMessage('ov::close-window', (win) => {
      app.editorBufferStore.handleClose(getRestoreBufferId(win), this.editors.size > 1)
      this.close(win)
    })
    onMessage('ov::open-file', (win, path, options) => {
      if (!this.showOpen(path, options)) this.getEditor(win)?.openTab(path, options)
    })
    onMessage('ov::window-tab-closed', (win, path) => openFilesOf(win)?.remove(path))
    onMessage('ov::folder-unfolded', (win, path) => this.watcher.unfold(win, path))
    onMessage('ov::window-add-file-path', (win, path, oldPath) => openFilesOf(win)?.moved(oldPath, path))
  }
}
