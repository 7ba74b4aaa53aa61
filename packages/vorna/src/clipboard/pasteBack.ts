/**
 * What was just cut, or is copied and still selected, goes back to where it was. Its Markdown alone could not tell
 * how it hung together with what stood around it.
 */
import { isEqual } from 'es-toolkit'
import type { ISelection } from '../selection/types'
import type { IHistoryEntry } from '../state/historyEntry'
import type { IBlockState } from '../types'
import type { Clipboard } from '.'
import { recallBlocks } from './copiedBlocks'
import { getClipboardData } from './copy'

export interface ICut {
  text: string
  /** Takes the cut back. Null when nothing went, as where only the end of a formula and a line break were selected. */
  entry: IHistoryEntry | null
  /** The document and the caret that it left. */
  state: readonly IBlockState[]
  caret: unknown
}

const placeOf = (selection: ISelection | null) =>
  selection && [selection.anchor, selection.focus].map(({ path, offset }) => ({ path, offset }))

/** Cuts, and notes what puts it back. Without a text nothing was selected. */
export function cutAsStep({ vorna: { editor }, selection }: Clipboard, text: string, cut: () => void): ICut | null {
  editor.jsonState.flush()
  const before = editor.jsonState.state
  editor.history.asOneStep(cut)
  const { state } = editor.jsonState
  const entry = state === before ? null : (editor.history._stack.undo.at(-1) ?? null)
  return text ? { text, entry, state, caret: placeOf(selection.getSelection()) } : null
}

/** True when there is nothing left to paste. */
export function pasteBack(hub: Clipboard, text: string): boolean {
  const { lastCut, selection, vorna } = hub
  if (selection.image) return false
  const current = selection.getSelection()
  if (current && !current.isCollapsed) {
    if ((!current.isSelectionInSameBlock && !recallBlocks(text)) || getClipboardData(hub).text !== text) return false
    const { block, offset } = current.direction === 'backward' ? current.anchor : current.focus
    block.setCursor(offset, offset, true)
    return true
  }
  if (lastCut?.text !== text || lastCut.state !== vorna.editor.jsonState.state) return false
  if (!isEqual(lastCut.caret, placeOf(current))) return false
  if (!lastCut.entry) return true
  const { operation, selection: before } = lastCut.entry
  const end = before?.direction === 'backward' ? before.anchor : before?.focus
  const caret =
    before && end ? { ...before, anchor: end, focus: end, isCollapsed: true, isSelectionInSameBlock: true } : null
  vorna.editor.updateContents(operation, caret, 'user')
  return true
}
