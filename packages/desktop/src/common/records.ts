/**
 * The records that the main process and the pages hand each other. Everything here is plain data:
 * it crosses between processes as a copy.
 */
import type {
  IDiagramPicture,
  IDrawnPicture,
  IIndexCursor,
  ILineInSight,
  IPublicCursorInput,
  IReadingPlace,
} from 'vorna'

/** "cr" only for a file that has it already. */
export type LineEnding = 'lf' | 'crlf' | 'cr'
/** 0 trim all, 1 ensure one, 2 preserve, 3 do nothing. */
export type TrailingNewline = 0 | 1 | 2 | 3

export interface EncodingInfo {
  /** Lower case, without hyphens: "utf8", "utf16le", "gb2312". */
  encoding: string
  isBom: boolean
}

/** A file or a folder that has another path now. */
export interface Move {
  src: string
  dest: string
  /** Of one that an earlier run has left: when it began. Documents that were written later may have been corrected. */
  since?: number
}

export interface WantedDocuments {
  /** Those that may hold it. */
  name?: string
  /** Those that nobody has written since. */
  before?: number
}

/** A document as it was read from disk. `markdown` has LF line endings and no byte-order mark. */
export interface RawDocument extends SaveOptions {
  markdown: string
  filename: string
  pathname: string
  isMixedLineEndings: boolean
}

export interface SaveOptions {
  encoding: EncodingInfo
  lineEnding: LineEnding
  /** The text must be converted from LF to `lineEnding` when it is written. */
  adjustLineEndingOnSave: boolean
  trimTrailingNewline: TrailingNewline
}

interface DocumentName {
  id: string
  /** Empty when the document was never saved. */
  pathname: string
  filename: string
}

/** Its id names this request, and every answer carries it back as it is. */
export interface SaveRequest extends DocumentName {
  markdown: string
  options: SaveOptions
  /** Where a save dialog starts: the project folder. */
  defaultPath?: string
  /** Nobody asked for it: then it writes no file that has gone. */
  isAutomatic?: boolean
  /** Another program has changed the file, and nobody has decided yet which text is to stay. */
  isContested?: boolean
}
export type SaveArguments = [
  id: string,
  filename: string,
  pathname: string,
  markdown: string,
  options: SaveOptions,
  defaultPath: string,
  isAutomatic?: boolean,
  isContested?: boolean,
]
/** Its id is that of the save request, or of the tab after a rename or a move. */
export type PathnameChange = DocumentName

export type TabCursor = IPublicCursorInput | (IIndexCursor & { isCollapsed?: boolean })
/** What a request to open a document may say of its new tab. */
export interface TabOptions {
  cursor?: TabCursor
  /** Of the heading or the element to go to. */
  anchor?: string
  /** An unsaved text of this file, from a window that has closed. */
  keptText?: string
}
export interface WordCount {
  word: number
  character: number
  /** What stands between white space, where that is not the same as the words: Chinese has no spaces. */
  pieces?: number
}

export interface EditorBootstrapConfig {
  addBlankTab: boolean
  markdownList: string[]
  lineEnding: LineEnding
  defaultEncoding: string
  sideBarVisibility: boolean
  tabBarVisibility: boolean
  sourceCodeModeEnabled: boolean
}

// The window's state as it is kept for the next start

export interface BufferedTabState extends DocumentName, SaveOptions {
  markdown: string
  isSaved: boolean
  cursor: TabCursor | null
  wordCount: WordCount
  readingPlace?: IReadingPlace
  /** The same in plain text, and until the document comes back: it stays in its place there. */
  inSight?: ILineInSight
  /** From the text of an unsaved tab to what its file held when the tab last heard of it. */
  toDisk?: TextChange
}
/** Exclusive type of the notice that another program has changed a tab's file. */
export const FILE_CHANGED = 'file_changed'
export interface BufferedRestoreWarning {
  tabId: string | null
  pathname: string
  msg: string
  showConfirm: boolean
  style: 'info' | 'warn' | 'crit'
  exclusiveType: string
}
export type RightColumn = 'files' | 'search' | 'toc' | 'review' | ''
export interface BufferedState {
  version: 1
  currentFileId: string | null
  tabs: BufferedTabState[]
  restoreWarnings: BufferedRestoreWarning[]
  project: { rootDirectory: string } | null
  layout: { rightColumn?: RightColumn; showSideBar: boolean; showTabBar: boolean; sideBarWidth: number } | null
}

/** Both sides remember the texts of a state that are at least as long, in characters. */
export const LONG_TEXT = 64 * 1024
/** The state on its way from the page: a remembered text is empty there, and comes as what has changed in it. */
export interface SentBufferedState extends BufferedState {
  tabs: Array<BufferedTabState & { change?: TextChange }>
}
/** `insert` stands between the first `head` and the last `tail` characters of the old text. */
export interface TextChange {
  head: number
  insert: string
  tail: number
}

// Changes on disk

export interface WatcherFileEntry {
  pathname: string
  name: string
  isFile: true
  isDirectory: false
  birthTime: number
  mtimeMs: number
  isMarkdown: true
  /** From the watch of an open document only. */
  data?: RawDocument
}
interface WatcherDirectoryEntry {
  pathname: string
  name: string
  isCollapsed: true
  isDirectory: true
  isFile: false
  isMarkdown: false
  folders: never[]
  files: never[]
}
export type WatcherChange =
  | { type: 'add'; change: WatcherFileEntry }
  | { type: 'change'; change: { pathname: string; mtimeMs: number; data?: RawDocument } }
  | { type: 'unlink'; change: { pathname: string } }
  | { type: 'addDir'; change: WatcherDirectoryEntry }
  | { type: 'unlinkDir'; change: { pathname: string } }

// Services

export interface BootInfo {
  platform: string
  home: string
  cwd: string
  isUpdatable: boolean
}

export interface SearchOptions {
  isRegexp?: boolean
  isCaseSensitive?: boolean
  isWholeWord?: boolean
  followSymlinks?: boolean
  maxFileSize?: number | string | null
  includeHidden?: boolean
  noIgnore?: boolean
  leadingContextLineCount?: number
  trailingContextLineCount?: number
  inclusions?: string[]
  exclusions?: string[]
  /** The first file beyond it cancels the search: until a page could do that, thousands more may be on their way. */
  maxFileCount?: number
}
export interface SearchRequest {
  searchId: string
  mode: 'files' | 'text'
  directories: string[]
  pattern: string
  options?: SearchOptions
}
export interface SearchMatch {
  matchText: string
  lineText: string
  /** Where `lineText` begins in its line: of a very long one it is only what stands around the match. */
  lineStart?: number
  range: [[number, number], [number, number]]
  leadingContextLines: string[]
  trailingContextLines: string[]
}
export interface SearchFileResult {
  filePath: string
  matches: SearchMatch[]
  /** How many more there are. */
  moreMatches?: number
}

export interface UploadRequest {
  pathname: string
  image: string | { data: Uint8Array; name: string }
  isPath: boolean
  preferences: { currentUploader: 'picgo' | 'cliScript'; cliScript: string }
}

export interface PopupMenuItem {
  id?: string
  label?: string
  type?: 'normal' | 'separator' | 'checkbox' | 'radio' | 'submenu'
  accelerator?: string
  enabled?: boolean
  checked?: boolean
  submenu?: PopupMenuItem[]
}

export interface LinkClickRequest {
  data: { href: string | null; text?: string }
  dirname: string
}
export interface ImagePathItem {
  file: string
  type: 'directory' | 'image'
}

export type PandocExportType = 'docx' | 'rtf' | 'odt' | 'latex' | 'mediawiki' | 'epub'
export type ExportType = 'styledHtml' | 'pdf' | PandocExportType
export interface PdfPageOptions {
  pageSize?: 'A3' | 'A4' | 'A5' | 'Legal' | 'Letter' | 'Tabloid' | 'custom'
  pageSizeWidth?: number
  pageSizeHeight?: number
  isLandscape?: boolean
}
export type DrawnPicture = IDrawnPicture
export interface ExportRequest {
  type: ExportType
  title: string
  content: string
  filename: string
  pathname: string
  pageOptions: PdfPageOptions
  referenceDocx: string
  /** For pandoc: "x^2^" and "H~2~O" are more than their characters. */
  superSubScript?: boolean
  /** For pandoc. */
  textDirection?: string
  /** For pandoc: "[^1]" is a note. */
  footnote?: boolean
  /** For pandoc: links with others lead nowhere. */
  linkSchemes?: readonly string[]
  /** For pandoc, which cannot draw them. */
  diagrams?: IDiagramPicture[]
  review?: { marks: number; tracked: string; clean: string }
}

export interface NotificationOptions {
  /** Fragments of HTML; sanitised before they are shown. */
  title?: string
  message?: string
  type?: 'primary' | 'error' | 'warning' | 'info'
  /** Anything but a number above 0 keeps the toast open. */
  time?: number
  showConfirm?: boolean
  /** A newer toast on the same topic takes the place of an older one. */
  topic?: string
}

// Menu state

export interface ApplicationMenuState {
  isMultiline: boolean
  isLooseListItem: boolean
  isCodeFences: boolean
  isTable: boolean
  hasFrontMatter: boolean
  affiliation: Record<string, true>
}
export type SelectionFormatState = Record<string, true>

// Settings

export type Keybindings = Record<string, string>
export interface KeyboardLayoutInfo {
  layout: Record<string, unknown> | null
  /** What each physical key produces. */
  keymap: Record<string, { value?: string; withShift?: string; withAltGr?: string; withShiftAltGr?: string }>
}

export interface ViewLayout {
  showSideBar?: boolean
  showTabBar?: boolean
  rightColumn?: RightColumn
}
export type ViewMode = 'sourceCode' | 'typewriter' | 'focus'
