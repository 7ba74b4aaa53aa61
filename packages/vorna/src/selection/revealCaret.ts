import { findScrollContainer } from '../utils/dom'
import { findContentDOM, getFocusCoords } from './dom'

/** As the page does after each letter that it types itself: a caret out of view comes to the nearest edge. */
export function revealCaret(editor: HTMLElement) {
  const caret = getFocusCoords()
  if (!caret) return
  revealInTable()
  revealLine(editor, caret)
}

/** The caret, or an element. Only tables scroll sideways. */
export function revealInTable(element?: Element) {
  const place = element?.getBoundingClientRect() ?? getFocusCoords(true)
  const table = (element ?? findContentDOM(document.getSelection()?.focusNode))?.closest('.vn-table')
  if (!place || !table) return
  const { left, right } = table.getBoundingClientRect()
  const hidden = beyond([place.left, place.right + 1], [left, right])
  if (hidden !== 0) table.scrollLeft += hidden / table.currentCSSZoom
}

function revealLine(editor: HTMLElement, line: DOMRect) {
  const scroller = findScrollContainer(editor)
  const { top, bottom } = scroller.getBoundingClientRect()
  const hidden = beyond([line.top, line.bottom], [top, bottom])
  if (hidden !== 0) scroller.scrollTop += hidden / scroller.currentCSSZoom
}

type Extent = readonly [start: number, end: number]

/** How far something reaches beyond the start or the end of a window, in whole dots. */
const beyond = ([start, end]: Extent, [from, to]: Extent) =>
  Math.floor(Math.min(0, start - from)) + Math.ceil(Math.max(0, end - to))
