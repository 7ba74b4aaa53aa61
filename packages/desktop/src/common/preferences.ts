/**
 * The preferences: one schema for the store that checks them and the window that edits them. A first
 * run stores `static/preference.json`, which decides where it differs from the schema's defaults.
 */
import schema from './data/preference-schema.json'
import type { TrailingNewline } from './records'

export const PREFERENCES_FILE_NAME = 'preferences'

export interface Preferences {
  autoSave: boolean
  autoSaveDelay: number
  titleBarStyle: 'custom' | 'native'
  openFilesInNewWindow: boolean
  openFolderInNewWindow: boolean
  zoom: number
  hideScrollbar: boolean
  wordWrapInToc: boolean
  fileSortBy: 'modified' | 'created' | 'title'
  fileSortOrder: 'asc' | 'desc'
  lastOpenedFolder: string
  startUpAction: 'folder' | 'openLastFolder' | 'blank' | 'restoreAll'
  defaultDirectoryToOpen: string
  language: string
  editorFontFamily: string
  fontSize: number
  lineHeight: number
  wrapCodeBlocks: boolean
  editorLineWidth: string
  codeFontSize: number
  codeFontFamily: string
  codeBlockLineNumbers: boolean
  trimUnnecessaryCodeBlockEmptyLines: boolean
  autoPairBracket: boolean
  autoPairMarkdownSyntax: boolean
  autoPairQuote: boolean
  endOfLine: 'default' | 'lf' | 'crlf'
  defaultEncoding: string
  autoGuessEncoding: boolean
  trimTrailingNewline: TrailingNewline
  textDirection: 'ltr' | 'rtl'
  hideQuickInsertHint: boolean
  hideLinkPopup: boolean
  autoCheck: boolean
  autoNormalizeLineEndings: boolean
  preferLooseListItem: boolean
  bulletListMarker: '-' | '*' | '+'
  orderListDelimiter: '.' | ')'
  preferHeadingStyle: 'atx' | 'setext'
  tabSize: number
  listIndentation: 'dfm' | 'tab' | 1 | 2 | 3 | 4
  frontmatterType: '-' | '+' | ';' | '{'
  superSubScript: boolean
  footnote: boolean
  isHtmlEnabled: boolean
  isGitlabCompatibilityEnabled: boolean
  sequenceTheme: 'hand' | 'simple'
  plantumlServer: string
  pandocPath: string
  exportReferenceDocx: string
  numberHeadings: boolean
  numberEquations: boolean
  theme: string
  followSystemTheme: boolean
  lightModeTheme: string
  restoreLayoutState: boolean
  darkModeTheme: string
  customCss: string
  spellcheckerEnabled: boolean
  spellcheckerNoUnderline: boolean
  spellcheckerLanguage: string
  imageInsertAction: 'upload' | 'folder' | 'path'
  imagePreferRelativeDirectory: boolean
  imageRelativeDirectoryBase: 'file' | 'folder'
  imageRelativeDirectoryName: string
  sideBarVisibility: boolean
  tabBarVisibility: boolean
  sourceCodeModeEnabled: boolean
  openedFilesInSidebar: boolean
  searchExclusions: string[]
  searchMaxFileSize: string
  searchIncludeHidden: boolean
  searchNoIgnore: boolean
  searchFollowSymlinks: boolean
  showToolbar: boolean
  askToBeDefaultMarkdownApp: boolean
  reviewInitials: string
  watcherUsePolling: boolean
  /** Glob patterns; the one key that the schema leaves unchecked. */
  treePathExcludePatterns: string[]
}

export interface PreferenceEntry {
  /** "Group--Label", with "--internal" at the end when the settings search leaves it out. */
  description: string
  type?: 'boolean' | 'number' | 'string' | 'array'
  /** Members match by kind too: 2, not "2". */
  enum?: Array<string | number>
  minimum?: number
  maximum?: number
  pattern?: string
  items?: { type: 'string' }
  default?: boolean | number | string | string[]
}

export const preferenceSchema = schema as Record<Exclude<keyof Preferences, 'treePathExcludePatterns'>, PreferenceEntry>
