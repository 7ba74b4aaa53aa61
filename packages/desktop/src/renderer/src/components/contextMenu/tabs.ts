import type { IFileState } from '../../../../common/records'
import { bus } from '../../bus'
import { t } from '../../i18n'
import { type PopupMenuItem, popupContextMenu, wrapClick } from './popup'

type TabEvent = 'TABS::close-this' | 'TABS::close-others' | 'TABS::rename' | 'TABS::copy-path' | 'TABS::show-in-folder'

const forTab =
  (event: TabEvent): PopupMenuItem['click'] =>
  ({ _tabId }) =>
    bus.emit(event, String(_tabId))

export function showContextMenu({ clientX, clientY }: MouseEvent, { id, pathname }: IFileState): void {
  const enabled = Boolean(pathname)
  const items: PopupMenuItem[] = [
    { id: 'closeThisTab', label: t('contextMenu.tabs.close'), click: forTab('TABS::close-this') },
    { id: 'closeOtherTabs', label: t('contextMenu.tabs.closeOthers'), click: forTab('TABS::close-others') },
    { id: 'closeSavedTabs', label: t('contextMenu.tabs.closeSavedTabs'), click: () => bus.emit('TABS::close-saved') },
    { id: 'closeAllTabs', label: t('contextMenu.tabs.closeAllTabs'), click: () => bus.emit('TABS::close-all') },
    { type: 'separator' },
    { id: 'renameFile', label: t('contextMenu.tabs.rename'), enabled, click: forTab('TABS::rename') },
    { id: 'copyPath', label: t('contextMenu.tabs.copyPath'), enabled, click: forTab('TABS::copy-path') },
    { id: 'showInFolder', label: t('contextMenu.tabs.showInFolder'), enabled, click: forTab('TABS::show-in-folder') },
  ]
  popupContextMenu(
    items.map((item) => wrapClick(item, id)),
    { x: clientX, y: clientY },
  )
}
