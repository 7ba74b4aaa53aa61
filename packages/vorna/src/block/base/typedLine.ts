/**
 * A line of Markdown that somebody types in full, though Enter has made its beginning already: it comes to stand where a
 * reader of the file would see it.
 */
import { breakOut, liftItem } from '../content/listItems'
import { checkboxOf } from '../gfm/checkCascade'
import { closeOpenedLine } from './breakText'
import type { Content } from './content'
import type { Format } from './format'
import { goesOn, isList, isListItem, joinNeighborLists, type ListBlock, loosenAround, numberAt } from './lists'
import type { Parent } from './parent'
import { type Construct, NOTE_LABEL_REG, spelledIn } from './spelling'
import type { TreeNode } from './treeNode'

/** The columns in which lists, and the code in them, begin that were typed with their blanks. */
const typedColumns = new WeakMap<TreeNode, number>()

export const typedColumn = (block: TreeNode): number => typedColumns.get(block) ?? 0

export function copyColumn(from: TreeNode, to: TreeNode) {
  const column = typedColumns.get(from)
  if (column !== undefined) typedColumns.set(to, column)
}

/** Of a typed line, which may have made a list. */
export function rememberColumn(content: Content, column: number, isConverted: boolean) {
  const list = isConverted && content.is('paragraph.content') ? content.parent?.parent?.parent : null
  const block = isList(list) ? list : content.parent
  if (block && column > 0) typedColumns.set(block, column)
}

/** How far Tab goes in a file. */
export const TAB_COLUMNS = 4

const TASK_REG = /^\[[x ]\] $/i
/** It may become any of those below. */
const BEGUN_REG = /^ *(?:[*+-]|[-_*~`]{1,2}|\$|\d{1,9}[.)]?|#{1,6}|>)?$/
const OTHER_BLOCK_REG = /^(?:```|~~~|\$\$|\|)$/

/** What a line is about to be that holds nothing but a marker yet. */
function begun(line: string): Construct | null {
  const text = line.trimStart()
  const spelled = spelledIn(text, false).next().value
  return spelled?.match.start === 0 && !text.slice(spelled.end).trim() ? spelled.construct : null
}

const columnOf = (list: ListBlock): number => typedColumns.get(list) ?? wordsColumnOf(list.parent)

/** Where the words of an item begin, and all else that stands in it. Outside of lists that is the margin. */
function wordsColumnOf(item: Parent | null | undefined): number {
  const list = item?.parent
  if (!item || !isList(list)) return 0
  return columnOf(list) + (list.is('order-list') ? `${numberAt(list, list.offset(item))}`.length + 2 : 2)
}

function isInTypedList(block: TreeNode): boolean {
  for (let node = block.parent; node; node = node.parent) if (typedColumns.has(node)) return true
  return false
}

/** Quotes in which the line stands, in items or not. */
function quotesAround(content: Content): number {
  let count = 0
  for (let node = content.parent?.parent; node; node = node.parent) if (node.is('block-quote')) count++
  return count
}

const blanksOf = (typed: string) => typed.search(/[^ ]|$/)

const isItemMarker = (construct: Construct | null) => construct === 'bullet-list' || construct === 'order-list'

interface ITypedLine {
  content: Format
  /** How many characters before the caret are gone. */
  taken: number
  /** Where the line begins. */
  column: number
}

/** Moves the line that Enter has begun to where its marker stands for a reader. Null when nothing is left to be done. */
export function placeTypedLine(content: Format, start: number): ITypedLine | null {
  const typed = content.text.slice(0, start)
  const stays = { content, taken: 0, column: blanksOf(typed) }
  if (content.typing.continuedAt === null) return stays
  const note = content.parent?.prev
  if (note?.is('footnote') && typed.startsWith(NOTE_BLANKS)) return goOnInNote(content, note, start)
  const quotes = typed.startsWith('>') ? quotesAround(content) : 0
  if (quotes === 0) return placeInLists(content, typed, stays)
  if (/^(?:> ?)+$/.test(typed)) return null
  // Enter has quoted the line already. One more mark than there are quotes around begins another.
  const [{ length: taken } = ''] = new RegExp(`^(?:> ?){1,${quotes}}`).exec(typed) ?? []
  content.write(content.text.slice(taken), start - taken)
  return placeInLists(content, typed.slice(taken), { ...stays, taken })
}

/** What stands so far in below a note. */
const NOTE_BLANKS = '    '

function goOnInNote(content: Format, note: Parent, start: number): ITypedLine {
  const { length: taken } = NOTE_BLANKS
  const text = content.text.slice(taken)
  content.text = ''
  content.parent?.insertInto(note)
  const target = note.lastContentInDescendant() as Format
  target.write(text, start - taken)
  return { content: target, taken, column: 0 }
}

function placeInLists(content: Format, typed: string, stays: ITypedLine): ITypedLine | null {
  const { parent: paragraph } = content
  const item = isListItem(paragraph?.parent) ? paragraph.parent : null
  const list = item?.parent ?? paragraph?.prev
  if (!paragraph || !isList(list)) return stays
  const blanks = blanksOf(typed)
  if (BEGUN_REG.test(typed)) return item || blanks > 1 ? null : stays
  const marker = begun(typed)
  const isItem = isItemMarker(marker)
  // They part a text, and nobody wants them in an item because Enter has just made one. Before words, dashes are text.
  const isNote = content.vorna.options.footnote && NOTE_LABEL_REG.test(typed)
  const isParting = marker === 'atx-heading' || begun(content.text) === 'thematic-break' || isNote
  const isOther = marker === 'block-quote' || OTHER_BLOCK_REG.test(typed.trimStart())
  const isBlock = isItem || isParting || (blanks > 1 && isOther)
  const isNew = item !== null && paragraph.isOnlyChild()
  if (isNew && item.is('task-list-item') && TASK_REG.test(typed)) {
    checkboxOf(item)?.update(!typed.startsWith('[ '), 'user')
    return takeMarker(content, typed)
  }
  const typedColumn = blanks + (content.typing.continuedAt ?? 0)
  // Below a list that was typed with its blanks, words without any are outside.
  const isBelowTyped = isList(paragraph.prev) && typedColumns.has(paragraph.prev)
  const isOutside = item !== null && typedColumn === 0 && isBelowTyped
  if (!isBlock && blanks < 2 && !isOutside) return stays

  const text = content.text.slice(blanks)
  const caret = typed.length - blanks
  if (!isBlock && isNew && item.prev) {
    // The next line of the words above.
    liftItem(item)
    content.write(text, caret)
    closeOpenedLine(content)
    return null
  }
  // Enter goes on in the same list. Only who has typed the blanks of the lines above leaves it by typing none.
  const column = isItem && blanks === 0 && !isInTypedList(paragraph) ? columnOf(list) : typedColumn
  if (isNew && isItem && isOnLevel(item, column) && isMarkerOf(item, typed.trim())) {
    if (typedColumn > 0) typedColumns.set(list, typedColumn)
    return takeMarker(content, typed)
  }
  content.text = ''
  const place = moveTo(column, paragraph)
  if (!isItem) loosenAround(place)
  const target = place.firstContentInDescendant() as Format
  target.write(text, caret)
  if (!isBlock) target.typing.continuedAt = null
  return { content: target, taken: stays.taken + blanks, column: typedColumn }
}

const isOnLevel = (item: Parent, column: number) =>
  column < wordsColumnOf(item) && column >= wordsColumnOf(item.parent?.parent)

function isMarkerOf(item: Parent, marker: string): boolean {
  const { parent: list } = item
  // A bullet without a box is another item.
  if (!isList(list) || list.is('task-list')) return false
  if (!list.is('order-list')) return marker === list.meta.marker
  return marker.endsWith(list.meta.delimiter) && goesOn(Number.parseInt(marker, 10), list, list.offset(item))
}

/** Enter has put the marker there already. */
function takeMarker(content: Format, typed: string): null {
  content.typing.continuedAt = null
  content.write(content.text.slice(typed.length), 0)
  // With the same mark typed once more, nothing would be left of the step.
  content.vorna.flush()
  content.vorna.editor.history.cutoff()
  return null
}

/** As Enter would, out of the items that begin behind the column, and into those above that reach as far. */
function moveTo(column: number, paragraph: Parent): Parent {
  let place = paragraph
  let isNew = place.isOnlyChild()
  for (let item = place.parent; isListItem(item) && (isNew || column < wordsColumnOf(item)); item = place.parent) {
    const isAlone = place.isOnlyChild()
    const outside = breakOut(place, item)
    if (!isAlone) continue
    place = outside
    isNew = false
  }
  for (let list = place.prev; isList(list) && list.lastChild; list = place.prev) {
    if (wordsColumnOf(list.lastChild) > column) break
    place.insertInto(list.lastChild)
    joinNeighborLists(list)
  }
  return place
}
