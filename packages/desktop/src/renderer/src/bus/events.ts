/** Every event of the page's bus with its payload. */
import type { SuggestBlockedReason } from 'vorna'
import type { EditAction, ReviewAction } from '../../../common/channels'
import type { ExportType, TabCursor } from '../../../common/records'

/** Shows a tab's document. The sender decides by the fields it gives how the text is taken over. */
export interface FileChange {
  id: string
  markdown: string
  cursor?: TabCursor | null
  /** Back from the plain text: whether nobody has written or moved the caret there. */
  isUntouched?: boolean
  /** Another program has changed the text. */
  isReload?: true
  /** The writer has given up his own text for that, which he can take back. */
  isChosen?: true
  /** The text until then. */
  before?: string
  /** In a text read again, nothing but addresses differs, in this way: that is no step of the writer's. */
  changeAddress?: (address: string) => string
}

interface SearchOption {
  isCaseSensitive?: boolean
  isWholeWord?: boolean
  isRegexp?: boolean
  /** Closing the find bar: the match that was active becomes the selection. */
  selectHighlight?: boolean
  /** The match to begin with, else the first one. */
  highlightIndex?: number
}
interface ReplaceOption extends SearchOption {
  isSingle: boolean
}

/** One entry of the command palette. One with choices opens their list in the same box. */
export interface PaletteCommand {
  id: string
  description: string
  title?: string
  /** One text for each key. */
  shortcut?: string[]
  /** Without it the entry can always be chosen. */
  isEnabled?(): boolean
  execute?(): void
  choices?: readonly PaletteCommand[]
  /** Choices that must be asked for. */
  list?(): readonly PaletteCommand[] | Promise<readonly PaletteCommand[]>
  /** Of several choices, the one that holds now. */
  isCurrent?: boolean
  placeholder?: string
  /** In place of a look through the list. */
  search?(query: string): Promise<PaletteCommand[]>
  /** The list closes. */
  leave?(): void
}

export interface HeaderFooter {
  /** 1 shows the centre text only, 2 all three. */
  type: 1 | 2
  left: string
  center: string
  right: string
}
/** What the export dialog decided. Lengths are millimetres, font sizes pixels. */
export interface ExportOptions {
  type: ExportType | 'print'
  pageSize: 'A3' | 'A4' | 'A5' | 'Legal' | 'Letter' | 'Tabloid' | 'custom'
  pageSizeWidth: number
  pageSizeHeight: number
  isLandscape: boolean
  pageMarginTop: number
  pageMarginRight: number
  pageMarginBottom: number
  pageMarginLeft: number
  autoNumberingHeadings: boolean
  showFrontMatter: boolean
  /** Null is the default theme; a user theme is named by its file. */
  theme: string | null
  tocTitle: string
  tocIncludeTopHeading: boolean
  htmlTitle?: string
  fontSize?: number
  lineHeight?: number
  fontFamily?: string | null
  header?: HeaderFooter
  footer?: HeaderFooter
  headerFooterStyled?: boolean
  headerFooterFontSize?: number
}

type Nothing = undefined
/** The menu relays an edit action under its own name, with the name as payload. */
type EditActionEvents = { [Action in EditAction]: Action | Nothing }

export type BusEvents = EditActionEvents & {
  // Documents
  'file-changed': FileChange
  /** Another program has changed the text of a tab that is not shown. */
  'file-changed-aside': { id: string; before: string }
  /** The editor view applies what is queued and commits it before the emit returns. */
  'flush-active-editor': Nothing
  /** The editor view tells the tab where its reader is, before the emit returns. */
  'note-reading-place': Nothing

  // Editing
  paragraph: string
  format: string
  /** Files that were dropped beside the text. */
  insertPictures: readonly File[]
  insertParagraph: 'before' | 'after'
  'editor-focus': Nothing
  /** Something has happened that is only to be seen, away from the focus: a screen reader says this. */
  announce: string
  'editor-blur': Nothing
  'screenshot-captured': string
  'invalidate-image-cache': Nothing
  'scroll-to-header': string

  // Find and replace
  searchValue: { value: string; opt: SearchOption }
  replaceValue: { value: string; opt: ReplaceOption }
  'find-action': 'prev' | 'next'
  'search-blur': Nothing
  /** The pattern that was given up. */
  'search-takes-too-long': string
  /** How many matches a replacement has left alone, since they do not show. */
  'search-left-hidden': number

  // Review
  review: ReviewAction
  'review-select': number
  'review-decide': { index: number; decision: 'accept' | 'reject' }
  'review-initials-prompt': ((initials: string) => void) | Nothing
  'suggest-blocked': SuggestBlockedReason | 'source-mode'

  // Spelling
  'replace-misspelling': { word: string; replacement: string }

  // Dialogs and export
  aboutDialog: Nothing
  rename: Nothing
  importDialog: boolean
  showExportDialog: ExportType | 'print'
  export: ExportOptions
  'print-service-clearup': Nothing

  // Command palette
  'show-command-palette': PaletteCommand | Nothing

  // Side bar and tab bar
  'sidebar-focus-search': Nothing
  'SIDEBAR::show-new-input': Nothing
  'SIDEBAR::show-rename-input': Nothing
  'project:file-removed': { pathname: string }
  /** A file, or a folder with all that is in it. */
  'project:renamed': { src: string; dest: string }

  // Window
  'language-changed': string
}
