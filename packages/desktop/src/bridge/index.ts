/**
 * Runs in every page before the page's own code and publishes what a page may ask of the machine: ten
 * globals, and nothing else. Most members forward one call to one channel of the main process; what
 * pages ask in loops is answered here.
 */
import { isEndlessDrawing } from 'vorna/endlessDrawing'
import type { BridgeDesktop, BridgeFileUtils, BridgeGlobals, BridgeIpc, BridgePath } from '../common/bridge'
import type { SyncChannels } from '../common/channels'
import { hasMarkdownExtension } from '../common/filesystem'
import { keepFirstKeys } from '../common/firstKeys'
import { createPath } from '../common/path'
import type { BootInfo } from '../common/records'

type PageRuntime = NonNullable<typeof window.__runtime>

/** The layer's own list of listeners knows no "all of a channel", so the bridge keeps the removers. */
function createIpc(runtime: PageRuntime): BridgeIpc {
  const removers = new Map<string, Set<() => void>>()
  const subscribe = (channel: string, listener: (...args: unknown[]) => void): (() => void) => {
    const stop = runtime.on(channel, listener)
    const ofChannel = removers.get(channel) ?? new Set()
    removers.set(channel, ofChannel)
    const remove = () => {
      stop()
      ofChannel.delete(remove)
    }
    ofChannel.add(remove)
    return remove
  }
  const event = Object.freeze({})
  // What a channel carries is typed at both ends; between them every message is a list of values.
  const call = (handler: unknown, args: unknown[]) => (handler as (...args: unknown[]) => void)(event, ...args)
  return {
    send: (channel, ...args) => runtime.send(channel, ...args),
    invoke: (channel, ...args) => runtime.invoke(channel, ...args) as Promise<never>,
    on: (channel, handler) => subscribe(channel, (...args) => call(handler, args)),
    once: (channel, handler) => {
      const remove = subscribe(channel, (...args) => {
        remove()
        call(handler, args)
      })
      return remove
    },
    removeAllListeners: (channel) => {
      for (const remove of [...(removers.get(channel) ?? [])]) remove()
    },
  }
}

function createFileUtils(
  runtime: PageRuntime,
  ipc: BridgeIpc,
  path: BridgePath,
  boot: BootInfo | null,
): BridgeFileUtils {
  const askSync = <C extends keyof SyncChannels>(channel: C, ...args: SyncChannels[C][0]) =>
    runtime.sync(channel, ...args) as SyncChannels[C][1]

  return {
    isFile: (file) => ipc.invoke('ov::fs::is-file', file),
    isDirectory: (file) => ipc.invoke('ov::fs::is-directory', file),
    emptyDir: (folder) => ipc.invoke('ov::fs::empty-dir', folder),
    copy: (source, target) => ipc.invoke('ov::fs::copy', source, target),
    ensureDir: (folder) => ipc.invoke('ov::fs::ensure-dir', folder),
    outputFile: (file, data) => ipc.invoke('ov::fs::output-file', file, data),
    move: (source, target) => ipc.invoke('ov::fs::move', source, target),
    stat: (file) => ipc.invoke('ov::fs::stat', file),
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
      return relative !== '' && !relative.startsWith('..') && !path.isAbsolute(relative)
    },
    hasMarkdownExtension,
    isSamePathSync(a, b, isNormalized = false) {
      if (!a || !b) return false
      const first = isNormalized ? a : path.normalize(a)
      const second = isNormalized ? b : path.normalize(b)
      if (first === second) return true
      if (first.length !== second.length || first.toLowerCase() !== second.toLowerCase()) return false
      try {
        return askSync('ov::paths::is-same-sync', first, second)
      } catch {
        return false
      }
    },
    MARKDOWN_INCLUSIONS: boot?.MARKDOWN_INCLUSIONS ?? [],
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
    frame: { setZoomFactor: (factor) => runtime.setZoom(factor) },
    fileDrop: { getPathForFile: (file) => runtime.pathForFile(file) },
    process: {
      platform: boot?.platform ?? ownPlatform(),
      arch: boot?.arch ?? '',
      versions: boot?.versions ?? {},
      env: boot?.env ?? {},
      resourcesPath: boot?.paths.resources ?? '',
      cwd: boot?.paths.cwd ?? '',
    },
    paths: boot?.paths ?? {},
    isUpdatable: boot?.isUpdatable ?? false,
    windowControl: {
      minimize: () => ipc.send('ov::win::minimize'),
      maximize: () => ipc.send('ov::win::maximize'),
      unmaximize: () => ipc.send('ov::win::unmaximize'),
      toggleMaximize: () => ipc.send('ov::win::toggle-maximize'),
      close: () => ipc.send('ov::win::close'),
      setFullScreen: (on) => ipc.send('ov::win::set-fullscreen', on),
      toggleFullScreen: () => ipc.send('ov::win::toggle-fullscreen'),
      isMaximized: () => ipc.invoke('ov::win::is-maximized'),
      isFullScreen: () => ipc.invoke('ov::win::is-fullscreen'),
      popupMenu: (template, position) => ipc.send('ov::menu::popup', template, position),
      popupApplicationMenu: (position) => ipc.send('ov::menu::popup-application', position),
    },
  }
}

function ownPlatform(): string {
  if (/mac/i.test(navigator.platform)) return 'darwin'
  return /^win/i.test(navigator.platform) ? 'win32' : 'linux'
}

function createGlobals(runtime: PageRuntime): BridgeGlobals {
  const boot = runtime.boot as BootInfo | null
  const ipc = createIpc(runtime)
  const desktop = createDesktop(runtime, ipc, boot)
  const { platform, arch, versions, env, resourcesPath, cwd } = desktop.process
  const path = createPath(() => cwd || '/', platform === 'win32' ? ';' : ':')
  return {
    desktop,
    process: {
      platform,
      arch,
      versions,
      env,
      resourcesPath,
      cwd: () => cwd,
      nextTick: (callback, ...args) => queueMicrotask(() => callback(...args)),
    },
    rgPath: boot?.paths.ripgrepBinary ?? '',
    fileUtils: createFileUtils(runtime, ipc, path, boot),
    path,
    commandExists: { exists: (name) => ipc.invoke('ov::cmd::exists', name) },
    i18nUtils: { loadTranslations: (language) => ipc.invoke('ov::i18n::load', language) },
    ripgrep: {
      start: (request) => ipc.invoke('ov::rg::start', request),
      cancel: (searchId) => ipc.send('ov::rg::cancel', searchId),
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

function deepFreeze<T extends object>(value: T): T {
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) deepFreeze(member)
  return Object.freeze(value)
}

// A framed document has no runtime, and gets nothing.
if (window.__runtime) {
  keepFirstKeys()
  window.__runtime.refuseDrawings(isEndlessDrawing)
  try {
    for (const [name, value] of Object.entries(createGlobals(window.__runtime)))
      Object.defineProperty(window, name, {
        value: typeof value === 'object' ? deepFreeze(value) : value,
        enumerable: true,
      })
  } catch (error) {
    console.error('The bridge to the main process could not be published:', error)
  }
}
