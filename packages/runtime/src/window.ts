/** One window: a page with the layer's scripts in it, and the state of the frame that the system draws. */
import { EventEmitter } from 'node:events'
import type { Session } from './browser'
import { pathOf } from './fileAddresses'
import { Frame } from './frame'
import { guard } from './gate'
import { type FromHost, HOST_BINDING, HOST_WORLD, type MenuWords, PAGE_BINDING, type ToHost } from './inject/contract'
import hostScript from './inject/host.ts?script'
import type { Channels } from './ipc'
import { PageScript } from './pageScript'
import { ignoreGone } from './pipe'
import { Pulse } from './pulse'
import { Questions } from './questions'
import { ScriptEnd } from './scriptEnd'
import { ShownMenus } from './shownMenus'
import type { Bounds, KeyInput, Menu, Win, WindowOptions, WindowState } from './types'
import { WindowFocus } from './windowFocus'
import { findSystemId, keepAbove } from './windowSystem'

/** What the windows of one application share. */
export interface Surroundings {
  /** Address of the folder that holds the application's pages. */
  appUrl: string
  /** How the application names that folder: the browser may need a copy. */
  givenAppUrl: string
  isInApp(url: string): boolean
  /** The browser is in a confinement that hides files from it. */
  readsFiles: boolean
  /** For messages that are on their way; the browser sees it. */
  messageFolder: string
  isHeadless: boolean
  startUrl: string
  /** Empty for a window of the layer's own, which has no application page. */
  bridgeScript: string
  boot: unknown
  channels: Channels
  darkChanged(dark: boolean): void
  openTools(targetId: string): Promise<void>
  scheme(): 'system' | 'light' | 'dark'
  words(): MenuWords
}

/** A page's wish to go elsewhere that led to nothing must not pass for the reason of a later question. */
const WISH_LASTS = 1000

export class PageWindow extends EventEmitter implements Win {
  isDestroyed = false
  readonly #frame: Frame
  readonly #focus: WindowFocus
  readonly #pulse: Pulse
  readonly #questions = new Questions((question) => this.tellHost(question))
  readonly #menus = new ShownMenus(
    (message) => this.tellHost(message),
    () => this.surroundings.words(),
  )
  readonly #page: PageScript
  readonly #host: ScriptEnd
  #address = ''
  /** The last page of the application that was here. */
  #pageAddress = ''
  #keyListeners = new Set<(key: KeyInput) => boolean>()
  #asksNamedKeys = false
  /** Loads that the main process asked for and that have not replaced the document yet: it is not asked again. */
  #loads = 0
  /** The page has just asked to be replaced; the question whether it may be left is about that, not about closing. */
  #wish: { isReload: boolean; at: number } | null = null
  #zoom = 1
  #isCrashed = false

  constructor(
    readonly id: number,
    readonly session: Session,
    private readonly surroundings: Surroundings,
  ) {
    super()
    this.#frame = new Frame(session, {
      stateChanged: (state) => this.emit('state', state),
      resized: () => this.emit('resize'),
    })
    this.#focus = new WindowFocus(session, (isOn) => {
      this.emit(isOn ? 'focus' : 'blur')
      this.#frame.refresh().catch(ignoreGone)
    })
    this.#pulse = new Pulse(
      () => session.send('Runtime.evaluate', { expression: '1' }),
      (isHanging) => this.emit(isHanging ? 'unresponsive' : 'responsive'),
    )
    const { channels, messageFolder } = surroundings
    this.#page = new PageScript(session, messageFolder, {
      ready: () => this.emit('ready'),
      receive: (message) => channels.receive(this, message, (answer) => this.#page.tell(answer)),
      answer: (request) => channels.answerSync(this, request),
    })
    this.#host = new ScriptEnd(session, 'globalThis.rtHost')
    this.#install()
  }

  get targetId(): string {
    return this.session.targetId
  }

  // -------------------------------------------------------------------------------------------
  // The page

  /** Everything goes out at once, before the window runs its first script; the pipe keeps the order. */
  #install(): void {
    const { session } = this
    const { appUrl, isInApp, startUrl, readsFiles, bridgeScript, boot } = this.surroundings
    session.on('Target.detachedFromTarget', () => this.#closed())
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.#address = frame.url
      if (isInApp(frame.url)) {
        this.#pageAddress = frame.url
        this.#isCrashed = false
      }
      this.#wish = null
      this.#leaveDocument()
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => this.#dialogOpening(type))
    session.on('Page.javascriptDialogClosed', () => {
      this.#pulse.isBlocked = false
    })
    session.on('Page.frameRequestedNavigation', ({ reason, frameId }) => {
      if (frameId === session.targetId) this.#wish = { isReload: reason === 'reload', at: performance.now() }
    })
    session.on('Page.navigatedWithinDocument', () => {
      this.#wish = null
    })
    session.on('Inspector.targetCrashed', () => {
      this.#leaveDocument()
      // An empty page of ours in place of the browser's complaint; it can show the application's message.
      if (!this.#isCrashed) this.load(`${startUrl}?crashed`)
      this.#isCrashed = true
      this.emit('crashed')
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === HOST_BINDING) this.#hostSays(JSON.parse(payload) as FromHost, executionContextId)
      else if (name === PAGE_BINDING && isInApp(this.#address)) this.#page.hear(payload, executionContextId)
    })
    let installed: Promise<unknown> = Promise.resolve()
    guard(session, {
      ready: () => installed,
      isInApp,
      readsFiles,
      isOwnPage: (url) => pathOf(url) === pathOf(startUrl),
      isMessageWritten: (url) => this.#page.isMessageWritten(url),
      isEndlessDrawing: (drawing) => this.#page.isEndlessDrawing(drawing),
      answer: async (kind, body) => {
        if (kind === 'key') return JSON.stringify(this.#askKey(JSON.parse(body) as KeyInput) ? this.#page.unread : null)
        if (!isInApp(this.#address)) throw new Error('Only pages of the application may ask.')
        return this.#page.answer(kind, body)
      },
    })
    installed = Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Inspector.enable'),
      session.send('Runtime.addBinding', { name: PAGE_BINDING }),
      session.send('Runtime.addBinding', { name: HOST_BINDING, executionContextName: HOST_WORLD }),
      // It hears keys before the page, which tells it from its first line on when it cannot take them.
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: hostScript, worldName: HOST_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#page.source(appUrl, boot, bridgeScript) }),
    ])
    installed.catch(ignoreGone)
  }

  /**
   * Gives the window its page. Nothing is awaited here, so that a caller who listens right after the
   * call misses nothing of the new page.
   */
  show(o: WindowOptions): void {
    const { width, height, x, y, minWidth, minHeight, state = 'normal', zoom = 1 } = o
    // Whoever opens the window wants to hear of its focus, also when it had it before the page.
    this.#focus.isOn = false
    this.#zoom = zoom
    this.#frame.limits = { minWidth, minHeight }
    this.setBounds({ width, height, x, y })
      .then(() => (state === 'normal' ? undefined : this.setState(state)))
      .catch(ignoreGone)
    this.paintGround(o.backgroundColor)
    const { givenAppUrl, appUrl } = this.surroundings
    const url = o.url(this.id)
    this.load(url.startsWith(givenAppUrl) ? appUrl + url.slice(givenAppUrl.length) : url)
  }

  /** A page can be drawn before it has read its styles. One colour for light and another for dark is left to them. */
  paintGround(backgroundColor: string): void {
    if (!/^#[\da-f]{6}$/i.test(backgroundColor)) return
    const [r = 0, g = 0, b = 0] = backgroundColor.match(/[\da-f]{2}/gi)?.map((pair) => Number.parseInt(pair, 16)) ?? []
    this.session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } }).catch(ignoreGone)
  }

  load(url: string): void {
    this.#loads++
    this.session
      .send('Page.navigate', { url })
      .finally(() => this.#loads--)
      .then(({ errorText }) => {
        if (errorText) this.emit('load-failed', `${errorText}; @ ${url}`)
      }, ignoreGone)
    this.#pulse.start()
  }

  #leaveDocument(): void {
    this.#page.reset()
    this.#host.reset()
    this.#menus.closePopups()
  }

  async reload(): Promise<void> {
    this.load(this.#pageAddress)
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.isDestroyed) this.#page.tell({ t: 'push', channel, args })
  }

  // -------------------------------------------------------------------------------------------
  // The isolated script

  /** Before its hello the script needs no word: it is told then all that it must show. */
  tellHost(message: ToHost): boolean {
    if (this.#host.isPresent) this.#host.post(JSON.stringify(message))
    return this.#host.isPresent
  }

  /** Shows a dialog of the layer until `answer` gives something. Null when the window closes under it. */
  async ask<T>(
    question: ToHost,
    answer: (message: FromHost) => T | undefined | Promise<T | undefined>,
  ): Promise<T | null> {
    return this.isDestroyed ? null : this.#questions.ask(question, answer)
  }

  /** Whether the page is there to draw a dialog. */
  get canDraw(): boolean {
    return !this.isDestroyed && !this.#pulse.isHanging
  }

  #hostSays(message: FromHost, contextId: number): void {
    switch (message.t) {
      case 'hello':
        this.#greetHost(contextId)
        break
      case 'loaded':
        if (!this.surroundings.isInApp(this.#address)) break
        // Else the "back" button of a mouse would leave the page for the empty one before it.
        this.session.send('Page.resetNavigationHistory').catch(ignoreGone)
        this.#focus.told(message.hasFocus)
        break
      case 'focus':
        this.#focus.told(message.on)
        break
      case 'resize':
        this.#frame.refresh().catch(ignoreGone)
        break
      case 'dark':
        this.surroundings.darkChanged(message.on)
        break
      case 'context-menu':
        this.emit('context-menu', message.info)
        break
      case 'printing':
        this.#pulse.isBlocked = message.on
        break
      case 'zoom-gesture':
        this.emit('zoom-gesture', message.direction)
        break
      case 'key':
        this.#askKey(message.input)
        break
      case 'press':
        this.session
          .send('Input.dispatchKeyEvent', message.key)
          .catch(ignoreGone)
          .finally(() => this.tellHost({ t: 'pressed' }))
        break
      case 'menu-click':
        this.#menus.choose(message.key, this)
        break
      case 'popup-closed':
        this.#menus.popupClosed(message.id)
        break
    }
    this.#questions.hear(message)
  }

  #greetHost(contextId: number): void {
    this.#host.connect(contextId).catch(ignoreGone)
    this.tellHost({ t: 'scheme', scheme: this.surroundings.scheme() })
    if (this.#asksNamedKeys) this.tellHost({ t: 'named-keys', on: true })
    if (this.#zoom !== 1) this.tellHost({ t: 'zoom', factor: this.#zoom })
    this.#menus.drawBar()
    this.#questions.askAgain()
    // The keyboard stays with the process that has gone until the window is given the focus again.
    if (this.#isCrashed && this.isFocused) this.session.send('Page.bringToFront').catch(ignoreGone)
    // Without an act of the user the browser would ignore the handler that holds a close back.
    this.session.send('Runtime.evaluate', { expression: '1', userGesture: true }).catch(ignoreGone)
  }

  #askKey(key: KeyInput): boolean {
    let stopped = false
    for (const listener of this.#keyListeners) stopped = listener(key) || stopped
    return stopped
  }

  onKey(f: (key: KeyInput) => boolean): () => void {
    this.#keyListeners.add(f)
    return () => this.#keyListeners.delete(f)
  }

  askNamedKeys(on: boolean): void {
    if (on === this.#asksNamedKeys) return
    this.#asksNamedKeys = on
    this.tellHost({ t: 'named-keys', on })
  }

  // -------------------------------------------------------------------------------------------
  // Menus and frame

  setMenu(menu: Menu | null): void {
    this.#menus.setBar(menu)
  }

  popup(menu: Menu, x?: number, y?: number, closed?: () => void): void {
    this.#menus.popup(menu, x, y, closed)
  }

  get isFocused(): boolean {
    return this.#focus.isOn
  }
  get bounds(): Bounds {
    return this.#frame.bounds
  }
  get state(): WindowState {
    return this.#frame.state
  }

  async getBounds(): Promise<Bounds> {
    await this.#frame.refresh()
    return this.bounds
  }

  setBounds(b: Partial<Bounds>): Promise<void> {
    return this.#frame.setBounds(b)
  }

  setState(state: WindowState): Promise<void> {
    return this.#frame.setState(state)
  }

  /** Number of the window in the window system, where that can be found out. */
  async systemId(): Promise<string | undefined> {
    return findSystemId(String(await this.evaluate('document.title')), await this.getBounds())
  }

  async setAlwaysOnTop(on: boolean): Promise<boolean> {
    // Nothing lies above what no screen shows.
    if (this.surroundings.isHeadless) return true
    return keepAbove(String(await this.evaluate('document.title')), await this.getBounds(), on)
  }

  async focus(): Promise<void> {
    await this.#frame.refresh()
    if (this.state === 'minimized') await this.setState('normal')
    await this.session.send('Page.bringToFront')
  }

  // -------------------------------------------------------------------------------------------
  // Closing

  close(): void {
    if (!this.isDestroyed) this.emit('close-request')
  }

  async destroy(): Promise<void> {
    if (this.isDestroyed) return
    const closed = new Promise((resolve) => this.once('closed', resolve).once('lost', resolve))
    // With its last window the browser ends, maybe before it answers.
    await this.session.browser.send('Target.closeTarget', { targetId: this.targetId }).catch(ignoreGone)
    if (!this.isDestroyed) await closed
  }

  /** The browser has gone and the window with it: nobody asked for that, so no `closed`. */
  lost(): void {
    this.#end()
    this.emit('lost')
    this.removeAllListeners()
  }

  #dialogOpening(type: string): void {
    if (type !== 'beforeunload') {
      this.#pulse.isBlocked = true
      return
    }
    this.#focus.closeHeldBack()
    const wish = this.#wish && performance.now() - this.#wish.at < WISH_LASTS ? this.#wish : null
    this.#wish = null
    // A window of the layer's own has nobody to ask.
    const accept = !this.#pageAddress || this.#loads > 0 || wish?.isReload === true
    this.session.send('Page.handleJavaScriptDialog', { accept }).then(() => {
      // Told only now: until the refusal has arrived, the browser ignores a second wish to close.
      if (!accept && !wish) this.emit('close-request')
    }, ignoreGone)
  }

  #closed(): void {
    if (this.isDestroyed) return
    this.#end()
    this.emit('closed')
  }

  #end(): void {
    this.isDestroyed = true
    for (const part of [this.#focus, this.#pulse, this.#frame, this.#menus, this.#questions]) part.end()
  }

  // -------------------------------------------------------------------------------------------
  // The rest

  /** For what the browser does only for the page that has the focus. */
  evaluateFocused(expression: string): Promise<unknown> {
    return this.#focus.lend(() => this.evaluate(expression))
  }

  /** Runs a script in the page's own world with a user's rights. */
  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async getZoom(): Promise<number> {
    return Number(await this.evaluate('document.documentElement.style.zoom || 1'))
  }

  async print(): Promise<void> {
    // The system's dialog blocks the page while it is open.
    await this.evaluate('new Promise((done) => setTimeout(() => { window.print(); done() }))')
  }

  isEndlessDrawing(drawing: string): Promise<boolean> {
    return this.#page.isEndlessDrawing(drawing)
  }

  async editCommand(command: string): Promise<void> {
    await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  }

  async openDevTools(): Promise<void> {
    await this.surroundings.openTools(this.targetId)
  }
}
