/**
 * Every command of the application: what its keys are, where the menus name it, and what it tells the page. Those that
 * tell it nothing act in the main process. The palette offers all that a page can do or ask for. Palette and list of
 * shortcuts call a command by the text of its id: that of "edit.find-next" is `commands.edit.findNext`.
 */
import type { EditAction, PlainRequest, PushChannels, ReviewAction } from './channels'

/** The arguments stand behind the channel. */
export type PageMessage = { [Channel in keyof PushChannels]: [Channel, ...PushChannels[Channel]] }[keyof PushChannels]

/**
 * One row of the table. All fields are optional, because rows differ widely: "ov.hide" has only
 * keys and a menu text, "file.toggle-auto-save" only a request, and "paragraph.reset-paragraph"
 * neither keys nor a menu text. The table is checked against this type with `satisfies`, so a
 * wrong channel or a misspelt field in a row does not compile, while the exact ids and fields of
 * each row stay known to the types derived from it.
 */
interface Command {
  /** On macOS, on Linux, and elsewhere where that differs. Without this the user cannot give it keys either. */
  keys?: readonly [mac: string, linux: string, others?: string]
  /** Its text in the menus, below `menu`. */
  menu?: string
  /** Begins a group in the menu of paragraphs, which has all commands of its kind. */
  opens?: 'group'
  /** What the page reports when the menu's item is checked. */
  mark?: string
  /** Its item works only while a document is there, or while one is shown with its formats. */
  needs?: 'document' | 'text'
  /**
   * A list, because one command may need several messages: "file.new-tab" first opens the tab and
   * then has the tab bar shown. Each entry is a channel followed by its arguments, in the form of
   * `PageMessage`. The mere presence of this field also sorts the command: `MainCommandId` leaves
   * out every row that has it, so giving a row its first message moves the command from the main
   * process to the page.
   */
  tells?: readonly PageMessage[]
  /** By this message a page has the main process do it. */
  asks?: PlainRequest
  /** The palette leaves it out. */
  palette?: false
}

/**
 * Not the same as a row without `keys`. Two empty texts say that the command has no keys by
 * default but can be given some, so `defaultKeys` still lists it, with ''. As the third place is
 * missing, the other systems take the empty text of Linux. `as const` keeps this a pair; a plain
 * `string[]` would not fit the type of `keys`.
 */
const NO_KEYS = ['', ''] as const

/**
 * Gives the messages alone and not a part of a row as the helpers below do, because the commands
 * for editing differ in what they need: "edit.find" wants a document, "edit.duplicate" a text, and
 * "edit.undo" states nothing. The channel carries the bare action, so `edit('undo')` becomes
 * [['ov::editor-edit-action', 'undo']]. The parameter's type lets only known actions compile.
 */
const edit = (action: EditAction): PageMessage[] => [['ov::editor-edit-action', action]]
/**
 * Gives a part of a row, to be spread into it; "paragraph.reset-paragraph" uses it as its whole
 * row. The mark is left to the row, because what a page reports is often not what it is told:
 * "paragraph.heading-1" sends 'heading 1' and is checked by 'h1', and the block of mathematics
 * sends 'mathblock' and is checked by 'multiplemath'. The type is any string to the compiler, so a
 * misspelt one is not noticed here. Without `as const`, `needs` would widen to a string and the
 * rows would not fit `Command`.
 */
const paragraph = (type: string) =>
  ({
    needs: 'text',
    tells: [['ov::editor-paragraph-action', { type }]] satisfies PageMessage[],
  }) as const
/** Its item is checked where the text has the format. */
const format = (type: string) =>
  ({
    needs: 'text',
    mark: type,
    tells: [['ov::editor-format-action', { type }]] satisfies PageMessage[],
  }) as const
/**
 * Like `paragraph`, a part of a row without a mark, but the action comes from a closed list, so an
 * unknown one does not compile. This channel wraps its action in an object where that of `edit`
 * carries the bare word; `review('finalize')` sends { action: 'finalize' }. The two forms are not
 * interchangeable, as `PushChannels` types them apart.
 */
const review = (action: ReviewAction) =>
  ({
    needs: 'text',
    tells: [['ov::editor-review-action', { action }]] satisfies PageMessage[],
  }) as const

// biome-ignore format: one row for each command
const table = {
  'ov.hide': { keys: ['Command+H', ''], menu: 'orvella.hide' },
  'ov.hide-others': { keys: ['Command+Option+H', ''], menu: 'orvella.hideOthers' },

  'file.new-window': { keys: ['Command+N', 'Ctrl+N'], menu: 'file.newWindow', asks: 'ov::cmd-new-editor-window' },
  'file.new-tab': { keys: ['Command+T', 'Ctrl+T'], menu: 'file.newTab', tells: [['ov::new-untitled-tab'], ['ov::set-view-layout', { showTabBar: true }]] },
  'file.open-file': { keys: ['Command+O', 'Ctrl+O'], menu: 'file.openFile', asks: 'ov::cmd-open-file' },
  'file.open-folder': { keys: ['Command+Shift+O', 'Ctrl+Shift+O'], menu: 'file.openFolder', asks: 'ov::cmd-open-folder' },
  'file.quick-open': { keys: ['Command+Option+P', 'Ctrl+Alt+P'], tells: [['ov::show-command-palette', 'files']], palette: false },
  'file.save': { keys: ['Command+S', 'Ctrl+S'], menu: 'file.save', needs: 'document', tells: [['ov::editor-ask-file-save']] },
  'file.save-as': { keys: ['Command+Shift+S', 'Ctrl+Shift+S'], menu: 'file.saveAs', needs: 'document', tells: [['ov::editor-ask-file-save-as']] },
  'file.move-file': { keys: NO_KEYS, menu: 'file.moveTo', needs: 'document', tells: [['ov::editor-move-file']] },
  'file.rename-file': { keys: NO_KEYS, menu: 'file.rename', needs: 'document', tells: [['ov::editor-rename-file']] },
  'file.import-file': { menu: 'file.import', asks: 'ov::cmd-import-file' },
  'file.export-file.pdf': { keys: ['Ctrl+Alt+E', 'Ctrl+Alt+E'], tells: [['ov::show-export-dialog', 'pdf']], palette: false },
  'file.print': { keys: ['Command+P', 'Ctrl+P'], menu: 'file.print', needs: 'document', tells: [['ov::show-export-dialog', 'print']] },
  'file.toggle-auto-save': { asks: 'ov::cmd-toggle-autosave' },
  'file.preferences': { keys: ['Command+,', 'Ctrl+,'], menu: 'file.preferences', asks: 'ov::open-setting-window' },
  'file.close-tab': { keys: ['Command+W', 'Ctrl+W'], menu: 'file.closeTab', needs: 'document', tells: [['ov::editor-close-tab']] },
  'file.close-window': { keys: ['Command+Shift+W', 'Ctrl+Shift+W'], menu: 'file.closeWindow', asks: 'ov::win::close' },
  'file.quit': { keys: ['Command+Q', 'Ctrl+Q'], menu: 'file.quit', asks: 'ov::app-try-quit' },
  'file.check-update': { menu: 'help.checkUpdates', asks: 'ov::check-for-update' },

  'edit.undo': { keys: ['Command+Z', 'Ctrl+Z'], menu: 'edit.undo', tells: edit('undo') },
  'edit.redo': { keys: ['Command+Shift+Z', 'Ctrl+Shift+Z'], menu: 'edit.redo', tells: edit('redo') },
  'edit.cut': { keys: ['Command+X', 'Ctrl+X'], menu: 'edit.cut' },
  'edit.copy': { keys: ['Command+C', 'Ctrl+C'], menu: 'edit.copy' },
  'edit.paste': { keys: ['Command+V', 'Ctrl+V'], menu: 'edit.paste' },
  'edit.copy-as-rich': { keys: ['Command+Shift+C', 'Ctrl+Shift+C'], menu: 'edit.copyAsRich', needs: 'text', tells: edit('copyAsRich'), palette: false },
  'edit.copy-as-html': { keys: NO_KEYS, menu: 'edit.copyAsHtml', needs: 'text', tells: edit('copyAsHtml'), palette: false },
  'edit.paste-as-plaintext': { keys: ['Command+Shift+V', 'Ctrl+Shift+V'], menu: 'edit.pasteAsPlainText', tells: edit('pasteAsPlainText'), palette: false },
  'edit.select-all': { keys: ['Command+A', 'Ctrl+A'], menu: 'edit.selectAll', tells: edit('selectAll'), palette: false },
  'edit.duplicate': { keys: ['Command+Option+D', 'Ctrl+Shift+E', 'Ctrl+Alt+D'], menu: 'edit.duplicate', needs: 'text', tells: edit('duplicate') },
  'edit.create-paragraph': { keys: ['Shift+Command+N', 'Ctrl+Shift+N'], menu: 'edit.createParagraph', needs: 'text', tells: edit('createParagraph') },
  'edit.delete-paragraph': { keys: ['Shift+Command+D', 'Ctrl+Shift+D'], menu: 'edit.deleteParagraph', needs: 'text', tells: edit('deleteParagraph') },
  'edit.find': { keys: ['Command+F', 'Ctrl+F'], menu: 'edit.find', needs: 'document', tells: edit('find') },
  'edit.find-next': { keys: ['Cmd+G', 'F3'], menu: 'edit.findNext', needs: 'document', tells: edit('findNext'), palette: false },
  'edit.find-previous': { keys: ['Cmd+Shift+G', 'Shift+F3'], menu: 'edit.findPrevious', needs: 'document', tells: edit('findPrev'), palette: false },
  'edit.replace': { keys: ['Command+Option+F', 'Ctrl+R'], menu: 'edit.replace', needs: 'document', tells: edit('replace') },
  'edit.find-in-folder': { keys: ['Shift+Command+F', 'Ctrl+Shift+F'], menu: 'edit.findInFolder', tells: edit('findInFolder') },
  'edit.screenshot': { keys: ['Command+Option+A', ''], menu: 'edit.screenshot', asks: 'ov::make-screenshot' },

  'paragraph.heading-1': { keys: ['Command+1', 'Ctrl+Alt+1', ''], menu: 'paragraph.heading1', mark: 'h1', ...paragraph('heading 1') },
  'paragraph.heading-2': { keys: ['Command+2', 'Ctrl+Alt+2', ''], menu: 'paragraph.heading2', mark: 'h2', ...paragraph('heading 2') },
  'paragraph.heading-3': { keys: ['Command+3', 'Ctrl+Alt+3', ''], menu: 'paragraph.heading3', mark: 'h3', ...paragraph('heading 3') },
  'paragraph.heading-4': { keys: ['Command+4', 'Ctrl+Alt+4', ''], menu: 'paragraph.heading4', mark: 'h4', ...paragraph('heading 4') },
  'paragraph.heading-5': { keys: ['Command+5', 'Ctrl+Alt+5', ''], menu: 'paragraph.heading5', mark: 'h5', ...paragraph('heading 5') },
  'paragraph.heading-6': { keys: ['Command+6', 'Ctrl+Alt+6', ''], menu: 'paragraph.heading6', mark: 'h6', ...paragraph('heading 6') },
  'paragraph.upgrade-heading': { keys: ['Command+=', 'Ctrl+Plus'], menu: 'paragraph.promoteHeading', opens: 'group', ...paragraph('upgrade heading') },
  'paragraph.degrade-heading': { keys: ['Command+-', 'Ctrl+-'], menu: 'paragraph.demoteHeading', ...paragraph('degrade heading') },
  'paragraph.table': { keys: ['Command+Shift+T', 'Ctrl+Shift+T'], menu: 'paragraph.table', opens: 'group', mark: 'figure', ...paragraph('table') },
  'paragraph.code-fence': { keys: ['Command+Option+C', 'Ctrl+Shift+K'], menu: 'paragraph.codeFences', mark: 'pre', ...paragraph('pre') },
  'paragraph.quote-block': { keys: ['Command+Option+Q', 'Ctrl+Shift+Q'], menu: 'paragraph.quoteBlock', mark: 'blockquote', ...paragraph('blockquote') },
  'paragraph.math-formula': { keys: ['Command+Option+M', 'Ctrl+Alt+M', 'Ctrl+Alt+N'], menu: 'paragraph.mathBlock', mark: 'multiplemath', ...paragraph('mathblock') },
  'paragraph.html-block': { keys: ['Command+Option+J', 'Ctrl+Alt+H'], menu: 'paragraph.htmlBlock', mark: 'html', ...paragraph('html') },
  'paragraph.order-list': { keys: ['Command+Option+O', 'Ctrl+G'], menu: 'paragraph.orderedList', opens: 'group', mark: 'ol', ...paragraph('ol-order') },
  'paragraph.bullet-list': { keys: ['Command+Option+U', 'Ctrl+H'], menu: 'paragraph.bulletList', mark: 'ul', ...paragraph('ul-bullet') },
  'paragraph.task-list': { keys: ['Command+Option+X', 'Ctrl+Shift+X', 'Ctrl+Alt+X'], menu: 'paragraph.taskList', mark: 'task', ...paragraph('ul-task') },
  'paragraph.loose-list-item': { keys: ['Command+Option+L', 'Ctrl+Shift+L', 'Ctrl+Alt+L'], menu: 'paragraph.looseListItem', opens: 'group', mark: 'isLooseListItem', ...paragraph('loose-list-item') },
  'paragraph.paragraph': { keys: ['Command+0', 'Ctrl+Shift+0'], menu: 'paragraph.paragraph', opens: 'group', mark: 'p', ...paragraph('paragraph') },
  'paragraph.reset-paragraph': paragraph('reset-to-paragraph'),
  'paragraph.horizontal-line': { keys: ['Command+Option+-', 'Ctrl+_', 'Ctrl+Shift+U'], menu: 'paragraph.horizontalRule', mark: 'hr', ...paragraph('hr') },
  'paragraph.front-matter': { keys: ['Command+Option+Y', 'Ctrl+Shift+Y', 'Ctrl+Alt+Y'], menu: 'paragraph.frontMatter', mark: 'frontmatter', ...paragraph('front-matter') },

  'format.strong': { keys: ['Command+B', 'Ctrl+B'], menu: 'format.bold', ...format('strong') },
  'format.emphasis': { keys: ['Command+I', 'Ctrl+I'], menu: 'format.italic', ...format('em') },
  'format.underline': { keys: ['Command+U', 'Ctrl+U'], menu: 'format.underline', ...format('u') },
  'format.superscript': { keys: NO_KEYS, menu: 'format.superscript', ...format('sup') },
  'format.subscript': { keys: NO_KEYS, menu: 'format.subscript', ...format('sub') },
  'format.highlight': { keys: ['Shift+Command+H', 'Ctrl+Shift+H'], menu: 'format.highlight', ...format('mark') },
  'format.inline-code': { keys: ['Command+`', 'Ctrl+Y', 'Ctrl+`'], menu: 'format.inlineCode', ...format('inline_code') },
  'format.inline-math': { keys: ['Shift+Command+M', 'Ctrl+Shift+M'], menu: 'format.inlineMath', ...format('inline_math') },
  'format.strike': { keys: ['Command+D', 'Ctrl+D'], menu: 'format.strikethrough', ...format('del') },
  'format.hyperlink': { keys: ['Command+L', 'Ctrl+L'], menu: 'format.hyperlink', ...format('link') },
  'format.image': { keys: ['Command+Shift+I', 'Ctrl+Shift+I'], menu: 'format.image', ...format('image') },
  'format.clear-format': { keys: ['Shift+Command+R', 'Ctrl+Shift+R'], menu: 'format.clearFormat', needs: 'text', tells: [['ov::editor-format-action', { type: 'clear' }]] },
  'format.add-comment': { keys: ['Command+Option+N', 'Ctrl+Alt+C', 'Ctrl+Alt+M'], menu: 'format.addComment', needs: 'text', tells: [['ov::editor-format-action', { type: 'critic-comment' }]] },

  'review.toggle-suggest': { keys: ['Command+Shift+E', 'Ctrl+Shift+Alt+E', 'Ctrl+Shift+E'], menu: 'format.review.toggleSuggest', ...review('toggle-suggest') },
  'review.accept-change': { keys: NO_KEYS, menu: 'format.review.acceptChange', ...review('accept-change') },
  'review.reject-change': { keys: NO_KEYS, menu: 'format.review.rejectChange', ...review('reject-change') },
  'review.accept-all': { keys: NO_KEYS, menu: 'format.review.acceptAll', ...review('accept-all') },
  'review.reject-all': { keys: NO_KEYS, menu: 'format.review.rejectAll', ...review('reject-all') },
  'review.delete-comments': { keys: NO_KEYS, menu: 'format.review.deleteComments', ...review('delete-comments') },
  'review.finalize': { keys: NO_KEYS, menu: 'format.review.finalize', ...review('finalize') },

  'view.command-palette': { keys: ['Command+Shift+P', 'Ctrl+Shift+P'], menu: 'view.commandPalette', tells: [['ov::show-command-palette']], palette: false },
  'view.source-code-mode': { keys: ['Command+Option+S', 'Ctrl+E'], menu: 'view.sourceCodeMode', mark: 'sourceCode', tells: [['ov::toggle-view-mode-entry', 'sourceCode']] },
  'view.typewriter-mode': { keys: ['Command+Option+T', 'Ctrl+Shift+G'], menu: 'view.typewriterMode', needs: 'text', mark: 'typewriter', tells: [['ov::toggle-view-mode-entry', 'typewriter']] },
  'view.focus-mode': { keys: ['Command+Shift+J', 'Ctrl+Shift+J'], menu: 'view.focusMode', needs: 'text', mark: 'focus', tells: [['ov::toggle-view-mode-entry', 'focus']] },
  'view.toggle-sidebar': { keys: ['Command+J', 'Ctrl+J'], menu: 'view.toggleSidebar', mark: 'showSideBar', tells: [['ov::toggle-view-layout-entry', 'showSideBar']] },
  'view.toggle-toc': { keys: ['Command+K', 'Ctrl+K'], menu: 'view.toggleTableOfContents', tells: [['ov::set-view-layout', { rightColumn: 'toc' }]], palette: false },
  'view.toggle-tabbar': { keys: ['Command+Option+B', 'Ctrl+Shift+B'], menu: 'view.toggleTabbar', mark: 'showTabBar', tells: [['ov::toggle-view-layout-entry', 'showTabBar']] },
  'view.toggle-dev-tools': { keys: ['Command+Option+I', 'Ctrl+Alt+I'], menu: 'view.showDeveloperTools' },
  'view.dev-reload': { keys: ['Command+Option+R', 'Ctrl+F5'], menu: 'view.reloadWindow' },
  'view.reload-images': { keys: ['Command+R', 'F5'], menu: 'view.reloadImages', tells: [['ov::invalidate-image-cache']], palette: false },

  'window.minimize': { keys: ['Command+M', 'Ctrl+M'], menu: 'window.minimize', asks: 'ov::win::minimize' },
  'window.toggle-always-on-top': { keys: NO_KEYS, menu: 'window.alwaysOnTop', mark: 'isAlwaysOnTop', asks: 'ov::window-toggle-always-on-top' },
  'window.zoomIn': { keys: NO_KEYS, menu: 'window.zoomIn' },
  'window.zoomOut': { keys: NO_KEYS, menu: 'window.zoomOut' },
  'window.toggle-full-screen': { keys: ['Ctrl+Command+F', 'F11'], menu: 'window.fullScreen', asks: 'ov::win::toggle-fullscreen' },

  'tabs.cycleForward': { keys: ['Ctrl+Tab', 'Ctrl+Tab'], tells: [['ov::tabs-cycle-right']] },
  'tabs.cycleBackward': { keys: ['Ctrl+Shift+Tab', 'Ctrl+Shift+Tab'], tells: [['ov::tabs-cycle-left']] },
  'tabs.switchToLeft': { keys: ['Command+PageUp', 'Ctrl+PageUp'], tells: [['ov::tabs-cycle-left']], palette: false },
  'tabs.switchToRight': { keys: ['Command+PageDown', 'Ctrl+PageDown'], tells: [['ov::tabs-cycle-right']], palette: false },
  'tabs.switchToFirst': { keys: ['Ctrl+1', 'Ctrl+1'], tells: [['ov::switch-tab-by-index', 0]], palette: false },
  'tabs.switchToSecond': { keys: ['Ctrl+2', 'Ctrl+2'], tells: [['ov::switch-tab-by-index', 1]], palette: false },
  'tabs.switchToThird': { keys: ['Ctrl+3', 'Ctrl+3'], tells: [['ov::switch-tab-by-index', 2]], palette: false },
  'tabs.switchToFourth': { keys: ['Ctrl+4', 'Ctrl+4'], tells: [['ov::switch-tab-by-index', 3]], palette: false },
  'tabs.switchToFifth': { keys: ['Ctrl+5', 'Ctrl+5'], tells: [['ov::switch-tab-by-index', 4]], palette: false },
  'tabs.switchToSixth': { keys: ['Ctrl+6', 'Ctrl+6'], tells: [['ov::switch-tab-by-index', 5]], palette: false },
  'tabs.switchToSeventh': { keys: ['Ctrl+7', 'Ctrl+7'], tells: [['ov::switch-tab-by-index', 6]], palette: false },
  'tabs.switchToEighth': { keys: ['Ctrl+8', 'Ctrl+8'], tells: [['ov::switch-tab-by-index', 7]], palette: false },
  'tabs.switchToNinth': { keys: ['Ctrl+9', 'Ctrl+9'], tells: [['ov::switch-tab-by-index', 8]], palette: false },
  'tabs.switchToTenth': { keys: ['Ctrl+0', 'Ctrl+0'], tells: [['ov::switch-tab-by-index', 9]], palette: false },
} as const satisfies Record<string, Command>

/**
 * The ids are read off the table, so a new row extends this type by itself and a removed one
 * breaks whatever still names it. That works only because the table is checked with `satisfies`;
 * declared as a `Record<string, Command>` it would have plain strings for ids. The type below
 * sorts them by `tells`: "file.print" has messages and drops out, while "file.quit", which only
 * asks, and "edit.cut", which does neither, remain.
 */
export type CommandId = keyof typeof table
/** Those that the main process carries out. */
export type MainCommandId = { [Id in CommandId]: (typeof table)[Id] extends { tells: unknown } ? never : Id }[CommandId]

/**
 * The same object as the table, under a wider type. In the exact type a row without `keys` has no
 * such property, so code that goes through all rows could not read it; here every row is a
 * `Command` whose missing fields are undefined. The ids stay exact. `Readonly` binds the compiler
 * only: nothing is frozen or copied, and a change to a row would show everywhere.
 */
export const COMMANDS: Readonly<Record<CommandId, Command>> = table
/**
 * For ids that arrive as plain text; after a true answer the compiler accepts the text as an index
 * of `COMMANDS`. Only the table's own rows count. With the `in` operator 'toString' and
 * 'constructor' would pass as commands, because every plain object inherits them. The match is
 * exact: 'edit.find' is one, 'Edit.Find' and '' are not.
 */
export const isCommand = (id: string): id is CommandId => Object.hasOwn(table, id)

/** The keys that a system gives to each command that can have some; '' for none. */
export function defaultKeys(platform: string): Map<string, string> {
  // Made anew by each call, so a caller may lay the user's choices over it without touching the
  // table or the result of another call.
  const bindings = new Map<string, string>()
  // Goes through the wide type, as `keys` could not be taken from every row of the exact one. The
  // entries come in the order of the table, and the map keeps that order.
  for (const [id, { keys }] of Object.entries(COMMANDS)) {
    // Only rows without the field are left out, such as "file.import-file" and
    // "paragraph.reset-paragraph". `NO_KEYS` is an array and therefore truthy, so its commands
    // pass and are entered with ''. Without this line the next one would throw on the first row
    // that has no keys.
    if (!keys) continue
    // The default steps in only for a missing third place, not for an empty one. "edit.find" has
    // two places, so other systems get the 'Ctrl+F' of Linux. "paragraph.heading-1" has '' as its
    // third and stays without keys there, although Linux has 'Ctrl+Alt+1'. A fallback with `||`
    // would lose that difference.
    const [mac, linux, others = linux] = keys
    // Whatever is neither 'darwin' nor 'linux' takes the third place, also the '' that the bridge
    // publishes when it has no boot information. "edit.duplicate" thus gets 'Command+Option+D',
    // 'Ctrl+Shift+E' or 'Ctrl+Alt+D'. Compare keys within one system when changing them:
    // 'Ctrl+Alt+M' is the formula on Linux but the comment elsewhere, where the formula has moved
    // to 'Ctrl+Alt+N'.
    bindings.set(id, platform === 'darwin' ? mac : platform === 'linux' ? linux : others)
  }
  // Filed by id and not by keys, so two commands with equal keys, or the many with none, do not
  // overwrite each other. Callers have to tell two cases apart: an id that is absent cannot have
  // keys at all, while one with '' merely has none yet.
  return bindings
}
