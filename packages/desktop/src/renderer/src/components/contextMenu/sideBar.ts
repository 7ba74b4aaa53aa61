/*
 * Builds the side bar's context menu and hands it to the popup helper, which shows it at the
 * pointer and runs the click of the chosen entry. Each click calls an action of the project store,
 * which also decides whether pasting is offered.
 */
import { t } from '../../i18n'
import { useProjectStore } from '../../store/project'
import { type PopupMenuItem, popupContextMenu } from './popup'

/** The entries act on the project store's active item: set it first. */
export function showContextMenu({ clientX, clientY }: { clientX: number; clientY: number }): void {
  // The clipboard is looked at once, while the entries are built, so pasting stays on or off for
  // as long as this menu is open.
  const project = useProjectStore()
  const label = (name: string) => t(`contextMenu.sideBar.${name}`)
  // The popup calls a click without arguments. Actions that need one are wrapped, and the others
  // are passed as they are.
  const items: PopupMenuItem[] = [
    { id: 'newFileMenuItem', label: label('newFile'), click: () => project.NAME_NEW_ENTRY('file') },
    { id: 'newDirectoryMenuItem', label: label('newDirectory'), click: () => project.NAME_NEW_ENTRY('directory') },
    { type: 'separator' },
    { id: 'copyMenuItem', label: label('copy'), click: () => project.COPY_OR_CUT('copy') },
    { id: 'cutMenuItem', label: label('cut'), click: () => project.COPY_OR_CUT('cut') },
    { id: 'pasteMenuItem', label: label('paste'), enabled: project.clipboard !== null, click: project.PASTE },
    { type: 'separator' },
    { id: 'renameMenuItem', label: label('rename'), click: project.CHANGE_NAME },
    { id: 'deleteMenuItem', label: label('moveToTrash'), click: project.REMOVE },
    { type: 'separator' },
    { id: 'showInFolderMenuItem', label: label('showInFolder'), click: project.SHOW_IN_FOLDER },
  ]
  popupContextMenu(items, { x: clientX, y: clientY })
}
