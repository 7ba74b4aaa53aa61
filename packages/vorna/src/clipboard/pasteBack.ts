/**
 * What was just cut, or is copied and still selected, goes back to where it was. Its Markdown alone could not tell
 * how it hung together with what stood around it.
 */
import { isEqual } from 'es-toolkit'
import type { IBlockState, IHistoryEntry, ISelection } from '../types'
import type { Clipboard } from '.'
import { recallBlocks } from './copiedBlocks'
import { getClipboardData } from './copy'

export interface ICut {
  text: string
  /** Takes the cut back. */
  entry: IHistoryEntry
  /** The document and the caret that it left. */
  state: readonly IBlockState[]
  caret: unknown
}

const placeOf = (selection: ISelection | null) =>
  selection && [selection.anchor, selection.focus].map(({ path, offset }) => ({ path, offset }))

/** Right after a cut. */
export function noteCut({ vorna: { editor }, selection }: Clipboard, text: string): ICut | null {
  const entry = editor.history._stack.undo.at(-1)
  // Without a text nothing was selected, and the newest step is another one.
  return entry && text ? { text, entry, state: editor.jsonState.state, caret: placeOf(selection.getSelection()) } : null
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
  const { operation, selection: before } = lastCut.entry
  const end = before?.direction === 'backward' ? before.anchor : before?.focus
  const caret =
    before && end ? { ...before, anchor: end, focus: end, isCollapsed: true, isSelectionInSameBlock: true } : null
  vorna.editor.updateContents(operation, caret, 'user')
  return true
}
