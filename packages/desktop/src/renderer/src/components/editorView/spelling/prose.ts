/** The text of a block as its reader sees it, with gaps where it is no prose. */
import { GAP } from './words'

/** Nobody reads it, and the word goes on behind it: "**Sp**elling" is one. */
const MARKER = '.vn-remove, .vn-output-remove'
/** Other syntax, and what is drawn in place of it. */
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
    let review: Element | null = null
    while (walker.nextNode()) {
      const node = walker.currentNode as Text
      const parent = node.parentElement
      if (!parent || parent.closest(MARKER)) continue
      // What was there before and what was added are no word together.
      const mark = parent.closest('.vn-critic')
      if (mark !== review) text += GAP
      review = mark
      if (isProse(parent)) {
        this.pieces.push({ node, start: text.length })
        text += node.data
      } else text += node.nextSibling instanceof HTMLBRElement ? '\n' : GAP
    }
    this.text = text
  }

  /** A word may begin in one element and end in another: a range for each, without the syntax between them. */
  ranges(start: number, end: number): Range[] {
    const first = this.pieces.findLastIndex((piece) => piece.start <= start)
    const last = this.pieces.findLastIndex((piece) => piece.start < end)
    return this.pieces.slice(Math.max(0, first), last + 1).map((piece) => {
      const range = document.createRange()
      range.setStart(piece.node, Math.max(0, start - piece.start))
      range.setEnd(piece.node, Math.min(piece.node.length, end - piece.start))
      return range
    })
  }
}

const isProse = (element: HTMLElement): boolean =>
  element.spellcheck && element.isContentEditable && !element.closest(NO_PROSE)
