/**
 * Arrows to the side, Home and End in formatted text. Among letters the page moves the caret, and only the page can put it
 * at the end of a line that wraps. But it knows nothing of what is hidden, and stops in pictures and previews.
 */
import type { Format } from '../block/base/format'
import { isOsx } from '../config'
import { getCursorCoords } from './dom'
import { lineEdge } from './lineEdge'
import { revealCaret } from './revealCaret'
import { letterBeside } from './seenText'
import { wordBeside } from './seenWords'

const isSideways = ({ key }: KeyboardEvent) => key === 'ArrowLeft' || key === 'ArrowRight'
const leadsForward = ({ key }: KeyboardEvent, { isRTL }: Format) => (key === 'ArrowRight') !== isRTL

/** False when the key is none of these. */
export function stepSideways(content: Format, event: KeyboardEvent): boolean {
  const cursor = isSideways(event) && !event.metaKey ? content.getCursor() : null
  if (!cursor) return false
  const { start, end, anchor, focus, isCollapsed } = cursor
  const isForward = leadsForward(event, content)
  const isByWord = isOsx ? event.altKey : event.ctrlKey
  const letter = isByWord ? null : letterBeside(content, focus.offset, isForward)
  // What is selected only ends.
  const isEnd = !isByWord && !isCollapsed && !event.shiftKey
  if (letter?.isAmongLetters && !isEnd) return true

  event.preventDefault()
  const selected = { start: start.offset, end: end.offset }
  const passed = isEnd ? selected : isByWord ? wordBeside(content, focus.offset, isForward) : letter
  if (passed) {
    const place = { ...focus, offset: isForward ? passed.end : passed.start }
    content.follow({ ...cursor, anchor: event.shiftKey ? anchor : place, focus: place }, true)
  } else if (!event.shiftKey) {
    content.leave(isForward, isByWord)
  }
  return true
}

/** Does nothing for other keys. */
export function goToLineEdge(content: Format, event: KeyboardEvent) {
  const isLineKey = isOsx ? event.metaKey && isSideways(event) : /^(?:Home|End)$/.test(event.key) && !event.ctrlKey
  const start = isLineKey && !event.altKey ? content.getCursor() : null
  if (!start) return
  const isEnd = event.key === 'End' || (isSideways(event) && leadsForward(event, content))
  const line = getCursorCoords(start.isCollapsed ? isEnd : start.direction === 'forward')
  if (!line) return
  event.preventDefault()
  document.getSelection()?.modify(event.shiftKey ? 'extend' : 'move', isEnd ? 'forward' : 'backward', 'lineboundary')
  const found = content.getCursor()
  if (!found) return
  const edge = lineEdge(content, found.focus.offset, { from: start.focus.offset, line, isEnd })
  const anchor = event.shiftKey ? start.anchor.offset : edge
  if (edge !== found.focus.offset || anchor !== found.anchor.offset) content.setCursor(anchor, edge, true)
  revealCaret(content.vorna.domNode)
}
