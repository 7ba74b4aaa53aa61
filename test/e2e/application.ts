/** Starts the built application for a test and drives its windows as a person would. */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createConnection, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import type { TestRequests } from '../../packages/desktop/src/main/testing'
import type { ClickOptions } from '../../packages/runtime/src/testing'

/** `FOLIVANE_TRY` names another one, to try a build that stands elsewhere. */
const LAUNCHER = process.env.FOLIVANE_TRY ?? resolve(import.meta.dirname, '../../bin/folivane')

export interface StartOptions {
  args?: string[]
  /** A new folder by default, removed at the end. Give one to start twice on the same data. */
  userData?: string
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** As a terminal starts it: `kill` reaches every process that is still in the application's group. */
  hasOwnGroup?: boolean
}

export interface Exit {
  code: number | null
  signal: NodeJS.Signals | null
  stdout: string
  stderr: string
}

function launch({ args = [], cwd, env = {}, hasOwnGroup = false }: StartOptions, userData: string | null) {
  const data = userData ? ['--user-data-dir', userData] : []
  const child = spawn(process.execPath, [LAUNCHER, ...data, ...args], {
    cwd,
    detached: hasOwnGroup,
    env: { ...process.env, NODE_ENV: 'production', FOLIVANE_HEADLESS: '1', ORVELLA_ERROR_INTERACTION: '1', ...env },
  })
  const output = { stdout: '', stderr: '' }
  child.stdout.setEncoding('utf8').on('data', (text) => {
    output.stdout += text
  })
  child.stderr.setEncoding('utf8').on('data', (text) => {
    output.stderr += text
  })
  const exited = new Promise<Exit>((done) => child.on('close', (code, signal) => done({ code, signal, ...output })))
  return { child, output, exited }
}

/** For launches that end by themselves: "--help", a second launch, a start that fails. */
export function runLauncher(options: StartOptions): Promise<Exit> {
  return launch(options, options.userData ?? null).exited
}

/** A killed application's browser writes into its folder for a moment longer. */
export async function removeFolder(folder: string): Promise<void> {
  for (let attempt = 0; attempt < 100; attempt++) {
    try {
      return rmSync(folder, { recursive: true, force: true })
    } catch {
      await sleep(100)
    }
  }
  rmSync(folder, { recursive: true, force: true })
}

/** What a start would bring back, window by window; what is still being written has another ending. */
export function storedStates(userData: string): string[] {
  const folder = join(userData, 'editorStates')
  const names = readdirSync(folder).filter((name) => name.endsWith('.json'))
  return names.map((name) => readFileSync(join(folder, name), 'utf8'))
}

const openApplications = new Set<Application>()

/** Call after each test: ends what a failed one left behind. */
export async function endApplications(): Promise<void> {
  await Promise.all([...openApplications].map((application) => application.kill()))
}

export async function startApplication(options: StartOptions = {}): Promise<Application> {
  const ownFolder = mkdtempSync(join(tmpdir(), 'folivane-e2e-'))
  const userData = options.userData ?? join(ownFolder, 'data')
  const socketPath = join(ownFolder, 'test.sock')
  const launched = launch({ ...options, env: { FOLIVANE_TEST_SOCKET: socketPath, ...options.env } }, userData)
  const { child, output } = launched
  const pid = child.pid ?? Number.NaN
  const application = new Application(child, options.hasOwnGroup ? -pid : pid, userData, launched.exited, async () => {
    openApplications.delete(application)
    await removeFolder(ownFolder)
  })
  openApplications.add(application)
  while (!(await application.connect(socketPath))) {
    if (child.exitCode !== null || child.signalCode !== null)
      throw new Error(`The application did not start.\n${output.stdout}${output.stderr}`)
    await sleep(20)
  }
  await application.until(async () => (await application.windows()).length > 0)
  return application
}

export class Application {
  private socket: Socket | null = null
  private lastId = 0
  private readonly waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()

  constructor(
    readonly process: ChildProcess,
    private readonly killed: number,
    readonly userData: string,
    readonly exited: Promise<Exit>,
    private readonly cleanUp: () => Promise<void>,
  ) {}

  connect(path: string): Promise<boolean> {
    return new Promise((resolve) => {
      const socket = createConnection(path)
      socket.once('error', () => resolve(false))
      socket.once('connect', () => {
        this.socket = socket
        createInterface({ input: socket })
          .on('line', (line) => this.answered(JSON.parse(line)))
          .on('error', () => {
            // A killed application breaks off in the middle of an answer; "close" follows.
          })
        socket.on('close', () => {
          for (const { reject } of this.waiting.values()) reject(new Error('The application has ended.'))
          this.waiting.clear()
        })
        resolve(true)
      })
    })
  }

  private answered({ id, answer, error }: { id: number; answer?: unknown; error?: string }): void {
    const call = this.waiting.get(id)
    this.waiting.delete(id)
    if (error === undefined) call?.resolve(answer)
    else call?.reject(new Error(error))
  }

  private ask<Name extends keyof TestRequests>(
    name: Name,
    ...args: TestRequests[Name]['args']
  ): Promise<TestRequests[Name]['answer']> {
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      if (!this.socket?.writable) return reject(new Error('The application has ended.'))
      this.waiting.set(id, { resolve: resolve as (value: unknown) => void, reject })
      this.socket.write(`${JSON.stringify({ id, name, args })}\n`)
    })
  }

  windows = () => this.ask('windows')
  /** Without a window id the other calls mean the first window. */
  private async window(id?: number): Promise<number> {
    const found = id ?? (await this.windows())[0]?.id
    if (found === undefined) throw new Error('No window is open.')
    return found
  }
  /** Value of an expression in the page; a promise is awaited. */
  async evaluate<T = unknown>(expression: string, windowId?: number): Promise<T> {
    return (await this.ask('evaluate', await this.window(windowId), expression)) as T
  }
  /** The texts of the rendered document, one a line, with their syntax. */
  shownText(windowId?: number): Promise<string> {
    const texts = "[...document.querySelectorAll('.vn-content')].map((text) => text.textContent)"
    return this.evaluate<string>(`${texts}.join('\\n')`, windowId)
  }
  async press(keys: string, windowId?: number): Promise<void> {
    await this.ask('press', await this.window(windowId), keys)
  }
  async type(text: string, windowId?: number): Promise<void> {
    await this.ask('type', await this.window(windowId), text)
  }
  async click(selector: string, windowId?: number, options?: ClickOptions): Promise<void> {
    await this.ask('click', await this.window(windowId), selector, options)
  }
  async drag(from: string, to: string | { x: number; y: number }, windowId?: number): Promise<void> {
    await this.ask('drag', await this.window(windowId), from, to)
  }
  async hover(at: string | { x: number; y: number }, windowId?: number): Promise<void> {
    await this.ask('hover', await this.window(windowId), at)
  }
  async holdMouse(
    step: 'press' | 'move' | 'release',
    at: string | { x: number; y: number },
    windowId?: number,
  ): Promise<void> {
    await this.ask('holdMouse', await this.window(windowId), step, at)
  }
  async drop(files: string[], selector: string, windowId?: number): Promise<void> {
    await this.ask('drop', await this.window(windowId), selector, files)
  }
  /** Titles and items of the menus, one after another. */
  async choose(path: string[], windowId?: number): Promise<void> {
    for (const text of path) await this.ask('clickDrawn', await this.window(windowId), text)
  }
  /** Of the menus that are open. */
  async menuItems(windowId?: number): Promise<TestRequests['menuItems']['answer']> {
    return this.ask('menuItems', await this.window(windowId))
  }
  async screenshot(file: string, windowId?: number): Promise<void> {
    await this.ask('screenshot', await this.window(windowId), resolve(file))
  }
  async holdings(windowId?: number): Promise<TestRequests['holdings']['answer']> {
    return this.ask('holdings', await this.window(windowId))
  }
  /** A request of the browser's protocol. */
  async askBrowser<T>(method: string, params: object = {}, windowId?: number): Promise<T> {
    return (await this.ask('ask', await this.window(windowId), method, params)) as T
  }
  async setSystemDark(isDark: boolean, windowId?: number): Promise<void> {
    await this.ask('systemDark', await this.window(windowId), isDark)
  }
  /** As by the button of the window's frame. */
  async closeWindow(windowId?: number): Promise<void> {
    await this.ask('close', await this.window(windowId))
  }
  /** Presses the keys for it, and gives the text of the file then: each save puts a new file in the place of the old one. */
  async save(file: string): Promise<string> {
    const { ino } = statSync(file)
    const isSaved = "!document.querySelector('.tabs-container > .active').classList.contains('unsaved')"
    await this.press('Control+S')
    await this.until(async () => statSync(file).ino !== ino && (await this.evaluate(isSaved)))
    return readFileSync(file, 'utf8')
  }
  answerDialogs = (...answers: unknown[]) => this.ask('answerDialogs', answers)
  dialogs = () => this.ask('dialogs')

  /** Waits for something that the application does by itself; a page that is just loading cannot answer. */
  async until(isSo: () => Promise<unknown>, timeout = 60_000): Promise<void> {
    const end = Date.now() + timeout
    let last: unknown
    while (true) {
      try {
        last = await isSo()
        if (last) return
      } catch (error) {
        last = error
        if (!this.socket?.writable) throw error
      }
      if (Date.now() > end) throw new Error(`This did not happen within ${timeout} ms: ${isSo}`, { cause: last })
      await sleep(20)
    }
  }

  /** As a person would; resolves when the process has ended. */
  async quit(): Promise<Exit> {
    await this.ask('quit').catch(() => {
      // It can be gone before the answer is.
    })
    const exit = await this.exited
    await this.cleanUp()
    return exit
  }

  async kill(signal: NodeJS.Signals = 'SIGKILL'): Promise<Exit> {
    try {
      process.kill(this.killed, signal)
    } catch {
      // It has ended by itself.
    }
    const exit = await this.exited
    await this.cleanUp()
    return exit
  }
}
