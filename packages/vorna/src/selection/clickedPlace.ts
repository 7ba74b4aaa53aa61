import type { Content } from '../block/base/content'
import { isElement } from '../utils'
import { isBehindLine } from './dom'
import { letterBeside } from './seenText'

/**
 * Where a click leads, given the place that the page has found and the caret before it. That may lie in a source that
 * nobody sees, or in a link that ends the line: what is typed behind the line is to follow it.
 */
export function clickedPlace(content: Content, found: number, event: MouseEvent, caret?: number): number {
  const { text, wordsOffset, domNode, isRTL } = content
  const beside = (place: number) => letterBeside(content, place, true, 'arrows', caret ?? -1)
  const next = beside(found)
  const thing = next?.isThing && next.text !== '\n' ? next : null
  const rest = thing ? beside(thing.end) : next
  const end = rest?.start ?? text.length
  const isLast = !rest || rest.text === '\n'
  if (isLast && end !== found && (end < found || isBehindLine(domNode, end, event))) return end
  if (thing && thing.start < found && isElement(event.target)) {
    const { left, width } = event.target.getBoundingClientRect()
    return event.clientX > left + width / 2 !== isRTL ? thing.end : thing.start
  }
  // Nobody means the marker that is hidden before the words of a heading.
  return caret === undefined || caret >= wordsOffset ? Math.max(found, wordsOffset) : found
}
