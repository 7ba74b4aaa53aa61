import type { Content } from '../block/base/content'
import { isOnLine } from './dom'
import { letterBeside } from './seenText'

interface IWay {
  /** The caret before the key, on that line. */
  from: number
  line: DOMRect
  isEnd: boolean
}

/**
 * The first or the last place on a line, given that which the page has found. It may lie in a source that nobody sees,
 * behind the break that ends the line, or before a picture.
 */
export function lineEdge(content: Content, found: number, { from, line, isEnd }: IWay): number {
  const beside = (place: number, isForward: boolean) => letterBeside(content, place, isForward, 'arrows', from)
  let edge = found
  const last = found === from ? null : beside(found, !isEnd)
  const isInside = last && last.start < found && found < last.end
  if (last && (last.text === '\n' || isInside)) {
    const isPassed = last.text !== '\n' && isOnLine(content.domNode, last, line)
    edge = isPassed === isEnd ? last.end : last.start
  }
  for (;;) {
    const next = beside(edge, isEnd)
    if (!next || next.text === '\n' || !isOnLine(content.domNode, next, line)) break
    edge = isEnd ? next.end : next.start
  }
  // The marker of a heading is hidden, unless one stands before the words already.
  return isEnd || from <= content.wordsOffset ? edge : Math.max(edge, content.wordsOffset)
}
