/** What the menus and the toolbar are told about the selection. */
import type { ApplicationMenuState, SelectionFormatState } from '../../../common/records'

export interface SelectionEnd {
  /** The JSON path of the endpoint's text, joined by "/". */
  key: string
  offset: number
  /** "span" for ordinary text. */
  type?: string
  block: { text: string; functionType?: string }
}
export interface EnclosingBlock {
  type: string
  blockName?: string
  listType?: string
  isLooseListItem?: boolean
  functionType?: string
}
export interface StoreSelection {
  start: SelectionEnd
  end: SelectionEnd
  /** Outermost first. */
  affiliation: EnclosingBlock[]
  hasFrontMatter: boolean
}

/** Blocks further in count only as lists. */
const DEPTH = 3

const isCodeLike = (functionType: string): boolean =>
  /frontmatter|html|multiplemath/.test(functionType) || functionType.endsWith('code')

function listKey(listType: string | undefined): 'ol' | 'task' | 'ul' {
  if (listType === 'order') return 'ol'
  return listType === 'task' ? 'task' : 'ul'
}

export function createApplicationMenuState({
  start,
  end,
  affiliation,
  hasFrontMatter,
}: StoreSelection): ApplicationMenuState {
  const keys: Record<string, true> = {}
  const state: ApplicationMenuState = {
    isMultiline: start.key !== end.key,
    isLooseListItem: false,
    isCodeFences: false,
    isTable: false,
    hasFrontMatter: Boolean(hasFrontMatter),
    affiliation: keys,
  }

  const ends = [start, end]
  const isIn = (kind: string) => (point: SelectionEnd) => point.block.functionType === kind
  state.isCodeFences =
    ends.every(isIn('cellContent')) || ends.some((point) => point.type === 'span' && isIn('codeContent')(point))

  for (const { type, listType, isLooseListItem } of affiliation) {
    if (type !== 'ul' && type !== 'ol') continue
    keys[listKey(listType)] = true
    state.isLooseListItem = Boolean(isLooseListItem)
  }

  for (const { type, functionType } of affiliation.slice(0, DEPTH)) {
    if ((type === 'pre' || type === 'figure') && functionType) {
      if (functionType === 'table') {
        state.isTable = true
        keys.figure = true
      } else if (functionType === 'diagram' || isCodeLike(functionType)) {
        state.isCodeFences = true
        keys[functionType] = true
      }
      break
    }
    if (type !== 'ul' && type !== 'ol') keys[type] = true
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
