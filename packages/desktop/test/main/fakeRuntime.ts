/**
 * A desktop without a browser, for tests of the main process: windows only remember what was sent to
 * them, and the test plays the pages and the user. Use: `vi.mock('../../src/main/runtime', fakeRuntimeModule)`.
 */
import { EventEmitter } from 'node:events'
import { tmpdir } from 'node:os'
import type {
  Bounds,
  BoxOptions,
  KeyInput,
  Menu,
  MenuTemplate,
  OpenOptions,
  SaveOptions,
  Win,
  WindowOptions,
  WindowState,
} from 'runtime'
import { LiveMenu } from '../../../runtime/src/menu'

type Handler = (win: Win, ...args: unknown[]) => unknown

export class FakeWin extends EventEmitter {
  isDestroyed = false
  isFocused = false
  title = ''
  bounds: Bounds = { x: 0, y: 0, width: 800, height: 600 }
  state: WindowState = 'normal'
  sent: Array<[channel: string, ...args: unknown[]]> = []
  menu: Menu | null = null
  private readonly keyListeners = new Set<(key: KeyInput) => boolean>()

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
  async setAlwaysOnTop(): Promise<boolean> {
    return true
  }
  async focus(): Promise<void> {
    this.isFocused = true
    this.emit('focus')
  }
  setMenu(menu: Menu | null): void {
    this.menu = menu
  }
  /** The last menu that was opened at the pointer. */
  popup(menu: Menu): void {
    this.menu = menu
  }
  onKey(listener: (key: KeyInput) => boolean): () => void {
    this.keyListeners.add(listener)
    return () => this.keyListeners.delete(listener)
  }
  askNamedKeys(): void {}
  /** True when the page does not see the key. */
  key(input: Partial<KeyInput>): boolean {
    const plain = { type: 'keyDown', control: false, shift: false, alt: false, meta: false, isComposing: false }
    return [...this.keyListeners].map((listener) => listener({ ...plain, ...input } as KeyInput)).includes(true)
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
  async isEndlessDrawing(drawing: string): Promise<boolean> {
    return drawing.includes('endless')
  }
}

export type Asked =
  | { kind: 'open'; options: OpenOptions }
  | { kind: 'save'; options: SaveOptions }
  | { kind: 'message'; options: BoxOptions }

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
  /** Dialogs that were shown, oldest first. */
  readonly asked: Asked[] = []
  /** Answers by kind of dialog: paths, a path, the index of a button. Without one, the dialog is cancelled. */
  readonly answers = { open: [] as string[][], save: [] as string[], message: [] as number[] }
  readonly dialog = {
    texts: {},
    open: async (_win: unknown, options: OpenOptions) => {
      this.asked.push({ kind: 'open', options })
      return this.answers.open.shift() ?? []
    },
    save: async (_win: unknown, options: SaveOptions) => {
      this.asked.push({ kind: 'save', options })
      return this.answers.save.shift() ?? ''
    },
    message: async (_win: unknown, options: BoxOptions) => {
      this.asked.push({ kind: 'message', options })
      return { response: this.answers.message.shift() ?? options.cancelId ?? -1 }
    },
    errorBox: async () => {},
  }
  /** What the shell and the clipboard were given. */
  readonly done: Array<[what: string, value: string]> = []
  private readonly note =
    <Answer>(what: string, answer: Answer) =>
    async (value: string) => {
      this.done.push([what, value])
      return answer
    }
  readonly shell = {
    openExternal: this.note('openExternal', true),
    openPath: this.note('openPath', ''),
    showItemInFolder: this.note('showItem', undefined),
    trashItem: async () => {},
  }
  readonly clipboard = { writeText: this.note('writeText', undefined) }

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
  buildMenu(template: MenuTemplate): Menu {
    return new LiveMenu(template)
  }
  async screens() {
    const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
    return [{ bounds, workArea: bounds, isPrimary: true }]
  }
  folder(name: string): string {
    return `${tmpdir()}/${name}`
  }
  /** A file that holds the page's source, so that tests can read what is printed. */
  async printPage(html: string): Promise<Buffer> {
    return Buffer.from(`%PDF-${html}`)
  }
  versions(): Record<string, string> {
    return {}
  }
  async quit(): Promise<void> {
    this.hasQuit = true
  }
}

export const fakeRuntimeModule = () => ({ runtime: new FakeRuntime() })
