/** What the menus and the toolbar are told about the selection. */
import type { ITextSelectionChange } from 'vorna'
import type { ApplicationMenuState, SelectionFormatState } from '../../../common/records'

/** What the menus call tables and the blocks that hold source text. */
const SOURCE_BLOCKS: Readonly<Record<string, string>> = {
  table: 'figure',
  'code-block': 'fencecode',
  frontmatter: 'frontmatter',
  'html-block': 'html',
  'math-block': 'multiplemath',
  diagram: 'diagram',
}

/** Blocks further in count only as lists. */
const DEPTH = 3

const LISTS = { bullet: 'ul', order: 'ol', task: 'task' } as const

/** An image or a rectangle of cells has neither text nor blocks around it. */
export type Selected = Partial<Omit<ITextSelectionChange, 'kind'>>

export function createApplicationMenuState(
  { anchorBlock, focusBlock, anchorBlockInfo, focusBlockInfo, affiliation = [] }: Selected,
  hasFrontMatter: boolean,
): ApplicationMenuState {
  const ends = [anchorBlockInfo?.functionType, focusBlockInfo?.functionType]
  const keys: Record<string, true> = {}
  const state: ApplicationMenuState = {
    isMultiline: anchorBlock !== focusBlock,
    isLooseListItem: false,
    isCodeFences: ends.every((end) => end === 'cellContent') || ends.includes('codeContent'),
    isTable: false,
    hasFrontMatter,
    affiliation: keys,
  }

  for (const { listType, isLooseListItem } of affiliation) {
    if (!listType) continue
    keys[LISTS[listType]] = true
    state.isLooseListItem = Boolean(isLooseListItem)
  }

  for (const { type, blockName, listType } of affiliation.slice(0, DEPTH)) {
    if (listType) continue
    const source = SOURCE_BLOCKS[blockName]
    keys[source ?? type] = true
    if (!source) continue
    state[blockName === 'table' ? 'isTable' : 'isCodeFences'] = true
    break
  }

  // A paragraph in a list or a quote is no plain paragraph, and a list item goes without saying.
  if (Object.keys(keys).length > 1) delete keys.p
  if (keys.ul || keys.ol) delete keys.li
  return state
}

/** An inline format by its type, one made of HTML tags by its tag. */
export function createSelectionFormatState(formats: Array<{ type?: string; tag?: string }>): SelectionFormatState {
  const state: SelectionFormatState = {}
  for (const { type, tag } of formats) {
    const key = type === 'html_tag' ? tag : type
    if (key) state[key] = true
  }
  return state
}
