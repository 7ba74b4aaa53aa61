/**
 * What the scripts that the layer puts into a page share with the main process and with the
 * application's bridge script.
 */
import type { Params } from '../pipe'
import type { BoxAnswer, BoxOptions, ContextMenuInfo, DialogTexts, FileFilter, KeyInput } from '../types'

/**
 * The application's bridge script finds this object as `window.__runtime`. It must take it into a
 * closure when it starts: the global is gone before any code of the page runs.
 */
export interface PageRuntime {
  /** `boot` of the start options. */
  readonly boot: unknown
  send(channel: string, ...args: unknown[]): void
  /** Rejects with the handler's error, or when no handler serves the channel. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  /** Blocks the page until the main process answers; sees every message sent before it. */
  sync(channel: string, ...args: unknown[]): unknown
  /** Gives the remover. What was pushed before a channel had its first listener is kept for it. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void
  /** Takes away all listeners of a channel. */
  off(channel: string): void
  /** Path of a file that was dropped on the page or chosen in a file field; else the empty text. */
  pathForFile(file: File): string
  setZoom(factor: number): void
  /** Keys wait while the page cannot take them yet, and come in their order when it can. */
  holdKeys(on: boolean): void
  /** Asked about each drawing that a picture's address leads to, before the browser begins to draw it. */
  refuseDrawings(isEndless: (drawing: string) => boolean): void
}

declare global {
  interface Window {
    __runtime?: PageRuntime
  }
}

/** Written before the main-world script, which takes and removes it. */
export interface PageSetup {
  /** Addresses of the application's pages begin with this. */
  appUrl: string
  /** Name under which the page's end of the channel waits for the main process. */
  key: string
  /** A long message waits at this address with its number behind it. */
  longMessages: string
  boot: unknown
}

/** The page's end of the channel, as the main process holds it. */
export interface PageEnd {
  /** Without the message when it is long: the page asks for it. */
  receive(message: string | null, number: number): void
  files(id: number): File[]
  isEndlessDrawing(drawing: string): boolean
}

export const PAGE_BINDING = '__rtPage'
export const HOST_BINDING = '__rtHost'
export const HOST_WORLD = 'runtime'
/**
 * Tells the page the messages that it has not read yet. A key that follows a shortcut is quicker than what the
 * application says because of that shortcut: "Select All" would come after the letter that was to replace all.
 */
export const UNREAD_EVENT = 'runtime-unread'
/** From the page's own world, so that the very next key is held. */
export const HOLD_KEYS_EVENT = 'runtime-hold-keys'
/** Requests to this address never reach a network: the main process answers them. */
export const SYNC_URL = 'https://bridge.invalid/'
/** Where a long message is asked for, by its number, that could not wait in a file. */
export const LONG_MESSAGE_URL = `${SYNC_URL}message`

// ---------------------------------------------------------------------------------------------
// The isolated script, which draws what the system would draw and reports what happens to the window

export interface MenuEntry {
  key: number
  type: 'normal' | 'separator' | 'checkbox' | 'radio' | 'submenu'
  label: string
  accelerator?: string
  enabled: boolean
  checked: boolean
  submenu?: MenuEntry[]
}
export type MenuChange = Pick<MenuEntry, 'key'> & Partial<Pick<MenuEntry, 'label' | 'enabled' | 'checked'>>

/** A row of the file chooser. */
export interface ChooserEntry {
  name: string
  isFolder: boolean
  size: number
  mtimeMs: number
}
export interface ChooserPlace {
  name: string
  path: string
}
export interface ChooserOptions {
  kind: 'open' | 'save' | 'folder'
  /** Also stands on the button that chooses. */
  title: string
  multiple: boolean
  filters: FileFilter[]
  /** Proposed name of a file to save. */
  name: string
  places: ChooserPlace[]
  texts: DialogTexts
}
export interface ChooserFolder {
  path: string
  parent: string | null
  entries: ChooserEntry[]
}

/** The states of items with a mark. */
export type MenuWords = Pick<DialogTexts, 'checked' | 'notChecked'>

export type PressedKey = Params<'Input.dispatchKeyEvent'>

export type ToHost =
  | { t: 'bar'; items: MenuEntry[] | null; words: MenuWords }
  | { t: 'menu-change'; changes: MenuChange[] }
  | { t: 'popup'; id: number; items: MenuEntry[]; x: number | null; y: number | null }
  /** In a window that shows nothing else, the box fills it and tells the size it needs. */
  | { t: 'box'; id: number; options: BoxOptions; isAlone?: boolean }
  | { t: 'chooser'; id: number; options: ChooserOptions; folder: ChooserFolder; isAlone?: boolean }
  | { t: 'chooser-folder'; id: number; folder: ChooserFolder }
  | { t: 'chooser-fault'; id: number; text: string }
  | { t: 'chooser-close'; id: number; isChosen: boolean }
  /** Keeps the page from input while a dialog of the system is open for its window. */
  | { t: 'shield'; on: boolean }
  | { t: 'zoom'; factor: number }
  | { t: 'scheme'; scheme: 'system' | 'light' | 'dark' }
  | { t: 'named-keys'; on: boolean }
  /** The page has had the key that was to be pressed. */
  | { t: 'pressed' }

export type FromHost =
  | { t: 'hello' }
  | { t: 'loaded'; hasFocus: boolean }
  | { t: 'focus'; on: boolean }
  | { t: 'resize' }
  | { t: 'dark'; on: boolean }
  /** The system's dialog blocks the page meanwhile. */
  | { t: 'printing'; on: boolean }
  | { t: 'context-menu'; info: ContextMenuInfo }
  | { t: 'zoom-gesture'; direction: 'in' | 'out' }
  /** Only the key AltGraph, which no question precedes. */
  | { t: 'key'; input: KeyInput }
  | { t: 'press'; key: PressedKey }
  | { t: 'menu-click'; key: number }
  | { t: 'popup-closed'; id: number }
  | { t: 'box-answer'; id: number; answer: BoxAnswer }
  | { t: 'box-size'; width: number; height: number }
  /** Show another folder, or make one in the folder shown and go there. */
  | { t: 'chooser-go'; id: number; path: string; create: boolean }
  /** Names in the folder shown, or paths; none when cancelled. The main process closes the chooser. */
  | { t: 'chooser-answer'; id: number; names: string[] }
