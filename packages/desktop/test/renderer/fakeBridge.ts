/**
 * A page without a browser: the globals of the bridge, and a main process that keeps its files in
 * memory and answers when a test lets it. Import it before anything of the page.
 */
import type { BridgeIpc } from '../../src/common/bridge'
import { hasMarkdownExtension } from '../../src/common/filesystem'
import { createPath } from '../../src/common/path'
import type { RawDocument, SaveArguments, SaveRequest, SearchRequest, UploadRequest } from '../../src/common/records'

type Listener = (event: unknown, ...args: unknown[]) => void
export type Message = [channel: string, ...args: unknown[]]

/**
 * Shared by push and subscribe. Since reset empties it, whatever subscribed earlier hears nothing
 * more, so a test resets first and then sets up its stores or components.
 */
const listeners = new Map<string, Set<Listener>>()

export const main = {
  /** What the page has sent, oldest first. */
  sent: [] as Message[],
  files: new Map<string, { markdown: string; lineEnding: string; encoding: string }>(),
  /** Requests to write that have not been answered. */
  pending: [] as SaveRequest[],
  storedStates: [] as unknown[],
  /** Answers the page's requests; a test puts its own in. */
  invoke: {} as Record<string, (...args: never[]) => unknown>,

  reset() {
    listeners.clear()
    this.sent = []
    this.files.clear()
    this.pending = []
    this.storedStates = []
    // These two channels have answers from the start. Any other resolves to undefined until a test
    // puts in a function of its own, which the next reset takes away again.
    this.invoke = {
      'update-buffer-state': (state: unknown) => {
        this.storedStates.push(state)
        return true
      },
      'ov::list-documents': () => [],
    }
  },

  push(channel: string, ...args: unknown[]) {
    // Goes over a copy, because a listener may subscribe another while it runs, and a Set would
    // visit the newcomer in the same round. The empty object takes the place of the event.
    for (const listener of [...(listeners.get(channel) ?? [])]) listener({}, ...args)
  },

  messages(channel: string): unknown[][] {
    return this.sent.filter(([name]) => name === channel).map(([, ...args]) => args)
  },

  /** Writes the oldest request, as the main process does, and answers it. */
  write(pathname?: string) {
    const request = this.pending.shift()
    if (!request) throw new Error('Nothing was sent to be written.')
    const target = pathname ?? request.pathname
    const { markdown, options } = request
    this.files.set(target, { markdown, lineEnding: options.lineEnding, encoding: options.encoding.encoding })
    // The answer depends on where the text went. A request for "/a/b.md" written there is reported
    // as saved; the same request written to "/a/c.md" is answered with the new path and the
    // filename "c.md".
    if (target === request.pathname) this.push('ov::tab-saved', request.id)
    else this.push('ov::set-pathname', { id: request.id, pathname: target, filename: target.split('/').at(-1) })
    return request.id
  },
  fail(message = 'disk full') {
    this.push('ov::tab-save-failure', this.pending.shift()?.id, message)
  },
  /** Carries out a rename or a move that the page asked for. */
  rename(id: string, from: string, to: string) {
    // A file that is not in memory is no obstacle: the page still hears of its new path.
    const file = this.files.get(from)
    if (file) this.files.set(to, file)
    this.files.delete(from)
    this.push('ov::set-pathname', { id, pathname: to, filename: to.split('/').at(-1) })
  },
  /** The user closes the save dialog: no answer. */
  cancel() {
    this.pending.shift()
  },

  document(pathname: string, markdown: string): RawDocument {
    // The text goes into the files as well, so that page and disk begin alike and a later write
    // shows up as a difference.
    this.files.set(pathname, { markdown, lineEnding: 'lf', encoding: 'utf8' })
    return {
      markdown,
      filename: pathname.split('/').at(-1) ?? '',
      pathname,
      encoding: { encoding: 'utf8', isBom: false },
      lineEnding: 'lf',
      adjustLineEndingOnSave: false,
      trimTrailingNewline: 2,
      isMixedLineEndings: false,
    }
  },
}

function receive(channel: string, args: unknown[]): void {
  // These two channels send the fields of one request in a fixed order, and the two below send a
  // list of finished requests. All end up in one queue that write, fail and cancel take from the
  // front, so tests answer in the order of sending. Messages on other channels are just kept in
  // sent.
  if (channel === 'ov::response-file-save' || channel === 'ov::response-file-save-as') {
    const [id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested] = args as SaveArguments
    main.pending.push({ id, filename, pathname, markdown, options, defaultPath, isAutomatic, isContested })
  }
  if (channel === 'ov::save-tabs' || channel === 'ov::save-and-close-tabs')
    main.pending.push(...(args[0] as SaveRequest[]))
}

const subscribe = (channel: string, listener: Listener): (() => void) => {
  // A Set holds the same function once, so subscribing it twice still brings one call per message,
  // and one call of the returned function ends it.
  const ofChannel = listeners.get(channel) ?? new Set()
  listeners.set(channel, ofChannel.add(listener))
  return () => ofChannel.delete(listener)
}

const ipc = {
  send(channel: string, ...args: unknown[]) {
    // What crosses between processes is a copy, and only plain data can be copied.
    const copy = structuredClone(args)
    main.sent.push([channel, ...copy])
    // Runs before send returns, so a request is pending as soon as the page has sent it.
    receive(channel, copy)
  },
  async invoke(channel: string, ...args: unknown[]) {
    // Just the channel is noted, so messages() shows how often a request was made but not with
    // what. Being async, it turns an error in the copying or in a test's answer into a rejected
    // promise, as a caller of another process would see it.
    main.sent.push([channel])
    return main.invoke[channel]?.(...(structuredClone(args) as never[]))
  },
  on: subscribe,
} as unknown as BridgeIpc

const path = createPath('/')

// True under Node, where tests of the stores run without a page. A browser keeps its own window
// and localStorage.
if (typeof window === 'undefined') {
  const storage = new Map<string, string>()
  Object.assign(globalThis, {
    window: globalThis,
    localStorage: {
      // A missing key must read as null, as in a browser, where Map would give undefined.
      getItem: (key: string) => storage.get(key) ?? null,
      setItem: (key: string, value: string) => storage.set(key, value),
    },
  })
}

Object.assign(globalThis, {
  path,
  desktop: {
    ipc,
    process: { platform: 'linux', env: {} },
    paths: {},
    isUpdatable: false,
    shell: { showItemInFolder: () => {}, openExternal: (address: string) => main.sent.push(['open', address]) },
    clipboard: { writeText: () => {} },
    frame: {
      holdKeys: () => {},
      // Zooming is done with the page's own style, so that it changes the layout as a test in a
      // browser can measure it.
      setZoomFactor: (factor: number) => {
        document.documentElement.style.zoom = String(factor)
      },
    },
    windowControl: {
      popupMenu: (...request: unknown[]) => main.sent.push(['ov::menu::popup', ...request]),
    },
  },
  fileUtils: {
    // "/a/./b.md" and "/a/b.md" are the same file, but two empty paths are not: a document without
    // a path equals no other.
    isSamePathSync: (a: string, b: string) => Boolean(a && b) && path.normalize(a) === path.normalize(b),
    // The added slash keeps "/ab/c.md" from counting as a child of "/a". A folder is not its own
    // child either.
    isChildOfDirectory: (folder: string, child: string) => child.startsWith(`${folder}/`),
    hasMarkdownExtension,
    pathExists: (file: string) => ipc.invoke('ov::fs::path-exists', file),
    outputFile: (file: string, data: string) => ipc.invoke('ov::fs::output-file', file, data),
    readdir: (folder: string) => ipc.invoke('ov::fs::readdir', folder),
    ensureDir: (folder: string) => ipc.invoke('ov::fs::ensure-dir', folder),
    move: (source: string, target: string) => ipc.invoke('ov::fs::move', source, target),
    copy: (source: string, target: string) => ipc.invoke('ov::fs::copy', source, target),
  },
  ripgrep: {
    // The search answers through push and not through this promise: main.push('ov::rg::match',
    // message) reaches the handler given to onMatch, with the message alone and no event before
    // it.
    start: (request: SearchRequest) => ipc.invoke('ov::rg::start', request),
    cancel: (searchId: string) => ipc.send('ov::rg::cancel', searchId),
    ...Object.fromEntries(
      ['Match', 'Progress', 'Done', 'Error', 'Cancelled'].map((name) => [
        `on${name}`,
        (handler: Listener) => subscribe(`ov::rg::${name.toLowerCase()}`, (_event, message) => handler(message)),
      ]),
    ),
  },
  uploader: { uploadImage: (request: UploadRequest) => ipc.invoke('ov::uploader::upload', request) },
  fonts: { list: () => ipc.invoke('ov::fonts::list') },
  commandExists: { exists: (name: string) => ipc.invoke('ov::cmd::exists', name) },
  i18nUtils: { loadTranslations: (language: string) => ipc.invoke('ov::i18n::load', language) },
  orvella: {},
})
