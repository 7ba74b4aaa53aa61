/**
 * The main process's own message bus, by which its components stay apart. Pages never reach it.
 * Listeners run at once, in the order in which they were registered, before `emitInternal` returns.
 */
import { EventEmitter } from 'node:events'
import type { Win } from 'runtime'

export interface InternalChannels {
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
