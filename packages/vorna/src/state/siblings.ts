/** What the writer asks about a block and the one before it: whether they read back as two, and as what they are. */
import { isBlockName, KINDS } from '../block/kinds'
import type {
  IBlockState,
  IBulletListState,
  ICodeBlockState,
  IListItemState,
  IOrderListState,
  ITableCellState,
  ITableRowState,
  ITableState,
  ITaskListItemState,
  ITaskListState,
} from '../types'
import { trimStart } from './trim'

export type ListState = IBulletListState | IOrderListState | ITaskListState
export type ItemState = IListItemState | ITaskListItemState
/** Items, rows and cells are written with the list or table that holds them. */
export type WritableState = Exclude<IBlockState, ItemState | ITableRowState | ITableCellState>

/** Under a paragraph, a line of "-" alone would be the paragraph's underline. */
const SETEXT_SAFE_BULLET_MARKER = '*'

const PARTS: ReadonlySet<string> = new Set(['list-item', 'task-list-item', 'table.row', 'table.cell'])

/** False for kinds that nobody knows, too. */
export function isWritable(state: IBlockState): state is WritableState {
  return isBlockName(state.name) && !PARTS.has(state.name)
}

export function isList(state: IBlockState): state is ListState {
  return state.name === 'bullet-list' || state.name === 'order-list' || state.name === 'task-list'
}

/** Lists, items, quotes and notes. */
export type ContainerState = Exclude<Extract<IBlockState, { children: unknown }>, ITableState | ITableRowState>
export const isContainer = (state: IBlockState): state is ContainerState =>
  ['blocks', 'items'].includes(KINDS[state.name].holds)

export function isBlank(state: IBlockState | undefined): boolean {
  return state === undefined || (state.name === 'paragraph' && !/[^ \t\n]/.test(state.text))
}

function isIndentedCode(state: IBlockState): state is ICodeBlockState {
  return state.name === 'code-block' && state.meta.type === 'indented'
}

/** Whether the indent of code would make it part of the block above. */
export function takesIndentedLines(before: IBlockState | null): boolean {
  return before !== null && (isList(before) || before.name === 'footnote' || isIndentedCode(before))
}

export function markOf({ meta }: ListState): string {
  return 'delimiter' in meta ? meta.delimiter : meta.marker
}

/** An empty first item right under a paragraph needs a marker that is no underline. */
export function withSafeMarker(state: WritableState, before: IBlockState | null): WritableState {
  const isUnderline =
    state.name === 'bullet-list' &&
    state.meta.marker === '-' &&
    before?.name === 'paragraph' &&
    !isBlank(before) &&
    isBlank(state.children[0]?.children[0])
  return isUnderline ? { ...state, meta: { ...state.meta, marker: SETEXT_SAFE_BULLET_MARKER } } : state
}

/** Whether an empty line stands between two blocks. `wantsLine` is the wish of the item around a list. */
export function isSeparated(before: IBlockState, state: WritableState, wantsLine: boolean): boolean {
  if (!isList(state)) return state.name !== 'frontmatter' && !(isDefinition(state) && isDefinition(before))
  // Another marker begins another list by itself, unless the one before is no more than a lone marker under a text.
  if (isList(before) && markOf(before) !== markOf(state)) {
    return isBlank(before.children.at(-1)?.children[0]) && !interruptsText(state)
  }
  // Bullets and tasks are items of one list to other readers, which is as loose as its parts.
  if (isList(before) && before.name !== state.name) return before.meta.loose || state.meta.loose
  return wantsLine || !canFollow(before, state)
}

/** A picture with a size is HTML, which the editor shows as a paragraph. */
export const SIZED_PICTURE = /^<img[^<>]+>$/

function canFollow(before: IBlockState, list: ListState): boolean {
  switch (before.name) {
    case 'paragraph':
      return !SIZED_PICTURE.test(before.text) && (list.name !== 'order-list' || interruptsText(list))
    case 'html-block':
      // Other HTML runs on to the next empty line.
      return /^<(?:!|\?|(?:script|pre|style|textarea)(?:[\s>]|$))/i.test(before.text)
    default:
      return before.name !== 'footnote'
  }
}

/** Markdown takes a line for text that a list with another number, or without a text, begins with. */
function interruptsText(list: ListState): boolean {
  return (list.name !== 'order-list' || list.meta.start === 1) && !isBlank(list.children[0]?.children[0])
}

const DEFINITION =
  /^\[(?!\^|\s*\])(?:\\.|[^\\[\]\n])+\]:[ \t]*(?:<[^<>\n]*>|[^\s<()]+)(?:[ \t]+(?:"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|\((?:\\.|[^()\\\n])*\)))?[ \t]*$/

/** Link definitions stand line by line, as people write them at the end of a document. */
function isDefinition(state: IBlockState): boolean {
  return state.name === 'paragraph' && state.text.includes(']:') && DEFINITION.test(trimStart(state.text))
}
