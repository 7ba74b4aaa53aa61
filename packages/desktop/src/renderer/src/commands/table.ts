/** The commands that the palette offers: what the menus do, and a few choices that have no menu of their own. */
import type { PlainRequest } from '../../../common/channels'
import type { CommandId } from '../../../common/commands'
import { docsUrl } from '../../../common/product'
import { takesFormatCommand, takesParagraphCommand } from '../../../common/selectionRules'
import { bus, type PaletteCommand } from '../bus'
import { desktop, ipc, isMac, isUpdatable } from '../services/bridge'
import { useEditorStore } from '../store/editor'
import { usePreferencesStore } from '../store/preferences'
import { useToolbarStore } from '../store/toolbar'
import { getCommandDescriptionById } from './labels'
import { runCommand } from './run'

/**
 * The stores are asked inside these functions, not when the module loads, so each call sees the
 * document and mode of that moment.
 */
const hasDocument = (): boolean => useEditorStore().currentFile !== null
/**
 * Source mode counts as not rendered even with a document open, which turns off what works on
 * blocks and formats.
 */
const isRendered = (): boolean => hasDocument() && !usePreferencesStore().sourceCode
/** As the menus have it. */
function isTaken(id: string): boolean {
  // Three cases, all of which need the rendered document. Ids with "format." ask the rule for
  // formats and ids with "paragraph." the rule for blocks, both with the toolbar's current
  // selection. The rest, such as "edit.duplicate" or "review.accept-all", need nothing more.
  const { selection } = useToolbarStore()
  if (id.startsWith('format.')) return isRendered() && takesFormatCommand(id, selection)
  return isRendered() && (!id.startsWith('paragraph.') || takesParagraphCommand(id, selection))
}

/**
 * Leaves the description out, which the loop at the end of the module fills in by id. As execute
 * is async, an action that throws gives a rejected promise instead of an exception at the caller,
 * and whatever the action returns is dropped.
 */
const command = (id: string, action: () => void, isEnabled?: () => boolean): PaletteCommand => ({
  id,
  isEnabled,
  async execute() {
    action()
  },
})
/** They do what their items in the menus do. The palette has given the focus back to the text by then. */
const asInMenus = (ids: readonly CommandId[], isEnabled?: (id: CommandId) => boolean): PaletteCommand[] =>
  ids.map((id) => command(id, () => runCommand(id), isEnabled && (() => isEnabled(id))))

/**
 * The request is sent without waiting for an answer, so execute settles before the main process
 * has acted.
 */
const inMainProcess = (id: string, channel: PlainRequest): PaletteCommand => command(id, () => ipc.send(channel))
const onPage = (id: string, page: string): PaletteCommand =>
  command(id, () => void desktop.shell.openExternal(docsUrl(page)))

/**
 * The exporter's type and the name in the id are given apart because they can differ: "styledHtml"
 * has the id "file.export-file-html". The description is set here, since the loop at the end of
 * the module goes over the top-level commands only and never reaches these entries.
 */
const exportAs = (type: 'styledHtml' | 'pdf' | 'docx' | 'rtf' | 'odt', name: string, label: string) => ({
  ...command(`file.export-file-${name}`, () => bus.emit('showExportDialog', type), hasDocument),
  description: label,
})

/** A list whose choice becomes a preference. */
const preference = (id: string, key: 'theme' | 'textDirection', choices: Record<string, string>): PaletteCommand => ({
  id,
  subcommands: Object.entries(choices).map(([value, description]) => ({ id: `${id}-${value}`, description, value })),
  // The id is not needed, as the value alone says what was chosen: "one-dark" in the list of
  // themes sends { theme: "one-dark" }. The computed key lets one function serve both preferences.
  async executeSubcommand(_id, value) {
    ipc.send('ov::set-user-preference', { [key]: value })
  },
})

/**
 * Twelve steps from 0.625 to 2, as 0.625 + 11 × 0.125 = 2. Step 3 is the plain size, 1. Eighths
 * are exact in binary, so the percentages made from them print without rounding errors: 62.5%,
 * 75%, 87.5%.
 */
const ZOOM_FACTORS = Array.from({ length: 12 }, (_, step) => 0.625 + step * 0.125)

/**
 * Built once when the module loads. What changes later must therefore sit in a function, such as
 * isEnabled, and not in a value worked out here. The groups differ in their condition: the first
 * has none, the second needs an open document, and the third asks isTaken for each id.
 */
export const commands: PaletteCommand[] = [
  ...asInMenus([
    'file.new-tab',
    'tabs.cycleForward',
    'tabs.cycleBackward',
    'view.source-code-mode',
    'view.toggle-sidebar',
    'view.toggle-tabbar',
    'edit.find-in-folder',
  ]),
  ...asInMenus(
    [
      'file.save',
      'file.save-as',
      'file.close-tab',
      'file.move-file',
      'file.rename-file',
      'file.print',
      'edit.find',
      'edit.replace',
      'edit.undo',
      'edit.redo',
    ],
    hasDocument,
  ),
  ...asInMenus(
    [
      'view.typewriter-mode',
      'view.focus-mode',
      'edit.duplicate',
      'edit.create-paragraph',
      'edit.delete-paragraph',
      'paragraph.heading-1',
      'paragraph.heading-2',
      'paragraph.heading-3',
      'paragraph.heading-4',
      'paragraph.heading-5',
      'paragraph.heading-6',
      'paragraph.upgrade-heading',
      'paragraph.degrade-heading',
      'paragraph.table',
      'paragraph.code-fence',
      'paragraph.quote-block',
      'paragraph.math-formula',
      'paragraph.html-block',
      'paragraph.order-list',
      'paragraph.bullet-list',
      'paragraph.task-list',
      'paragraph.loose-list-item',
      'paragraph.paragraph',
      'paragraph.horizontal-line',
      'paragraph.front-matter',
      'format.strong',
      'format.emphasis',
      'format.underline',
      'format.highlight',
      'format.superscript',
      'format.subscript',
      'format.inline-code',
      'format.inline-math',
      'format.strike',
      'format.add-comment',
      'format.hyperlink',
      'format.image',
      'format.clear-format',
      'review.toggle-suggest',
      'review.accept-change',
      'review.reject-change',
      'review.accept-all',
      'review.reject-all',
      'review.delete-comments',
      'review.finalize',
    ],
    isTaken,
  ),
  command('paragraph.reset-paragraph', () => bus.emit('paragraph', 'reset-to-paragraph'), isRendered),
  inMainProcess('file.new-window', 'ov::cmd-new-editor-window'),
  inMainProcess('file.open-file', 'ov::cmd-open-file'),
  inMainProcess('file.open-folder', 'ov::cmd-open-folder'),
  inMainProcess('file.import-file', 'ov::cmd-import-file'),
  inMainProcess('file.close-window', 'ov::cmd-close-window'),
  inMainProcess('file.toggle-auto-save', 'ov::cmd-toggle-autosave'),
  inMainProcess('window.toggle-always-on-top', 'ov::window-toggle-always-on-top'),
  inMainProcess('window.minimize', 'ov::win::minimize'),
  inMainProcess('window.toggle-full-screen', 'ov::win::toggle-fullscreen'),
  inMainProcess('file.preferences', 'ov::open-setting-window'),
  inMainProcess('file.quit', 'ov::app-try-quit'),
  onPage('docs.user-guide', 'basics'),
  onPage('docs.markdown-syntax', 'markdown-syntax'),
  {
    id: 'file.export-file',
    isEnabled: hasDocument,
    subcommands: [
      exportAs('styledHtml', 'html', 'Export as HTML'),
      exportAs('pdf', 'pdf', 'Export as PDF'),
      exportAs('docx', 'docx', 'Export as Word (.docx)'),
      exportAs('rtf', 'rtf', 'Export as RTF'),
      exportAs('odt', 'odt', 'Export as ODT'),
    ],
  },
  {
    id: 'file.zoom',
    shortcut: [isMac ? 'Cmd' : 'Ctrl', 'Scroll'],
    subcommands: ZOOM_FACTORS.map((value, step) => ({
      id: `file.zoom-${step}`,
      description: `${value * 100}%`,
      value,
    })),
    // The bus gets a number, whichever form the value arrives in: the entry "file.zoom-3" sends 1.
    async executeSubcommand(_id, value) {
      bus.emit('ov::window-zoom', Number(value))
    },
  },
  preference('window.change-theme', 'theme', {
    light: 'Zuduvez Light',
    dark: 'Dark',
    graphite: 'Graphite',
    'material-dark': 'Material Dark',
    'one-dark': 'One Dark',
    ulysses: 'Ulysses',
  }),
  preference('view.text-direction', 'textDirection', { ltr: 'Left to Right', rtl: 'Right to Left' }),
]
// These two are added only where they can work. They have to be in the table before the loop
// below, or they would stay without a description.
if (isUpdatable()) commands.push(inMainProcess('file.check-update', 'ov::check-for-update'))
if (isMac) commands.push(inMainProcess('edit.screenshot', 'ov::make-screenshot'))

// Fills in only what is missing, so a description set by hand stays. Subcommands are not visited
// and have to bring their own.
for (const entry of commands) entry.description ??= getCommandDescriptionById(entry.id)
