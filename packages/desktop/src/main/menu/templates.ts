/** The menus of the windows, for the present language, keys and preferences. */
import type { MenuTemplate } from 'runtime'
import menuTable from '../../common/data/menus.json'
import { shownName } from '../../common/shownName'
import { openFileOrFolder } from '../documents/open'
import { processFlags } from '../environment'
import { computeIsUpdatable } from '../services/bootInfo'
import { buildItems, type Entry, type MenuSources } from './buildItems'

export interface MenuContext extends Pick<MenuSources, 'getAccelerator' | 'preferences' | 'clicked'> {
  recentDocuments: readonly string[]
}

const table: { editorMenu: string[]; settingsMenu: string[]; menus: Record<string, Entry> } = menuTable

/** Labels mark access keys with "&", which names of files can hold. */
const asLabel = (text: string): string => text.replaceAll('&', '&&')

function buildMenus(names: readonly string[], { recentDocuments, ...context }: MenuContext): MenuTemplate {
  const isFollowingSystem = Boolean(context.preferences.followSystemTheme)
  return buildItems(
    names.flatMap((name) => table.menus[name] ?? []),
    {
      ...context,
      conditions: {
        'there are recent documents': recentDocuments.length > 0,
        'preference followSystemTheme is true': isFollowingSystem,
        'preference followSystemTheme is false': !isFollowingSystem,
        'ORVELLA_DEBUG is set': processFlags.ORVELLA_DEBUG,
        'the installation can update itself': computeIsUpdatable(),
      },
      lists: {
        'recent documents': recentDocuments.map((path) => ({
          label: asLabel(shownName(path)),
          click: (_item, win) => openFileOrFolder(win, path),
        })),
      },
    },
  )
}

export const configureMenu = (context: MenuContext): MenuTemplate => buildMenus(table.editorMenu, context)
/** macOS alone shows a menu while the preferences are in front. */
export const configSettingMenu = (context: MenuContext): MenuTemplate => buildMenus(table.settingsMenu, context)
