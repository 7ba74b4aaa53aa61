/**
 * The browser process that draws the windows, and the targets (windows) it attaches. Every launch looks
 * the same: it either hands its window over to the running process and exits, or, when that one has just
 * ended, becomes the browser itself.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { pathOf } from './fileAddresses'
import { BrowserMissing, checkVersion, explainFailure, isBrowser } from './findBrowser'
import { type EventName, type EventParams, Gone, type Method, type Params, Pipe, type Result } from './pipe'
import { run } from './programs'
import type { Bounds } from './types'

interface BrowserOptions {
  path: string
  /** Folder of the profile. */
  profile: string
  appName: string
  icon?: string
  headless: boolean
  disableGpu: boolean
  /** Its windows are dark before they show a page. Its pages then find the system dark, too. */
  isDark: boolean
}

/** What a window shows until its page has drawn. */
export interface Cover {
  title: string
  backgroundColor: string
  bounds?: Partial<Bounds>
}

/** One attached window. */
export interface Session {
  readonly targetId: string
  send<M extends Method>(method: M, params?: Params<M>): Promise<Result<M>>
  on<E extends EventName>(event: E, listener: (params: EventParams<E>) => void): void
  readonly browser: Pipe
}

/** Called before the window runs anything, so that nothing of its page is missed. */
type Prepare = (session: Session) => void

const START_TIMEOUT = 30_000
/** What has not answered by then may be no browser at all. */
const SUSPICION_TIME = 3000
const HANDING_OVER_TAKES = 3000
/** Ctrl+C in a terminal is meant for the application, which asks its pages before it ends the browser. */
const HAS_OWN_GROUP = process.platform !== 'win32'

function escapeText(text: string): string {
  return text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`)
}

function systemFlags(headless: boolean): string[] {
  const { platform, env } = process
  if (platform === 'win32')
    return [
      // In the terminal of an administrator it would start itself anew without the rights, and without our pipe.
      '--do-not-de-elevate',
      // Edge does the same when Windows runs it in a mode for old programs.
      '--edge-skip-compat-layer-relaunch',
    ]
  // It would ask for the keychain, where we keep nothing.
  if (platform === 'darwin') return ['--use-mock-keychain']
  // It goes by the type of the session, which a console or a terminal within a terminal does not know.
  return env.WAYLAND_DISPLAY && !env.DISPLAY && !headless ? ['--ozone-platform=wayland'] : []
}

/** For whatever the browser is started. */
export const commonFlags = (profile: string, headless = true): string[] => [
  '--remote-debugging-pipe',
  `--user-data-dir=${profile}`,
  '--no-first-run',
  '--no-default-browser-check',
  '--password-store=basic',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-extensions',
  // The browser refuses to run its sandbox for root.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ...systemFlags(headless),
]

function flags(o: BrowserOptions): string[] {
  return [
    ...commonFlags(o.profile, o.headless),
    '--allow-file-access-from-files',
    `--class=${o.appName}`,
    '--disable-quic',
    // A process kept ready for a second site would take its time from the first page.
    '--disable-features=Translate,SpareRendererForSitePerProcess',
    '--disable-pinch',
    // Takes the browser's own keys for windows and tabs away, which would act until a page has begun to listen.
    '--force-app-mode',
    '--hide-crash-restore-bubble',
    '--disable-print-preview',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // Hides the bar that warns of a missing sandbox.
    ...(process.getuid?.() === 0 ? ['--test-type'] : []),
    // Its screen would be smaller than most windows.
    ...(o.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    ...(o.disableGpu ? ['--disable-gpu'] : []),
  ]
}

const environment = ({ isDark }: BrowserOptions): NodeJS.ProcessEnv =>
  isDark ? { ...process.env, GTK_THEME: 'Adwaita:dark' } : process.env

/**
 * The page's address is its pass: it lies in a folder that cannot be guessed. It stays the same over
 * time, because the browser keeps the place of windows by address, and the file has the application's
 * name, because the title bar shows it until the page has loaded.
 */
function findStartPage({ profile, appName }: BrowserOptions): string {
  mkdirSync(profile, { recursive: true })
  const prefix = 'start-'
  const known = readdirSync(profile).find((name) => name.startsWith(prefix))
  const folder = join(profile, known ?? prefix + randomUUID())
  mkdirSync(folder, { recursive: true })
  return join(folder, `${appName.replace(/[\\/:*?"<>|#%]/g, '-')}.html`)
}

interface Process {
  child: ChildProcess
  pipe: Pipe
  /** Listeners of each attached window, by session and event. */
  sessions: Map<string, Map<string, (params: never) => void>>
}

export class Browser {
  /** Every window begins here, and no other is let in. */
  readonly startUrl: string
  readonly #startPage: string
  #current: Process | null = null
  /** Windows that we asked for and that have not come yet. */
  #expected: { prepare: Prepare; resolve(session: Session): void }[] = []
  #expectedTools = 0
  #launching: Promise<unknown> | null = null
  #version = ''

  constructor(
    readonly options: BrowserOptions,
    /** The browser ended. */
    private readonly ended: () => void,
  ) {
    this.#startPage = findStartPage(options)
    this.startUrl = pathToFileURL(this.#startPage).href
  }

  get version(): string {
    return this.#version
  }

  get isRunning(): boolean {
    return this.#current !== null
  }

  /** The connection to the running browser. */
  get pipe(): Pipe {
    if (!this.#current) throw new Gone('the browser is not running')
    return this.#current.pipe
  }

  async openTarget(cover: Cover, prepare: Prepare): Promise<Session> {
    this.#writeStartPage(cover)
    const address = this.startUrl
    let timer: NodeJS.Timeout | undefined
    let suspicion: NodeJS.Timeout | undefined
    const expected = { prepare, resolve: (_session: Session): void => undefined }
    // The first one starts the browser at once: everybody waits for it.
    if (!this.#current && this.#launching) await this.#launching.catch(() => undefined)
    try {
      const opened = new Promise<Session>((resolve, reject) => {
        expected.resolve = resolve
        this.#expected.push(expected)
        const fail = () => reject(new Error('The browser opened no window.'))
        timer = setTimeout(fail, START_TIMEOUT)
        suspicion = setTimeout(() => {
          if (!this.#version && !isBrowser(this.options.path)) fail()
        }, SUSPICION_TIME)
        // A headless browser refuses a second launch; a visible one would add tabs and an address bar here.
        if (this.options.headless && this.#current)
          this.#current.pipe.send('Target.createTarget', { url: address, newWindow: true }).catch(reject)
        else this.#launch(address, cover.bounds, reject)
      })
      this.#launching = opened
      return await opened
    } catch (error) {
      // It has never answered: the first start has failed.
      if (this.#version || !(error instanceof Error) || error instanceof BrowserMissing) throw error
      throw await explainFailure(this.options.path, this.options.headless, error.message)
    } finally {
      clearTimeout(timer)
      clearTimeout(suspicion)
      this.#expected = this.#expected.filter((other) => other !== expected)
    }
  }

  /** The developer tools are a window of the browser's own, which would else be closed as a foreign one. */
  async openTools(targetId: string): Promise<void> {
    this.#expectedTools++
    await this.pipe.send('Target.openDevTools', { targetId })
  }

  async close(): Promise<void> {
    const process = this.#current
    if (!process) return
    const exited = new Promise((resolve) => process.child.once('exit', () => setImmediate(resolve)))
    process.pipe.send('Browser.close').catch(() => {
      // It is ending already.
    })
    const timer = setTimeout(() => process.child.kill('SIGKILL'), 5000)
    await exited
    clearTimeout(timer)
  }

  /**
   * macOS hands a link to the browser that runs, whoever started it, and a click on the browser's icon, too. Both were
   * meant for the user's own, which the same program finds or starts when nobody names it a profile.
   */
  #passOn(url: string): void {
    if (process.platform === 'darwin')
      void run(this.options.path, /^https?:/.test(url) ? [url] : [], { leaveAfter: HANDING_OVER_TAKES })
  }

  #writeStartPage({ title, backgroundColor }: Cover): void {
    const { icon } = this.options
    const link = icon ? `<link rel="icon" href="${escapeText(pathToFileURL(icon).href)}">` : ''
    const style = `<style>html{color-scheme:light dark;background:${escapeText(backgroundColor)}}</style>`
    const page = `<!doctype html><meta charset="utf-8"><title>${escapeText(title)}</title>${link}${style}`
    writeFileSync(this.#startPage, page)
  }

  #launch(address: string, bounds: Partial<Bounds> | undefined, reject: (error: Error) => void): void {
    const args = [...flags(this.options), `--app=${address}`]
    if (bounds?.width && bounds.height) args.push(`--window-size=${bounds.width},${bounds.height}`)
    if (bounds?.x !== undefined && bounds.y !== undefined) args.push(`--window-position=${bounds.x},${bounds.y}`)
    const child = spawn(this.options.path, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      detached: HAS_OWN_GROUP,
      env: environment(this.options),
    })
    const pipe = new Pipe(child.stdio[3] as Writable, child.stdio[4] as Readable)
    const process: Process = { child, pipe, sessions: new Map() }
    const failed = (error: Error) => {
      reject(error)
      child.kill()
    }
    child.on('error', (error) => failed(new Error(`${this.options.path} could not be started: ${error.message}`)))
    const exited = (code: number | null) => {
      pipe.close()
      if (this.#current === process) {
        this.#current = null
        this.ended()
      } else if (code !== 0 || !this.#version)
        failed(new Error(`${this.options.path} ended with code ${code} before it opened a window.`))
    }
    // Its last words may still lie in the pipe: that the user closed the window, which else would count as lost.
    child.on('exit', (code) => setImmediate(exited, code))
    pipe.on('Target.attachedToTarget', (params) => this.#attached(process, params))
    pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
      pipe.endSession(sessionId)
      const listener = process.sessions.get(sessionId)?.get('Target.detachedFromTarget')
      process.sessions.delete(sessionId)
      listener?.({} as never)
    })
    pipe.onAny((event, params, sessionId) => process.sessions.get(sessionId)?.get(event)?.(params))
    this.#prepare(pipe, failed)
  }

  /** A launch that hands over never answers: only the process that becomes the browser does. */
  #prepare(pipe: Pipe, failed: (error: Error) => void): void {
    const report = (error: Error) => {
      if (!(error instanceof Gone)) failed(error)
    }
    pipe
      .send('Browser.getVersion')
      .then(({ product }) => {
        this.#version = product
        checkVersion(product, this.options.path)
      })
      .catch(report)
    pipe.send('Browser.setDownloadBehavior', { behavior: 'deny' }).catch(report)
    pipe
      .send('Browser.grantPermissions', {
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite', 'windowManagement'],
      })
      .catch(report)
    pipe
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }, { exclude: true }],
      })
      .catch(report)
  }

  #attached(process: Process, { sessionId, targetInfo }: EventParams<'Target.attachedToTarget'>): void {
    this.#current = process
    const { pipe } = process
    const { targetId, url } = targetInfo
    const expected = pathOf(url) === pathOf(this.startUrl) && !targetInfo.openerId ? this.#expected.shift() : undefined
    const ignore = () => {
      // The window has gone by itself.
    }
    if (url.startsWith('devtools://') && this.#expectedTools > 0) {
      this.#expectedTools--
      pipe.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(ignore)
      return
    }
    if (!expected) {
      // Any program of this user could ask the browser for a window; a page's own `window.open` is
      // reported to the application, which decides. Neither may run here, nor ask for anything until it is gone.
      pipe.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }, sessionId).catch(ignore)
      pipe.send('Target.closeTarget', { targetId }).catch(ignore)
      // A page that called `window.open` waits for its answer until the new window runs.
      if (targetInfo.openerId) pipe.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(ignore)
      // Before its first window the browser may open one of its own.
      else if (process.sessions.size > 0) this.#passOn(url)
      return
    }
    const listeners = new Map<string, (params: never) => void>()
    process.sessions.set(sessionId, listeners)
    const session: Session = {
      targetId,
      browser: pipe,
      send: (method, params) => pipe.send(method, params, sessionId),
      on: (event, listener) => listeners.set(event, listener),
    }
    expected.prepare(session)
    pipe.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(ignore)
    expected.resolve(session)
  }
}
