/*
 * Runs a browser as the display of a desktop application and ties its pages to the main process.
 * `start` fills `#browser` and `#surroundings`, which `#attach` needs to turn a new browser target
 * into a `PageWindow`; without them it throws. `openWindow` takes the window that `start`
 * prepared, or attaches another, and enters it in `#windows`, the set by which focus, theme
 * changes and the closing events go. Windows for dialogs also come from `#attach` but stay out of
 * that set. `quit` closes the browser first and gives up the lock last.
 */
import { EventEmitter } from 'node:events'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import type { Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { version } from '../package.json'
import { Browser, type Cover } from './browser'
import { ownFolder } from './browsers.mjs'
import { createClipboard } from './clipboard'
import { type Alone, DrawnDialogs } from './dialog'
import { insideOf } from './fileAddresses'
import { findBrowser, installedVersion, readProduct, requireDisplay } from './findBrowser'
import { folder, readLanguages } from './folders'
import { folderId, takeLock } from './instance'
import { Channels } from './ipc'
import { makeMessageFolder } from './longMessages'
import { LiveMenu } from './menu'
import { clearForFolder } from './moveAside'
import { clearPrints, printPage } from './printPage'
import { placeInMiddle, readScreens } from './screens'
import { shell } from './shell'
import { readSystemDark, SystemTheme } from './theme'
import type {
  FindPicture,
  Menu,
  MenuTemplate,
  PrintOptions,
  Runtime,
  Screen,
  StartOptions,
  Win,
  WindowOptions,
} from './types'
import { PageWindow, type Surroundings } from './window'

export class DesktopRuntime extends EventEmitter implements Runtime {
  readonly ipc = new Channels()
  /**
   * The callbacks read the runtime's fields when a dialog asks, not now: `start` sets
   * `#isHeadless` only later.
   */
  readonly dialog = new DrawnDialogs({
    isHeadless: () => this.#isHeadless,
    openAlone: (o) => this.#openAlone(o),
    systemId: (win) => win.systemId().catch(() => undefined),
  })
  readonly clipboard = createClipboard((script) => this.#anyPage().then((win) => win.evaluateFocused(script)))
  readonly shell = shell
  readonly theme = new SystemTheme(() => {
    for (const win of this.#windows) win.tellHost({ t: 'scheme', scheme: this.theme.source })
    // Reports from pages are dropped in a browser that was started dark, so on a return to
    // `system` the system itself has to be asked.
    if (this.#isDarkened && this.theme.source === 'system')
      readSystemDark().then((isDark) => this.theme.systemChanged(isDark))
  })
  readonly languages = readLanguages()
  readonly folder = folder
  #lock: Server | null = null
  #windows = new Set<PageWindow>()
  #lastWindowId = 0
  #browser: Browser | null = null
  #surroundings: Surroundings | null = null
  /** The browser starts with a window, which the first `openWindow` takes. */
  #spare: Promise<PageWindow> | null = null
  #isQuitting = false
  #isHeadless = false
  #appName = 'Folivane'
  /** Pages know the system's appearance best; what was asked of the system serves until one has told. */
  #isDarkKnown = false
  /** Then they know nothing: the browser was started dark for a dark theme. */
  #isDarkened = false

  get windows(): Win[] {
    return [...this.#windows]
  }
  get focusedWindow(): Win | null {
    return this.windows.find((win) => win.isFocused) ?? null
  }

  async lock(userData: string, onSecond: (argv: string[], cwd: string) => void): Promise<boolean> {
    const launch = { argv: process.argv, cwd: process.cwd() }
    this.#lock = await takeLock(userData, launch, ({ argv, cwd }) => {
      // No window can open here any more.
      if (this.#isQuitting) return false
      onSecond(argv, cwd)
      return true
    })
    return this.#lock !== null
  }

  async start(o: StartOptions): Promise<void> {
    const path = findBrowser(o.browser)
    const ownPlace = ownFolder(path)
    // The name carries an id made from the data folder, to keep profiles of different data folders
    // apart in a place that they share.
    const profile = ownPlace ? join(ownPlace, `folivane-${folderId(o.userData)}`) : join(o.userData, 'browser')
    if (!o.headless) requireDisplay()
    clearForFolder(profile)
    void clearPrints(profile)
    this.#isHeadless = o.headless ?? false
    this.#appName = o.appName
    const { backgroundColor = '#ffffff', isDark: isWantedDark = false, ...bounds } = o.firstWindow ?? {}
    // Linux paints a window in the colour of the desktop's theme until its page has drawn.
    this.#isDarkened = isWantedDark && process.platform === 'linux' && !o.headless && !process.env.GTK_THEME
    let { appFolder } = o
    if (ownPlace) {
      // It may not see the application's folder.
      appFolder = join(profile, 'pages')
      // Copying merges into a folder that is there, so files the application no longer has would
      // stay from the last start. `force` accepts that there is no copy yet.
      rmSync(appFolder, { recursive: true, force: true })
      cpSync(o.appFolder, appFolder, { recursive: true })
    }
    const messageFolder = join(profile, 'messages')
    makeMessageFolder(messageFolder)
    const browser = new Browser(
      {
        path,
        profile,
        appName: o.appName,
        icon: o.icon,
        headless: o.headless ?? false,
        disableGpu: o.disableGpu ?? false,
        isDark: this.#isDarkened,
      },
      () => this.#browserEnded(),
    )
    this.#browser = browser
    this.#surroundings = {
      appUrl: pathToFileURL(`${appFolder}/`).href,
      givenAppUrl: pathToFileURL(`${o.appFolder}/`).href,
      isInApp: insideOf(appFolder),
      startUrl: browser.startUrl,
      readsFiles: ownPlace !== null,
      messageFolder,
      isHeadless: browser.options.headless,
      bridgeScript: o.bridgeScript,
      boot: o.boot,
      channels: this.ipc,
      darkChanged: (dark) => {
        if (this.#isDarkened) return
        this.#isDarkKnown = true
        this.theme.systemChanged(dark)
      },
      scheme: () => this.theme.source,
      words: () => this.dialog.texts,
      openTools: (targetId) => browser.openTools(targetId),
    }
    // Kept as a promise, so that `openWindow` and `#anyPage` can wait for a window still on its
    // way. `#browser` and `#surroundings` must be set by now.
    this.#spare = this.#attach({ title: o.appName, backgroundColor, bounds })
    const [isDark] = await Promise.all([readSystemDark(), this.#spare])
    // If a page reported light while the system was still being asked, a late answer of dark must
    // not replace it.
    if (!this.#isDarkKnown) this.theme.systemChanged(isDark)
  }

  async openWindow(o: WindowOptions): Promise<Win> {
    const spare = this.#spare
    // Taken before the first `await`: two calls at the same time would otherwise both get the same
    // window. The second one finds null and attaches its own.
    this.#spare = null
    let win = await spare
    if (!win || win.isDestroyed) {
      const { title, backgroundColor, width, height, x, y } = o
      win = await this.#attach({ title, backgroundColor, bounds: { width, height, x, y } })
    }
    const opened = win
    this.#windows.add(opened)
    opened.once('closed', () => {
      this.#windows.delete(opened)
      if (this.#windows.size === 0) this.emit('all-closed')
    })
    // The spare window was made from `firstWindow`, perhaps with other values, so the options of
    // this call are handed over here.
    opened.show(o)
    return opened
  }

  async #attach(cover: Cover): Promise<PageWindow> {
    const [browser, surroundings] = [this.#browser, this.#surroundings]
    if (!browser || !surroundings) throw new Error('A window can be opened only after `start`.')
    let win: PageWindow | undefined
    // `win` is set only in this callback, hence the check afterwards. Spare windows and those of
    // dialogs draw from the same count, so ids in `windows` can have gaps.
    await browser.openTarget(cover, (session) => {
      win = new PageWindow(++this.#lastWindowId, session, surroundings)
      win.paintGround(cover.backgroundColor)
    })
    if (!win) throw new Error('The browser opened no window.')
    return win
  }

  #browserEnded(): void {
    // The set is emptied before the windows are told, so whoever looks at `windows` meanwhile
    // finds none that is dead. `exit` is emitted only if the application had windows and did not
    // ask for the end itself.
    const lost = [...this.#windows]
    this.#windows.clear()
    this.#spare = null
    for (const win of lost) win.lost()
    if (lost.length > 0 && !this.#isQuitting) this.emit('exit')
  }

  /** A window for one dialog, which counts as none of the application's. */
  async #openAlone({ title, width, height, over }: Alone) {
    const backgroundColor = this.theme.shouldUseDarkColors ? '#2b2d30' : '#ffffff'
    const cover = { title: title || this.#appName, backgroundColor, bounds: { width, height } }
    if (this.#browser?.isRunning) {
      const win = await this.#attach(cover)
      // Over a window at x 100 that is 1000 wide, a dialog of 400 lands at 100 + (1000 - 400) / 2
      // = 400. Without `over`, the screen's free area counts.
      await placeInMiddle(win, width, height, over?.bounds)
      win.load(`${this.#browser.startUrl}?message`)
      return { win, close: () => win.destroy() }
    }
    // Before the start, or after the browser has died: one of its own, in a folder that goes with it.
    const userData = mkdtempSync(join(tmpdir(), 'folivane-'))
    const other = new DesktopRuntime()
    await other.start({
      userData,
      appFolder: userData,
      bridgeScript: '',
      boot: null,
      appName: cover.title,
      firstWindow: cover.bounds,
    })
    // Taken straight from `#spare` and not through `openWindow`, which would enter it among that
    // runtime's windows.
    const win = await other.#spare
    if (!win) throw new Error('No window could be opened for a message.')
    await placeInMiddle(win, width, height)
    win.load(`${other.#browser?.startUrl}?message`)
    const close = async () => {
      await other.quit()
      // The profile lies outside `userData` when the browser has a place of its own, so both are
      // named. Otherwise it went with the first folder, and `force` lets the second removal pass.
      // The browser must have closed before, as it uses these files.
      for (const folder of [userData, other.#browser?.options.profile ?? userData])
        rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    }
    return { win, close }
  }

  /** A page that can run scripts for the layer: the one in front, if there is a choice. */
  async #anyPage(): Promise<PageWindow> {
    const alive = [...this.#windows].filter((win) => win.canDraw)
    // Before the first `openWindow` the spare page serves. Once that is taken and no window can
    // draw, this ends in the error below.
    const page = alive.find((win) => win.isFocused) ?? alive[0] ?? (await this.#spare)
    if (!page || page.isDestroyed) throw new Error('This needs an open window.')
    return page
  }

  async screens(): Promise<Screen[]> {
    return readScreens(await this.#anyPage())
  }

  versions(): Record<string, string> {
    // An empty version counts as none here, so the installed browser is asked then too.
    const browser = this.#browser?.version || installedVersion(findBrowser())
    return { 'Node.js': process.versions.node, Runtime: version, ...readProduct(browser) }
  }

  buildMenu(template: MenuTemplate): Menu {
    return new LiveMenu(template)
  }

  async printPage(html: string, find: FindPicture, options?: PrintOptions): Promise<Buffer> {
    if (!this.#browser) throw new Error('A page can be printed only after `start`.')
    const { path, profile } = this.#browser.options
    return printPage(path, profile, html, find, options)
  }

  async quit(): Promise<void> {
    // Set before the browser closes, or `#browserEnded` would report the wanted end as `exit`.
    // From here on, second launches are refused as well.
    this.#isQuitting = true
    await this.#browser?.close()
    // Released only after the browser has closed, so that the next instance does not meet a
    // profile still in use.
    this.#lock?.close()
  }
}
