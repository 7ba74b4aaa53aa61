/**
 * Checks and enabled states that follow a window's page. Each item gets its final state in one step, so that
 * only true changes travel to where the menu is drawn.
 */
import type { Menu, MenuItem } from 'runtime'
import table from '../../common/data/menu-state.json'
import menuTable from '../../common/data/menus.json'
import type { ApplicationMenuState, LineEnding, SelectionFormatState, ViewMode } from '../../common/records'
import { hasCode, takesFormatCommand, takesParagraphCommand } from '../../common/selectionRules'

export type SelectionMenuState = Partial<ApplicationMenuState>
export type ViewState = Partial<Record<'showSideBar' | 'showTabBar' | ViewMode, boolean>>

/** The last word of a page on each matter. */
export interface PageReports {
  view: ViewState
  selection?: SelectionMenuState
  formats?: SelectionFormatState
  /** Only until the next selection. */
  isEditingEnabled?: boolean
  lineEnding?: LineEnding
  isAlwaysOnTop?: boolean
}

const MENU_ID_FORMAT_MAP = new Map(Object.entries(table.formatItems))
const MENU_ID_MAP = new Map(Object.entries(table.paragraphItems))
const { paragraph, format } = menuTable.menus
const COMMANDS = new Map(
  [...paragraph.items, ...format.items].flatMap((item) =>
    'command' in item && item.id ? [[item.id, item.command]] : [],
  ),
)
/** Lines between the items have none. */
const commandOf = ({ id }: MenuItem): string => COMMANDS.get(id) ?? ''

const VIEW_ITEMS = new Map<string, string>([
  ['showSideBar', 'sideBarMenuItem'],
  ['showTabBar', 'tabBarMenuItem'],
  ['sourceCode', 'sourceCodeModeMenuItem'],
  ['typewriter', 'typewriterModeMenuItem'],
  ['focus', 'focusModeMenuItem'],
])

/** Items directly in a menu; those of its submenus keep their own states. */
const itemsOf = (menu: Menu, id: string): readonly MenuItem[] => menu.getMenuItemById(id)?.submenu?.items ?? []
const paragraphItems = (menu: Menu) => itemsOf(menu, 'paragraphMenuEntry')
const formatItems = (menu: Menu) => itemsOf(menu, 'formatMenuItem')

export function setChecked(menu: Menu, id: string, checked: boolean): void {
  const item = menu.getMenuItemById(id)
  if (item) item.checked = checked
}

export function updateFormatMenu(menu: Menu, formats: SelectionFormatState): void {
  for (const item of formatItems(menu)) {
    const format = MENU_ID_FORMAT_MAP.get(item.id)
    item.checked = format !== undefined && Boolean(formats[format])
  }
}

/** `isEditingEnabled` enables or disables every item, whatever the selection is. */
export function updateSelectionMenus(menu: Menu, state: SelectionMenuState, isEditingEnabled?: boolean): void {
  for (const item of paragraphItems(menu)) {
    item.checked = isParagraphChecked(item.id, state)
    item.enabled = isEditingEnabled ?? takesParagraphCommand(commandOf(item), state)
  }
  for (const item of formatItems(menu)) item.enabled = isEditingEnabled ?? takesFormatCommand(commandOf(item), state)
  enable(menu, table.enabledInRenderedDocuments, isEditingEnabled ?? true)
}

function enable(menu: Menu, ids: readonly string[], enabled: boolean): void {
  for (const id of ids) {
    const item = menu.getMenuItemById(id)
    if (item) item.enabled = enabled
  }
}

function isParagraphChecked(id: string, { affiliation = {}, isLooseListItem, isTable }: SelectionMenuState): boolean {
  if (id === 'looseListItemMenuItem') return Boolean(isLooseListItem)
  if (id === 'tableMenuItem' && isTable) return Object.keys(affiliation).length > 0
  if (id === 'codeFencesMenuItem' && hasCode(affiliation)) return true
  const block = MENU_ID_MAP.get(id)
  return block !== undefined && Boolean(affiliation[block])
}

export function viewLayoutChanged(menu: Menu, view: ViewState): void {
  for (const [entry, value] of Object.entries(view)) {
    const id = VIEW_ITEMS.get(entry)
    if (id) setChecked(menu, id, Boolean(value))
  }
  if (!('sourceCode' in view)) return
  for (const id of ['typewriterModeMenuItem', 'focusModeMenuItem']) {
    const item = menu.getMenuItemById(id)
    if (item) item.enabled = !view.sourceCode
  }
}

export function updateLineEnding(menu: Menu, lineEnding: LineEnding): void {
  setChecked(menu, 'crlfLineEndingMenuEntry', lineEnding === 'crlf')
  setChecked(menu, 'lfLineEndingMenuEntry', lineEnding === 'lf')
}

/** Brings a menu that was built anew, or that a click has changed, to what the page has said. */
export function showReports(menu: Menu, reports: PageReports): void {
  const { view, selection = {}, formats = {}, isEditingEnabled, lineEnding, isAlwaysOnTop = false } = reports
  viewLayoutChanged(menu, view)
  updateSelectionMenus(menu, selection, isEditingEnabled)
  // Plain text is a document that the rendered editor has not got.
  enable(menu, table.enabledWithDocument, isEditingEnabled !== false || Boolean(view.sourceCode))
  updateFormatMenu(menu, formats)
  if (lineEnding) updateLineEnding(menu, lineEnding)
  setChecked(menu, 'alwaysOnTopMenuItem', isAlwaysOnTop)
}
