/**
 * What the engine's rooms share: the document state, its operations, carets and selections, inline
 * tokens and options. Plain data, which knows nothing of the parts that use it.
 */
import type { JSONOp } from 'ot-json1'

// ---------------------------------------------------------------------------------------------
// Document state

export type ListMarker = '-' | '+' | '*'
export type TableAlign = 'none' | 'left' | 'center' | 'right'
export type DiagramType = 'mermaid' | 'vega-lite' | 'plantuml' | 'flowchart' | 'sequence'

export interface IParagraphState {
  name: 'paragraph'
  text: string
}
/** `text` is the whole line, its "#" marker included. */
export interface IAtxHeadingState {
  name: 'atx-heading'
  text: string
  meta: { level: number }
}
/** `text` lacks the underline, which stands in `meta`. */
export interface ISetextHeadingState {
  name: 'setext-heading'
  text: string
  meta: { level: number; underline: string }
}
export interface IThematicBreakState {
  name: 'thematic-break'
  text: string
}
export interface ICodeBlockState {
  name: 'code-block'
  text: string
  /** `lang` is the whole info string; `fenceLength` exists only above 3. */
  meta: { type: 'fenced' | 'indented'; lang: string; fenceLength?: number }
}
export interface IHtmlBlockState {
  name: 'html-block'
  text: string
}
export interface IMathBlockState {
  name: 'math-block'
  text: string
  /**
   * `opening` and `closing` are what stands around the formula in place of "$$" on lines of their own: a formula may
   * begin and end beside its dollars, and have a label behind them.
   */
  meta: { mathStyle: '' | 'gitlab'; opening?: string; closing?: string }
}
export interface IDiagramState {
  name: 'diagram'
  text: string
  meta: { type: DiagramType; lang: 'json' | 'yaml' }
}
export interface IFrontmatterState {
  name: 'frontmatter'
  text: string
  meta: { lang: 'yaml' | 'toml' | 'json'; style: '-' | '+' | ';' | '{' }
}
export interface ITableCellState {
  name: 'table.cell'
  text: string
  meta: { align: TableAlign }
}

export interface IBlockQuoteState {
  name: 'block-quote'
  children: IBlockState[]
}
export interface IBulletListState {
  name: 'bullet-list'
  meta: { marker: ListMarker; loose: boolean }
  children: IListItemState[]
}
export interface IOrderListState {
  name: 'order-list'
  /** Some write "1." before each item, so that a new one changes no other line. */
  meta: { start: number; delimiter: '.' | ')'; loose: boolean; repeatsNumber?: true }
  children: IListItemState[]
}
export interface ITaskListState {
  name: 'task-list'
  meta: { marker: ListMarker; loose: boolean }
  children: ITaskListItemState[]
}
export interface IListItemState {
  name: 'list-item'
  children: IBlockState[]
}
export interface ITaskListItemState {
  name: 'task-list-item'
  meta: { checked: boolean }
  children: IBlockState[]
}
export interface ITableState {
  name: 'table'
  children: ITableRowState[]
}
export interface ITableRowState {
  name: 'table.row'
  children: ITableCellState[]
}
export interface IFootnoteState {
  name: 'footnote'
  meta: { identifier: string }
  children: IBlockState[]
}

export type ILeafState =
  | IParagraphState
  | IAtxHeadingState
  | ISetextHeadingState
  | IThematicBreakState
  | ICodeBlockState
  | IHtmlBlockState
  | IMathBlockState
  | IDiagramState
  | IFrontmatterState
  | ITableCellState

export type IContainerState =
  | IBlockQuoteState
  | IBulletListState
  | IOrderListState
  | ITaskListState
  | IListItemState
  | ITaskListItemState
  | ITableState
  | ITableRowState
  | IFootnoteState

export type IBlockState = ILeafState | IContainerState

/** The address of a block, a text or a meta value: offsets in lists and string keys. */
export type JSONPath = Array<string | number>

/** An operation exactly as the transform library publishes it. Null is "no change". */
export type IStateOperation = JSONOp
/** Retain (code points), insert, delete: the library's Unicode text subtype. */
export type ITextOperation = Array<number | string | { d: string | number }>

export type ChangeSource = 'user' | 'api'

/** `prevDoc` and `doc` are copies, made when they are first read: not at every key in a long document. */
export interface IJsonChange {
  readonly op: IStateOperation
  readonly source: ChangeSource
  readonly prevDoc: IBlockState[]
  readonly doc: IBlockState[]
  /** The same two states, shared with the engine: for reading only. */
  readonly prevState: readonly IBlockState[]
  readonly state: readonly IBlockState[]
}

// ---------------------------------------------------------------------------------------------
// Carets, selections, undo

export interface ICaretOffset {
  offset: number
}

export enum SelectionDirection {
  NONE = 'none',
  FORWARD = 'forward',
  BACKWARD = 'backward',
}
export enum SelectionCaretType {
  NONE = 'None',
  CARET = 'Caret',
  RANGE = 'Range',
}
export enum SelectionType {
  TEXT = 'text',
  TABLE = 'table',
  IMAGE = 'image',
}

/** A selection as an undo step keeps it: valid without live blocks. */
export interface IHistorySelection {
  anchor: ICaretOffset & { path: JSONPath }
  focus: ICaretOffset & { path: JSONPath }
  isCollapsed: boolean
  isSelectionInSameBlock: boolean
  direction: SelectionDirection
  type: SelectionCaretType
}

export interface ILineColumn {
  line: number
  ch: number
}
/** A place that somebody looks at, and where the top of its line stands on the screen. */
export interface ILineInSight extends ILineColumn {
  top: number
}
/** A caret in the document's Markdown text; the anchor may lie after the focus. */
export interface IIndexCursor {
  anchor: ILineColumn
  focus: ILineColumn
}

// ---------------------------------------------------------------------------------------------
// Inline syntax

export interface IRange {
  start: number
  end: number
}
export interface IHighlight extends IRange {
  active: boolean
}

export type CriticKind = 'addition' | 'deletion' | 'substitution' | 'comment' | 'highlight'

/** What every inline token has. Ranges are absolute in the block's text, for nested tokens too. */
interface ITokenBase {
  raw: string
  range: IRange
  /** The list that holds the token. */
  parent: IInlineToken[]
  highlights?: IHighlight[]
}
interface IBacklashes {
  first: string
  second: string
}

export interface ITextToken extends ITokenBase {
  type: 'text'
  content: string
}
export interface IBeginToken extends ITokenBase {
  type: 'header' | 'hr' | 'code_fence' | 'multiple_math'
  marker: string
  content: string
  backlash: string
}
export interface IReferenceDefinitionToken extends ITokenBase {
  type: 'reference_definition'
  leftBracket: string
  label: string
  backlash: string
  rightBracket: string
  leftHrefMarker: string
  href: string
  rightHrefMarker: string
  /** Absent when nothing follows the address. */
  leftTitleSpace?: string
  titleMarker: string
  title: string
  rightTitleSpace: string
}
interface IBacklashToken extends ITokenBase {
  type: 'backlash'
  marker: string
  content: string
}
export interface ICriticToken extends ITokenBase {
  type: 'critic'
  kind: CriticKind
  openMarker: string
  closeMarker: string
  content: string
  children: IInlineToken[]
  separator?: string
  newContent?: string
  newChildren?: IInlineToken[]
}
export interface IEmphasisToken extends ITokenBase {
  type: 'strong' | 'em' | 'del'
  marker: string
  children: IInlineToken[]
  backlash: string
}
export interface IInlineCodeToken extends ITokenBase {
  type: 'inline_code'
  marker: string
  content: string
}
export interface IEmojiToken extends ITokenBase {
  type: 'emoji'
  marker: string
  content: string
}
export interface IInlineMathToken extends ITokenBase {
  type: 'inline_math'
  marker: string
  content: string
  backlash: string
}
export interface ISuperSubToken extends ITokenBase {
  type: 'super_sub_script'
  marker: string
  content: string
}
export interface IFootnoteIdentifierToken extends ITokenBase {
  type: 'footnote_identifier'
  /** Whether the document has such a note. "[^a-z]" may be no reference at all. */
  hasNote: boolean
  marker: string
  content: string
}
export interface IImageToken extends ITokenBase {
  type: 'image'
  marker: string
  alt: string
  srcAndTitle: string
  src: string
  title: string
  attrs: { src: string; title: string; alt: string }
  backlash: IBacklashes
}
export interface ILinkToken extends ITokenBase {
  type: 'link'
  marker: string
  anchor: string
  hrefAndTitle: string
  href: string
  title: string
  children: IInlineToken[]
  backlash: IBacklashes
}
export interface IReferenceLinkToken extends ITokenBase {
  type: 'reference_link'
  anchor: string
  label: string
  isFullLink: boolean
  children: IInlineToken[]
  backlash: IBacklashes
}
export interface IReferenceImageToken extends ITokenBase {
  type: 'reference_image'
  alt: string
  label: string
  isFullLink: boolean
  backlash: IBacklashes
}
export interface IHtmlEscapeToken extends ITokenBase {
  type: 'html_escape'
  escapeCharacter: string
}
export interface IAutoLinkExtensionToken extends ITokenBase {
  type: 'auto_link_extension'
  www?: string
  url?: string
  email?: string
  linkType: 'www' | 'url' | 'email'
}
export interface IAutoLinkToken extends ITokenBase {
  type: 'auto_link'
  href?: string
  email?: string
  isLink: boolean
  marker: string
}
export interface IHtmlTagToken extends ITokenBase {
  type: 'html_tag'
  /** The tag name as written; "<!---->" for a comment. */
  tag: string
  openTag: string
  closeTag?: string
  attrs: Record<string, string>
  content?: string
  children?: IInlineToken[]
}
export interface ISoftLineBreakToken extends ITokenBase {
  type: 'soft_line_break'
  lineBreak: string
  isAtEnd: boolean
}
export interface IHardLineBreakToken extends ITokenBase {
  type: 'hard_line_break'
  spaces: string
  lineBreak: string
  isAtEnd: boolean
}
export interface ITailHeaderToken extends ITokenBase {
  type: 'tail_header'
  marker: string
}

export type IInlineToken =
  | ITextToken
  | IBeginToken
  | IReferenceDefinitionToken
  | IBacklashToken
  | ICriticToken
  | IEmphasisToken
  | IInlineCodeToken
  | IEmojiToken
  | IInlineMathToken
  | ISuperSubToken
  | IFootnoteIdentifierToken
  | IImageToken
  | ILinkToken
  | IReferenceLinkToken
  | IReferenceImageToken
  | IHtmlEscapeToken
  | IAutoLinkExtensionToken
  | IAutoLinkToken
  | IHtmlTagToken
  | ISoftLineBreakToken
  | IHardLineBreakToken
  | ITailHeaderToken

/** An inline image in the live document: its token (range in the content's text) and its element's id. */
export interface IImageInfo {
  token: IImageToken | IHtmlTagToken
  imageId: string
}

export interface ICriticMark {
  kind: CriticKind
  initials: string | null
  note: string
  content: string
  newContent: string | null
  start: number
  end: number
  index: number
}

// ---------------------------------------------------------------------------------------------
// Table of contents

export interface ITocEntry {
  content: string
  lvl: number
  slug: string
  githubSlug: string
}

// ---------------------------------------------------------------------------------------------
// Options, language, floating tools

export interface ILocale {
  name: string
  resource: Record<string, string>
}

export interface IImageSource {
  src: string
  alt: string
  title: string
}

/** The options that have a default (one table: `VORNA_DEFAULT_OPTIONS`). */
export interface IVornaDefaults {
  fontSize: number
  lineHeight: number
  focusMode: boolean
  markdown: string
  trimUnnecessaryCodeBlockEmptyLines: boolean
  /** Lists made by typing or by commands are loose. */
  preferLooseListItem: boolean
  autoPairBracket: boolean
  autoPairMarkdownSyntax: boolean
  autoPairQuote: boolean
  bulletListMarker: ListMarker
  orderListDelimiter: '.' | ')'
  tabSize: number
  codeBlockLineNumbers: boolean
  wrapCodeBlocks: boolean
  listIndentation: number | 'dfm' | 'tab'
  /** Style of the front matter that the engine inserts: "+" is TOML, ";" and "{" are JSON. */
  frontmatterType: '-' | '+' | ';' | '{'
  mermaidTheme: string
  vegaTheme: string
  /** Empty: no server is asked. */
  plantumlServer: string
  sequenceTheme: 'hand' | 'simple'
  hideQuickInsertHint: boolean
  hideLinkPopup: boolean
  /** Ticking a task ticks those below it, and the one above once all are done. */
  autoCheck: boolean
  spellcheckEnabled: boolean
  spellcheckHideMarks: boolean
  frontMatter: boolean
  superSubScript: boolean
  footnote: boolean
  math: boolean
  /** "math" fences are formulas. */
  isGitlabCompatibilityEnabled: boolean
  autoMoveCheckedToEnd: boolean
  /** HTML blocks are shown as text. */
  disableHtml: boolean
  locale: ILocale
}

export interface IVornaOptions extends IVornaDefaults {
  json?: IBlockState[]
  editorFontFamily?: string
  codeFontSize?: number
  codeFontFamily?: string
  /** Stores a pasted, dropped or chosen picture; an empty answer keeps the given source. */
  imageAction?: (image: IImageSource, documentId?: string) => Promise<string>
  /** Of the document that the editor holds now, for a host that shows several in turn. */
  documentId?: () => string
  clipboardFilePath?: () => Promise<string>
  clipboardText?: () => string | Promise<string>
  getPathForFile?: (file: File) => string
  /** The user's own keys for a command, as people read them. Without it the tools show and obey the engine's. */
  shortcutOf?: (command: string) => string
}

/** What a copy writes. Every copy and cut of the platform is a normal one. */
export enum CopyType {
  NORMAL = 'normal',
  COPY_AS_MARKDOWN = 'copyAsMarkdown',
  COPY_AS_HTML = 'copyAsHtml',
  COPY_AS_RICH = 'copyAsRich',
  COPY_CODE_CONTENT = 'copyCodeContent',
}
export enum PasteType {
  NORMAL = 'normal',
  PASTE_AS_PLAIN_TEXT = 'pasteAsPlainText',
}

export interface IUiPluginInstance {
  destroy?(): void
}

/** A picture or a folder that the host offers for a path that is being typed. */
export interface IImagePath {
  file: string
  type: string
  iconClass?: string
  /** What takes the place of the last part of the path. */
  text: string
}

/** What a floating tool is placed against. */
export interface IFloatReference {
  getBoundingClientRect(): DOMRect
  width?: number
  height?: number
  clientWidth?: number
  clientHeight?: number
  contextElement?: Element
}

// ---------------------------------------------------------------------------------------------
// Engine events

export type SuggestBlockedReason =
  | 'split-paragraph'
  | 'join-paragraph'
  | 'structure'
  | 'cut'
  | 'paste'
  | 'drop'
  | 'cross-paragraph'
  | 'not-text'
  | 'locked-mark'
  | 'crosses-mark'
