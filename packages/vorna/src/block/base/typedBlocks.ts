/** Text that spells a block becomes that block as it is typed. */
import typingConversions from '../../data/typing-conversions.json'
import { placeWhenRead } from '../../selection/sourceCursor'
import { MAX_DEPTH, markersInARow } from '../../state/plainParagraphs'
import type { IBlockState, IListItemState } from '../../types'
import { createBlock } from '../registry'
import { listManner, replaceByRow } from '../turnInto'
import type { Content } from './content'
import type { Format } from './format'
import { isFormat } from './formatText'
import { blocksAfter, firstNumber, joinNeighborLists, loosenAround, losesNumber, replaceOutside } from './lists'
import type { Parent } from './parent'
import { copyColumn, placeTypedLine, rememberColumn } from './typedLine'

type Construct =
  | 'bullet-list'
  | 'task-list'
  | 'order-list'
  | 'atx-heading'
  | 'setext-heading'
  | 'block-quote'
  | 'indented-code'
  | 'thematic-break'

const { fragments, flags } = typingConversions
/** Each fragment has one group: the one that is set names the construct. */
const INLINE_UPDATE_REG = new RegExp(fragments.map(({ source }) => source).join('|'), flags)
/** A box is text where no bullet stands before it, and must not hide what the other lines spell. */
const NO_TASK_REG = new RegExp(
  fragments.map(({ construct, source }) => (construct === 'task-list' ? '(?!)()' : source)).join('|'),
  flags,
)
/** A line without any of these spells nothing. At each key a very long text is searched for them alone. */
const MARKER_REG = /^(?:\[| {4})|(?:^|\n) {0,3}(?:[*+\-#>=_]|\d{1,9}[.)])/

const TASK_REG = /^\[([x ])\] {1,4}/i
const LIST_LINE_REG = /^ {0,3}(?:([*+-])|(\d{1,9})([.)])) {1,4}/
const HEADING_LINE_REG = /^ {0,3}#{1,6}(?=[ \t]|$)/
const UNDERLINE_REG = /^ {0,3}(?:={3,}|-{3,})(?= |$)/
const QUOTE_LINE_REG = /^ {0,3}> */
const NOTE_REG = /^ {0,3}\[\^([^^[\]\s]+)\]:/
const BREAK_LINE_REG = /^ {0,3}(?:\* *\* *\*|- *- *-|_ *_ *_)[ *_-]*$/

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
  before?: readonly string[]
  after?: readonly string[]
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
  if (isFormat(place.content)) place.content.ignoresNextSpace = place.ignoresSpace ?? false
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
  if (!block || content.autoPairType !== 'format') return null
  const note = convertToNote(place, block)
  if (note) return note

  const canBeTask = block.isFirstChild() && block.parent?.parent?.is('bullet-list')
  const spelling = canBeTask ? INLINE_UPDATE_REG : NO_TASK_REG
  const spelled = (MARKER_REG.test(content.text) && spelling.exec(spelledText(place))) || null
  const isSeveral = EMPTY_LINE_REG.test(content.text) || (spelled && spellsSeveral(place, spelled))
  if (block.is('paragraph') && isSeveral) return readAnew(place, block)
  const [, ...groups] = spelled ?? []
  const index = groups.findIndex((group) => group !== undefined)
  const marker = groups[index] ?? ''
  const construct = fragments[index]?.construct as Construct | undefined
  switch (construct) {
    case 'bullet-list':
    case 'order-list':
      return convertToList(place, block)
    case 'task-list':
      return convertToTaskList(place, block)
    case 'atx-heading':
      return convertToAtxHeading(place, block, marker.length)
    case 'setext-heading':
      return convertToSetextHeading(place, block, marker)
    case 'block-quote':
      return convertToBlockQuote(place, block)
    case 'indented-code':
      if (place.start <= marker.length) return convertToIndentedCodeBlock(place, block)
      return convertBehindTab(place, marker.length)
    case 'thematic-break':
      // A line of several kinds of markers is text.
      if (new Set(marker.replaceAll(' ', '')).size === 1) return convertToThematicBreak(place, block)
  }
  return convertToParagraph(place, block)
}

const ALL_UPDATES_REG = new RegExp(INLINE_UPDATE_REG.source, `${flags}g`)

/**
 * Whether the text has more than the one marker that can have been typed. It comes from elsewhere then: bullets of another
 * program were replaced by dashes, or it belongs to a document that opened as plain text.
 */
function spellsSeveral(place: ITypedCaret, first: RegExpExecArray): boolean {
  const isTyped = place.start <= first.index + first[0].length
  const [, second] = (isTyped ? spelledText(place) : place.content.text).matchAll(ALL_UPDATES_REG)
  return second !== undefined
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
  if (NO_TASK_REG.exec(text)?.index !== 0) return null
  content.text = text
  const place = { content, start: start - blanks, end: end - blanks }
  return convertOnce(place) ?? place
}

/** Puts the new block where the old one stands, and gives the caret's place in it. */
function rebuild(place: ITypedCaret, old: Parent, plan: IRebuild): ITypedCaret {
  const { before = [], after = [], shift = 0, rest = Number.POSITIVE_INFINITY } = plan
  const { vorna } = place.content
  const container = old.parent
  const leading = before.length > 0 ? createBlock(vorna, paragraph(before.join('\n'))) : null
  const trailing = after.length > 0 ? createBlock(vorna, paragraph(after.join('\n'))) : null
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

/** The lines before and after the first one, or the last, that a pattern accepts. */
function around(place: ITypedCaret, pattern: RegExp, find: 'findIndex' | 'findLastIndex' = 'findIndex') {
  const lines = place.content.text.split('\n')
  const index = spelledText(place)
    .split('\n')
    [find]((line) => pattern.test(line))
  const before = lines.slice(0, index)
  const line = lines[index] ?? ''
  const start = before.reduce((length, { length: own }) => length + own + 1, 0)
  return { before, line, after: lines.slice(index + 1), start, rest: start + line.length + 1 }
}

function convertToAtxHeading(place: ITypedCaret, block: Parent, level: number): ITypedCaret | null {
  const old = block.getState()
  const isSame = old.name === 'atx-heading' && old.meta.level === level
  // A heading has one line, but a text of several may have joined it.
  if (isSame && !old.text.includes('\n')) return null
  const { before, line, after, start, rest } = around(place, HEADING_LINE_REG)
  return rebuild(place, block, {
    state: { name: 'atx-heading', meta: { level }, text: line },
    before,
    after,
    shift: start,
    rest,
  })
}

function convertToThematicBreak(place: ITypedCaret, block: Parent): ITypedCaret | null {
  if (block.blockName === 'thematic-break') return null
  const { before, line, after, start, rest } = around(place, BREAK_LINE_REG)
  const state: IBlockState = { name: 'thematic-break', text: line }
  const next = rebuild(place, block, { state, before, after, shift: start, rest })
  // More dashes may make it the underline of a title.
  if (isFormat(next.content) && isFormat(place.content)) next.content.continuedAt = place.content.continuedAt
  return next
}

function convertToSetextHeading(place: ITypedCaret, block: Parent, underline: string): ITypedCaret | null {
  const level = underline.startsWith('=') ? 1 : 2
  const old = block.getState()
  if (old.name === 'setext-heading' && old.meta.level === level) return null
  const { before, after, rest } = around(place, UNDERLINE_REG)
  const state: IBlockState = { name: 'setext-heading', meta: { level, underline }, text: before.join('\n') }
  return rebuild(place, block, { state, after, rest })
}

/** The last line with a marker opens the item. */
function convertToList(place: ITypedCaret, block: Parent): ITypedCaret | null {
  const { vorna, text } = place.content
  const { before, line, after, start } = around(place, LIST_LINE_REG, 'findLastIndex')
  const [opening = '', marker, number, delimiter] = LIST_LINE_REG.exec(line) ?? []
  const isFirst = before.length === 0
  if (isFirst && number && delimiter && losesNumber(Number(number), delimiter, block)) {
    const end = text.indexOf(delimiter)
    place.content.write(`${text.slice(0, end)}\\${text.slice(end)}`, place.start + 1, place.end + 1)
    return null
  }
  const item: IListItemState = {
    name: 'list-item',
    children: [paragraph([line.slice(opening.length), ...after].join('\n'))],
  }
  const { loose } = listManner(vorna)
  const sign = delimiter === ')' ? ')' : '.'
  const state: IBlockState = number
    ? {
        name: 'order-list',
        meta: {
          start: isFirst ? firstNumber(Number(number), sign, block) : Number(number),
          delimiter: sign,
          loose,
        },
        children: [item],
      }
    : {
        name: 'bullet-list',
        meta: { marker: marker === '*' || marker === '+' ? marker : '-', loose },
        children: [item],
      }

  const shift = start + opening.length
  const next = rebuild(place, block, { state, before: isFirst ? [] : [before.join('\n').trim()], shift })
  joinNeighborLists(next.content.parent?.parent?.parent)
  // Typed before a space, the marker is complete, and the next space is the one that people type behind it.
  return { ...next, ignoresSpace: place.start < shift }
}

/** Only the item that the text opens changes its kind: the list is split around it. */
function convertToTaskList(place: ITypedCaret, block: Parent): ITypedCaret | null {
  const { content } = place
  const item = block.parent
  const list = item?.parent
  const [box = '', mark] = TASK_REG.exec(content.text) ?? []
  const old = item?.getState()
  if (!item || !list?.is('bullet-list') || old?.name !== 'list-item') return null
  const children = [paragraph(content.text.slice(box.length)), ...old.children.slice(1)]
  const taskList = createBlock(content.vorna, {
    name: 'task-list',
    meta: list.meta,
    children: [{ name: 'task-list-item', meta: { checked: mark !== ' ' }, children }],
  })
  copyColumn(list, taskList)
  replaceOutside(item, taskList)
  const target = taskList.firstContentInDescendant()
  joinNeighborLists(taskList)
  return target && placeIn(target, place, -box.length)
}

function convertToBlockQuote(place: ITypedCaret, block: Parent): ITypedCaret {
  const { before, line, after, start } = around(place, QUOTE_LINE_REG)
  const rest = line.replace(QUOTE_LINE_REG, '')
  const lines = [rest, ...after]
  const old = block.getState()
  const inner: IBlockState =
    old.name === 'setext-heading'
      ? { ...old, text: lines.join('\n') }
      : old.name === 'atx-heading'
        ? { ...old, text: lines.join(' ') }
        : paragraph(lines.join('\n'))
  const shift = start + line.length - rest.length
  const next = rebuild(place, block, { state: { name: 'block-quote', children: [inner] }, before, shift })
  return { ...next, ignoresSpace: line.charAt(shift - start - 1) === '>' }
}

/**
 * A label that is typed at the start of a paragraph makes a note of it. In a new paragraph of a note it begins the next
 * note, which takes what follows along.
 */
function convertToNote(place: ITypedCaret, block: Parent): ITypedCaret | null {
  const { content } = place
  const note = block.parent
  const [label = '', identifier] = NOTE_REG.exec(content.text) ?? []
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
  const lines = place.content.text.split('\n')
  const end = lines.findIndex((line) => !line.startsWith('    '))
  const code = end < 0 ? lines : lines.slice(0, end)
  const text = code.map((line) => line.slice(4)).join('\n')
  return rebuild(place, block, {
    shift: 4,
    state: { name: 'code-block', meta: { lang: '', type: 'indented' }, text },
    after: lines.slice(code.length),
  })
}

/** A heading or a break whose text has lost its marker. */
export function convertToParagraph(place: ITypedCaret, block: Parent, force = false): ITypedCaret | null {
  if (!force && (block.blockName === 'setext-heading' || block.blockName === 'paragraph')) return null
  return rebuild(place, block, { state: paragraph(place.content.text) })
}
