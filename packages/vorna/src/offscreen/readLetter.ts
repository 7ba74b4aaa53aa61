/** What somebody reads, told by a letter: it is found again when lines break anew or pieces of the text are drawn otherwise. */
import { findContentDOM, getNodeAndOffset, getOffsetOfPosition, rectAfter } from '../selection/dom'

interface IReadPlace {
  /** The content's element. */
  text: HTMLElement
  offset: number
}

/** Pixels: a line of which less can be seen is not read. */
const SEEN = 15

/**
 * One in the first line below a height of the window; null where no text of the element is. It stands in the middle of
 * the line: from one change to the next its first letter would lead back line by line.
 */
export function letterAt(element: HTMLElement, height: number): IReadPlace | null {
  const { left, width } = element.getBoundingClientRect()
  const position = document.caretPositionFromPoint(left + width / 2, height + SEEN)
  const text = findContentDOM(position?.offsetNode)
  if (!position || !text || !(element.contains(text) || text.contains(element))) return null
  return { text, offset: getOffsetOfPosition({ node: position.offsetNode, offset: position.offset }, text) }
}

/** Where its line stands in the window. */
export function topOfLetter({ text, offset }: IReadPlace): number | undefined {
  // From behind it: where a line breaks, the place before a letter may be the end of the line above.
  const { node, offset: end } = getNodeAndOffset(text, offset + 1)
  const range = document.createRange()
  range.setStart(node, Math.max(end - 1, 0))
  range.setEnd(node, end)
  const isSeen = ({ height }: DOMRect) => height > 0
  return ([...range.getClientRects()].find(isSeen) ?? rectAfter(node, end, isSeen))?.top
}
