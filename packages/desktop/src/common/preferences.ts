/**
 * The preferences: one row for each, of which its type follows. What holds until the user chooses otherwise stands in
 * `static/preference.json`, which is shipped as a file so that whoever installs the application can give others.
 */
import shipped from '../../static/preference.json'
import encodings from './data/encodings.json'

export const PREFERENCES_FILE_NAME = 'preferences'

/** What a value must satisfy. */
export interface PreferenceEntry {
  /**
   * Left out where `enum` is given; a row with neither, such as `treePathExcludePatterns`, is
   * typed `string[]` by `ValueOf`.
   */
  type?: 'boolean' | 'number' | 'string' | 'array'
  /** Members match by kind too: 2, not "2". */
  enum?: ReadonlyArray<string | number>
  /**
   * Bounds do not reach the derived type: `fontSize` is a plain `number` to the compiler, so 40
   * compiles although the row ends at 32.
   */
  minimum?: number
  maximum?: number
  /**
   * Source text of a regular expression, so backslashes are doubled. Each pattern brings its own
   * anchors: that of `editorLineWidth` matches "" and "80ch", but not "80em".
   */
  pattern?: string
  items?: { type: 'string' }
}

/**
 * Without `as const` the kind would widen to `string`, which neither `PreferenceEntry` nor
 * `ValueOf` could tell from another kind.
 */
const BOOLEAN = { type: 'boolean' } as const
const TEXT = { type: 'string' } as const
/**
 * Neither empty nor with white space at either end: "Fira Code" and "A" match, " Arial" does not.
 */
const FONT_NAME = '^\\S(?:[\\s\\S]*\\S)?$'

/**
 * `as const` keeps the members of each `enum` as literals for `ValueOf`, while `satisfies` checks
 * the rows without widening them. Members that come from a JSON file, as for `defaultEncoding`,
 * are not literals, so there the compiler does not know the single choices.
 */
const table = {
  autoSave: BOOLEAN,
  autoSaveDelay: { type: 'number', minimum: 1000 },
  titleBarStyle: { enum: ['custom', 'native'] },
  openFilesInNewWindow: BOOLEAN,
  openFolderInNewWindow: BOOLEAN,
  zoom: { type: 'number', minimum: 0.5, maximum: 2 },
  hideScrollbar: BOOLEAN,
  wordWrapInToc: BOOLEAN,
  fileSortBy: { enum: ['modified', 'created', 'title'] },
  fileSortOrder: { enum: ['asc', 'desc'] },
  lastOpenedFolder: TEXT,
  startUpAction: { enum: ['folder', 'openLastFolder', 'blank', 'restoreAll'] },
  defaultDirectoryToOpen: TEXT,
  language: TEXT,
  editorFontFamily: { type: 'string', pattern: FONT_NAME },
  fontSize: { type: 'number', minimum: 12, maximum: 32 },
  lineHeight: { type: 'number', minimum: 1.2, maximum: 2 },
  wrapCodeBlocks: BOOLEAN,
  editorLineWidth: { type: 'string', pattern: '^(?:$|[0-9]+(?:ch|px|%)$)' },
  codeFontSize: { type: 'number', minimum: 12, maximum: 28 },
  codeFontFamily: { type: 'string', pattern: FONT_NAME },
  codeBlockLineNumbers: BOOLEAN,
  trimUnnecessaryCodeBlockEmptyLines: BOOLEAN,
  autoPairBracket: BOOLEAN,
  autoPairMarkdownSyntax: BOOLEAN,
  autoPairQuote: BOOLEAN,
  endOfLine: { enum: ['default', 'lf', 'crlf'] },
  defaultEncoding: { enum: encodings.preferenceOrder },
  autoGuessEncoding: BOOLEAN,
  trimTrailingNewline: { enum: [0, 1, 2, 3] },
  textDirection: { enum: ['ltr', 'rtl'] },
  hideQuickInsertHint: BOOLEAN,
  hideLinkPopup: BOOLEAN,
  autoCheck: BOOLEAN,
  autoNormalizeLineEndings: BOOLEAN,
  preferLooseListItem: BOOLEAN,
  bulletListMarker: { enum: ['-', '*', '+'] },
  orderListDelimiter: { enum: ['.', ')'] },
  preferHeadingStyle: { enum: ['atx', 'setext'] },
  tabSize: { type: 'number' },
  listIndentation: { enum: ['dfm', 'tab', 1, 2, 3, 4] },
  frontmatterType: { enum: ['-', '+', ';', '{'] },
  superSubScript: BOOLEAN,
  footnote: BOOLEAN,
  isHtmlEnabled: BOOLEAN,
  isGitlabCompatibilityEnabled: BOOLEAN,
  sequenceTheme: { enum: ['hand', 'simple'] },
  plantumlServer: { type: 'string', pattern: '^(https?://|$)' },
  pandocPath: TEXT,
  exportReferenceDocx: TEXT,
  numberHeadings: BOOLEAN,
  numberEquations: BOOLEAN,
  theme: TEXT,
  followSystemTheme: BOOLEAN,
  lightModeTheme: TEXT,
  restoreLayoutState: BOOLEAN,
  darkModeTheme: TEXT,
  customCss: TEXT,
  spellcheckerEnabled: BOOLEAN,
  spellcheckerNoUnderline: BOOLEAN,
  spellcheckerLanguage: { type: 'string', pattern: '^[a-z]{2,3}(?:[-](?:[0-9]|[a-zA-Z]){2,}){0,2}$' },
  imageInsertAction: { enum: ['upload', 'folder', 'path'] },
  imagePreferRelativeDirectory: BOOLEAN,
  imageRelativeDirectoryBase: { enum: ['file', 'folder'] },
  imageRelativeDirectoryName: TEXT,
  sideBarVisibility: BOOLEAN,
  tabBarVisibility: BOOLEAN,
  sourceCodeModeEnabled: BOOLEAN,
  openedFilesInSidebar: BOOLEAN,
  searchExclusions: { type: 'array', items: { type: 'string' } },
  searchMaxFileSize: { type: 'string', pattern: '^(?:$|[0-9]+(?:K|M|G)?$)' },
  searchIncludeHidden: BOOLEAN,
  searchNoIgnore: BOOLEAN,
  searchFollowSymlinks: BOOLEAN,
  showToolbar: BOOLEAN,
  askToBeDefaultMarkdownApp: BOOLEAN,
  reviewInitials: { type: 'string', pattern: '^(?:|[A-Z]{1,4})$' },
  watcherUsePolling: BOOLEAN,
  /** Glob patterns, which nobody checks. */
  treePathExcludePatterns: {},
} as const satisfies Record<string, PreferenceEntry>

type Row = typeof table
/**
 * The order matters: `enum` is asked first, so `trimTrailingNewline` becomes `0 | 1 | 2 | 3`.
 * Whatever matches no branch ends as `string[]`, so a row of a new kind needs a branch of its own.
 */
type ValueOf<Entry> = Entry extends { enum: ReadonlyArray<infer Member> }
  ? Member
  : Entry extends { type: 'boolean' }
    ? boolean
    : Entry extends { type: 'number' }
      ? number
      : Entry extends { type: 'string' }
        ? string
        : string[]

/**
 * `as const` made the rows readonly, and a mapped type would inherit that; `-readonly` lets values
 * be assigned.
 */
export type Preferences = { -readonly [Name in keyof Row]: ValueOf<Row[Name]> }

/**
 * The same object under a wider type: `minimum` or `pattern` can be read from any row, even one
 * that has none.
 */
export const preferenceSchema: Readonly<Record<keyof Preferences, PreferenceEntry>> = table

/** A value of a JSON file is any of its kind to the compiler. */
type Kind<Value> = Value extends string ? string : Value extends number ? number : Value
/**
 * A preference that the file lacks, or one of the wrong kind, stops the compilation. A wrong
 * choice does not: any string passes for `theme` and `endOfLine` alike, and the cast then takes it
 * for a valid member.
 */
export const DEFAULT_PREFERENCES = shipped satisfies {
  [Name in keyof Preferences]: Kind<Preferences[Name]>
} as Preferences
