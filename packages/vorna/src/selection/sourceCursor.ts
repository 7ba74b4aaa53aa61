/**
 * The caret to and from a line and column of the document's text, which is how source mode holds it. A marker is
 * written at the caret, and where it turns up after reading or writing is the answer. Only a copy of the text or of
 * the state ever holds it: the live tree, the document and the undo history are not touched.
 */
import type { Content } from '../block/base/content'
import type { TreeNode } from '../block/base/treeNode'
import { giveData, holdData } from '../state/heldData'
import type { JSONState } from '../state/jsonState'
import { told } from '../state/layout/parts'
import type { IBlockState, ICaretOffset, IIndexCursor, ILineColumn, ILineInSight, JSONPath } from '../types'
import type { Vorna } from '../vorna'
import { textAt } from './movedPlace'
import type { IPublicCursorInput, ISelectionEndpoint } from './types'

/** Letters and digits alone: Markdown reads and writes them as they are. */
const SENTINEL = 'VoRnAcUrSoRzZqAnChOr9x7kPvWb'

/** Places a caret or a range that a host has stored. Does nothing when its place is gone. */
export function setCursor({ editor }: Vorna, cursor: IPublicCursorInput) {
  const anchor = cursor.anchor ?? cursor.start
  const focus = cursor.focus ?? cursor.end ?? anchor
  const anchorPath = cursor.anchorPath ?? cursor.path
  const focusPath = cursor.focusPath ?? cursor.path ?? anchorPath
  const contentAt = (path: JSONPath | undefined) => (path ? editor.scrollPage?.queryBlock([...path]) : null)
  const anchorBlock = cursor.anchorBlock ?? cursor.block ?? contentAt(anchorPath)
  const focusBlock = cursor.focusBlock ?? cursor.block ?? contentAt(focusPath) ?? anchorBlock
  if (!anchor || !focus || !anchorBlock?.isContent() || !focusBlock?.isContent()) return

  if (anchorBlock === focusBlock) {
    anchorBlock.setCursor(Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset), true)
  } else {
    const end = (block: Content, { offset }: ICaretOffset) => ({ block, offset })
    editor.selection.setSelection(end(anchorBlock, anchor), end(focusBlock, focus))
  }
}

/** False, with nothing changed, when an end lies outside the document's lines. */
export function setCursorByOffset(vorna: Vorna, { anchor, focus }: IIndexCursor): boolean {
  if (!vorna.editor.scrollPage || !anchor || !focus) return false
  const [from, to] = placesOf(vorna, [anchor, focus])
  if (from === null || from === undefined || to === null || to === undefined) return false
  const first = findInTree(vorna, from)
  const second = from === to ? first : findInTree(vorna, to)
  if (!first || !second) return false
  setCursor(vorna, { anchor: first, anchorBlock: first.block, focus: second, focusBlock: second.block })
  return true
}

/** Where they stand in the text that has names in place of the data of pictures; null outside of its lines. */
function placesOf(vorna: Vorna, places: readonly ILineColumn[]): (number | null)[] {
  vorna.flush()
  const text = giveData(vorna.getText())
  const lines = text.split('\n')
  return places.map(({ line, ch }) => {
    const own = Number.isInteger(line) ? lines[line] : undefined
    if (own === undefined) return null
    const start = lines.slice(0, line).reduce((length, before) => length + before.length + 1, 0)
    return holdData(text.slice(0, start + _clampOffset(ch, own.length))).length
  })
}

/** The line that the reader keeps in sight when the document is shown as text: the caret's, or the first in the window. */
export function getLineInSight(vorna: Vorna): ILineInSight | null {
  vorna.flush()
  const line = vorna.editor.scrollPage?.reading.readLine()
  const place = line && findInText(vorna, line)
  return place ? { ...place, top: line.top } : null
}

export function showLineInSight(vorna: Vorna, line: ILineInSight) {
  const [place] = placesOf(vorna, [line])
  const found = typeof place === 'number' ? findInTree(vorna, place) : null
  if (found) vorna.editor.scrollPage?.reading.show({ path: found.block.path, offset: found.offset, top: line.top })
}

/** The caret as a line and column; null while there is none. */
export function getCursorOffset(vorna: Vorna): IIndexCursor | null {
  vorna.flush()
  const selection = vorna.getSelection()
  if (!selection) return null
  const anchor = findInText(vorna, selection.anchor)
  const focus = selection.isCollapsed ? anchor : findInText(vorna, selection.focus)
  const first = anchor ?? focus
  const second = focus ?? anchor
  return first && second && { anchor: first, focus: second }
}

// ---------------------------------------------------------------------------------------------
// From the text to the tree

interface IFoundCaret extends ICaretOffset {
  block: Content
}

function findInTree({ editor }: Vorna, place: number): IFoundCaret | null {
  const { jsonState, scrollPage } = editor
  const states = jsonState.state
  const found = jsonState.authorsText.layoutOf(states).sourceAt(place)
  const first = scrollPage?.firstContentInDescendant()
  if (!found) return first ? { block: first, offset: 0 } : null
  const { start, source } = found
  const index = states.indexOf(told(states)[found.index]!)
  let nearest: IFoundCaret | null = null
  for (const at of placesFrom(source, _clampOffset(place - start, source.length))) {
    // Front matter ends with a whole line.
    const hit = placeWhenRead(jsonState, `${source}\n`, at)
    const node = hit && nodeAt(scrollPage, [index, ...hit.path.slice(1)])
    const block = node?.isParent() ? node.firstContentInDescendant() : node?.isContent() ? node : null
    if (!hit || !block) continue
    const caret = { block, offset: node?.isContent() ? Math.min(hit.offset, block.text.length) : 0 }
    // A marker in what makes a block of the line would have made it another one.
    if (node === block && block.text === hit.text.replace(SENTINEL, '')) return caret
    nearest ??= caret
  }
  return nearest
}

/** A place and those after it where a caret may stand in its stead: in its line first, then behind it and before it. */
function* placesFrom(source: string, place: number): Generator<number, void> {
  yield place
  const borders = Array.from(source.matchAll(/\b|(?<=\s)(?=\S)|(?<=\S)(?=\s)|$/g), ({ index }) => index)
  const before = borders.filter((at) => at < place).reverse()
  const behind = borders.filter((at) => at > place)
  const lineStart = source.lastIndexOf('\n', place - 1) + 1
  const lineEnd = source.indexOf('\n', place)
  const isInLine = (at: number) => at >= lineStart && (lineEnd < 0 || at <= lineEnd)
  const isOutside = (at: number) => !isInLine(at)
  yield* behind.filter(isInLine)
  yield* before.filter(isInLine)
  // An empty line belongs to what stands above it.
  const isEmpty = lineStart === lineEnd
  yield* (isEmpty ? before : behind).filter(isOutside)
  yield* (isEmpty ? behind : before).filter(isOutside)
}

/** Where a place of a Markdown text stands once that is read: in which text of its blocks, and where there. */
export function placeWhenRead(jsonState: JSONState, written: string, place: number): IHit | null {
  return _findSentinel(jsonState.markdownToState(written.slice(0, place) + SENTINEL + written.slice(place)))
}

/** The node at a path, or the nearest one around it. */
function nodeAt(root: TreeNode | null, path: JSONPath): TreeNode | null {
  for (let length = path.length; length > 0; length--) {
    const node = root?.isParent() ? root.queryBlock(path.slice(0, length)) : null
    if (node) return node
  }
  return null
}

interface IHit {
  path: JSONPath
  text: string
  offset: number
}

function _findSentinel(states: readonly IBlockState[], parentPath: JSONPath = []): IHit | null {
  for (const [index, state] of states.entries()) {
    const path = [...parentPath, index]
    const hit =
      'children' in state
        ? _findSentinel(state.children, [...path, 'children'])
        : ((state.name === 'code-block' ? hitIn(state.meta.lang, [...path, 'meta', 'lang']) : null) ??
          hitIn(state.text, [...path, 'text']))
    if (hit) return hit
  }
  return null
}

function hitIn(text: string, path: JSONPath): IHit | null {
  const offset = text.indexOf(SENTINEL)
  return offset < 0 ? null : { path, text, offset }
}

// ---------------------------------------------------------------------------------------------
// From the tree to the text

/** A heading's "#" is written anew and drops what stands before or in it. */
const HEADING_MARK = /^[ \t]*#{1,6}[ \t]*/

function findInText({ editor }: Vorna, end: Omit<ISelectionEndpoint, 'block'>): ILineColumn | null {
  const { state, authorsText } = editor.jsonState
  const layout = authorsText.layoutOf(state)
  return placeWhenWritten(state, end, (states) => giveData(layout.after(states).text))
}

/** Where a place in one of its texts stands once a document is written. */
export function placeWhenWritten(
  state: readonly IBlockState[],
  { path, offset }: Omit<ISelectionEndpoint, 'block'>,
  write: (states: readonly IBlockState[]) => string,
): ILineColumn | null {
  const opened = HEADING_MARK.exec(textAt(state, path))?.[0].length ?? 0
  const marked = _injectSentinelAtPath(state, path, Math.max(offset, opened))
  const lines = marked ? write(marked).split('\n') : []
  const line = lines.findIndex((text) => text.includes(SENTINEL))
  if (line < 0) return null
  const [before = '', behind = ''] = lines[line]!.split(SENTINEL)
  const own = write(state).split('\n')
  // A line of an item that waits for words is not written without them.
  const above = own[line - 1]
  if (own.length < lines.length && above?.trim() && /^[ \t]+$/.test(before) && !behind)
    return { line: line - 1, ch: above.length }
  // Above an empty item can stand a line that goes when it has words, as blank lines around code can.
  const gone = Math.max(own.length - lines.length, 0)
  const near = own.slice(line, line + gone + 1)
  const found = near.findIndex((text) => text.endsWith(behind) && (behind || text.startsWith(before)))
  const shift = found < 0 ? gone : found
  const text = near[shift] ?? ''
  // What stands before the words may be written anew: a fence, or the marker that a line of a quote went on without.
  const ch = text.startsWith(before) || !text.endsWith(behind) ? before.length : text.length - behind.length
  return { line: line + shift, ch: Math.max(ch - Math.max(opened - offset, 0), 0) }
}

/** The value with the marker in the text at the path; whatever the path does not touch is shared. Null without a text there. */
function _injectSentinelAtPath<T>(value: T, [key, ...rest]: JSONPath, offset: number): T | null {
  if (key === undefined) {
    if (typeof value !== 'string') return null
    const at = _clampOffset(offset, value.length)
    return (value.slice(0, at) + SENTINEL + value.slice(at)) as T
  }
  if (typeof value !== 'object' || value === null) return null
  const copy: T = Array.isArray(value) ? (value.slice() as T) : { ...value }
  const child = _injectSentinelAtPath(Reflect.get(value, key), rest, offset)
  return child !== null && Reflect.set(copy as object, key, child) ? copy : null
}

function _clampOffset(offset: number, length: number): number {
  return Number.isInteger(offset) ? Math.min(Math.max(offset, 0), length) : 0
}
