/** The menu on a right click into the document. */
import type { ContextMenuInfo, MenuItemTemplate, MenuTemplate, Win } from 'runtime'
import { app } from '../application'
import { runCommand, tell } from '../commands'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'
import { item, LINE } from '../menu/items'
import { runtime } from '../runtime'
import type { Misspelling } from '../spelling'

/** Text with formats, which a field of a form has not. */
const isInsideEditor = ({ isEditable, isFormField, hasImage }: ContextMenuInfo): boolean =>
  isEditable && !isFormField && !hasImage

/** The page selects the word that was clicked when it is marked. */
async function findMisspelling(win: Win, { isSpellchecked, selectionText }: ContextMenuInfo) {
  // A selection of nothing but blanks holds no word, so the checker is not asked.
  if (!isSpellchecked || selectionText.trim() === '') return null
  try {
    // The await must stay: without it a rejection would pass the catch by, and the menu would
    // never open.
    return await app.spelling.examine(win, selectionText)
  } catch (error) {
    log.error('The spell checker does not answer:', error)
    // To the caller a failed check looks like a word without mistakes, so the menu still appears,
    // only without suggestions.
    return null
  }
}

const replace = (win: Win, word: string, replacement: string): void =>
  push(win, 'ov::spelling-replace-misspelling', { word, replacement })

async function addToDictionary(win: Win, word: string): Promise<void> {
  // Word and replacement are the same here: the page hears of the added word through the message
  // that a chosen suggestion sends too.
  if (await app.spelling.addToDictionary(word)) replace(win, word, word)
  else log.error(`Error while adding "${word}" to dictionary.`)
}

/**
 * Without a misspelling the submenu offers the dictionary settings in place of suggestions, so it
 * is never empty, even on macOS, where the language entry is left out.
 */
const spellingMenu = (win: Win, misspelling: Misspelling | null): MenuItemTemplate => ({
  label: t('contextMenu.spelling'),
  submenu: [
    ...(process.platform === 'darwin'
      ? []
      : [item('contextMenu.changeLanguage', tell(['ov::spelling-show-switch-language']))]),
    ...(misspelling
      ? spellingItems(win, misspelling)
      : [item('contextMenu.editDictionary', () => app.openSettings('spelling'))]),
  ],
})

/**
 * The line appears only above suggestions, or it would end the menu: two suggestions give four
 * entries, none gives one.
 */
const spellingItems = (win: Win, { word, suggestions }: Misspelling): MenuTemplate => [
  item('contextMenu.addToDictionary', () => addToDictionary(win, word)),
  ...(suggestions.length > 0 ? [LINE] : []),
  ...suggestions.map((label) => ({ label, click: () => replace(win, word, label) })),
]

/** Other places have menus of their own, which their page asks for. */
export async function showEditorContextMenu(win: Win, request: ContextMenuInfo): Promise<void> {
  if (!isInsideEditor(request)) return
  const isSpellcheckerEnabled = app.preferences.getItem('spellcheckerEnabled')
  // Null means either that checking is off or that nothing was found; the menu below tells these
  // apart by the setting.
  const misspelling = isSpellcheckerEnabled ? await findMisspelling(win, request) : null
  // An empty selectionText passes the test for blanks, so canCut and canCopy decide alone; two
  // spaces disable cutting and copying whatever those say.
  const { x, y, selectionText, canCut, canCopy, classPath } = request
  // Cells that are selected have no selected text.
  const enabled = !/^\s+$/.test(selectionText) && canCut && canCopy
  // Plain text knows only the system's own commands.
  const isPlainText = classPath.includes('cm-content')
  // The spread comes first so that false wins over an enabled state that the entry brings along.
  const forFormats = (entries: MenuTemplate): MenuTemplate =>
    isPlainText ? entries.map((entry) => ({ ...entry, enabled: false })) : entries
  // Paste passes no state of its own, as it needs no selection.
  const edit = (command: 'cut' | 'copy' | 'paste', rest?: MenuItemTemplate) =>
    item(`contextMenu.${command}`, () => win.editCommand(command), rest)
  // Cut, copy and paste stay outside forFormats, which would disable them in plain text.
  const menu: MenuTemplate = [
    ...forFormats([
      ...(isSpellcheckerEnabled ? [spellingMenu(win, misspelling), LINE] : []),
      item('contextMenu.insertParagraphBefore', tell(['ov::cm-insert-paragraph', 'before'])),
      item('contextMenu.insertParagraphAfter', tell(['ov::cm-insert-paragraph', 'after'])),
    ]),
    LINE,
    edit('cut', { enabled }),
    edit('copy', { enabled }),
    edit('paste'),
    LINE,
    ...forFormats([
      item('contextMenu.copyAsRich', () => runCommand('edit.copy-as-rich', win), { enabled }),
      item('contextMenu.copyAsHtml', () => runCommand('edit.copy-as-html', win), { enabled }),
      item('contextMenu.pasteAsPlainText', () => runCommand('edit.paste-as-plaintext', win)),
    ]),
  ]
  win.popup(runtime.buildMenu(menu), x, y)
}
