/** One window: a page with the layer's scripts in it, and the state of the frame that the system draws. */
import { EventEmitter } from 'node:events'
import type { Session } from './browser'
import { pathOf } from './fileAddresses'
import { Frame } from './frame'
import { guard } from './gate'
import {
  type FromHost,
  HOST_BINDING,
  HOST_WORLD,
  type MenuWords,
  PAGE_BINDING,
  type PageSetup,
  type ToHost,
} from './inject/contract'
import hostScript from './inject/host.ts?script'
import pageScript from './inject/page.ts?script'
import { type Channels, readSyncRequest } from './ipc'
import { LongMessages } from './longMessages'
import { PartReader } from './parts'
import { Gone } from './pipe'
import { ScriptEnd } from './scriptEnd'
import { ShownMenus } from './shownMenus'
import type { Bounds, KeyInput, Menu, Win, WindowOptions, WindowState } from './types'
import { findSystemId, keepAbove } from './windowSystem'
import { decode, encode, type MainMessage, type PageMessage } from './wire'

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

/** How long a page may be silent before it counts as hanging. */
const PING_EVERY = 5000
const HANGS_AFTER = 10_000

/** A page's wish to go elsewhere that led to nothing must not pass for the reason of a later question. */
const WISH_LASTS = 1000

function ignoreGone(error: unknown): void {
  if (!(error instanceof Gone)) throw error
}

type HostListener = (message: FromHost) => void

export class PageWindow extends EventEmitter implements Win {
  isDestroyed = false
  isFocused = false
  isHanging = false
  isCrashed = false
  readonly #frame: Frame
  readonly #menus = new ShownMenus(
    (message) => this.tellHost(message),
    () => this.surroundings.words(),
  )
  readonly #longMessages: LongMessages
  #page: ScriptEnd
  #host: ScriptEnd
  #address = ''
  /** The last page of the application that was here. */
  #pageAddress = ''
  #mainContext = 0
  #received = 0
  #parts = new PartReader()
  /** Synchronous questions that overtook the messages sent before them. */
  #overtaken: { after: number; go(): void }[] = []
  #keyListeners = new Set<(key: KeyInput) => boolean>()
  #asksNamedKeys = false
  #hostListeners = new Set<HostListener>()
  #questions = new Set<ToHost>()
  /** Loads that the main process asked for and that have not replaced the document yet: it is not asked again. */
  #loads = 0
  /** The page has just asked to be replaced; the question whether it may be left is about that, not about closing. */
  #wish: { isReload: boolean; at: number } | null = null
  #zoom = 1
  #pinged = 0
  #pingTimer: NodeJS.Timeout | undefined
  /** By a dialog of the browser or the system, which is no fault of the page. */
  #isBlocked = false
  #pretendsFocus = false
  #blurTimer: NodeJS.Timeout | undefined
  #heldBackAt = Number.NEGATIVE_INFINITY
  /** One at a time has the focus lent. */
  #focusedWork: Promise<unknown> = Promise.resolve()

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
    const key = `rt-${Math.random().toString(36).slice(2)}`
    this.#longMessages = new LongMessages(surroundings.messageFolder, key)
    this.#page = new ScriptEnd(
      session,
      `(() => { const e = window['${key}']; delete window['${key}']; return e })()`,
      this.#longMessages,
    )
    this.#host = new ScriptEnd(session, 'globalThis.rtHost')
    this.#install(key)
  }

  get targetId(): string {
    return this.session.targetId
  }

  // -------------------------------------------------------------------------------------------
  // The page

  /** Everything goes out at once, before the window runs its first script; the pipe keeps the order. */
  #install(key: string): void {
    const { session } = this
    const { appUrl, isInApp, startUrl, bridgeScript, boot, channels } = this.surroundings
    session.on('Target.detachedFromTarget', () => this.#closed())
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string }
      if (isDefault && frameId === session.targetId) this.#mainContext = context.id
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.#address = frame.url
      if (isInApp(frame.url)) {
        this.#pageAddress = frame.url
        this.isCrashed = false
      }
      this.#received = 0
      this.#parts = new PartReader()
      this.#overtaken = []
      this.#wish = null
      this.#leaveDocument()
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => this.#dialogOpening(type))
    session.on('Page.javascriptDialogClosed', () => {
      this.#isBlocked = false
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
      if (!this.isCrashed) this.load(`${startUrl}?crashed`)
      this.isCrashed = true
      this.emit('crashed')
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === HOST_BINDING) this.#hostSays(JSON.parse(payload) as FromHost, executionContextId)
      else if (name === PAGE_BINDING && executionContextId === this.#mainContext && isInApp(this.#address)) {
        const message = this.#parts.read(payload)
        if (message !== null) this.#pageSays(decode(message, this.#page.shared) as PageMessage, executionContextId)
      }
    })
    let installed: Promise<unknown> = Promise.resolve()
    guard(session, {
      ready: () => installed,
      isInApp,
      readsFiles: this.surroundings.readsFiles,
      isOwnPage: (url) => pathOf(url) === pathOf(startUrl),
      isMessageWritten: (url) => this.#longMessages.isWritten(pathOf(url)),
      isEndlessDrawing: (drawing) => this.isEndlessDrawing(drawing),
      answer: async (kind, body) => {
        if (kind === 'key') return JSON.stringify(this.#askKey(JSON.parse(body) as KeyInput) ? this.#page.unread : null)
        if (!isInApp(this.#address)) throw new Error('Only pages of the application may ask.')
        if (kind === 'message') return this.#page.unreadMessage(Number(body)) ?? ''
        const request = readSyncRequest(body)
        if (this.#received < request.after)
          await new Promise<void>((go) => this.#overtaken.push({ after: request.after, go }))
        return channels.answerSync(this, request)
      },
    })
    const setup: PageSetup = { appUrl, key, longMessages: this.#longMessages.address, boot }
    const source = [
      `window.__rtSetup = ${JSON.stringify(setup)}`,
      pageScript,
      `if (window.__runtime) try {\n${bridgeScript}\n} finally { delete window.__runtime }`,
    ].join('\n;')
    installed = Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Inspector.enable'),
      session.send('Runtime.addBinding', { name: PAGE_BINDING }),
      session.send('Runtime.addBinding', { name: HOST_BINDING, executionContextName: HOST_WORLD }),
      // It hears keys before the page, which tells it from its first line on when it cannot take them.
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: hostScript, worldName: HOST_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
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
    this.isFocused = false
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
    this.#pingTimer ??= setInterval(() => this.#ping(), PING_EVERY).unref()
  }

  #leaveDocument(): void {
    this.#page.reset()
    this.#host.reset()
    this.#menus.closePopups()
  }

  async reload(): Promise<void> {
    this.load(this.#pageAddress)
  }

  #pageSays(message: PageMessage, contextId: number): void {
    this.#received++
    switch (message.t) {
      case 'hello':
        this.#page.connect(contextId).catch(ignoreGone)
        this.emit('ready')
        break
      case 'files':
        this.#findPaths(message.id, message.count).then(
          (paths) => this.#tellPage({ t: 'paths', id: message.id, paths }),
          ignoreGone,
        )
        break
      case 'send':
      case 'invoke':
        this.surroundings.channels.receive(this, message, (answer) => this.#tellPage(answer))
    }
    for (const question of this.#overtaken.splice(0)) {
      if (question.after <= this.#received) question.go()
      else this.#overtaken.push(question)
    }
  }

  #tellPage(message: MainMessage): void {
    this.#page.post(encode(message, this.#page.isConnected ? this.#page.shared : undefined))
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.isDestroyed) this.#tellPage({ t: 'push', channel, args })
  }

  async #findPaths(id: number, count: number): Promise<string[]> {
    const list = (await this.#page.call('files', id))?.objectId
    if (!list) return []
    const paths: string[] = []
    const { result } = await this.session.send('Runtime.getProperties', { objectId: list, ownProperties: true })
    for (const { name, value } of result) {
      if (!value?.objectId || !/^\d+$/.test(name) || Number(name) >= count) continue
      paths[Number(name)] = (await this.session.send('DOM.getFileInfo', { objectId: value.objectId })).path
    }
    return paths
  }

  // -------------------------------------------------------------------------------------------
  // The isolated script

  /** Before its hello the script needs no word: it is told then all that it must show. */
  tellHost(message: ToHost): boolean {
    if (this.#host.isPresent) this.#host.post(JSON.stringify(message))
    return this.#host.isPresent
  }

  /**
   * Shows a dialog of the layer until `answer` gives something for a message of the isolated script. Null
   * when the window closed under it. A page that reloads meanwhile shows the dialog again.
   */
  async ask<T>(
    question: ToHost,
    answer: (message: FromHost) => T | undefined | Promise<T | undefined>,
  ): Promise<T | null> {
    if (this.isDestroyed) return null
    return new Promise((resolve, reject) => {
      const finish = () => {
        this.#questions.delete(question)
        this.#hostListeners.delete(listener)
        this.off('closed', closed)
      }
      const closed = () => {
        finish()
        resolve(null)
      }
      const listener: HostListener = async (message) => {
        try {
          const found = await answer(message)
          if (found === undefined) return
          finish()
          resolve(found)
        } catch (error) {
          finish()
          reject(error)
        }
      }
      this.#questions.add(question)
      this.#hostListeners.add(listener)
      this.once('closed', closed)
      this.tellHost(question)
    })
  }

  /** Whether the page is there to draw a dialog. */
  get canDraw(): boolean {
    return !this.isDestroyed && !this.isHanging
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
        this.#focusChanged(message.hasFocus)
        break
      case 'focus':
        if (!this.#pretendsFocus) this.#focusChanged(message.on)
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
        this.#isBlocked = message.on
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
    for (const listener of this.#hostListeners) listener(message)
  }

  /** A close that is held back costs the page its focus for a moment, which nobody needs to know. */
  #focusChanged(isFocused: boolean): void {
    clearTimeout(this.#blurTimer)
    if (isFocused === this.isFocused) return
    const change = () => {
      this.isFocused = isFocused
      this.emit(isFocused ? 'focus' : 'blur')
      this.#frame.refresh().catch(ignoreGone)
    }
    if (isFocused) change()
    else this.#blurTimer = setTimeout(change, performance.now() - this.#heldBackAt < 1000 ? 500 : 50)
  }

  #greetHost(contextId: number): void {
    this.#host.connect(contextId).catch(ignoreGone)
    this.tellHost({ t: 'scheme', scheme: this.surroundings.scheme() })
    if (this.#asksNamedKeys) this.tellHost({ t: 'named-keys', on: true })
    if (this.#zoom !== 1) this.tellHost({ t: 'zoom', factor: this.#zoom })
    this.#menus.drawBar()
    for (const question of this.#questions) this.tellHost(question)
    // The keyboard stays with the process that has gone until the window is given the focus again.
    if (this.isCrashed && this.isFocused) this.session.send('Page.bringToFront').catch(ignoreGone)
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
      this.#isBlocked = true
      return
    }
    this.#heldBackAt = performance.now()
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
    this.isFocused = false
    clearInterval(this.#pingTimer)
    clearTimeout(this.#blurTimer)
    this.#frame.end()
    this.#menus.end()
  }

  #ping(): void {
    if (this.#isBlocked) return
    const now = performance.now()
    if (this.#pinged) {
      if (!this.isHanging && now - this.#pinged > HANGS_AFTER) {
        this.isHanging = true
        this.emit('unresponsive')
      }
      return
    }
    this.#pinged = now
    const answered = () => {
      this.#pinged = 0
      if (!this.isHanging || this.isDestroyed) return
      this.isHanging = false
      this.emit('responsive')
    }
    this.session.send('Runtime.evaluate', { expression: '1' }).then(answered, answered)
  }

  // -------------------------------------------------------------------------------------------
  // The rest

  /** Some of the browser's services answer only to the page that has the focus. */
  evaluateFocused(expression: string): Promise<unknown> {
    const work = this.#focusedWork.then(async () => {
      if (await this.evaluate('document.hasFocus()')) return this.evaluate(expression)
      this.#pretendsFocus = true
      try {
        await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
        return await this.evaluate(expression)
      } finally {
        await this.session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
        const hasFocus = await this.evaluate('document.hasFocus()')
        this.#pretendsFocus = false
        this.#focusChanged(hasFocus === true)
      }
    })
    this.#focusedWork = work.catch(() => undefined)
    return work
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

  async isEndlessDrawing(drawing: string): Promise<boolean> {
    return (await this.#page.call('isEndlessDrawing', drawing))?.value === true
  }

  async editCommand(command: string): Promise<void> {
    await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  }

  async openDevTools(): Promise<void> {
    await this.surroundings.openTools(this.targetId)
  }
}
