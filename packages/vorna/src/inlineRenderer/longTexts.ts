/**
 * Texts as long as a chapter, such as a log without empty lines: what is near the window is drawn, and all the rest of
 * them stands there as it is written. To draw thousands of formats would take seconds, and nobody sees them.
 */
import type { Content, IRenderCursor } from '../block/base/content'
import { letterAt, topOfLetter } from '../selection/readLetter'
import { selectInPage } from '../selection/textSelection'
import type { IInlineToken, IRange, ITextToken } from '../types'
import { findScrollContainer } from '../utils/dom'

/** Numbers of characters; a test makes them small. */
export const LONG = {
  /** Hardly any text in real documents has more. */
  text: 6000,
  /** What is drawn on either side of a caret, and at the start, before anything is known of the window. */
  around: 1500,
}
/** Of what fills the window: so much must be drawn beyond either end, and so much is when it has to be. */
const MARGIN = { least: 0.1, most: 0.25 }
/** What is drawn is mostly shorter than its source, and lets more in: at most so many times as much in a round. */
const GROWTH = 4
const MOST_ROUNDS = 5

/** What is drawn of a text, apart from what stands around a caret: so many characters before it and behind it are not. */
interface IPart {
  before: number
  behind: number
  /** Characters that fill the window. What is drawn already tells that: their source takes more room, or less. */
  filling: number
}

export class LongTexts {
  readonly #parts = new Map<Content, IPart>()

  /** What is to be drawn of a text: all of it, but for the long ones. */
  select(block: Content, tokens: readonly IInlineToken[], cursor: IRenderCursor): readonly IInlineToken[] {
    const { length } = block.text
    if (length <= LONG.text) {
      this.#parts.delete(block)
      return tokens
    }
    const places = [cursor.anchor, cursor.focus, cursor.start, cursor.end].flatMap((place) => place?.offset ?? [])
    const part = this.#parts.get(block) ?? { before: 0, behind: length - LONG.around, filling: LONG.around }
    this.#parts.set(block, part)
    const drawn = rangeOf(part, block.text)
    // A caret that has left the window: that is about to follow.
    const others = places.filter((place) => place < drawn.start || place > drawn.end)
    const ranges = [drawn, ...others.map((place) => ({ start: place - LONG.around, end: place + LONG.around }))]
    const isNear = ({ start, end }: IRange) => ranges.some((range) => start <= range.end && range.start <= end)
    return joinFar(tokens, block.text, isNear)
  }

  /** Draws what has come near the window. Answers whether there was any. */
  settle(): boolean {
    let hasDrawn = false
    for (const block of this.#parts.keys()) {
      if (!block.isDrawn || !block.domNode.isConnected) this.#parts.delete(block)
      else if (!block.isComposed && this.#follow(block)) hasDrawn = true
    }
    return hasDrawn
  }

  #follow(block: Content): boolean {
    const { domNode: element, text } = block
    const window = windowOf(block)
    const keepLine = lineKeeper(block, window)
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const part = this.#parts.get(block)
      const seen = part && seenPart(block, window)
      if (!seen) return round > 0
      const needed = widened(seen, MARGIN.least * part.filling, text)
      const { start, end } = rangeOf(part, text)
      if (start <= needed.start && needed.end <= end) return round > 0

      const topOf = (offset: number) => topOfLetter({ text: element, offset }) ?? 0
      const windows = (topOf(end) - topOf(start)) / (window.bottom - window.top)
      const filling = (end - start) / Math.max(windows, 1 / GROWTH)
      const filled = { start: Math.min(seen.start, seen.end - filling), end: Math.max(seen.end, seen.start + filling) }
      const drawn = widened(filled, MARGIN.most * filling, text)
      this.#parts.set(block, { before: drawn.start, behind: text.length - drawn.end, filling })
      drawAgain(block)
      keepLine()
    }
    return true
  }
}

/** The text may have lost more than was drawn of it. */
function rangeOf({ before, behind }: IPart, { length }: string): IRange {
  const start = Math.min(before, length)
  return { start, end: Math.max(length - behind, start) }
}

const widened = ({ start, end }: IRange, by: number, { length }: string): IRange => ({
  start: Math.max(start - by, 0),
  end: Math.min(end + by, length),
})

/** The same tokens, in which all that is far is plain text. */
function joinFar(tokens: readonly IInlineToken[], text: string, isNear: (range: IRange) => boolean): IInlineToken[] {
  const joined: IInlineToken[] = []
  let far: ITextToken | null = null
  for (const token of tokens) {
    const { start, end } = token.range
    if (isNear(token.range)) {
      const children = 'children' in token && token.raw.length > LONG.text && token.children
      joined.push(children ? ({ ...token, children: joinFar(children, text, isNear) } as IInlineToken) : token)
      far = null
    } else if (far) far.range.end = end
    else {
      far = { type: 'text', raw: '', content: '', range: { start, end }, parent: joined }
      joined.push(far)
    }
  }
  return joined
}

interface IWindow {
  top: number
  bottom: number
}

function windowOf({ domNode }: Content): IWindow {
  const { top, bottom } = findScrollContainer(domNode).getBoundingClientRect()
  return { top: Math.max(top, 0), bottom: Math.min(bottom, innerHeight) }
}

/** The part of a text that is in the window. */
function seenPart({ domNode, text }: Content, { top, bottom }: IWindow): IRange | null {
  const box = domNode.getBoundingClientRect()
  if (box.bottom <= top || box.top >= bottom) return null
  const start = box.top >= top ? 0 : letterAt(domNode, top)?.offset
  const end = box.bottom <= bottom ? text.length : letterAt(domNode, bottom - 30)?.offset
  return start === undefined || end === undefined ? null : { start, end }
}

/** The line of the caret, or else the first one in the window, stays where it is though what stands above it is drawn. */
function lineKeeper(block: Content, { top, bottom }: IWindow): () => void {
  const text = block.domNode
  const topOf = (offset?: number) => (offset === undefined ? undefined : topOfLetter({ text, offset }))
  const caret = block.getCursor()?.focus.offset
  const caretLine = topOf(caret)
  const hasCaret = caretLine !== undefined && caretLine >= top && caretLine < bottom
  const offset = hasCaret ? caret : letterAt(text, top)?.offset
  const line = topOf(offset)
  return () => {
    const now = topOf(offset)
    if (now === undefined || line === undefined || Math.abs(now - line) <= 1) return
    const scroller = findScrollContainer(text)
    scroller.scrollTop += (now - line) / scroller.currentCSSZoom
  }
}

/** The caret may have stood in an element that has gone. */
function drawAgain(block: Content) {
  const cursor = block.getCursor()
  const { anchor = null, focus = null } = cursor ?? {}
  const { anchorNode, focusNode } = document.getSelection() ?? {}
  block.update({ anchor, focus, block })
  const selection = document.getSelection()
  if (cursor && (selection?.anchorNode !== anchorNode || selection?.focusNode !== focusNode))
    selectInPage(cursor.anchor, cursor.focus)
}
