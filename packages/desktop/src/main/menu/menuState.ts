/**
 * Checks and enabled states that follow a window's page. Each item gets its final state in one step, so that
 * only true changes travel to where the menu is drawn.
 */
import type { Menu, MenuItem } from 'runtime'
import { COMMANDS, type CommandId, isCommand } from '../../common/commands'
import type { ApplicationMenuState, LineEnding, SelectionFormatState, ViewMode } from '../../common/records'
import { hasCode, takesCommand } from '../../common/selectionRules'

/** The last word of a page on each matter. */
export interface PageReports {
  view: Partial<Record<'showSideBar' | 'showTabBar' | 'isAlwaysOnTop' | ViewMode, boolean>>
  selection?: Partial<ApplicationMenuState>
  formats?: SelectionFormatState
  /** Only until the next selection. */
  isEditingEnabled?: boolean
  lineEnding?: LineEnding
}

function isChecked(mark: string, id: CommandId, { view, selection = {}, formats = {} }: PageReports): boolean {
  if (id.startsWith('format.')) return Boolean(formats[mark])
  if (!id.startsWith('paragraph.')) return Boolean(view[mark as keyof typeof view])
  const { affiliation = {}, isLooseListItem, isTable } = selection
  if (id === 'paragraph.loose-list-item') return Boolean(isLooseListItem)
  if (id === 'paragraph.table' && isTable) return Object.keys(affiliation).length > 0
  return Boolean(affiliation[mark]) || (id === 'paragraph.code-fence' && hasCode(affiliation))
}

function isEnabled(id: string, { view, selection = {}, isEditingEnabled }: PageReports): boolean {
  const needs = isCommand(id) ? COMMANDS[id].needs : 'text'
  if (needs === 'text') return !view.sourceCode && (isEditingEnabled ?? takesCommand(id, selection))
  // Plain text is a document that the rendered editor has not got.
  return !needs || isEditingEnabled !== false || Boolean(view.sourceCode)
}

const withSubmenus = (items: readonly MenuItem[]): MenuItem[] =>
  items.flatMap((item) => [item, ...withSubmenus(item.submenu?.items ?? [])])

/** Brings a menu that was built anew, or that a click has changed, to what the page has said. */
export function showReports(menu: Menu, reports: PageReports): void {
  for (const item of withSubmenus(menu.items)) {
    const { id } = item
    if (id === reports.lineEnding) item.checked = true
    if (!isCommand(id) && id !== 'review') continue
    const mark = isCommand(id) && COMMANDS[id].mark
    if (mark) item.checked = isChecked(mark, id, reports)
    item.enabled = isEnabled(id, reports)
  }
}
