/**
 * The one road of keys and of what is typed. In turn are asked: the open tool, the selected picture or cells, the
 * selection over several blocks, the text under the caret. The first that takes the event ends it.
 */
import { isFormat } from '../block/base/formatText'
import { pastePlainText } from '../clipboard/paste'
import { layOutLinesAround } from '../code/codeView'
import { guardSuggestion } from '../review/suggest'
import { findContentDOM } from '../selection/dom'
import { caretFrom, extendSelection } from '../selection/extend'
import { movePage, moveToEdge } from '../selection/pageKeys'
import type { ISelection } from '../selection/types'
import { formatByKey } from '../ui/formatKeys'
import type { Vorna } from '../vorna'
import { composeBesideSyntax } from './composeBesideSyntax'
import { keyOverCells } from './cutCells'
import { composeOverBlocks, inputOverBlocks, keyOverBlocks } from './overBlocks'
import { watchTabOut } from './tabOut'

/** What the browser types and deletes by itself. */
const PAGE_EDITS =
  /^(?:insert(?:Text|CompositionText|FromComposition|ReplacementText|Transpose|FromYank)$|delete(?!ByDrag))/

export function listenToKeyboard(vorna: Vorna) {
  const { domNode, eventCenter } = vorna
  const tabOut = watchTabOut(vorna)
  eventCenter.attachDOMEvent(document, 'keydown', (event) => {
    if (!isMeantHere(vorna, event.target) || tabOut.isForControl(event)) return
    const { anchorNode, focusNode } = document.getSelection() ?? {}
    layOutLinesAround(anchorNode)
    layOutLinesAround(focusNode)
    // Whatever it is called, it belongs to the input method.
    if (event.isComposing || vorna.ui.handleKeydown(event) || tabOut.leavesText(event)) return
    handleKeydown(vorna, event)
    vorna.editor.selection.column.settle()
  })
  eventCenter.attachDOMEvent(domNode, 'beforeinput', (event) => handleInput(vorna, event))
  // Before the text hears of it.
  eventCenter.attachDOMEvent(domNode, 'compositionstart', () => {
    composeOverBlocks(vorna)
    composeBesideSyntax(vorna)
  })
}

/** Not at a field of the host or of a floating tool. With a picture selected nothing may have the focus. */
function isMeantHere({ domNode, editor }: Vorna, target: EventTarget | null): boolean {
  return target instanceof Node && (domNode.contains(target) || (target === document.body && !!editor.selection.image))
}

function handleKeydown(vorna: Vorna, event: KeyboardEvent) {
  const { editor } = vorna
  const { selection } = editor
  if (selection.holdsOther()) {
    const goesOn = selection.image ? selection.keyOverImage(event) : keyOverCells(vorna, event)
    if (!goesOn) return
  }
  if (movePage(vorna, event)) return
  const selected = selection.getSelection()
  if (selected) selection.column.begin(event, selected.focus)
  if (moveToEdge(vorna, event) || extendSelection(vorna, event)) return

  editor.activeContentBlock = selected?.isSelectionInSameBlock ? selected.anchor.block : null
  if (!selected) return
  const caret = selected.isSelectionInSameBlock ? selected.anchor : caretFrom(event, selected)
  if (!caret) return keyOverBlocks(vorna, event)
  if (!selected.isSelectionInSameBlock) {
    // Down from the last line opens a new one for a caret alone.
    const start = event.key !== 'ArrowDown' ? caret.offset : caret.offset > 0 ? 0 : caret.block.text.length
    caret.block.setCursor(start, caret.offset, true)
  }
  if (!event.defaultPrevented && !formatByKey(vorna, event, caret.block)) editor.keyInText(event, caret)
}

/** Whoever dictates a new line goes on there, while a paste ends with its last words. */
async function insertLines(vorna: Vorna, lines: string) {
  const { editor } = vorna
  const block = editor.selection.getSelection()?.anchor.block
  const text = block && isFormat(block) ? lines.trimEnd() : lines
  if (text) await pastePlainText(editor.clipboard, text)
  for (const sign of lines.slice(text.length)) {
    const content = editor.activeContentBlock
    if (!content || !isFormat(content)) return
    if (text) editor.history.continueStep()
    if (sign === '\n') content.enterHandler(new KeyboardEvent('keydown', { key: 'Enter', shiftKey: true }))
    else if (sign !== '\r') content.replaceSelected(sign)
  }
}

/**
 * The browser types and deletes inside one content and does nothing else: an edit across contents, a new
 * line or its own undo would change the page behind the tree's back.
 */
function handleInput(vorna: Vorna, event: InputEvent) {
  const { selection } = vorna.editor
  const selected = selection.holdsOther() ? null : selection.getSelection()
  const isInOneContent =
    selected?.isSelectionInSameBlock &&
    // A deletion at the edge of a text reaches beyond it.
    event
      .getTargetRanges()
      .every((range) => findContentDOM(range.startContainer) === findContentDOM(range.endContainer))
  if (!isInOneContent || !PAGE_EDITS.test(event.inputType)) event.preventDefault()
  if (isInOneContent && !vorna.suggestInitials && event.cancelable && event.data?.includes('\n')) {
    // Dictation and other tools give whole lines, of which the page would make elements.
    event.preventDefault()
    void insertLines(vorna, event.data)
    return
  }
  if (vorna.suggestInitials) guardSuggestion(vorna, event, selected)
  else if (selected && !selected.isSelectionInSameBlock) inputOverBlocks(vorna, event)
  if (isInOneContent) selected.anchor.block.beforeInputHandler(event)
  if (isInOneContent) deleteWhole(selected, event)
}

/** Of a text that ends with a link, the browser would delete the element too, and nothing could be typed there. */
function deleteWhole({ anchor, focus }: ISelection, event: InputEvent) {
  const { block } = anchor
  const length = Math.abs(anchor.offset - focus.offset)
  const isDeletion = event.cancelable && !event.defaultPrevented && event.inputType.startsWith('delete')
  if (!isDeletion || length === 0 || length < block.text.length) return
  event.preventDefault()
  block.domNode.replaceChildren()
  document.getSelection()?.collapse(block.domNode)
  block.inputHandler(new InputEvent('input', { inputType: event.inputType }))
}
