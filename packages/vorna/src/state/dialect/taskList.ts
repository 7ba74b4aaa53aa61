import { trim } from '../trim'
import { countNewlines } from './sourceText'
import { type BlockToken, type IListItemToken, type IListToken, isHolder, type ListType } from './tokens'

/** A bullet or a delimiter, and the box of a task behind it. */
const ITEM_START = /^ {0,3}(?:([*+-])|\d{1,9}([.)]))\s*(\[[ xX]\](?=[ \t\n]|$))?/
const TASK_MARKER = /^\[[ xX]\](?=[ \t\n]|$)/
/** The marker with what follows it: the rest of a blank line, or the spaces before the text. */
const TASK_PREFIX = /^\[[ xX]\][ \t]*\n?/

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
      else for (const list of unorderedLists(token)) result.push(list)
    } else {
      if (isHolder(token)) token.tokens = compatibleTaskList(token.tokens)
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
    item.bulletMarkerOrDelimiter = ITEM_START.exec(item.raw)?.[2] ?? ''
    if (item.task) restoreTaskMarker(item)
  }
  return list
}

function unorderedLists(list: IListToken): IListToken[] {
  const lists: IListToken[] = []
  let current: IListToken | undefined
  for (const item of list.items) {
    const [, bullet = '', , box] = ITEM_START.exec(item.raw) ?? []
    const type: ListType = readTask(item, box) ? 'task' : 'bullet'
    item.listItemType = type
    item.bulletMarkerOrDelimiter = bullet
    if (current?.listType !== type) {
      const { raw, ordered, loose } = list
      current = { type: 'list', raw, ordered, loose, start: '', listType: type, items: [] }
      lists.push(current)
    }
    current.items.push(item)
  }
  if (lists.length === 1) return lists
  let lines = list.raw.split(/(?<=\n)/)
  for (const part of lists) {
    part.loose &&= isLoose(part)
    const count = part === lists.at(-1) ? lines.length : countNewlines(part.items.map(({ raw }) => raw).join(''))
    part.raw = lines.slice(0, count).join('')
    lines = lines.slice(count)
  }
  return lists
}

/** An empty line between two lists loosens neither of them. */
function isLoose({ items }: IListToken): boolean {
  const isParted = ({ tokens }: IListItemToken) =>
    tokens.slice(0, -1).some(({ type, raw }) => type === 'space' && !trim(raw))
  return items.length < 2 || items.some(isParted) || items.slice(0, -1).some(({ raw }) => /\n[ \t]*\n\s*$/.test(raw))
}

/** Whether an item is a task; if so, its marker leaves the text. */
function readTask(item: IListItemToken, box: string | undefined): boolean {
  if (!box) {
    // The lexer also takes a box around a tab or a no-break space for a task.
    if (item.task) restoreTaskMarker(item)
    item.task = false
    return false
  }
  if (!item.task && !startsWithMarker(item)) return false
  removeTaskMarker(item)
  item.task = true
  item.checked = box !== '[ ]'
  return true
}

function firstBlock(item: IListItemToken): BlockToken | undefined {
  return item.tokens.find(({ type }) => type !== 'space')
}

/** The lexer leaves markers in the text that have nothing behind them on their line. */
function startsWithMarker(item: IListItemToken): boolean {
  const first = firstBlock(item)
  return (first?.type === 'text' || first?.type === 'paragraph') && TASK_MARKER.test(first.text.trimStart())
}

function removeTaskMarker(item: IListItemToken): void {
  const first = firstBlock(item)
  if (first?.type === 'checkbox') {
    item.tokens = item.tokens.filter((token) => token !== first)
  } else if (first?.type === 'text' || first?.type === 'paragraph') {
    first.text = first.text.trimStart().replace(TASK_PREFIX, '')
    // Its line is still one of the item's.
    if (!first.text) Object.assign(first, { type: 'space' })
  }
}

/** The lexer takes the marker out of the text in a tight list, and puts one space behind it in a loose one. */
function restoreTaskMarker(item: IListItemToken): void {
  const marker = /\[[^\]]\][ \t]+/.exec(item.raw)?.[0] ?? ''
  const isTight = item.tokens[0]?.type === 'checkbox'
  if (isTight) item.tokens.shift()
  const [first] = item.tokens
  if (first?.type !== 'text' && first?.type !== 'paragraph') return
  first.text = marker + (isTight ? first.text : first.text.replace(/^\[[^\]]\][ \t]+/, ''))
}
