/** The application controller: turns launches, stored states and lists of paths into windows. */
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { remove } from 'es-toolkit'
import type { WindowOptions } from 'runtime'
import type { OpenPathInfo } from '../../common/records'
import { type Arguments, parseArgs } from '../cli'
import { tellRefused } from '../documents/open'
import type { BufferStoreInfo } from '../editorBufferStore'
import { isFile, normalizeMarkdownPath } from '../filesystem'
import { languageOfSystem, setLanguage, t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { isChildOfDirectory } from '../services/files'
import { closeImagePathWatchers } from '../services/imagePaths'
import { WindowType } from '../windows/base'
import { EditorWindow } from '../windows/editor'
import { SettingWindow } from '../windows/settings'
import type { Accessor } from './accessor'
import { registerAppChannels } from './channels'
import { askToBecomeDefault } from './defaultApp'
import { quitApplication } from './quit'
import { applyThemeAtStartup, followTheme } from './theme'

/** When a session ends, the system may end the browser a moment before it tells us. */
const SIGNAL_DELAY = 500
/** A browser that ends again so soon after it was started anew will not stay. */
const CRASH_LOOP = 10_000

interface FolderEntry {
  folder: string | null
  files: string[]
}

export class App {
  private _openFilesCache: OpenPathInfo[] = []
  private _defaultAppAsked = false
  /** Windows take a moment to open; what is asked for meanwhile must find them. */
  private opening: Promise<void> = Promise.resolve()
  private browserEndedAt = Number.NEGATIVE_INFINITY
  private isEnding = false

  constructor(
    private readonly _accessor: Accessor,
    private readonly _args: Arguments = { _: [] },
  ) {
    this._initializeLanguage()
    registerAppChannels(
      {
        openEditorWindow: (rootDirectory, fileList, markdownList) =>
          this.inTurn(() => this._createEditorWindow(rootDirectory, fileList, markdownList)),
        openSettingsWindow: (category) => void this.inTurn(() => this._openSettingsWindow(category)),
        quit: () => this.quit(),
      },
      _accessor,
    )
  }

  private get _windowManager() {
    return this._accessor.windowManager
  }

  init(): void {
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
    const { preferences, editorBufferStore } = this._accessor
    const { startUpAction, defaultDirectoryToOpen, lastOpenedFolder, language } = preferences.getAll()
    if (language) setLanguage(language)
    this._openFilesCache.push(...this.openable(this._args._))
    if (this._openFilesCache.length === 0 && startUpAction === 'folder')
      this._openFilesCache.push(...this.openable([defaultDirectoryToOpen]))
    if (this._openFilesCache.length === 0 && startUpAction === 'openLastFolder')
      this._openFilesCache.push(...this.openable([lastOpenedFolder]))
    applyThemeAtStartup(preferences)
    followTheme(preferences)

    await this.inTurn(async () => {
      const hasGiven = this._openFilesCache.length > 0
      if (!hasGiven && startUpAction === 'restoreAll') return this.restoreWindows()
      if (hasGiven) editorBufferStore.clearBufferStoresWithAllSaved()
      // What is left are texts that nobody has saved or given up: the application did not end by itself then.
      const waiting = this.storedStates().flatMap((state) => {
        const files = editorBufferStore.filesBesideUnsaved(state.filePath)
        // Their window shows them: no file is open twice.
        return files ? [{ state, asked: remove(this._openFilesCache, ({ path }) => files.includes(path)) }] : []
      })
      if (hasGiven) await this._openFilesToOpen()
      else await this._createEditorWindow()
      for (const { state, asked } of waiting) {
        const editor = await this._createEditorWindow(null, [], [], {}, state)
        editor.openTabsFromPaths(asked.map(({ path }) => path))
      }
    })
    this.tellRefused(this._args._)
  }

  /** Another launch for the same user-data folder has handed over its command line. */
  async secondLaunch(argv: string[], cwd: string): Promise<void> {
    const args = parseArgs(argv.slice(2))
    const paths = this.openable(args._, cwd)
    await this.inTurn(async () => {
      if (args['--new-window']) await this._openPathList(paths, true)
      else if (paths.length > 0) {
        this._openFilesCache.push(...paths)
        await this._openFilesToOpen()
      } else this._windowManager.getActiveWindow()?.bringToFront()
    })
    // A new window has not got the focus yet.
    this.tellRefused(args._, cwd, args['--new-window'] ? this._windowManager.getEditors().at(-1) : undefined)
  }

  /** No window is left. */
  private leave(): void {
    closeImagePathWatchers()
    this._windowManager.closeWatcher()
    quitApplication()
  }

  /** The system wants the application to end. */
  end(): void {
    this.isEnding = true
    this.quit()
  }

  /** Every page is asked first, so a user can still stay. */
  quit(): void {
    const windows = [...this._windowManager.windows.values()]
    if (windows.length === 0) quitApplication()
    for (const { nativeWindow } of windows) nativeWindow?.close()
    this._accessor.editorBufferStore.isQuitting = true
  }

  private inTurn<Opened>(open: () => Promise<Opened>): Promise<Opened> {
    const turn = this.opening.then(open)
    this.opening = turn.then(
      () => {},
      (error) => log.error('A window could not be opened:', error),
    )
    return turn
  }

  /** Folders and Markdown files; everything else is dropped, options that nobody knows included. */
  private openable(paths: string[], cwd = process.cwd()): OpenPathInfo[] {
    return paths
      .filter((path) => path !== '' && !path.startsWith('--'))
      .flatMap((path) => normalizeMarkdownPath(resolve(cwd, path)) ?? [])
  }

  private tellRefused(paths: string[], cwd = process.cwd(), editor = this._windowManager.getActiveWindow()): void {
    const refused = paths.filter(
      (path) => path !== '' && !path.startsWith('--') && this.openable([path], cwd).length === 0,
    )
    if (refused.length === 0) return
    console.error(`Not found, or no Markdown document: ${refused.join(', ')}`)
    const win = editor?.nativeWindow ?? this._windowManager.getEditors()[0]?.nativeWindow
    if (win)
      tellRefused(
        win,
        refused.map((path) => resolve(cwd, path)),
      )
  }

  private _initializeLanguage(): void {
    const { preferences } = this._accessor
    try {
      let language = preferences.getItem('language')
      if (!language) {
        language = languageOfSystem()
        preferences.setItem('language', language)
        log.info(`Auto-detected and set language to: ${language}`)
      }
      setLanguage(language)
      log.info(`Main process language initialized to: ${language}`)
    } catch (error) {
      log.error('Failed to initialize main process language:', error)
      setLanguage('en')
    }
  }

  // -------------------------------------------------------------------------------------------
  // Windows

  private async _createEditorWindow(
    rootDirectory: string | null = null,
    fileList: string[] = [],
    markdownList: string[] = [],
    options: Partial<WindowOptions> = {},
    bufferStoreInfo: BufferStoreInfo | null = null,
  ): Promise<EditorWindow> {
    const { preferences, menu } = this._accessor
    const editor = new EditorWindow(this._accessor)
    if (rootDirectory) preferences.setItem('lastOpenedFolder', rootDirectory)
    const win = await editor.createWindow(rootDirectory, fileList, markdownList, options, bufferStoreInfo)
    this._windowManager.add(editor)
    if (this._windowManager.windowCount === 1) menu.setActiveWindow(win.id)
    if (!this._defaultAppAsked) {
      this._defaultAppAsked = true
      const ask = () =>
        askToBecomeDefault(win, preferences).catch((error) => log.warn('Default Markdown app prompt failed:', error))
      editor.once('window-ready', () => setTimeout(ask, 1500).unref())
    }
    return editor
  }

  private async _createSettingWindow(category?: string): Promise<void> {
    const window = new SettingWindow(this._accessor)
    const win = await window.createWindow(category)
    this._windowManager.add(window)
    if (this._windowManager.windowCount === 1) this._accessor.menu.setActiveWindow(win.id)
  }

  private async _openSettingsWindow(category?: string): Promise<void> {
    const [open] = this._windowManager.getWindowsByType(WindowType.SETTINGS)
    if (!open) return this._createSettingWindow(category)
    push(open.win.nativeWindow, 'settings::change-tab', category)
    open.win.bringToFront()
  }

  /** Without those of windows that are open. */
  private storedStates(): BufferStoreInfo[] {
    const open = new Set(this._windowManager.getEditors().map(({ bufferStoreInfo }) => bufferStoreInfo?.id))
    const { editorBufferStore } = this._accessor
    return [...editorBufferStore.getAll().values()].filter(({ id, filePath }) => !open.has(id) && isFile(filePath))
  }

  private async restoreWindows(): Promise<void> {
    const states = this.storedStates()
    if (states.length === 0) await this._createEditorWindow()
    for (const state of states) await this._createEditorWindow(null, [], [], {}, state)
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
    this._windowManager.dropAll()
    const sinceLast = performance.now() - this.browserEndedAt
    this.browserEndedAt = performance.now()
    if (sinceLast < CRASH_LOOP) throw new Error(`${message} It does not stay when started anew.`)
    await this.restoreWindows()
    for (const { nativeWindow } of this._windowManager.getEditors())
      push(nativeWindow, 'ov::show-notification', {
        title: t('crash.title'),
        type: 'warning',
        message: t('crash.browserEnded'),
      })
  }

  // -------------------------------------------------------------------------------------------
  // Paths

  private async _openFilesToOpen(): Promise<void> {
    await this._openPathList(this._openFilesCache)
  }

  /** Distributes folders and files over windows, and empties the list. */
  private async _openPathList(pathList: OpenPathInfo[], inSameWindow = false): Promise<void> {
    const isAlwaysNewWindow = this._accessor.preferences.getItem('openFilesInNewWindow')
    const given = pathList.splice(0)
    const folders = new Set(given.filter(({ isDir }) => isDir).map(({ path }) => path))
    let files = [...new Set(given.filter(({ isDir }) => !isDir).map(({ path }) => path))]

    for (const editor of this._windowManager.getEditors()) {
      if (folders.delete(editor.openedRootDirectory)) editor.bringToFront()
    }
    let entries: FolderEntry[] = [...folders].map((folder) => ({ folder, files: [] }))

    if (inSameWindow || isAlwaysNewWindow) {
      files = files.filter((file) => !this._windowManager.showOpen(file))
      if (given.length > 0 && files.length + entries.length === 0) return
    }
    if (inSameWindow) {
      entries = [{ folder: entries[0]?.folder ?? null, files }]
      files = []
    } else if (isAlwaysNewWindow) {
      for (const file of files) await this._createEditorWindow(null, [file])
    } else if (this._windowManager.getActiveEditorId() === null && entries.length > 0) {
      // The first windows: a folder that holds one of the files takes them all.
      const owner =
        entries.find(({ folder }) => files.some((file) => isChildOfDirectory(folder ?? '', file))) ?? entries[0]
      owner?.files.push(...files)
    } else {
      for (const entry of entries) {
        entry.files = files.filter((file) => isChildOfDirectory(entry.folder ?? '', file))
        files = files.filter((file) => !entry.files.includes(file))
      }
      await this.openInBestWindows(files)
    }
    for (const entry of entries) await this._createEditorWindow(entry.folder, entry.files)
  }

  private async openInBestWindows(files: string[]): Promise<void> {
    for (const { windowId, fileList } of this._windowManager.findBestWindowToOpenIn(files)) {
      const editor = this._windowManager.getEditor(windowId)
      if (editor) {
        editor.openTabsFromPaths(fileList)
        editor.bringToFront()
      } else await this._createEditorWindow(null, fileList)
    }
  }
}
