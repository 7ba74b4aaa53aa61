/** The application: its long-lived parts, its windows, and its end. */
import { setTimeout as sleep } from 'node:timers/promises'
import { remove } from 'es-toolkit'
import { setApplication } from '../application'
import { parseArgs } from '../cli'
import { unfollowedMoves } from '../documents/unfollowedMoves'
import { EditorBufferStore } from '../editorBufferStore'
import type { Arguments, Paths } from '../environment'
import { detectSystemLanguage, setLanguage, t } from '../i18n'
import { ignoreClosed, push } from '../ipc'
import { log } from '../logger'
import { AppMenu } from '../menu'
import { Preference } from '../preferences'
import { DataCenter } from '../preferences/dataCenter'
import { Keybindings } from '../preferences/keybindings'
import { runtime } from '../runtime'
import { Spelling } from '../spelling'
import { CustomWords } from '../spelling/customWords'
import { explain } from '../tellFailure'
import { EditorWindow } from '../windows/editor'
import { WindowManager } from '../windows/manager'
import { getRestoreBufferId } from '../windows/restoreBufferId'
import { openSettingsWindow } from '../windows/settings'
import { registerAppChannels } from './channels'
import { askToBecomeDefault } from './defaultApp'
import { findOpenable, openPaths, tellNotOpened } from './openPaths'
import { quitApplication } from './quit'
import { followTheme } from './theme'

/** When a session ends, the system may end the browser a moment before it tells us. */
const SIGNAL_DELAY = 500
/** A browser that ends again so soon after it was started anew will not stay. */
const CRASH_LOOP = 10_000

type Fill = (editor: EditorWindow) => void

export class App {
  readonly preferences: Preference
  readonly dataCenter: DataCenter
  readonly editorBufferStore: EditorBufferStore
  readonly keybindings: Keybindings
  readonly menu: AppMenu
  readonly windowManager: WindowManager
  readonly spelling: Spelling
  private isDefaultAppAsked = false
  /** Windows take a moment to open; what is asked for meanwhile must find them. */
  private opening: Promise<void> = Promise.resolve()
  private browserEndedAt = Number.NEGATIVE_INFINITY
  private isEnding = false

  constructor(
    readonly paths: Paths,
    private readonly args: Arguments = { _: [] },
  ) {
    const { userDataPath, editorBufferStorePath } = paths
    setApplication(this)
    runtime.dialog.explain = (error) => explain(error, true)
    unfollowedMoves.open(userDataPath)
    this.preferences = new Preference(userDataPath)
    setLanguage(this.preferences.getItem('language') || detectSystemLanguage() || 'en')
    this.dataCenter = new DataCenter(userDataPath)
    this.editorBufferStore = new EditorBufferStore(editorBufferStorePath)
    this.keybindings = new Keybindings(userDataPath)
    // Each of them hears of changed preferences: the menus first.
    this.menu = new AppMenu(this.preferences, this.keybindings, userDataPath)
    this.windowManager = new WindowManager(this.preferences, this.dataCenter)
    this.spelling = new Spelling(new CustomWords(userDataPath))
    registerAppChannels()
    runtime.on('all-closed', () => this.leave())
    runtime.on('exit', () => {
      this.inTurn(() => this.browserEnded()).catch(async (error) => {
        await runtime.dialog.errorBox(t('error.unexpectedMainProcess'), error.message)
        process.exit(1)
      })
    })
  }

  /** The runtime has started: opens the first windows. */
  async ready(): Promise<void> {
    const { preferences, editorBufferStore } = this
    const { startUpAction, defaultDirectoryToOpen, lastOpenedFolder } = preferences.getAll()
    const given = findOpenable(this.args._)
    if (given.length === 0 && startUpAction === 'folder') given.push(...findOpenable([defaultDirectoryToOpen]))
    if (given.length === 0 && startUpAction === 'openLastFolder') given.push(...findOpenable([lastOpenedFolder]))
    followTheme(preferences)

    await this.inTurn(async () => {
      const hasGiven = given.length > 0
      if (!hasGiven && startUpAction === 'restoreAll') return this.restoreWindows()
      if (hasGiven) editorBufferStore.clearBufferStoresWithAllSaved()
      // What is left are texts that nobody has saved or given up: the application did not end by itself then.
      const waiting = this.storedStates().flatMap((stored) => {
        const files = editorBufferStore.filesBesideUnsaved(stored)
        // Their window shows them: no file is open twice.
        return files ? [{ stored, asked: remove(given, ({ path }) => files.includes(path)) }] : []
      })
      if (hasGiven) await openPaths(given)
      else await this.createEditorWindow()
      for (const { stored, asked } of waiting) {
        await this.createEditorWindow((editor) => editor.openTabsFromPaths(asked.map(({ path }) => path)), stored)
      }
    })
    tellNotOpened(this.args._)
  }

  /** Another launch for the same user-data folder has handed over its command line. */
  async secondLaunch(argv: string[], cwd: string): Promise<void> {
    const args = parseArgs(argv.slice(2))
    const paths = findOpenable(args._, cwd)
    const isForNewWindow = args['--new-window']
    await this.inTurn(async () => {
      if (isForNewWindow || paths.length > 0) await openPaths(paths, isForNewWindow)
      else this.windowManager.activeWindow?.focus().catch(ignoreClosed)
    })
    // A new window has not got the focus yet.
    tellNotOpened(args._, cwd, isForNewWindow ? this.windowManager.editorWindows.at(-1) : undefined)
  }

  /** No window is left. */
  private leave(): void {
    this.windowManager.watcher.close()
    quitApplication()
  }

  /** The system wants the application to end. */
  end(): void {
    this.isEnding = true
    this.quit()
  }

  /** Every page is asked first, so a user can still stay. */
  quit(): void {
    const { windows } = runtime
    if (windows.length === 0) quitApplication()
    for (const win of windows) win.close()
    this.editorBufferStore.isQuitting = true
  }

  private inTurn<Opened>(open: () => Promise<Opened>): Promise<Opened> {
    const turn = this.opening.then(open)
    this.opening = turn.then(
      () => {},
      (error) => log.error('A window could not be opened:', error),
    )
    return turn
  }

  // -------------------------------------------------------------------------------------------
  // Windows

  /** `fill` says what the window is to open; it is asked before the window is there, so that reading can begin. */
  openEditorWindow(fill?: Fill): Promise<EditorWindow> {
    return this.inTurn(() => this.createEditorWindow(fill))
  }

  /** `category` names a pane of the preferences. */
  openSettings(category?: string): void {
    void this.inTurn(() => openSettingsWindow(category))
  }

  /** For those whose turn it is. */
  async createEditorWindow(fill?: Fill, storedState?: string): Promise<EditorWindow> {
    const editor = new EditorWindow(storedState)
    fill?.(editor)
    const win = await editor.createWindow()
    this.windowManager.add(win, editor)
    if (!this.isDefaultAppAsked) {
      this.isDefaultAppAsked = true
      const ask = () => askToBecomeDefault(win).catch((error) => log.warn('Default Markdown app prompt failed:', error))
      win.once('ready', () => setTimeout(ask, 1500).unref())
    }
    return editor
  }

  /** Without those of windows that are open. */
  private storedStates(): string[] {
    const open = new Set(runtime.windows.map(getRestoreBufferId))
    return this.editorBufferStore.list().filter((id) => !open.has(id))
  }

  private async restoreWindows(): Promise<void> {
    const states = this.storedStates()
    if (states.length === 0) await this.createEditorWindow()
    for (const stored of states) await this.createEditorWindow(undefined, stored)
  }

  /** The browser draws every window, and all have gone with it: they come back as their pages last stored them. */
  private async browserEnded(): Promise<void> {
    await sleep(SIGNAL_DELAY)
    if (this.isEnding) {
      this.leave()
      return
    }
    const message = 'The browser that draws the windows has ended unexpectedly.'
    log.error(message)
    this.windowManager.forgetAll()
    const sinceLast = performance.now() - this.browserEndedAt
    this.browserEndedAt = performance.now()
    if (sinceLast < CRASH_LOOP) throw new Error(`${message} It does not stay when started anew.`)
    await this.restoreWindows()
    for (const win of this.windowManager.editorWindows)
      push(win, 'ov::show-notification', {
        title: t('crash.title'),
        type: 'warning',
        message: t('crash.browserEnded'),
      })
  }
}
