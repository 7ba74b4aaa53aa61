/**
 * Every message that crosses between the main process and a page: one typed table that both sides
 * read names, payloads and answers from.
 */
import type {
  ApplicationMenuState,
  BufferedState,
  DrawnPicture,
  EditorBootstrapConfig,
  ExportRequest,
  ExportType,
  ImagePathItem,
  Keybindings,
  KeyboardLayoutInfo,
  LineEnding,
  LinkClickRequest,
  Move,
  NotificationOptions,
  PathnameChange,
  PopupMenuItem,
  RawDocument,
  SaveArguments,
  SaveRequest,
  SearchFileResult,
  SearchRequest,
  SelectionFormatState,
  SentBufferedState,
  TabOptions,
  UploadRequest,
  ViewLayout,
  ViewMode,
  WantedDocuments,
  WatcherChange,
} from './records'

type Position = { x: number; y: number }
type Settings = Record<string, unknown>

/** Page to main process, one way: the arguments. */
export interface SendChannels {
  'ov::rg::cancel': [searchId: string]
  'ov::shell::show-item': [path: string]
  'ov::clipboard::write-text': [text: string]
  'ov::win::minimize': []
  'ov::win::close': []
  'ov::win::toggle-fullscreen': []
  'ov::menu::popup': [items: PopupMenuItem[], position: Position]
  'ov::close-window': []
  'ov::open-file': [path: string, options: TabOptions]
  'ov::window-tab-closed': [path: string]
  /** With the path that the document had until now. */
  'ov::window-add-file-path': [path: string, oldPath: string]
  'ov::folder-unfolded': [path: string]
  'ov::window-toggle-always-on-top': []
  'ov::response-file-save': SaveArguments
  'ov::response-file-save-as': SaveArguments
  'ov::save-tabs': [documents: SaveRequest[]]
  'ov::save-and-close-tabs': [documents: SaveRequest[]]
  'ov::close-window-confirm': [documents: SaveRequest[]]
  'ov::move-followed': [move: Move]
  'ov::rename': [request: { id: string; pathname: string; newPathname: string; currentFile?: unknown }]
  'ov::response-file-move-to': [request: { id: string; pathname: string }]
  'ov::window::drop': [paths: string[]]
  'ov::ask-for-open-project-in-sidebar': []
  'ov::format-link-click': [request: LinkClickRequest]
  'ov::cmd-open-file': []
  'ov::cmd-open-folder': []
  'ov::cmd-new-editor-window': []
  'ov::cmd-import-file': []
  'ov::response-export': [request: ExportRequest]
  'ov::response-print': []
  /** Null for one that cannot be drawn. */
  'ov::picture-drawn': [answer: { id: string; picture: DrawnPicture | null }]
  'ov::ask-for-user-preference': []
  'ov::set-user-preference': [settings: Settings]
  'ov::cmd-toggle-autosave': []
  'ov::ask-for-pandoc-path': [path?: string]
  'ov::ask-for-export-reference-docx': [path?: string]
  'ov::create-export-reference-docx': []
  'ov::ask-for-user-data': []
  'ov::set-user-data': [data: Settings]
  'ov::ask-for-modify-image-folder-path': [path?: string]
  'ov::request-keybindings': []
  /** All that the user has chosen, while some of it is not saved; else null. */
  'ov::keybindings-recorded': [bindings: Map<string, string> | null]
  'ov::keybinding-debug-dump-keyboard-info': []
  'ov::update-line-ending-menu': [windowId: number, lineEnding: LineEnding]
  'ov::update-format-menu': [windowId: number, formats: SelectionFormatState]
  'ov::editor-selection-changed': [windowId: number, state: ApplicationMenuState]
  'ov::view-layout-changed': [
    windowId: number,
    change: Partial<Record<'showSideBar' | 'showTabBar' | ViewMode, boolean>>,
  ]
  'ov::set-editor-format-menus-enabled': [windowId: number, enabled: boolean]
  'ov::check-for-update': []
  /** The marked word that the next context menu is for; "" when it is for none. */
  'ov::spellchecker-choose-word': [word: string]
  'ov::NEED_UPDATE': [answer: { needUpdate: boolean }]
  'ov::get-current-language': []
  'ov::app-try-quit': []
  'ov::open-file-by-window-id': [windowId: number, path: string]
  'ov::select-default-directory-to-open': []
  'ov::open-setting-window': []
  'ov::make-screenshot': []
  'ov::handle-renderer-error': [error: { message: string; name: string; stack: string }]
}

/** Those that carry nothing. */
export type PlainRequest = {
  [Channel in keyof SendChannels]: SendChannels[Channel] extends [] ? Channel : never
}[keyof SendChannels]

/** Page to main process and back: arguments and answer. */
export interface InvokeChannels {
  'ov::paths::is-image': [args: [path: string], answer: boolean]
  'ov::fs::is-file': [args: [path: string], answer: boolean]
  'ov::fs::is-directory': [args: [path: string], answer: boolean]
  'ov::fs::copy': [args: [source: string, target: string], answer: void]
  'ov::fs::ensure-dir': [args: [path: string], answer: void]
  'ov::fs::output-file': [args: [path: string, data: string | Uint8Array], answer: void]
  'ov::fs::move': [args: [source: string, target: string], answer: void]
  'ov::fs::write-file': [args: [path: string, data: string | Uint8Array], answer: void]
  'ov::fs::read-file': [args: [path: string, encoding?: string], answer: string | Uint8Array]
  'ov::fs::path-exists': [args: [path: string], answer: boolean]
  'ov::fs::unlink': [args: [path: string], answer: void]
  'ov::fs::readdir': [args: [path: string], answer: string[]]
  'ov::fs::is-executable': [args: [path: string], answer: boolean]
  'ov::rg::start': [args: [request: SearchRequest], answer: boolean]
  'ov::uploader::upload': [args: [request: UploadRequest], answer: string]
  'ov::fonts::list': [args: [], answer: string[]]
  'ov::cmd::exists': [args: [command: string], answer: boolean]
  'ov::i18n::load': [args: [language: string], answer: Record<string, unknown> | null]
  'ov::shell::open-external': [args: [url: string], answer: boolean]
  'ov::shell::open-path': [args: [path: string], answer: string]
  'ov::clipboard::read-text': [args: [], answer: string]
  'ov::clipboard::guess-file-path': [args: [], answer: string]
  'ov::ask-for-image-path': [args: [], answer: string]
  'ov::ask-for-image-auto-path': [args: [pathname: string, src: string], answer: ImagePathItem[]]
  'update-buffer-state': [args: [state: SentBufferedState], answer: boolean]
  'ov::keybinding-get-pref-keybindings': [
    args: [],
    answer: { defaultKeybindings: Map<string, string>; userKeybindings: Map<string, string> },
  ]
  'ov::keybinding-save-user-keybindings': [args: [bindings: Map<string, string>], answer: boolean]
  'ov::keybinding-get-keyboard-info': [args: [], answer: KeyboardLayoutInfo]
  'ov::fs-trash-item': [args: [path: string], answer: void]
  /** The documents in a folder and below it, or the one at the path. */
  'ov::list-documents': [args: [path: string, wanted?: WantedDocuments], answer: string[]]
  'ov::read-document': [args: [pathname: string], answer: string]
  /** Of servers, for paper. An address for each that holds the picture itself, or none. */
  'ov::read-pictures': [args: [addresses: string[]], answer: string[]]
  /** Fails when the file does not hold the text `before` any more. */
  'ov::change-document': [args: [pathname: string, before: string, after: string], answer: void]
  'ov::default-app-status': [args: [], answer: { support: 'none' | 'set' | 'settings'; isDefault: boolean | null }]
  'ov::default-app-set': [args: [], answer: boolean | null]
  /** The misspelled ones of the words. */
  'ov::spellchecker-check-words': [args: [words: string[]], answer: string[]]
  /** The language that the window's checker looks words up in, or "" while it does not. */
  'ov::spellchecker-get-language': [args: [], answer: string]
  'ov::spellchecker-remove-word': [args: [word: string], answer: boolean]
  'ov::spellchecker-switch-language': [args: [language: string], answer: void]
  'ov::spellchecker-get-available-dictionaries': [args: [], answer: string[]]
  'ov::spellchecker-get-custom-dictionary-words': [args: [], answer: string[]]
}

/** The page stops until the answer is there. */
export interface SyncChannels {
  'ov::paths::is-same-sync': [args: [a: string, b: string], answer: boolean]
}

export type EditAction =
  | 'undo'
  | 'redo'
  | 'copyAsRich'
  | 'copyAsHtml'
  | 'pasteAsPlainText'
  | 'selectAll'
  | 'duplicate'
  | 'createParagraph'
  | 'deleteParagraph'
  | 'find'
  | 'findNext'
  | 'findPrev'
  | 'replace'
  | 'findInFolder'
export type ReviewAction =
  'toggle-suggest' | 'accept-change' | 'reject-change' | 'accept-all' | 'reject-all' | 'delete-comments' | 'finalize'

/** Main process to a page: the arguments. */
export interface PushChannels {
  'ov::rg::progress': [{ searchId: string; num: number }]
  'ov::rg::match': [{ searchId: string; payload: SearchFileResult | string }]
  'ov::rg::done': [{ searchId: string }]
  'ov::rg::error': [{ searchId: string; error: string }]
  'ov::rg::cancelled': [{ searchId: string }]
  'ov::menu::click': [{ windowId: number; id: string }]
  'ov::menu::closed': [{ windowId: number }]
  'ov::bootstrap-editor': [config: EditorBootstrapConfig]
  /** All that the window was opened for. */
  'ov::content-shown': []
  'ov::open-new-tab': [document: RawDocument, options: TabOptions, selected: boolean]
  'ov::new-untitled-tab': [selected?: boolean, markdown?: string]
  'ov::switch-tab-by-file_path': [path: string, anchor?: string]
  'ov::open-directory': [path: string]
  'ov::load-state': [state: BufferedState]
  /** The application ended before all documents led to the moved files. */
  'ov::follow-move': [move: Move]
  'ov::ask-for-close': []
  'ov::window-zoom': [factor: number]
  'ov::tab-saved': [id: string]
  'ov::set-pathname': [change: PathnameChange]
  'ov::tab-save-overtaken': [id: string]
  'ov::tab-save-failure': [id: string, message: string, isCharacterMissing?: boolean]
  'ov::force-close-tabs-by-id': [ids: string[]]
  'ov::show-asked-tab': [id: string]
  'ov::export-success': [{ type: ExportType; filePath: string }]
  'ov::print-service-clearup': []
  'ov::draw-picture': [request: { id: string; address: string }]
  'ov::update-file': [change: WatcherChange]
  'ov::update-object-tree': WatcherChange[]
  'ov::user-preference': [settings: Settings]
  'ov::keybindings-response': [bindings: Keybindings]
  /** A menu's command for the text follows: it means the document also while a field has the focus. */
  'ov::text-command-chosen': []
  'ov::editor-edit-action': [action: EditAction]
  'ov::editor-format-action': [{ type: string }]
  'ov::editor-paragraph-action': [{ type: string }]
  'ov::editor-review-action': [{ action: ReviewAction }]
  'ov::editor-ask-file-save': []
  'ov::editor-ask-file-save-as': []
  'ov::editor-close-tab': []
  'ov::editor-move-file': []
  'ov::editor-rename-file': []
  'ov::tabs-cycle-left': []
  'ov::tabs-cycle-right': []
  'ov::switch-tab-by-index': [index: number]
  'ov::set-line-ending': [lineEnding: LineEnding]
  'ov::toggle-view-mode-entry': [mode: ViewMode]
  'ov::toggle-view-layout-entry': [entry: 'showSideBar' | 'showTabBar']
  'ov::set-view-layout': [layout: ViewLayout]
  /** Alone, or with the list of files. */
  'ov::show-command-palette': [list?: 'files']
  'ov::show-export-dialog': [type: ExportType | 'print']
  'ov::about-dialog': []
  'ov::invalidate-image-cache': []
  'ov::UPDATE_ERROR': [message: string]
  'ov::UPDATE_AVAILABLE': [message: string]
  'ov::UPDATE_NOT_AVAILABLE': [message: string]
  'ov::UPDATE_DOWNLOADED': [message: string]
  'ov::current-language': [language: string]
  'language-changed': [language: string]
  'settings::change-tab': [category?: string]
  'ov::screenshot-captured': [path: string]
  /** Its language, its state or the custom dictionary: what was looked up before may be wrong. */
  'ov::spellchecker-changed': []
  'ov::spelling-show-switch-language': []
  'ov::spelling-replace-misspelling': [{ word: string; replacement: string }]
  'ov::cm-insert-paragraph': [location: 'before' | 'after']
  'ov::show-notification': [options: NotificationOptions]
}
