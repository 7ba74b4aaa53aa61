/**
 * Arrows to the side, Home and End in formatted text. Among letters the page moves the caret, and only the page can put it
 * at the end of a line that wraps. But it knows nothing of what is hidden, and stops in pictures and previews.
 */
import type { Content } from '../block/base/content'
import type { Format } from '../block/base/format'
import { isOsx } from '../config'
import { isByLine, isByWord, isSideways, leadsForward } from './arrowKeys'
import { placeIn } from './enterText'
import { leaveLetters, leaveLines } from './leaveText'
import { revealCaret } from './revealCaret'
import { letterBeside } from './seenText'
import { wordBeside } from './seenWords'

/** False when the key is none of these. */
export function stepSideways(content: Content, event: KeyboardEvent): boolean {
  const cursor = isSideways(event) && !event.metaKey ? content.getCursor() : null
  if (!cursor) return false
  const { start, end, anchor, focus, isCollapsed } = cursor
  const isForward = leadsForward(event, content)
  const isWord = isByWord(event)
  const letter = isWord ? null : letterBeside(content, focus.offset, isForward)
  // What is selected only ends.
  const isEnd = !isWord && !isCollapsed && !event.shiftKey
  // From before a picture the page would select on from behind it.
  if (letter?.isAmongLetters && isCollapsed && !event.shiftKey) return true

  event.preventDefault()
  const selected = { start: start.offset, end: end.offset }
  const passed = isEnd ? selected : isWord ? wordBeside(content, focus.offset, isForward) : letter
  if (passed) {
    const place = { offset: isForward ? passed.end : passed.start }
    const moved = { anchor: event.shiftKey ? anchor : place, focus: place }
    content.follow(moved, !letter?.isAmongLetters || content.checkNeedRender(moved) || content.checkNeedRender())
    revealCaret(content.vorna.domNode)
  } else if (!event.shiftKey) {
    leaveLetters(content, isForward, isWord)
  }
  return true
}

/** Does nothing for other keys. */
export function goToLineEdge(content: Format, event: KeyboardEvent) {
  const isLineKey = isOsx ? event.metaKey && isSideways(event) : /^(?:Home|End)$/.test(event.key) && !event.ctrlKey
  const start = isLineKey && !event.altKey ? content.getCursor() : null
  if (!start) return
  const isEnd = event.key === 'End' || leadsForward(event, content)
  const { column } = content.selection
  const line = column.lineOf(content, start.focus.offset)
  event.preventDefault()
  // Where nothing is seen, as of a formula that is not typeset yet, all of the text is one line.
  const edge = line ? (isEnd ? line.end : line.start) : placeIn(content, isEnd).offset
  content.follow({ anchor: event.shiftKey ? start.anchor : { offset: edge }, focus: { offset: edge } }, true)
  if (line) column.standOn(line, content, edge)
  revealCaret(content.vorna.domNode)
}

/** Up and Down without another key. False for all others. */
export function stepLine(content: Content, event: KeyboardEvent): boolean {
  const cursor = isByLine(event) && !event.shiftKey ? content.getCursor() : null
  if (!cursor) return false
  event.preventDefault()
  const isUp = event.key === 'ArrowUp'
  if (!content.selection.column.step(content, cursor.focus.offset, isUp)) leaveLines(content, isUp, cursor)
  revealCaret(content.vorna.domNode)
  return true
}
