/**
 * The main process's own message bus, by which its components stay apart. Pages never reach it.
 * Listeners run at once, in the order in which they were registered, before `emitInternal` returns.
 */
import { EventEmitter } from 'node:events'
import type { Win } from 'runtime'
import type { FileStamp } from './filesystem/fileStamp'

export interface InternalChannels {
  /** With the state in which its text was read, if it was. */
  'watcher-watch-file': [win: Win, path: string, read?: FileStamp]
  'watcher-watch-directory': [win: Win, path: string]
  /** A document was renamed or moved; the watch of its new path begins after this. */
  'watcher-follow-file': [windowId: number, path: string, oldPath: string]
  'watcher-unwatch-file': [win: Win, path: string]
  'watcher-unwatch-directory': [win: Win, path: string]
  'watcher-unwatch-all-by-id': [windowId: number]
  /** Before a document is written. The watcher gives its answer to the function. */
  'watcher-tell-missed-change': [
    win: Win,
    path: string,
    isAutomatic: boolean,
    /** When the text was sent: the page cannot know of later changes. */
    sentAt: number,
    answer: (isTold: Promise<boolean>) => void,
  ]

  'window-add-file-path': [windowId: number, path: string]
  'window-change-file-path': [windowId: number, path: string, oldPath: string]
  'window-file-saved': [windowId: number, path: string]
  'window-close-by-id': [windowId: number]
  /** Its unsaved texts are saved or given up. */
  'window-texts-decided': [win: Win]
  'window-reload-by-id': [windowId: number]
  'window-toggle-always-on-top': [win: Win]

  'set-user-preference': [changes: Record<string, unknown>]
  /** What changed, with the new values. Shared by all listeners: read only. */
  'broadcast-preferences-changed': [changes: Readonly<Record<string, unknown>>]
  'broadcast-user-data-changed': [changes: Readonly<Record<string, unknown>>]

  'menu-add-recently-used': [path: string]
  'menu-clear-recently-used': []

  /** Every window is asked to close; the application ends with the last one. */
  'app-try-quit': []
  'app-create-editor-window': []
  'app-create-settings-window': [category?: string]
  'app-open-file-by-id': [windowId: number, path: string, anchor?: string]
  'app-open-files-by-id': [windowId: number, paths: string[]]
  'app-open-markdown-by-id': [windowId: number, markdown: string]
  'app-open-directory-by-id': [windowId: number, path: string, inSameWindow?: boolean]
  'screen-capture': [win: Win]
}

const bus = new EventEmitter().setMaxListeners(0)

/** Returns the way to stop listening. */
export function onInternalChannel<C extends keyof InternalChannels>(
  channel: C,
  listener: (...args: InternalChannels[C]) => void,
): () => void {
  const call = (...args: unknown[]) => listener(...(args as InternalChannels[C]))
  bus.on(channel, call)
  return () => bus.off(channel, call)
}

export function emitInternal<C extends keyof InternalChannels>(channel: C, ...args: InternalChannels[C]): void {
  bus.emit(channel, ...args)
}
