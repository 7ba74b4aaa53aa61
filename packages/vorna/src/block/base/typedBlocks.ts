/** Text that spells a block becomes that block as it is typed. */
import { placeWhenRead } from '../../selection/sourceCursor'
import { MAX_DEPTH, markersInARow } from '../../state/plainParagraphs'
import type { IBlockState, IListItemState, IRange } from '../../types'
import { createBlock } from '../registry'
import { listManner, replaceByRow } from '../turnInto'
import type { Content } from './content'
import type { Format } from './format'
import { isFormat } from './formatText'
import { blocksAfter, firstNumber, joinNeighborLists, loosenAround, losesNumber, replaceOutside } from './lists'
import type { Parent } from './parent'
import { type ISpelled, NOTE_LABEL_REG, spelledIn } from './spelling'
import { copyColumn, placeTypedLine, rememberColumn } from './typedLine'

/**
 * What looks like a marker inside a paragraph, but is text there: the number in "in\n1986. Then", one with nothing
 * behind it, the dashes in "a saying\n--- Ada".
 */
const TEXT_MARKER_REG =
  /(?<=\n) {0,3}(?:(?!1[.)])\d{1,9}[.)] {1,4}|(?:[*+]|1[.)]) {1,4}(?=\n)|(?:-{3,}|={3,})(?= .*[^\s=-]))/g

/** In the text of a numbered item, a line that begins with a date is no list in it. */
const OTHER_NUMBER_REG = /^ {0,3}(?!1[.)])\d/

/** What begins a block, with the space behind it. */
const FIRST_MARKER_REG = /^ {0,3}(?:#{1,6}(?=\s|$)|>|(?:[*+-]|\d{1,9}[.)])(?= )) */

/** It parts paragraphs, wherever it comes from. */
const EMPTY_LINE_REG = /\S[ \t]*\n[ \t]*\n\s*\S/

/** A place in a content that outlives the blocks around it. */
interface ITypedCaret {
  content: Content
  start: number
  end: number
  ignoresSpace?: boolean
}

/** The caret goes along with a text that has moved so far in its new content. */
function placeIn(content: Content, { start, end }: ITypedCaret, by: number): ITypedCaret {
  const move = (offset: number) => Math.min(Math.max(offset + by, 0), content.text.length)
  return { content, start: move(start), end: move(end) }
}

interface IRebuild {
  state: IBlockState
  /** The lines around the construct: they stay paragraphs. */
  before?: string | undefined
  after?: string | undefined
  /** How far the caret's text has moved to the left. */
  shift?: number
  /** Where the lines behind the construct begin, for a caret in them. */
  rest?: number
}

const paragraph = (text: string): IBlockState => ({ name: 'paragraph', text })

/**
 * Converts until nothing is spelled any more: the text of a new item may be a heading. The caret, if it is
 * in the content, goes along.
 */
export function convertTypedText(typed: Format) {
  if (spellsTooDeep(typed)) return
  const cursor = typed.getCursor()
  const { length } = typed.text
  const [start, end] = [cursor?.start.offset ?? length, cursor?.end.offset ?? length]
  const line = placeTypedLine(typed, start)
  if (!line) return
  const { content, taken, column } = line
  let place: ITypedCaret = { content, start: start - taken, end: end - taken }
  for (let next = convertOnce(place); next; next = convertOnce(place)) {
    place = { ...next, ignoresSpace: next.ignoresSpace || place.ignoresSpace }
  }
  rememberColumn(place.content, column, place.content !== content)
  if (!cursor || place.content === content) return
  place.content.pairs.keep(content, start - taken, place.start)
  place.content.setCursor(place.start, place.end, true)
  if (isFormat(place.content)) place.content.typing.ignoresNextSpace = place.ignoresSpace ?? false
}

/** Few texts have a line that is worth counting, and this runs at each key. */
const MANY_MARKERS_REG = new RegExp(markersInARow(MAX_DEPTH / 4), 'gm')

/** Thousands of markers in a row are no document: with that many quotes in each other it could not be read again. */
function spellsTooDeep(content: Format): boolean {
  const countOf = (markers: string) => markers.match(/[>*+.)-]/g)?.length ?? 0
  const lines = content.text.match(MANY_MARKERS_REG)
  return lines?.some((markers) => countOf(markers) + content.path.length / 2 > MAX_DEPTH) ?? false
}

/** The text with dots in place of such markers, but for one that the caret shows to be just typed. */
function spelledText({ content: { text, parent: block }, start }: ITypedCaret): string {
  const isNumbered = block?.parent?.parent?.is('order-list')
  const hideMarker = (marker: string, at: number) => {
    const isTyped = marker.endsWith(' ') && at < start && start <= at + marker.length
    return isTyped && !(isNumbered && OTHER_NUMBER_REG.test(marker)) ? marker : '.'.repeat(marker.length)
  }
  const spelled = text.includes('\n') ? text.replace(TEXT_MARKER_REG, hideMarker) : text
  // Behind a task's box every marker is text.
  if (!block?.isFirstChild() || !block.parent?.is('task-list-item')) return spelled
  return spelled.replace(FIRST_MARKER_REG, (marker) => (start <= marker.length ? marker : '.'.repeat(marker.length)))
}

function convertOnce(place: ITypedCaret): ITypedCaret | null {
  const { content } = place
  const block = content.parent
  if (!block || !isFormat(content)) return null
  const note = convertToNote(place, block)
  if (note) return note

  const canBeTask = block.isFirstChild() && block.parent?.parent?.is('bullet-list') === true
  const spelled = spelledIn(spelledText(place), canBeTask).next().value
  const isSeveral = EMPTY_LINE_REG.test(content.text) || (spelled && spellsSeveral(place, spelled))
  if (block.is('paragraph') && isSeveral) return readAnew(place, block)
  switch (spelled?.construct) {
    case 'bullet-list':
    case 'order-list':
      return convertToList(place, block, spelled)
    case 'task-list':
      return convertToTaskList(place, block, spelled)
    case 'atx-heading':
      return convertToAtxHeading(place, block, spelled)
    case 'setext-heading':
      return convertToSetextHeading(place, block, spelled)
    case 'block-quote':
      return convertToBlockQuote(place, block, spelled)
    case 'indented-code':
      if (place.start <= spelled.end) return convertToIndentedCodeBlock(place, block)
      return convertBehindTab(place, spelled.end)
    case 'thematic-break':
      // A line of several kinds of markers is text.
      if (new Set(spelled.marker.replaceAll(' ', '')).size === 1) return convertToThematicBreak(place, block, spelled)
  }
  return convertToParagraph(place, block)
}

/**
 * Whether the text has more than the one marker that can have been typed. It comes from elsewhere then: bullets of another
 * program were replaced by dashes, or it belongs to a document that opened as plain text.
 */
function spellsSeveral(place: ITypedCaret, first: ISpelled): boolean {
  const text = place.start <= first.match.end ? spelledText(place) : place.content.text
  const [, second] = spelledIn(text)
  // An underline is found behind whatever else there is.
  return second !== undefined || spelledIn(text.slice(0, first.start)).next().value !== undefined
}

/** Such a text becomes what it is in a document. */
function readAnew(place: ITypedCaret, block: Parent): ITypedCaret | null {
  const { vorna, jsonState, text } = place.content
  const blocks = jsonState.markdownToState(text).map((state) => createBlock(vorna, state))
  const [first] = blocks
  if (!first || (blocks.length === 1 && first.is('paragraph'))) return null
  const { path: [index, ...path] = [], offset = 0 } = placeWhenRead(jsonState, text, place.start) ?? {}
  const found = blocks[Number(index)]?.queryBlock(path)
  const target = found?.isContent() ? found : first.firstContentInDescendant()
  replaceByRow(block, blocks)
  return target && placeIn(target, place, offset - place.start)
}

/** Blanks that Tab has put before a text make no code of it while the text is written, but hide no marker either. */
function convertBehindTab({ content, start, end }: ITypedCaret, blanks: number): ITypedCaret | null {
  const text = content.text.slice(blanks)
  if (spelledIn(text, false).next().value?.match.start !== 0) return null
  content.text = text
  const place = { content, start: start - blanks, end: end - blanks }
  return convertOnce(place) ?? place
}

/** Puts the new block where the old one stands, and gives the caret's place in it. */
function rebuild(place: ITypedCaret, old: Parent, plan: IRebuild): ITypedCaret {
  const { before, after, shift = 0, rest = Number.POSITIVE_INFINITY } = plan
  const { vorna } = place.content
  const container = old.parent
  const leading = before === undefined ? null : createBlock(vorna, paragraph(before))
  const trailing = after === undefined ? null : createBlock(vorna, paragraph(after))
  const block = createBlock(vorna, plan.state)

  if (leading) container?.insertBefore(leading, old)
  old.replaceWith(block)
  if (trailing) container?.insertAfter(trailing, block)
  loosenAround(block)
  for (const neighbor of [leading, trailing]) checkText(neighbor)

  const below = place.start >= rest && block.next?.isParent() ? block.next.firstContentInDescendant() : null
  if (below) return placeIn(below, place, -rest)
  const target = plan.state.name === 'code-block' ? block.lastContentInDescendant() : block.firstContentInDescendant()
  return target ? placeIn(target, place, -shift) : place
}

function checkText(block: Parent | null) {
  const content = block?.firstContentInDescendant()
  if (content && isFormat(content)) convertTypedText(content)
}

/** The line of a marker, and those before and after it. */
function around({ content: { text } }: ITypedCaret, marker: IRange) {
  const start = text.lastIndexOf('\n', marker.start - 1) + 1
  const [line = ''] = text.slice(start).split('\n', 1)
  const rest = start + line.length + 1
  return {
    before: start > 0 ? text.slice(0, start - 1) : undefined,
    line,
    after: rest <= text.length ? text.slice(rest) : undefined,
    start,
    rest,
  }
}

function convertToAtxHeading(place: ITypedCaret, block: Parent, spelled: ISpelled): ITypedCaret | null {
  const old = block.getState()
  const level = spelled.marker.length
  const isSame = old.name === 'atx-heading' && old.meta.level === level
  // A heading has one line, but a text of several may have joined it.
  if (isSame && !old.text.includes('\n')) return null
  const { line, start, ...lines } = around(place, spelled)
  return rebuild(place, block, { ...lines, state: { name: 'atx-heading', meta: { level }, text: line }, shift: start })
}

function convertToThematicBreak(place: ITypedCaret, block: Parent, spelled: ISpelled): ITypedCaret | null {
  if (block.blockName === 'thematic-break') return null
  const { line, start, ...lines } = around(place, spelled)
  const next = rebuild(place, block, { ...lines, state: { name: 'thematic-break', text: line }, shift: start })
  // More dashes may make it the underline of a title.
  if (isFormat(next.content) && isFormat(place.content))
    next.content.typing.continuedAt = place.content.typing.continuedAt
  return next
}

function convertToSetextHeading(place: ITypedCaret, block: Parent, spelled: ISpelled): ITypedCaret | null {
  const { marker: underline } = spelled
  const level = underline.startsWith('=') ? 1 : 2
  const old = block.getState()
  if (old.name === 'setext-heading' && old.meta.level === level) return null
  const { before: text = '', after, rest } = around(place, spelled)
  const state: IBlockState = { name: 'setext-heading', meta: { level, underline }, text }
  return rebuild(place, block, { state, after, rest })
}

/** The marker opens an item with all that follows it. */
function convertToList(place: ITypedCaret, block: Parent, spelled: ISpelled): ITypedCaret | null {
  const { vorna, text } = place.content
  const { before } = around(place, spelled)
  const isFirst = before === undefined
  const number = Number.parseInt(spelled.marker, 10)
  const sign = spelled.marker.trimEnd().slice(-1)
  const isOrdered = spelled.construct === 'order-list'
  if (isFirst && isOrdered && losesNumber(number, sign, block)) {
    const end = text.indexOf(sign)
    place.content.write(`${text.slice(0, end)}\\${text.slice(end)}`, place.start + 1, place.end + 1)
    return null
  }
  const children: IListItemState[] = [{ name: 'list-item', children: [paragraph(text.slice(spelled.end))] }]
  const { loose } = listManner(vorna)
  const delimiter = sign === ')' ? ')' : '.'
  const start = isFirst && isOrdered ? firstNumber(number, delimiter, block) : number
  const state: IBlockState = isOrdered
    ? { name: 'order-list', meta: { start, delimiter, loose }, children }
    : { name: 'bullet-list', meta: { marker: sign === '*' || sign === '+' ? sign : '-', loose }, children }

  const next = rebuild(place, block, { state, before: before?.trim(), shift: spelled.end })
  joinNeighborLists(next.content.parent?.parent?.parent)
  // Typed before a space, the marker is complete, and the next space is the one that people type behind it.
  return { ...next, ignoresSpace: place.start < spelled.end }
}

/** Only the item that the text opens changes its kind: the list is split around it. */
function convertToTaskList(place: ITypedCaret, block: Parent, { marker: box }: ISpelled): ITypedCaret | null {
  const { content } = place
  const item = block.parent
  const list = item?.parent
  const old = item?.getState()
  if (!item || !list?.is('bullet-list') || old?.name !== 'list-item') return null
  const children = [paragraph(content.text.slice(box.length)), ...old.children.slice(1)]
  const taskList = createBlock(content.vorna, {
    name: 'task-list',
    meta: list.meta,
    children: [{ name: 'task-list-item', meta: { checked: !box.startsWith('[ ') }, children }],
  })
  copyColumn(list, taskList)
  replaceOutside(item, taskList)
  const target = taskList.firstContentInDescendant()
  joinNeighborLists(taskList)
  return target && placeIn(target, place, -box.length)
}

function convertToBlockQuote(place: ITypedCaret, block: Parent, spelled: ISpelled): ITypedCaret {
  const { text } = place.content
  const rest = text.slice(spelled.end).replace(/^ +/, '')
  const old = block.getState()
  const inner: IBlockState =
    old.name === 'setext-heading'
      ? { ...old, text: rest }
      : old.name === 'atx-heading'
        ? { ...old, text: rest.replaceAll('\n', ' ') }
        : paragraph(rest)
  const shift = text.length - rest.length
  const state: IBlockState = { name: 'block-quote', children: [inner] }
  const next = rebuild(place, block, { state, before: around(place, spelled).before, shift })
  return { ...next, ignoresSpace: shift === spelled.end }
}

/**
 * A label that is typed at the start of a paragraph makes a note of it. In a new paragraph of a note it begins the next
 * note, which takes what follows along.
 */
function convertToNote(place: ITypedCaret, block: Parent): ITypedCaret | null {
  const { content } = place
  const note = block.parent
  const [label = '', identifier] = NOTE_LABEL_REG.exec(content.text) ?? []
  if (identifier && note?.isScrollPage && block.is('paragraph') && content.vorna.options.footnote) {
    const children = [paragraph(content.text.slice(label.length).trimStart())]
    const state: IBlockState = { name: 'footnote', meta: { identifier }, children }
    return { ...rebuild(place, block, { state, shift: label.length }), ignoresSpace: true }
  }
  if (!identifier || !note?.is('footnote') || !block.is('paragraph') || block.isFirstChild()) return null
  const following = blocksAfter(block)
  const children = [paragraph(content.text.slice(label.length)), ...following.map((next) => next.getState())]
  const next = createBlock(content.vorna, { name: 'footnote', meta: { identifier }, children })
  for (const moved of [...following, block]) moved.remove()
  note.parent?.insertAfter(next, note)
  const target = next.firstContentInDescendant()
  return target && { ...placeIn(target, place, -label.length), ignoresSpace: true }
}

function convertToIndentedCodeBlock(place: ITypedCaret, block: Parent): ITypedCaret {
  const [code = ''] = /^(?: {4}.*(?:\n|$))+/.exec(place.content.text) ?? []
  const rest = place.content.text.slice(code.length)
  const text = code.replace(/\n$/, '').replace(/^ {4}/gm, '')
  return rebuild(place, block, {
    shift: 4,
    state: { name: 'code-block', meta: { lang: '', type: 'indented' }, text },
    after: rest || undefined,
  })
}

/** A heading or a break whose text has lost its marker. */
export function convertToParagraph(place: ITypedCaret, block: Parent, force = false): ITypedCaret | null {
  if (!force && (block.blockName === 'setext-heading' || block.blockName === 'paragraph')) return null
  return rebuild(place, block, { state: paragraph(place.content.text) })
}
