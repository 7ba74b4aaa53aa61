/**
 * The desktop as the main process sees it. Nothing here knows of browsers, pipes or protocols: an
 * application that is written against these types can be moved to another desktop layer.
 */
import type { EventEmitter } from 'node:events'

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}
export interface Screen {
  bounds: Bounds
  workArea: Bounds
  isPrimary: boolean
}
export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export interface KeyInput {
  type: 'keyDown' | 'keyUp'
  key: string
  code: string
  /** The legacy key code of the event, which some layouts need. */
  keyCode: number
  control: boolean
  shift: boolean
  alt: boolean
  meta: boolean
  isAutoRepeat: boolean
  isComposing: boolean
  /** What the key writes by itself on a Latin layout; missing where there is none, or nobody knows. */
  plain?: string
  /** The keyboard writes in another script than the Latin one. */
  isOtherScript: boolean
}

// ---------------------------------------------------------------------------------------------
// Menus

export interface MenuItemTemplate {
  id?: string
  /** An "&" marks the access key; "&&" is an ampersand. */
  label?: string
  type?: 'normal' | 'separator' | 'checkbox' | 'radio' | 'submenu'
  /** Shown beside the label; the key itself reaches its command through `Win.onKey`. */
  accelerator?: string
  enabled?: boolean
  checked?: boolean
  submenu?: MenuItemTemplate[]
  click?: (item: MenuItem, win: Win) => void
}
export type MenuTemplate = MenuItemTemplate[]

/** A live entry: `checked`, `enabled` and `label` change in place wherever the menu is shown. */
export interface MenuItem {
  readonly id: string
  readonly type: 'normal' | 'separator' | 'checkbox' | 'radio' | 'submenu'
  readonly accelerator?: string
  readonly submenu?: Menu
  readonly click?: (item: MenuItem, win: Win) => void
  label: string
  enabled: boolean
  checked: boolean
}

export interface Menu {
  readonly items: MenuItem[]
  /** Searches the submenus too. */
  getMenuItemById(id: string): MenuItem | null
}

// ---------------------------------------------------------------------------------------------
// Windows

export interface WindowOptions {
  /** Address of the page inside the application's folder, query and hash included, for the window of that id. */
  url: (id: number) => string
  title: string
  /** Colour of the window until its page has drawn. */
  backgroundColor: string
  width: number
  height: number
  x?: number
  y?: number
  minWidth?: number
  minHeight?: number
  state?: WindowState
  /** Height and texts of the menu bar follow this factor from the start. */
  zoom?: number
}

/** By its address in the page. Null for what must not be seen. */
export type FindPicture = (address: string) => Promise<{ data: Buffer; type: string } | null>

export interface PrintOptions {
  /** What is printed again has the time that was left since the first time it began. */
  start?: number
  /** Runs in the page when it is laid out for paper. */
  script?: string
}

/**
 * Events: `close-request` (a close was asked for and held back), `closed`, `focus`, `blur`, `resize`,
 * `state` (WindowState), `ready` (a page begins; it hears what it is sent as soon as it listens), `load-failed`
 * (text), `crashed`, `unresponsive`, `responsive`, `context-menu` (ContextMenuInfo), `zoom-gesture` ('in' or 'out').
 */
export interface Win extends EventEmitter {
  readonly id: number
  readonly isDestroyed: boolean
  readonly isFocused: boolean
  /** The last known values, kept by the layer: for callers that cannot wait. */
  readonly bounds: Bounds
  readonly state: WindowState
  /** Pushes wait until the page's script listens; their order is kept. */
  send(channel: string, ...args: unknown[]): void
  getBounds(): Promise<Bounds>
  setBounds(b: Partial<Bounds>): Promise<void>
  setState(s: WindowState): Promise<void>
  /** Answers whether the window system can do that. */
  setAlwaysOnTop(on: boolean): Promise<boolean>
  focus(): Promise<void>
  /** Asks: emits `close-request`, as the window's own button does, also when its page has crashed. */
  close(): void
  /** Does not ask. */
  destroy(): Promise<void>
  reload(): Promise<void>
  /**
   * Before the page: true stops the key. Asked only for keys with Control, Alt or Meta and for function
   * keys; AltGraph is told too, pressed and released, but cannot be stopped. Gives the remover.
   */
  onKey(f: (key: KeyInput) => boolean): () => void
  /**
   * Whether `onKey` is asked for every key but characters too: Enter, arrows, the numeric pad. Each waits for
   * the answer, which costs some milliseconds.
   */
  askNamedKeys(on: boolean): void
  /** The menu bar at the window's top; null removes it. */
  setMenu(menu: Menu | null): void
  /** A click arrives before `closed` is called. Without a position the menu opens at the pointer. */
  popup(menu: Menu, x?: number, y?: number, closed?: () => void): void
  getZoom(): Promise<number>
  /** Opens the system's dialog; resolves once it is closed. */
  print(): Promise<void>
  /** Whether a browser would not come to the end of an SVG. */
  isEndlessDrawing(drawing: string): Promise<boolean>
  /** Runs an editing command of the page (cut, copy, paste, undo …) with a user's rights. */
  editCommand(command: string): Promise<void>
  openDevTools(): Promise<void>
}

export interface ContextMenuInfo {
  x: number
  y: number
  isEditable: boolean
  /** A text field of a form, which has no rich text. */
  isFormField: boolean
  /** Code and addresses are not. */
  isSpellchecked: boolean
  selectionText: string
  /** Class names from the clicked element outwards, for callers that show a menu only in some places. */
  classPath: string[]
  hasImage: boolean
  canCut: boolean
  canCopy: boolean
}

// ---------------------------------------------------------------------------------------------
// Dialogs

export interface FileFilter {
  name: string
  extensions: string[]
}
export interface OpenOptions {
  defaultPath?: string
  filters?: FileFilter[]
  directories?: boolean
  multiple?: boolean
}
export interface SaveOptions {
  defaultPath?: string
  filters?: FileFilter[]
}
export interface BoxOptions {
  type: 'info' | 'error' | 'question' | 'warning'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  /** Index of the button that Enter presses, and of the one that Escape or closing means. */
  defaultId?: number
  cancelId?: number
}
export interface BoxAnswer {
  response: number
}

/** Words on the dialogs that the layer draws itself. */
export interface DialogTexts {
  ok: string
  cancel: string
  open: string
  save: string
  select: string
  name: string
  modified: string
  size: string
  newFolder: string
  folderName: string
  hiddenFiles: string
  emptyFolder: string
  replace: string
  /** "{name}" stands for the file's name. */
  replaceQuestion: string
  /** What a screen reader says of menu items with a mark, and of parts of the file chooser that show no words. */
  checked: string
  notChecked: string
  folder: string
  parentFolder: string
  fileType: string
}

export interface Dialogs {
  /** English at first; the application gives them in its language. */
  texts: DialogTexts
  /** What an error of the system says to the user: its own words at first. */
  explain(error: Error): string
  /** The chosen paths; an empty list when cancelled. */
  open(w: Win | null, o: OpenOptions): Promise<string[]>
  /** The chosen path; the empty text when cancelled. The user has confirmed replacing an existing file. */
  save(w: Win | null, o: SaveOptions): Promise<string>
  message(w: Win | null, o: BoxOptions): Promise<BoxAnswer>
  /** Works before any window exists, and before `start`. */
  errorBox(title: string, content: string): Promise<void>
  /** Tests only: asked before anything is shown; undefined shows the dialog. */
  answer?: (
    kind: 'open' | 'save' | 'message' | 'error',
    options: OpenOptions | SaveOptions | BoxOptions | { title: string; content: string },
  ) => unknown
}

// ---------------------------------------------------------------------------------------------
// The rest of the desktop

export interface Clipboard {
  readText(): Promise<string>
  writeText(text: string): Promise<void>
  /** Path of a file copied in the file manager, or the empty text. */
  readFilePath(): Promise<string>
}

export interface Shell {
  /** False when it could not be opened. Arguments never pass through a command shell. */
  openExternal(url: string): Promise<boolean>
  /** The empty text on success, else the error. */
  openPath(path: string): Promise<string>
  showItemInFolder(path: string): Promise<void>
  trashItem(path: string): Promise<void>
}

/** Emits `updated` when `shouldUseDarkColors` changed. */
export interface Theme extends EventEmitter {
  /** What menus and dialogs look like, and what `shouldUseDarkColors` tells: the system's value, or one of the two. */
  source: 'system' | 'light' | 'dark'
  readonly shouldUseDarkColors: boolean
}

export type FolderName = 'appData' | 'desktop' | 'documents' | 'downloads' | 'pictures'

/** Handlers take what their channel carries; `never` lets each name its own argument types. */
export interface Ipc {
  on(channel: string, f: (win: Win, ...args: never[]) => void): void
  handle(channel: string, f: (win: Win, ...args: never[]) => unknown): void
  /** The page waits for the answer: be quick. */
  onSync(channel: string, f: (win: Win, ...args: never[]) => unknown): void
}

export interface StartOptions {
  /** Folder of the application's own state; the browser profile lives in it. */
  userData: string
  /** Folder of the built pages: nothing outside it may be loaded as page, script or request. */
  appFolder: string
  /** Source that runs in every page of the application before the page's own code. */
  bridgeScript: string
  /** Handed to the bridge script; plain data. */
  boot: unknown
  appName: string
  icon?: string
  /** The first window appears with the browser, before anybody has opened it: it can look right from the start. */
  firstWindow?: Partial<Bounds> & {
    backgroundColor?: string
    /** Whatever the system's mode is. */
    isDark?: boolean
  }
  browser?: string
  headless?: boolean
  disableGpu?: boolean
}

/**
 * Emits `all-closed` after the last window has gone, and `exit` when the browser ended unasked: its
 * windows are destroyed then, without `closed`, so that nobody takes that for the user's wish.
 */
export interface Runtime extends EventEmitter {
  /** True for the first instance; a second one hands its arguments over and gets false. Call before `start`. */
  lock(userData: string, onSecond: (argv: string[], cwd: string) => void): Promise<boolean>
  start(o: StartOptions): Promise<void>
  openWindow(o: WindowOptions): Promise<Win>
  readonly windows: Win[]
  readonly focusedWindow: Win | null
  readonly ipc: Ipc
  readonly dialog: Dialogs
  readonly clipboard: Clipboard
  readonly shell: Shell
  readonly theme: Theme
  /** The user's interface languages, most wanted first ("de-AT", "en"). Known before `start`. */
  readonly languages: string[]
  /**
   * Names and versions of the script host, this layer and the browser ("Node.js": "20.20.0"), for reports.
   * Works before `start`, by asking the installed browser.
   */
  versions(): Record<string, string>
  folder(name: FolderName): string
  screens(): Promise<Screen[]>
  buildMenu(template: MenuTemplate): Menu
  /**
   * A whole HTML page as a PDF with an outline, made beside the windows. Its style names paper and margins, and `find`
   * gives its pictures: the page reaches none by itself. Rejects when that has no end.
   */
  printPage(html: string, find: FindPicture, options?: PrintOptions): Promise<Buffer>
  /** Closes every window without asking and ends the browser. */
  quit(): Promise<void>
}
