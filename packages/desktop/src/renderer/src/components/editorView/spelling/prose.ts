/** The text of a block as its reader sees it, with gaps where it is no prose. */
import { GAP } from './words'

/** Syntax, and what is drawn in place of it. */
const NO_PROSE = '.vn-gray, .vn-hide, .vn-remove, .vn-output-remove, .vn-html-tag, .vn-language-input'

interface Piece {
  node: Text
  start: number
}

export class Prose {
  readonly text: string
  private readonly pieces: Piece[] = []

  constructor(element: HTMLElement) {
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
    let text = ''
    while (walker.nextNode()) {
      const node = walker.currentNode as Text
      if (isProse(node)) {
        this.pieces.push({ node, start: text.length })
        text += node.data
      } else text += GAP
    }
    this.text = text
  }

  /** A word may begin in one element and end in another. */
  range(start: number, end: number): Range {
    const range = document.createRange()
    const first = this.pieces.findLast((piece) => piece.start <= start)
    const last = this.pieces.findLast((piece) => piece.start < end)
    if (first) range.setStart(first.node, start - first.start)
    if (last) range.setEnd(last.node, end - last.start)
    return range
  }
}

function isProse({ parentElement }: Text): boolean {
  return parentElement?.spellcheck === true && parentElement.isContentEditable && !parentElement.closest(NO_PROSE)
}
