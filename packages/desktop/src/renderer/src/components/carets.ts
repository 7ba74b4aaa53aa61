/** Carets as tabs keep them: by block paths, or by line and column of the Markdown text. */
import type { IIndexCursor, ILineColumn, IPublicCursorInput, ISelection, Vorna } from 'vorna'
import type { TabCursor } from '../../../common/records'
import { sameLetter } from './sameLetter'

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

/** Lines and columns count in the given text, of which the engine may write another form. */
export function applyCursor(engine: Vorna, cursor: TabCursor | null | undefined, text: string): void {
  if (isIndexCursor(cursor)) engine.setCursorByOffset(sameLetter(cursor, text, engine.getMarkdown()))
  else if (cursor) engine.setCursor(cursor)
}

/** Without the live blocks, so that it can be stored. */
export function serializeCursor(selection: ISelection | null): IPublicCursorInput | null {
  if (!selection) return null
  const { anchor, focus } = selection
  return {
    anchor: { offset: anchor.offset },
    focus: { offset: focus.offset },
    anchorPath: anchor.path,
    focusPath: focus.path,
  }
}
