/** The menu on a right click into the document. */
import type { ContextMenuInfo, Win } from 'runtime'
import menuTable from '../../common/data/menus.json'
import { push } from '../ipc'
import { log } from '../logger'
import { buildItems, type Entry } from '../menu/buildItems'
import { runtime } from '../runtime'
import { getSpelling, type Misspelling } from '../spelling'

const entries: Entry[] = menuTable.contextMenus.editor
const ADD_TO_DICTIONARY = 'adds the word to the custom dictionary, then has the page replace the word with itself'

/** Text with formats, which a field of a form has not. */
const isInsideEditor = ({ isEditable, isFormField, hasImage }: ContextMenuInfo): boolean =>
  isEditable && !isFormField && !hasImage

/** The page selects the word that was clicked when it is marked. */
async function findMisspelling(win: Win, { isSpellchecked, selectionText }: ContextMenuInfo) {
  if (!isSpellchecked || selectionText.trim() === '') return null
  try {
    return (await getSpelling()?.examine(win, selectionText)) ?? null
  } catch (error) {
    log.error('The spell checker does not answer:', error)
    return null
  }
}

const replace = (win: Win, word: string, replacement: string): void =>
  push(win, 'ov::spelling-replace-misspelling', { word, replacement })

async function addToDictionary(win: Win, word: string): Promise<void> {
  if (await getSpelling()?.addToDictionary(word)) replace(win, word, word)
  else log.error(`Error while adding "${word}" to dictionary.`)
}

const spellingItems = (win: Win, { word, suggestions }: Misspelling) => ({
  lists: { suggestions: suggestions.map((label) => ({ label, click: () => replace(win, word, label) })) },
  acts: { [ADD_TO_DICTIONARY]: () => void addToDictionary(win, word) },
})

/** Other places have menus of their own, which their page asks for. */
export async function showEditorContextMenu(
  win: Win,
  request: ContextMenuInfo,
  isSpellcheckerEnabled: boolean,
): Promise<void> {
  if (!isInsideEditor(request)) return
  const misspelling = isSpellcheckerEnabled ? await findMisspelling(win, request) : null
  const { x, y, selectionText, editFlags, classPath } = request
  const menu = buildItems(entries, {
    getAccelerator: () => null,
    preferences: {},
    conditions: {
      'spell checking is on': isSpellcheckerEnabled,
      // Cells that are selected have no selected text.
      'the selection can be copied': !/^\s+$/.test(selectionText) && editFlags.canCut && editFlags.canCopy,
      'the selected word is misspelled': misspelling !== null,
      'the selected word is misspelled and there are suggestions': Boolean(misspelling?.suggestions.length),
      'the selected word is not misspelled': misspelling === null,
    },
    ...(misspelling ? spellingItems(win, misspelling) : { lists: {} }),
  })
  // Plain text knows only the system's own commands.
  const isPlainText = classPath.includes('cm-content')
  const usable = menu.map((item) => (isPlainText && !item.role ? { ...item, enabled: false } : item))
  win.popup(runtime.buildMenu(usable), x, y)
}
