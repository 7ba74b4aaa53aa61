import { bus } from '../../bus'
import { t } from '../../i18n'
import { type PopupMenuItem, popupContextMenu } from './popup'

/** The entries act on the project store's active item: set it first. */
export function showContextMenu(position: { clientX: number; clientY: number }, hasClipboard: boolean): void {
  const label = (name: string) => t(`contextMenu.sideBar.${name}`)
  const items: PopupMenuItem[] = [
    { id: 'newFileMenuItem', label: label('newFile'), click: () => bus.emit('SIDEBAR::new', 'file') },
    { id: 'newDirectoryMenuItem', label: label('newDirectory'), click: () => bus.emit('SIDEBAR::new', 'directory') },
    { type: 'separator' },
    { id: 'copyMenuItem', label: label('copy'), click: () => bus.emit('SIDEBAR::copy-cut', 'copy') },
    { id: 'cutMenuItem', label: label('cut'), click: () => bus.emit('SIDEBAR::copy-cut', 'cut') },
    {
      id: 'pasteMenuItem',
      label: label('paste'),
      enabled: hasClipboard,
      click: () => bus.emit('SIDEBAR::paste'),
    },
    { type: 'separator' },
    { id: 'renameMenuItem', label: label('rename'), click: () => bus.emit('SIDEBAR::rename') },
    { id: 'deleteMenuItem', label: label('moveToTrash'), click: () => bus.emit('SIDEBAR::remove') },
    { type: 'separator' },
    { id: 'showInFolderMenuItem', label: label('showInFolder'), click: () => bus.emit('SIDEBAR::show-in-folder') },
  ]
  popupContextMenu(items, { x: position.clientX, y: position.clientY })
}
