/**
 * Runs in every page before the page's own code and publishes what a page may ask of the machine, and
 * nothing else. Most members forward one call to one channel of the main process; what
 * pages ask in loops is answered here.
 */
import { isEndlessDrawing } from 'vorna/endlessDrawing'
import type { BridgeDesktop, BridgeFileUtils, BridgeGlobals, BridgeIpc, BridgePath } from '../common/bridge'
import type { SyncChannels } from '../common/channels'
import { hasMarkdownExtension, MARKDOWN_INCLUSIONS } from '../common/filesystem'
import { createPath } from '../common/path'
import type { BootInfo } from '../common/records'

/**
 * The type leaves out the missing runtime, as these functions run only behind the check at the
 * end, which a framed document does not pass.
 */
type PageRuntime = NonNullable<typeof window.__runtime>

function createIpc(runtime: PageRuntime): BridgeIpc {
  // One frozen object stands in for the event of every message. All handlers share it, so nothing
  // that one of them tried to store on it could reach another.
  const event = Object.freeze({})
  return {
    send: (channel, ...args) => runtime.send(channel, ...args),
    invoke: (channel, ...args) => runtime.invoke(channel, ...args) as Promise<never>,
    // What a channel carries is typed at both ends; between them every message is a list of values.
    on: (channel, handler) =>
      runtime.on(channel, (...args) => (handler as (...args: unknown[]) => void)(event, ...args)),
    removeAllListeners: (channel) => runtime.off(channel),
  }
}

function createFileUtils(runtime: PageRuntime, ipc: BridgeIpc, path: BridgePath): BridgeFileUtils {
  // The channel's name picks both the types of the arguments and that of the answer. As the page
  // stands still meanwhile, `isSamePathSync` asks only after its cheaper tests.
  const askSync = <C extends keyof SyncChannels>(channel: C, ...args: SyncChannels[C][0]) =>
    runtime.sync(channel, ...args) as SyncChannels[C][1]

  return {
    isFile: (file) => ipc.invoke('ov::fs::is-file', file),
    isDirectory: (file) => ipc.invoke('ov::fs::is-directory', file),
    copy: (source, target) => ipc.invoke('ov::fs::copy', source, target),
    ensureDir: (folder) => ipc.invoke('ov::fs::ensure-dir', folder),
    outputFile: (file, data) => ipc.invoke('ov::fs::output-file', file, data),
    move: (source, target) => ipc.invoke('ov::fs::move', source, target),
    writeFile: (file, data) => ipc.invoke('ov::fs::write-file', file, data),
    readFile: ((file: string, encoding?: string) =>
      encoding === undefined
        ? ipc.invoke('ov::fs::read-file', file)
        : ipc.invoke('ov::fs::read-file', file, encoding)) as BridgeFileUtils['readFile'],
    pathExists: (file) => ipc.invoke('ov::fs::path-exists', file),
    unlink: (file) => ipc.invoke('ov::fs::unlink', file),
    readdir: (folder) => ipc.invoke('ov::fs::readdir', folder),
    isExecutable: (file) => ipc.invoke('ov::fs::is-executable', file),
    isImageFile: (file) => ipc.invoke('ov::paths::is-image', file),

    isChildOfDirectory(folder, child) {
      if (!folder || !child) return false
      const relative = path.relative(folder, child)
      // Below "/a/b", "/a/b/c.md" is relative "c.md" and counts. The folder itself gives "" and a
      // neighbour "/a/x" gives "../x", so neither does.
      return relative !== '' && !relative.startsWith('..') && !path.isAbsolute(relative)
    },
    hasMarkdownExtension,
    isSamePathSync(a, b, isNormalized = false) {
      if (!a || !b) return false
      // With `isNormalized` the caller vouches for both paths. Raw ones would be compared letter
      // by letter, and "/a/./b" would differ from "/a/b".
      const first = isNormalized ? a : path.normalize(a)
      const second = isNormalized ? b : path.normalize(b)
      if (first === second) return true
      // Whether "/a/B" and "/a/b" are one file depends on the file system, which the page cannot
      // see, so such a pair goes on to the main process. Any other difference is settled here.
      if (first.length !== second.length || first.toLowerCase() !== second.toLowerCase()) return false
      try {
        return askSync('ov::paths::is-same-sync', first, second)
      } catch {
        // A question that fails counts as two different files, so callers get a boolean and need
        // not catch anything.
        return false
      }
    },
    MARKDOWN_INCLUSIONS: [...MARKDOWN_INCLUSIONS],
  }
}

function createDesktop(runtime: PageRuntime, ipc: BridgeIpc, boot: BootInfo | null): BridgeDesktop {
  return {
    ipc,
    shell: {
      openExternal: (url) => ipc.invoke('ov::shell::open-external', url),
      showItemInFolder: (file) => ipc.send('ov::shell::show-item', file),
      openPath: (file) => ipc.invoke('ov::shell::open-path', file),
    },
    clipboard: {
      writeText: (text) => ipc.send('ov::clipboard::write-text', text),
      readText: () => ipc.invoke('ov::clipboard::read-text'),
      guessFilePath: () => ipc.invoke('ov::clipboard::guess-file-path'),
    },
    frame: { setZoomFactor: (factor) => runtime.setZoom(factor), holdKeys: (on) => runtime.holdKeys(on) },
    fileDrop: { getPathForFile: (file) => runtime.pathForFile(file) },
    process: { platform: boot?.platform ?? '', env: { HOME: boot?.home ?? '' } },
    isUpdatable: boot?.isUpdatable ?? false,
    windowControl: {
      close: () => ipc.send('ov::win::close'),
      popupMenu: (template, position) => ipc.send('ov::menu::popup', template, position),
    },
  }
}

function createGlobals(runtime: PageRuntime): BridgeGlobals {
  const boot = runtime.boot as BootInfo | null
  const ipc = createIpc(runtime)
  const desktop = createDesktop(runtime, ipc, boot)
  // An empty folder falls back to "/" just as a missing one does, which `??` would not do.
  const path = createPath(boot?.cwd || '/')
  return {
    desktop,
    process: desktop.process,
    fileUtils: createFileUtils(runtime, ipc, path),
    path,
    commandExists: { exists: (name) => ipc.invoke('ov::cmd::exists', name) },
    i18nUtils: { loadTranslations: (language) => ipc.invoke('ov::i18n::load', language) },
    ripgrep: {
      start: (request) => ipc.invoke('ov::rg::start', request),
      cancel: (searchId) => ipc.send('ov::rg::cancel', searchId),
      // The five subscriptions drop the event, so that handlers get the message alone, and return
      // the function that ends the subscription.
      onMatch: (handler) => ipc.on('ov::rg::match', (_event, message) => handler(message)),
      onProgress: (handler) => ipc.on('ov::rg::progress', (_event, message) => handler(message)),
      onDone: (handler) => ipc.on('ov::rg::done', (_event, message) => handler(message)),
      onError: (handler) => ipc.on('ov::rg::error', (_event, message) => handler(message)),
      onCancelled: (handler) => ipc.on('ov::rg::cancelled', (_event, message) => handler(message)),
    },
    uploader: { uploadImage: (request) => ipc.invoke('ov::uploader::upload', request) },
    fonts: { list: () => ipc.invoke('ov::fonts::list') },
  }
}

/**
 * Members are frozen before their owner, and functions are passed over. There is no memory of
 * visited objects, so a cycle would never end; `process`, reachable by two ways, is merely frozen
 * twice. The freeze hits the object itself and no copy, which is why `createFileUtils` spreads the
 * shared list of inclusions into a new array.
 */
function deepFreeze<T extends object>(value: T): T {
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) deepFreeze(member)
  return Object.freeze(value)
}

// A framed document has no runtime, and gets nothing.
if (window.__runtime) {
  // Whoever opens a window goes on typing while its document is still on the way.
  if (new URLSearchParams(location.search).get('type') === 'editor') window.__runtime.holdKeys(true)
  window.__runtime.refuseDrawings(isEndlessDrawing)
  try {
    // Properties defined without `writable` and `configurable` can be neither replaced nor deleted
    // by the page, and freezing the values protects what lies below them.
    for (const [name, value] of Object.entries(createGlobals(window.__runtime)))
      Object.defineProperty(window, name, {
        value: typeof value === 'object' ? deepFreeze(value) : value,
        enumerable: true,
      })
  } catch (error) {
    // A failure in `createGlobals` leaves the page without any of the globals. One in the loop
    // leaves those that were already defined.
    console.error('The bridge to the main process could not be published:', error)
  }
}
