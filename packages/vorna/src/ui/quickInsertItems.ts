/** The kinds of blocks that menus offer, in sections. */
import { isOsx } from '../config'
import sections from '../data/quick-insert.json'

export interface IBlockItem {
  /** In English, by which it is translated. */
  title: string
  subTitle: string
  label: string
  shortCut?: { mac: string; others: string }
  shortKeyMap?: { code: string; metaKey: boolean; shiftKey: boolean; altKey: boolean }
}
export interface IBlockSection {
  name: string
  children: readonly IBlockItem[]
}

export const MENU_CONFIG: readonly IBlockSection[] = sections
export const ALL_MENU_CONFIG: readonly IBlockItem[] = MENU_CONFIG.flatMap(({ children }) => children)

export const titleOf = (label: string): string => ALL_MENU_CONFIG.find((item) => item.label === label)?.title ?? label

export interface IShortcutOptions {
  /** The keys that a host has given to an item's command, as people read them; without it the menus show their own. */
  shortcutOf?: (label: string) => string
}
export const shortcutText = ({ shortCut }: Pick<IBlockItem, 'shortCut'>): string =>
  (isOsx ? shortCut?.mac : shortCut?.others) ?? ''

/** Which block a key press asks for. Control has no say. */
export function getLabelFromEvent({ code, metaKey, shiftKey, altKey }: KeyboardEvent): string | null {
  const item = ALL_MENU_CONFIG.find(
    ({ shortKeyMap: keys }) =>
      keys?.code === code && keys.metaKey === metaKey && keys.shiftKey === shiftKey && keys.altKey === altKey,
  )
  return item?.label ?? null
}
