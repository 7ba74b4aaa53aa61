import type { Content } from '../block/base/content'
import { isOsx } from '../config'
import { SelectionDirection } from '../types'
import type { Vorna } from '../vorna'
import { isByLine, isByWord, isSideways, leadsForward } from './arrowKeys'
import { isMarkedWhole, neighborOf, placeIn } from './enterText'
import { revealCaret } from './revealCaret'
import { wordBeside } from './seenWords'
import type { ISelection, ITextPlace } from './types'

/**
 * Shift with an arrow where the selection leaves a text, or has left one: to the browser cells, rules and drawings are
 * text like any other. It also goes by the column on the screen, while Up and Down from the start of a text mark whole
 * lines, however far in the next text begins. True when the key was one of these.
 */
export function extendSelection({ editor, domNode }: Vorna, event: KeyboardEvent): boolean {
  const [isLine, isWord] = [isByLine(event), isByWord(event)]
  const hasOther = event.metaKey || (isOsx ? event.ctrlKey : event.altKey)
  if (!event.shiftKey || !(isLine || (isSideways(event) && !hasOther))) return false
  const live = editor.selection.getSelection()
  if (!live) return false
  const { block } = live.focus
  const isForward = leadsForward(event, block)
  const cell = live.isSelectionInSameBlock ? block.closestBlock('table.cell') : null
  if (cell && (isLine || isAtEdge(live.focus, isForward, isWord)) && goesOnInTable(block, isLine, isForward)) {
    event.preventDefault()
    editor.selection.table.selectSingleCell(cell)
    editor.selection.table.extend(isLine, isForward)
    return true
  }
  const focus = isLine ? lineBeside(live, isForward) : placeBeside(live, isForward, isWord)
  if (!focus) return false
  event.preventDefault()
  if (focus.block === live.anchor.block) {
    focus.block.follow({ anchor: live.anchor, focus }, true)
  } else {
    editor.selection.setSelection(live.anchor, focus)
    editor.scrollPage?.jumpTo(focus.block, { block: 'nearest' })
  }
  revealCaret(domNode)
  return true
}

/**
 * Where a key that moves the caret leaves what is selected over several blocks. Arrows by letters lead to one of its ends;
 * all others go on from the end that moved last. Null for keys that do something else.
 */
export function caretFrom(event: KeyboardEvent, { anchor, focus, direction }: ISelection): ITextPlace | null {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event
  if (shiftKey || (altKey && !isOsx) || !(isOsx ? /^Arrow/ : /^(?:Arrow|Home$|End$)/).test(key)) return null
  const isByLetter = isSideways(event) && !altKey && !ctrlKey && !metaKey
  const [start, end] = direction === SelectionDirection.BACKWARD ? [focus, anchor] : [anchor, focus]
  if (isByLetter) event.preventDefault()
  return !isByLetter ? focus : leadsForward(event, focus.block) ? end : start
}

/** To keys that go by words, what is hidden at the end of a text is no way to go. */
const isAtEdge = ({ block, offset }: ITextPlace, isForward: boolean, isWord: boolean) => {
  const edge = placeIn(block, isForward).offset
  return (isForward ? offset >= edge : offset <= edge) || (isWord && !wordBeside(block, offset, isForward))
}

/** Then cells are marked, as by the mouse. */
function goesOnInTable(content: Content, isVertical: boolean, isForward: boolean): boolean {
  const next = isVertical ? contentBeside(content, isForward) : neighborOf(content, isForward)
  const table = content.closestBlock('table')
  return table !== null && next?.closestBlock('table') === table
}

/** Past a block that is marked whole, or to its other end. */
function passWhole({ block, offset }: ITextPlace, isForward: boolean): ITextPlace | null {
  const next = neighborOf(block, isForward)
  const end = isForward ? block.text.length : 0
  return next && (offset === end || !isMarkedWhole(next)) ? enter(next, isForward) : { block, offset: end }
}

const enter = (block: Content, isForward: boolean): ITextPlace => placeIn(block, isMarkedWhole(block) === isForward)

function placeBeside({ focus, isSelectionInSameBlock }: ISelection, isForward: boolean, isWord: boolean) {
  const { block, offset } = focus
  if (!isSelectionInSameBlock && isMarkedWhole(block)) return passWhole(focus, isForward)
  if (isAtEdge(focus, isForward, isWord)) {
    const next = neighborOf(block, isForward)
    // At the end of the document the page would look for more in what is no text, and lose the selection there.
    return next ? enter(next, isForward) : focus
  }
  const word = isWord && !isSelectionInSameBlock ? wordBeside(block, offset, isForward) : null
  return word && { block, offset: isForward ? word.end : word.start }
}

function lineBeside({ focus, isSelectionInSameBlock }: ISelection, isDown: boolean): ITextPlace | null {
  const { block, offset } = focus
  const { column } = block.selection
  const next = contentBeside(block, isDown)
  const isWhole = !isSelectionInSameBlock && isMarkedWhole(block)
  return isWhole ? column.extendOver(block, next, !isDown) : column.extend(block, offset, next, !isDown)
}

/** The text above or below: of a cell that of its column, or what stands there beyond the table. */
function contentBeside(content: Content, isDown: boolean): Content | null {
  const cell = content.closestBlock('table.cell')
  if (!cell) return neighborOf(content, isDown, true)
  const { table, rowOffset, columnOffset } = cell
  const edge = isDown ? table.lastContentInDescendant() : table.firstContentInDescendant()
  return (
    table.cellAt(rowOffset + (isDown ? 1 : -1), columnOffset)?.firstChild ?? (edge && neighborOf(edge, isDown, true))
  )
}
