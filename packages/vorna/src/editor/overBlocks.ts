/** What is pressed and typed over a selection of several blocks, which no text can handle. */
import { isFormat, placeOverEdge } from '../block/base/formatText'
import { isListItem, itemBefore } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { indentItem, unindentItem } from '../block/content/listItems'
import { isTyping } from '../utils'
import type { Vorna } from '../vorna'
import { cutSelection } from './cut'

const isDeletion = ({ key }: KeyboardEvent) => key === 'Backspace' || key === 'Delete'

/** Only what gives text, Enter and deletions take the selection away. */
export function keyOverBlocks(vorna: Vorna, event: KeyboardEvent) {
  const isEnter = event.key === 'Enter'
  const isEdit = isEnter || isDeletion(event) || isTyping(event)
  // It would leave the editor.
  if (event.key === 'Tab') event.preventDefault()
  if (vorna.suggestInitials) {
    if (!isEdit && event.key !== 'Tab') return
    event.preventDefault()
    vorna.eventCenter.emit('suggest-blocked', 'cross-paragraph')
  } else if (event.key === 'Tab') {
    moveItems(vorna, event.shiftKey ? unindentItem : indentItem)
  } else if (isEnter) {
    event.preventDefault()
    breakOver(vorna, event)
  } else if (isEdit) {
    cutAsStep(vorna, !isDeletion(event))
    if (isDeletion(event)) event.preventDefault()
    else vorna.editor.history.continueStep()
  }
}

function cutAsStep(vorna: Vorna, keepsPlace: boolean) {
  vorna.editor.history.asOneStep(() => cutSelection(vorna, { keepsPlace }))
}

/** Enter joins what is left and splits it again; with Shift it only joins. */
function breakOver(vorna: Vorna, event: KeyboardEvent) {
  const { editor } = vorna
  editor.history.asOneStep(() => {
    cutSelection(vorna, { keepsPlace: true })
    const content = editor.activeContentBlock
    if (event.shiftKey || !content) return
    // What is left behind code joins it only where it can.
    const hasJoined = (content.getCursor()?.end.offset ?? content.text.length) < content.text.length
    if (isFormat(content) || hasJoined) content.enterHandler(event)
  })
}

/** Moves the selected items one level in or out, with those inside them. The selection stays. */
function moveItems(vorna: Vorna, move: (item: Parent) => boolean) {
  const selected = vorna.editor.selection.getSelection()
  const items = selectedItems(vorna)
  // The first item of a list has none to go into, and the others are not to go into it.
  const [first] = items
  if (!selected || !first || (move === indentItem && !itemBefore(first))) return
  vorna.editor.history.asOneStep(() => {
    for (const item of items) move(item)
    vorna.editor.selection.setSelection(selected.anchor, selected.focus)
  })
}

/** The outermost ones that begin in the selection. */
function selectedItems(vorna: Vorna): Parent[] {
  const range = vorna._liveSelectionRange()
  const items: Parent[] = []
  for (let content = range?.first ?? null; content; content = content.nextContentInContext()) {
    const item = content.getAncestors().find(isListItem)
    if (item && !items.some((known) => known === item || item.isInBlock(known))) items.push(item)
    if (content === range?.last) break
  }
  return items
}

/** Dictation, character pickers and editing commands come without a key. */
export function inputOverBlocks(vorna: Vorna, event: InputEvent) {
  if (!event.cancelable) return
  const { inputType } = event
  const text = event.data ?? event.dataTransfer?.getData('text/plain') ?? ''
  if (/^insert(?:Text|ReplacementText|FromYank)$/.test(inputType)) {
    vorna.editor.history.asOneStep(() => replaceSelection(vorna, text))
  } else if (/^delete(?!ByDrag)|^insert(?:Paragraph|LineBreak)$/.test(inputType)) {
    cutAsStep(vorna, inputType.startsWith('insert'))
  }
}

/** Puts text where the selection is, whatever that spans. */
export function replaceSelection(vorna: Vorna, text: string) {
  const { selection } = vorna.editor
  if (selection.getSelection()?.isSelectionInSameBlock === false) cutSelection(vorna, { keepsPlace: true })
  vorna.editor.activeContentBlock?.replaceSelected(text)
}

/** What an input method composes cannot be cancelled. */
export function composeOverBlocks(vorna: Vorna) {
  const selected = vorna.editor.selection.getSelection()
  const range = vorna._liveSelectionRange()
  if (!selected || !range) return
  const { first, firstOffset: start, lastOffset: end } = range
  const format = selected.isSelectionInSameBlock && isFormat(first) ? first : null
  const edge = format && placeOverEdge(format.inlineRenderer.tokensOf(format), { start, end })
  if (edge !== null && start < end) return first.setCursor(edge, edge)
  const isLeftToPage = vorna.suggestInitials || start === end || !format || format.isTypedOverByPage({ start, end })
  if (selected.isSelectionInSameBlock && isLeftToPage) return
  if (vorna.suggestInitials) {
    // The browser counts on from there, wherever the caret has gone.
    first.setCursor(start, start)
    first.composing.refusedOver = selected
    vorna.eventCenter.emit('suggest-blocked', 'cross-paragraph')
  } else if (format) {
    format.typing.clear({ start, end })
  } else {
    cutAsStep(vorna, true)
    vorna.editor.history.continueStep()
  }
}
