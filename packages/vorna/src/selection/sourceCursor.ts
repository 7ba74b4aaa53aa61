/**
 * The caret to and from a line and column of the document's Markdown text, which is how source mode holds it.
 * Blocks do not know which lines they came from, so a marker is written at the caret, and where it turns up
 * after reading or writing the Markdown is the answer. Only a copy of the text or of the state ever holds it:
 * the live tree, the document and the undo history are not touched.
 */
import type { Content } from '../block/base/content'
import type { TreeNode } from '../block/base/treeNode'
import type { JSONState } from '../state/jsonState'
import type {
  IBlockState,
  ICaretOffset,
  IIndexCursor,
  ILineColumn,
  IPublicCursorInput,
  ISelectionEndpoint,
  JSONPath,
} from '../types'
import type { Vorna } from '../vorna'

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
    editor.selection.setSelection(endpoint(anchorBlock, anchor), endpoint(focusBlock, focus))
  }
}

const endpoint = (block: Content, { offset }: ICaretOffset): ISelectionEndpoint => ({ offset, block, path: block.path })

/** False, with nothing changed, when an end lies outside the document's lines. */
export function setCursorByOffset(vorna: Vorna, { anchor, focus }: IIndexCursor): boolean {
  if (!vorna.editor.scrollPage || !anchor || !focus) return false
  vorna.flush()
  const lines = vorna.getMarkdown().split('\n')
  const from = findInTree(vorna, lines, anchor)
  const isCollapsed = anchor.line === focus.line && anchor.ch === focus.ch
  const to = isCollapsed ? from : findInTree(vorna, lines, focus)
  if (from === 'outside' || to === 'outside') return false

  // An end that stands in no text (on the rule under a table's header) follows the other one.
  const first = from ?? to
  const second = to ?? from
  if (!first || !second) return false
  setCursor(vorna, { anchor: first, anchorBlock: first.block, focus: second, focusBlock: second.block })
  return true
}

/** The caret as a line and column; null while there is none. */
export function getCursorOffset(vorna: Vorna): IIndexCursor | null {
  vorna.flush()
  const selection = vorna.getSelection()
  if (!selection) return null
  const anchor = findInMarkdown(vorna, selection.anchor)
  const focus = selection.isCollapsed ? anchor : findInMarkdown(vorna, selection.focus)
  const first = anchor ?? focus
  const second = focus ?? anchor
  return first && second && { anchor: first, focus: second }
}

// ---------------------------------------------------------------------------------------------
// From the text to the tree

interface IFoundCaret extends ICaretOffset {
  block: Content
}

/** What opens a block in front of its text: a marker there would turn the line into something else. */
const BLOCK_OPENERS = /^(?:\s*>)*\s*(?:(?:[-+*]|\d{1,9}[.)])\s+)*(?:\[[ x]\]\s+)?/i

function findInTree(vorna: Vorna, lines: readonly string[], { line, ch }: ILineColumn): IFoundCaret | null | 'outside' {
  const text = Number.isInteger(line) ? lines[line] : undefined
  if (text === undefined) return 'outside'
  const column = _clampOffset(ch, text.length)
  const { jsonState, scrollPage } = vorna.editor
  const start = lines.slice(0, line).reduce((length, before) => length + before.length + 1, 0)
  const outermost = outermostBlockAt(jsonState, start)
  const { index, written } = outermost

  const tryAt = (at: number) => {
    const place = Math.max(start + at - outermost.start, 0)
    const hit = placeWhenRead(jsonState, written, place)
    const node = hit && nodeAt(scrollPage, [index, ...hit.path.slice(1)])
    if (!hit || !node) return null
    const isExact = node.isContent() && node.text === hit.text.replace(SENTINEL, '')
    return { node, isExact, offset: hit.offset }
  }

  let found = tryAt(column)
  const opened = BLOCK_OPENERS.exec(text)?.[0].length ?? 0
  if (!found?.isExact && column < opened) found = tryAt(opened) ?? found
  if (!found) return null
  const { node, offset } = found
  if (node.isContent()) return { block: node, offset: Math.min(offset, node.text.length) }
  const block = node.isParent() ? node.firstContentInDescendant() : null
  return block && { block, offset: 0 }
}

/**
 * The block that is written at this place of the document's Markdown, and its text without the empty lines before it:
 * reading a whole book for one caret takes a second.
 */
function outermostBlockAt(jsonState: JSONState, place: number): { index: number; start: number; written: string } {
  const { state } = jsonState
  // What is written of a block depends on those before it only, and most texts are kept.
  const write = (count: number): string => jsonState.getMarkdownFromState(state.slice(0, count))
  let index = 0
  for (let end = state.length; end - index > 1; ) {
    const middle = (index + end) >> 1
    if (write(middle).length <= place) index = middle
    else end = middle
  }
  const before = write(index).length
  const written = write(index + 1).slice(before)
  const start = /^\n*/.exec(written)?.[0].length ?? 0
  return { index, start: before + start, written: written.slice(start) }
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

function findInMarkdown(vorna: Vorna, { path, offset }: Omit<ISelectionEndpoint, 'block'>): ILineColumn | null {
  const { jsonState } = vorna.editor
  // What follows the block has no say in where it is written, and the end of a long text may still wait to be read.
  const state = jsonState.stateSoFar.slice(0, Number(path[0]) + 1)
  const text = path.reduce<unknown>((value, key) => Reflect.get(Object(value), key), state)
  const opened = typeof text === 'string' ? (HEADING_MARK.exec(text)?.[0].length ?? 0) : 0
  const marked = _injectSentinelAtPath(state, path, Math.max(offset, opened))
  if (!marked) return null
  const markdown = jsonState.getMarkdownFromState(marked)
  const index = markdown.indexOf(SENTINEL)
  if (index < 0) return null
  const { line, ch } = _lineColAt(markdown, index)
  return { line, ch: Math.max(ch - Math.max(opened - offset, 0), 0) }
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

function _lineColAt(markdown: string, index: number): ILineColumn {
  const before = markdown.slice(0, index)
  return { line: before.split('\n').length - 1, ch: index - (before.lastIndexOf('\n') + 1) }
}
