/** The menu on a right click into the document. */
import type { ContextMenuInfo, Win } from 'runtime'
import menuTable from '../../common/data/menus.json'
import { buildItems, type Entry } from '../menu/buildItems'
import { runtime } from '../runtime'

const entries: Entry[] = menuTable.contextMenus.editor

/** Text with formats, which a field of a form has not. */
const isInsideEditor = ({ isEditable, isFormField, hasImage }: ContextMenuInfo): boolean =>
  isEditable && !isFormField && !hasImage

/** Other places have menus of their own, which their page asks for. */
export function showEditorContextMenu(win: Win, request: ContextMenuInfo, isSpellcheckerEnabled: boolean): void {
  if (!isInsideEditor(request)) return
  const { x, y, selectionText, editFlags, classPath } = request
  const menu = buildItems(entries, {
    getAccelerator: () => null,
    preferences: {},
    conditions: {
      'spell checking is on': isSpellcheckerEnabled,
      // Cells that are selected have no selected text.
      'the selection can be copied': !/^\s+$/.test(selectionText) && editFlags.canCut && editFlags.canCopy,
      'the selected word is misspelled': false,
      'the selected word is misspelled and there are suggestions': false,
      'the selected word is not misspelled': true,
    },
    lists: {},
  })
  // Plain text knows only the system's own commands.
  const isPlainText = classPath.includes('cm-content')
  const usable = menu.map((item) => (isPlainText && !item.role ? { ...item, enabled: false } : item))
  win.popup(runtime.buildMenu(usable), x, y)
}
