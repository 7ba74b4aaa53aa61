/**
 * A desktop without a browser, for tests of the main process: windows only remember what was sent to
 * them, and the test plays the pages and the user. Use: `vi.mock('../../src/main/runtime', fakeRuntimeModule)`.
 */
import { EventEmitter } from 'node:events'
import { tmpdir } from 'node:os'
import type { Bounds, Win, WindowOptions, WindowState } from 'runtime'

type Handler = (win: Win, ...args: unknown[]) => unknown

export class FakeWin extends EventEmitter {
  isDestroyed = false
  isFocused = false
  title = ''
  bounds: Bounds = { x: 0, y: 0, width: 800, height: 600 }
  state: WindowState = 'normal'
  sent: Array<[channel: string, ...args: unknown[]]> = []

  constructor(
    readonly id: number,
    readonly url: string,
  ) {
    super()
  }
  /** Messages of one channel. */
  received(channel: string): unknown[][] {
    return this.sent.filter(([name]) => name === channel).map(([, ...args]) => args)
  }
  send(channel: string, ...args: unknown[]): void {
    this.sent.push([channel, ...args])
  }
  async getBounds(): Promise<Bounds> {
    return this.bounds
  }
  async setBounds(): Promise<void> {}
  async setState(state: WindowState): Promise<void> {
    this.state = state
  }
  async setAlwaysOnTop(on: boolean): Promise<boolean> {
    return on
  }
  async focus(): Promise<void> {
    this.isFocused = true
    this.emit('focus')
  }
  close(): void {
    this.emit('close-request')
  }
  async destroy(): Promise<void> {
    if (this.isDestroyed) return
    this.isDestroyed = true
    this.emit('closed')
  }
  async reload(): Promise<void> {
    this.emit('ready')
  }
  async getZoom(): Promise<number> {
    return 1
  }
}

export class FakeRuntime extends EventEmitter {
  windows: FakeWin[] = []
  focusedWindow = null
  hasQuit = false
  languages = ['en']
  theme = Object.assign(new EventEmitter(), { source: 'system', shouldUseDarkColors: false })
  private readonly handlers = new Map<string, Handler>()
  /** Channels with a handler, by the kind of their messages. */
  readonly channels = { send: new Set<string>(), invoke: new Set<string>(), sync: new Set<string>() }
  private readonly add = (kind: Set<string>) => (channel: string, handler: Handler) => {
    kind.add(channel)
    this.handlers.set(channel, handler)
  }
  readonly ipc = {
    on: this.add(this.channels.send),
    handle: this.add(this.channels.invoke),
    onSync: this.add(this.channels.sync),
  }
  /** Answers of the user, in order of the dialogs; an empty list cancels. */
  answers: unknown[] = []
  private readonly answer = async () => this.answers.shift()
  readonly dialog = {
    texts: {},
    open: async () => ((await this.answer()) ?? []) as string[],
    save: async () => ((await this.answer()) ?? '') as string,
    message: async () => ((await this.answer()) ?? { response: 0, checkboxChecked: false }) as never,
    errorBox: async () => {},
  }
  readonly shell = { openPath: async () => '', openExternal: async () => true, trashItem: async () => {} }

  /** A message of a page. */
  receive(win: FakeWin, channel: string, ...args: unknown[]): unknown {
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`Nobody handles "${channel}".`)
    return handler(win as unknown as Win, ...args)
  }
  async openWindow({ url }: WindowOptions): Promise<FakeWin> {
    const id = this.windows.length + 1
    const win = new FakeWin(id, typeof url === 'string' ? url : url(id))
    this.windows.push(win)
    return win
  }
  async screens() {
    const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
    return [{ bounds, workArea: bounds, scaleFactor: 1, isPrimary: true }]
  }
  folder(): string {
    return tmpdir()
  }
  versions(): Record<string, string> {
    return {}
  }
  async quit(): Promise<void> {
    this.hasQuit = true
  }
}

export const fakeRuntimeModule = () => ({ runtime: new FakeRuntime() })
