/**
 * What the bridge script publishes in every page before the page's own code runs. Arguments and
 * answers are copied at the border: pass plain data, never reactive objects.
 */
import type { InvokeChannels, PushChannels, SendChannels } from './channels'
import type { PopupMenuItem, SearchFileResult, SearchRequest, UploadRequest } from './records'

type Unsubscribe = () => void

export interface BridgeIpc {
  send<Channel extends keyof SendChannels>(channel: Channel, ...args: SendChannels[Channel]): void
  invoke<Channel extends keyof InvokeChannels>(
    channel: Channel,
    ...args: InvokeChannels[Channel][0]
  ): Promise<InvokeChannels[Channel][1]>
  /** The handler's first argument is the event, which no page reads. */
  on<Channel extends keyof PushChannels>(
    channel: Channel,
    handler: (event: unknown, ...args: PushChannels[Channel]) => void,
  ): Unsubscribe
  /** For whoever wants to see what a page is told without the page acting on it. */
  removeAllListeners(channel: keyof PushChannels): void
}

export interface BridgeDesktop {
  ipc: BridgeIpc
  shell: {
    openExternal(url: string): Promise<boolean>
    showItemInFolder(path: string): void
    openPath(path: string): Promise<string>
  }
  clipboard: {
    writeText(text: string): void
    readText(): Promise<string>
    /** Path of a file that was copied in the file manager; empty when there is none. */
    guessFilePath(): Promise<string>
  }
  frame: {
    setZoomFactor(factor: number): void
    /** Keys wait until nobody holds them, and come in their order. */
    holdKeys(on: boolean): void
  }
  fileDrop: { getPathForFile(file: File): string }
  process: BridgeProcess
  isUpdatable: boolean
  windowControl: {
    close(): void
    popupMenu(template: PopupMenuItem[], position: { x: number; y: number }): void
  }
}

interface BridgeProcess {
  platform: string
  /** No other variable reaches a page. */
  env: { HOME: string }
}

export interface BridgeFileUtils {
  isFile(path: string): Promise<boolean>
  isDirectory(path: string): Promise<boolean>
  copy(source: string, target: string): Promise<void>
  ensureDir(path: string): Promise<void>
  outputFile(path: string, data: string | Uint8Array): Promise<void>
  move(source: string, target: string): Promise<void>
  writeFile(path: string, data: string | Uint8Array): Promise<void>
  /** Text with an encoding, bytes without. */
  readFile(path: string): Promise<Uint8Array>
  readFile(path: string, encoding: string): Promise<string>
  pathExists(path: string): Promise<boolean>
  unlink(path: string): Promise<void>
  readdir(path: string): Promise<string[]>
  isExecutable(path: string): Promise<boolean>
  isImageFile(path: string): Promise<boolean>
  /** True when the path lies strictly below the folder. */
  isChildOfDirectory(folder: string, path: string): boolean
  hasMarkdownExtension(name: string): boolean
  /** Only two paths that differ in letter case alone cost a message. */
  isSamePathSync(a: string, b: string, isNormalized?: boolean): boolean
  MARKDOWN_INCLUSIONS: string[]
}

export interface ParsedPath {
  root: string
  dir: string
  base: string
  ext: string
  name: string
}
/** POSIX rules on every platform; a backslash counts as a separator, results use forward slashes. */
export interface BridgePath {
  basename(path: string, suffix?: string): string
  dirname(path: string): string
  extname(path: string): string
  join(...parts: string[]): string
  resolve(...parts: string[]): string
  relative(from: string, to: string): string
  isAbsolute(path: string): boolean
  normalize(path: string): string
  parse(path: string): ParsedPath
  sep: '/'
}

interface BridgeRipgrep {
  start(request: SearchRequest): Promise<boolean>
  cancel(searchId: string): void
  /** Every subscriber hears every search of its page and filters by `searchId`. */
  onMatch(handler: (message: { searchId: string; payload: SearchFileResult | string }) => void): Unsubscribe
  onProgress(handler: (message: { searchId: string; num: number }) => void): Unsubscribe
  onDone(handler: (message: { searchId: string }) => void): Unsubscribe
  onError(handler: (message: { searchId: string; error: string }) => void): Unsubscribe
  onCancelled(handler: (message: { searchId: string }) => void): Unsubscribe
}

/** The globals, in the order in which they are published. */
export interface BridgeGlobals {
  desktop: BridgeDesktop
  process: BridgeProcess
  fileUtils: BridgeFileUtils
  path: BridgePath
  commandExists: { exists(name: string): Promise<boolean> }
  i18nUtils: { loadTranslations(language: string): Promise<Record<string, unknown> | null> }
  ripgrep: BridgeRipgrep
  uploader: { uploadImage(request: UploadRequest): Promise<string> }
  fonts: { list(): Promise<string[]> }
}
