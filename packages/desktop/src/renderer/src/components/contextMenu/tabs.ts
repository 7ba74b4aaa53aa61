/*
 * Builds the context menu of one tab and hands it to the popup helper, which runs the click of the
 * chosen entry later. Entries for this tab check again at that moment that it is still open, while
 * those for all tabs go straight to the editor store.
 */
import type { OpenDocument } from '../../documents/openDocument'
import { t } from '../../i18n'
import { desktop } from '../../services/bridge'
import { useEditorStore } from '../../store/editor'
import { type PopupMenuItem, popupContextMenu } from './popup'

export function showContextMenu({ clientX, clientY }: MouseEvent, tab: OpenDocument): void {
  const editor = useEditorStore()
  // A document without a path has nothing to rename, copy or show, so these three entries are
  // greyed out. This is settled when the menu opens.
  const enabled = Boolean(tab.pathname)
  const label = (name: string) => t(`contextMenu.tabs.${name}`)
  /** It may have been closed while the menu was open. */
  const forTab = (act: () => void) => () => {
    // Compares the object itself, so another tab with the same path does not count.
    if (editor.tabs.includes(tab)) act()
  }
  // The path is read on the click, not when the menu is built.
  const copyPath = () => desktop.clipboard.writeText(tab.pathname)
  const showInFolder = () => desktop.shell.showItemInFolder(tab.pathname)
  const items: PopupMenuItem[] = [
    { id: 'closeThisTab', label: label('close'), click: forTab(() => editor.CLOSE_TAB(tab)) },
    { id: 'closeOtherTabs', label: label('closeOthers'), click: forTab(() => editor.CLOSE_OTHER_TABS(tab)) },
    { id: 'closeSavedTabs', label: label('closeSavedTabs'), click: () => editor.CLOSE_SAVED_TABS() },
    { id: 'closeAllTabs', label: label('closeAllTabs'), click: () => editor.CLOSE_ALL_TABS() },
    { type: 'separator' },
    { id: 'renameFile', label: label('rename'), enabled, click: forTab(() => editor.RENAME_FILE(tab)) },
    { id: 'copyPath', label: label('copyPath'), enabled, click: forTab(copyPath) },
    { id: 'showInFolder', label: label('showInFolder'), enabled, click: forTab(showInFolder) },
  ]
  popupContextMenu(items, { x: clientX, y: clientY })
}
