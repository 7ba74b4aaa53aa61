/** Carets as tabs keep them: by block paths, or by line and column of the Markdown text. */
import type { IBlockState, IIndexCursor, ILineColumn, IPublicCursorInput, IReadingPlace, JSONPath, Vorna } from 'vorna'
import type { TabCursor } from '../../../common/records'

interface IPlace {
  path: JSONPath
  offset: number
}

const isLineColumn = (place: unknown): place is ILineColumn =>
  typeof place === 'object' &&
  place !== null &&
  'line' in place &&
  typeof place.line === 'number' &&
  'ch' in place &&
  typeof place.ch === 'number'

export const isIndexCursor = (cursor: unknown): cursor is IIndexCursor =>
  typeof cursor === 'object' &&
  cursor !== null &&
  'anchor' in cursor &&
  'focus' in cursor &&
  isLineColumn(cursor.anchor) &&
  isLineColumn(cursor.focus)

export function applyCursor(engine: Vorna, cursor: TabCursor | null | undefined): void {
  if (isIndexCursor(cursor)) engine.setCursorByOffset(cursor)
  else if (cursor) engine.setCursor(cursor)
}

/** Without the live blocks, so that it can be stored. */
export function serializeCursor(selection: Record<'anchor' | 'focus', IPlace> | null): IPublicCursorInput | null {
  if (!selection) return null
  const { anchor, focus } = selection
  return {
    anchor: { offset: anchor.offset },
    focus: { offset: focus.offset },
    anchorPath: anchor.path,
    focusPath: focus.path,
  }
}

export function movedCursor(cursor: IPublicCursorInput, move: (place: IPlace) => IPlace): IPublicCursorInput | null {
  const { anchor, focus, anchorPath, focusPath } = cursor
  if (!anchor || !focus || !anchorPath || !focusPath) return cursor
  const places = { anchor: { path: anchorPath, ...anchor }, focus: { path: focusPath, ...focus } }
  return serializeCursor({ anchor: move(places.anchor), focus: move(places.focus) })
}

const isGone = (state: IBlockState | undefined): boolean => state?.name === 'paragraph' && state.text.trim() === ''
const countGone = (states: readonly IBlockState[], end: number): number => {
  let gone = 0
  for (let index = 0; index < end; index++) if (isGone(states[index])) gone += 1
  return gone
}

/**
 * The caret for the document as it is read from its text at the next start, when empty paragraphs are gone. Whoever
 * stands in one will be at the end of what is above it.
 */
export function cursorInText(engine: Vorna): IPublicCursorInput | null {
  const { jsonState, scrollPage } = engine.editor
  const states = jsonState.stateSoFar
  const inText = ({ path, offset }: IPlace): IPlace => {
    let block = Number(path[0])
    let end = { path, offset }
    if (isGone(states[block])) {
      const above = states.slice(0, block).findLastIndex((state) => !isGone(state))
      const last = above < 0 ? null : scrollPage?.find(above)?.lastContentInDescendant()
      if (last) end = { path: last.path, offset: last.text.length }
      block = Math.max(above, 0)
    }
    return { path: [block - countGone(states, block), ...end.path.slice(1)], offset: end.offset }
  }
  const selection = engine.getSelection()
  return selection && serializeCursor({ anchor: inText(selection.anchor), focus: inText(selection.focus) })
}

/** The same for what somebody reads. */
export function placeInText({ editor }: Vorna, place: IReadingPlace): IReadingPlace {
  const [block, ...within] = place.path
  return { ...place, path: [Number(block) - countGone(editor.jsonState.stateSoFar, Number(block)), ...within] }
}
