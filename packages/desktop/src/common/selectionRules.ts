/** Which commands the selection takes. Menus, palette and toolbar offer the same. */
import type { ApplicationMenuState } from './records'

/** They hold one text. */
const CROSS_BLOCK_DISABLED_FORMAT = ['format.hyperlink', 'format.image']

export const hasCode = (affiliation: Record<string, true>): boolean =>
  Object.keys(affiliation).some((block) => block.endsWith('code'))

const LISTS = ['ul', 'ol', 'task']

/** Where the keys of these commands do something. Beside code, formulas and tables most put a new block below. */
export function takesCommand(command: string, selection: Partial<ApplicationMenuState>): boolean {
  const { affiliation = {}, isTable, isCodeFences, isMultiline, hasFrontMatter } = selection
  const hasWords = !isTable && !isCodeFences && !affiliation.hr
  if (command.startsWith('format.') || command === 'review') {
    // In the cells of a table every format works, and over several blocks in those that take some.
    if (isTable) return true
    return isMultiline ? !CROSS_BLOCK_DISABLED_FORMAT.includes(command) : !isCodeFences
  }
  switch (command) {
    case 'paragraph.upgrade-heading':
      return hasWords && !affiliation.h1
    case 'paragraph.degrade-heading':
      return hasWords && !affiliation.p
    case 'paragraph.loose-list-item':
      return LISTS.some((list) => affiliation[list])
    case 'paragraph.paragraph':
      return !isTable
    case 'paragraph.front-matter':
      return !hasFrontMatter
    default:
      return true
  }
}
