/** The kinds of blocks that menus offer, in sections. */
import type { IconNode } from 'lucide'
import { iconOf, MENU_SECTIONS, OFFERED_BLOCKS, offeredAs } from '../block/kinds'
import { isOsx } from '../config'
import type { Vorna } from '../vorna'

export interface IBlockItem {
  /** In English, by which it is translated. */
  title: string
  subTitle: string
  icon: IconNode
  label: string
  /** What a host calls it. */
  command: string
  /**
   * Text for display only; key presses are compared with shortKeyMap.
   */
  shortCut?: { mac: string; others: string }
  /**
   * The code names the physical key, so it stays the same when Alt changes the character that is
   * written.
   */
  shortKeyMap?: { code: string; metaKey: boolean; shiftKey: boolean; altKey: boolean }
}
export interface IBlockSection {
  name: string
  children: readonly IBlockItem[]
}

const MAC_SYMBOLS: Readonly<Record<string, string>> = { Alt: '⌥', Shift: '⇧' }

/**
 * 'Alt+KeyQ' becomes '⌥+⌘+Q' for Mac and 'Alt+Ctrl+Q' for others, with altKey true and shiftKey
 * false.
 */
function readKeys(keys: string): Pick<IBlockItem, 'shortCut' | 'shortKeyMap'> {
  // Reversed, so the key comes first and a missing modifier is undefined. Only one modifier is
  // read; a further one in front of it would be dropped.
  const [code = '', modifier] = keys.split('+').reverse()
  const key = code === 'Minus' ? '-' : code.replace(/^(?:Digit|Key)/, '')
  const before = (name: string | undefined) => (name ? `${name}+` : '')
  return {
    shortCut: { mac: `${before(MAC_SYMBOLS[modifier ?? ''])}⌘+${key}`, others: `${before(modifier)}Ctrl+${key}` },
    shortKeyMap: { code, metaKey: true, shiftKey: modifier === 'Shift', altKey: modifier === 'Alt' },
  }
}

export const MENU_CONFIG: readonly IBlockSection[] = MENU_SECTIONS.map((name) => ({
  name,
  children: OFFERED_BLOCKS.filter(({ section }) => section === name).map(
    ({ title, subTitle, label, command, keys }) => ({
      title,
      subTitle,
      icon: iconOf(label),
      label,
      command,
      ...(keys && readKeys(keys)),
    }),
  ),
}))
/**
 * The same item objects as in the sections, so they can be compared by identity.
 */
export const ALL_MENU_CONFIG: readonly IBlockItem[] = MENU_CONFIG.flatMap(({ children }) => children)

/**
 * A label that is not offered serves as its own title.
 */
export const titleOf = (label: string): string => offeredAs(label)?.title ?? label

/**
 * The host's text for the command wins; only null or undefined falls through to the built-in one.
 */
export const shortcutText = (vorna: Vorna, command: string, { shortCut }: Pick<IBlockItem, 'shortCut'>): string =>
  vorna.options.shortcutOf?.(command) ?? (isOsx ? shortCut?.mac : shortCut?.others) ?? ''

/** Which block a key press asks for. Control has no say. */
export function getLabelFromEvent({ code, metaKey, shiftKey, altKey }: KeyboardEvent): string | null {
  // Shift, Alt and Meta must match exactly, so an extra Shift finds nothing. Items without keys
  // never match, and the first match wins.
  const item = ALL_MENU_CONFIG.find(
    ({ shortKeyMap: keys }) =>
      keys?.code === code && keys.metaKey === metaKey && keys.shiftKey === shiftKey && keys.altKey === altKey,
  )
  return item?.label ?? null
}
