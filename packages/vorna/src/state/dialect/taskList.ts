import type { BlockToken, IListItemToken, IListToken, ListType } from './tokens'

const ITEM_MARKER = /^ {0,3}(?:([*+-])|\d{1,9}([.)]))/
const TASK_MARKER = /^\[[ xX]\](?=[ \t\n]|$)/
/** The marker with what follows it: the rest of a blank line, or the spaces before the text. */
const TASK_PREFIX = /^\[[ xX]\](?:[ \t]*\n|[ \t]*)/

/**
 * Lists hold one kind of item each, so an unordered list of plain and task items becomes one list per run.
 * Descends into everything that holds blocks. Changes the tokens in place.
 */
export function compatibleTaskList(tokens: BlockToken[]): BlockToken[] {
  const result: BlockToken[] = []
  for (const token of tokens) {
    if (token.type === 'list') {
      for (const item of token.items) item.tokens = compatibleTaskList(item.tokens)
      if (token.ordered) result.push(orderedList(token))
      else result.push(...unorderedLists(token))
    } else {
      if (token.type === 'blockquote' || token.type === 'footnote') token.tokens = compatibleTaskList(token.tokens)
      result.push(token)
    }
  }
  return result
}

/** Task markers count in unordered lists only: here they are text. */
function orderedList(list: IListToken): IListToken {
  list.listType = 'order'
  for (const item of list.items) {
    item.listItemType = 'order'
    item.bulletMarkerOrDelimiter = ITEM_MARKER.exec(item.raw)?.[2] ?? ''
    if (item.task) restoreTaskMarker(item)
  }
  return list
}

function unorderedLists(list: IListToken): IListToken[] {
  const lists: IListToken[] = []
  let current: IListToken | undefined
  for (const item of list.items) {
    const type: ListType = readTask(item) ? 'task' : 'bullet'
    item.listItemType = type
    item.bulletMarkerOrDelimiter = ITEM_MARKER.exec(item.raw)?.[1] ?? ''
    if (current?.listType !== type) {
      const { raw, ordered, loose } = list
      current = { type: 'list', raw, ordered, loose, start: '', listType: type, items: [] }
      lists.push(current)
    }
    current.items.push(item)
  }
  return lists
}

/** Whether an item is a task; if so, its marker leaves the text. */
function readTask(item: IListItemToken): boolean {
  const content = item.raw.replace(ITEM_MARKER, '').trimStart()
  const marker = TASK_MARKER.exec(content)
  if (item.task) {
    // The lexer also takes a box around a tab or a no-break space for a task.
    if (!marker) restoreTaskMarker(item)
    else removeCheckbox(item)
  }
  item.task = marker !== null && (item.task || removeTaskText(item))
  if (item.task) item.checked = !marker?.[0].startsWith('[ ]')
  return item.task
}

/** The lexer puts a token of its own before the text, or into the paragraph and its text. */
function removeCheckbox(item: IListItemToken): void {
  const [first] = item.tokens
  if (first?.type === 'checkbox') {
    item.tokens.shift()
  } else if (first?.type === 'paragraph' && first.tokens[0]?.type === 'checkbox') {
    const { raw } = first.tokens.shift()!
    if (first.text.startsWith(raw)) first.text = first.text.slice(raw.length)
    if (first.raw.startsWith(raw)) first.raw = first.raw.slice(raw.length)
  }
}

/** For markers that the lexer leaves in the text: those with nothing behind them on their line. */
function removeTaskText(item: IListItemToken): boolean {
  const index = item.tokens.findIndex(({ type }) => type !== 'space')
  const first = item.tokens[index]
  if ((first?.type !== 'text' && first?.type !== 'paragraph') || !TASK_MARKER.test(first.text)) return false
  item.text = item.text.trimStart().replace(TASK_PREFIX, '')
  first.text = first.text.replace(TASK_PREFIX, '')
  first.raw = first.raw.replace(TASK_PREFIX, '')
  if (!first.text) item.tokens.splice(index, 1)
  return true
}

/** Puts a marker that is no task back into the text, spaces and all. */
function restoreTaskMarker(item: IListItemToken): void {
  const marker = /\[[^\]]\][ \t]+/.exec(item.raw)?.[0]
  removeCheckbox(item)
  item.task = false
  const [first] = item.tokens
  if (!marker || (first?.type !== 'text' && first?.type !== 'paragraph')) return
  first.text = marker + first.text
  first.raw = marker + first.raw
}
