/** Which commands the selection takes. Menus and palette offer the same. */
import table from './data/menu-state.json'
import type { ApplicationMenuState } from './records'

type Selection = Partial<ApplicationMenuState>

const CROSS_BLOCK_ENABLED_PARAGRAPH = new Set(table.enabledAcrossBlocks)
const CROSS_BLOCK_DISABLED_FORMAT = new Set(table.disabledAcrossBlocks)

export const hasCode = (affiliation: Record<string, true>): boolean =>
  Object.keys(affiliation).some((block) => block.endsWith('code'))

export function takesParagraphCommand(command: string, selection: Selection): boolean {
  const { affiliation = {}, isDisabled, isCodeFences, isCodeContent, isMultiline, hasFrontMatter } = selection
  if (isDisabled) return false
  if (command === 'paragraph.loose-list-item' && !['ul', 'ol', 'task'].some((list) => affiliation[list])) return false
  if (command === 'paragraph.front-matter' && hasFrontMatter) return false
  // Code can be turned back into text, and into nothing else.
  if (isCodeFences) return command === 'paragraph.code-fence' && Boolean(isCodeContent) && hasCode(affiliation)
  return !isMultiline || CROSS_BLOCK_ENABLED_PARAGRAPH.has(command)
}

/** In the cells of a table every format works. */
export function takesFormatCommand(command: string, { isDisabled, isCodeFences, isMultiline }: Selection): boolean {
  if (isDisabled) return true
  return !isCodeFences && !(isMultiline && CROSS_BLOCK_DISABLED_FORMAT.has(command))
}
