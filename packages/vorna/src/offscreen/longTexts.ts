/**
 * Texts as long as a chapter, such as a log without empty lines: what is near the window is drawn, and all the rest of
 * them stands there as it is written. To draw thousands of formats would take seconds, and nobody sees them.
 */
import { clamp } from 'es-toolkit'
import type { Content, IRenderCursor } from '../block/base/content'
import { morph } from '../inlineRenderer/morph'
import type { Renderer } from '../inlineRenderer/renderer'
import type { IInlineToken, IRange, ITextToken } from '../types'
import { findScrollContainer } from '../utils/dom'
import { sameEnds } from '../utils/ranges'
import type { ReadingPlace } from './readingPlace'
import { letterAt, topOfLetter } from './readLetter'

/** Numbers of characters; a test makes them small. */
export const LONG = {
  /** Hardly any text in real documents has more. */
  text: 6000,
  /** What is drawn on either side of a caret, and at the start, before anything is known of the window. */
  around: 1500,
}
/** Of what fills the window: so much must be drawn beyond either end, and so much is when it has to be. */
const MARGIN = { least: 0.07, most: 0.15 }
/** Prose has few elements in a window, and more windows of it are drawn: each time the browser lays out the whole text. */
const PROSE = { elements: 200, most: 2 }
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

/** How a text was drawn last: of a changed one only what differs is drawn anew, as thousands of formats fill a window. */
interface IDrawing {
  text: string
  tokens: readonly IInlineToken[]
  /** Those of each token. */
  nodes: ReadonlyArray<readonly ChildNode[]>
  /** Where syntax shows. */
  places: readonly number[]
}

export class LongTexts {
  readonly #parts = new Map<Content, IPart>()
  readonly #drawings = new WeakMap<HTMLElement, IDrawing>()

  constructor(private readonly renderer: Renderer) {}

  static isLong = ({ text }: Content) => text.length > LONG.text

  show(block: Content, all: readonly IInlineToken[], cursor: IRenderCursor) {
    const { domNode, text } = block
    const places = [cursor.anchor, cursor.focus, cursor.start, cursor.end].flatMap((place) => place?.offset ?? [])
    const tokens = this.#select(block, all, places)
    const last = this.#drawings.get(domNode)
    const { head, tail } = last && last.text !== text ? unchanged(last, tokens, places) : NOTHING
    const [before, behind] = [head.at(-1)?.at(-1), tail[0]?.[0]]

    const fresh = document.createDocumentFragment()
    const counts = tokens.slice(head.length, tokens.length - tail.length).map((token) => {
      const drawn = this.renderer.output([token], block, cursor)
      if (token.type === 'text') drawn.firstElementChild?.classList.add(...classesOf(token))
      const { length } = drawn.childNodes
      fresh.append(drawn)
      return length
    })
    const between = () => {
      const nodes: ChildNode[] = []
      let node = before ? before.nextSibling : domNode.firstChild
      for (; node && node !== behind; node = node.nextSibling) nodes.push(node)
      return nodes
    }
    morph(domNode, behind ? fresh : block.endOpen(fresh), between(), behind)
    const drawn = between()
    const nodes = [...head, ...counts.map((count) => drawn.splice(0, count)), ...tail]
    this.#drawings.set(domNode, { text, tokens, nodes, places })
  }

  /** The tokens that are near the window or a caret, and between them all that is far as plain text. */
  #select(block: Content, tokens: readonly IInlineToken[], places: readonly number[]): readonly IInlineToken[] {
    const { length } = block.text
    const part = this.#parts.get(block) ?? { before: 0, behind: length - LONG.around, filling: LONG.around }
    this.#parts.set(block, part)
    const drawn = rangeOf(part, block.text)
    // A caret that has left the window: that is about to follow.
    const others = places.filter((place) => place < drawn.start || place > drawn.end)
    const ranges = [drawn, ...others.map((place) => ({ start: place - LONG.around, end: place + LONG.around }))]
    const isNear = ({ start, end }: IRange) => ranges.some((range) => start <= range.end && range.start <= end)
    return joinFar(tokens, isNear).flatMap<IInlineToken>((token) =>
      token.type === 'text' ? partsOf(token, isNear) : token,
    )
  }

  /** Draws what has come near the window. Answers whether there was any. */
  settle(): boolean {
    let hasDrawn = false
    for (const block of this.#parts.keys()) {
      if (!LongTexts.isLong(block) || !block.isDrawn || !block.domNode.isConnected) this.#parts.delete(block)
      else if (!block.isComposed && this.#follow(block)) hasDrawn = true
    }
    return hasDrawn
  }

  #follow(block: Content): boolean {
    const { domNode: element, text } = block
    const window = windowOf(block)
    const reading = block.scrollPage?.reading
    let steady: ReturnType<ReadingPlace['inSight']> = null
    for (let round = 0; round < MOST_ROUNDS; round++) {
      const part = this.#parts.get(block)
      const seen = part && seenPart(block, window)
      if (!seen) return round > 0
      const needed = widened(seen, MARGIN.least * part.filling, text)
      const { start, end } = rangeOf(part, text)
      if (start <= needed.start && needed.end <= end) return round > 0

      steady ??= reading?.inSight() ?? null
      const topOf = (offset: number) => topOfLetter({ text: element, offset }) ?? 0
      const windows = Math.max((topOf(end) - topOf(start)) / (window.bottom - window.top), 1 / GROWTH)
      const filling = (end - start) / windows
      // What stays in its place, and how far down the window.
      const line = steady?.node === block ? steady : { offset: seen.start, top: window.top }
      const first = line.offset - ((line.top - window.top) / (window.bottom - window.top)) * filling
      const filled = { start: Math.min(seen.start, first), end: Math.max(seen.end, first + filling) }
      const elements = element.querySelectorAll(':not(.vn-text-part)').length / windows
      const margin = clamp(PROSE.elements / elements, MARGIN.most, PROSE.most)
      const drawn = widened(filled, margin * filling, text)
      this.#parts.set(block, { before: drawn.start, behind: text.length - drawn.end, filling })
      block.refresh()
      reading?.restore(steady)
    }
    return true
  }
}

/** Behind a blank if there is one. */
const PARTS = /.{1,500}(?:\s|$)|.{1,500}/gsu

/** The browser's work on letters grows with the square of those that it shapes together: accents and Arabic took minutes. */
function partsOf(token: ITextToken, isNear: (range: IRange) => boolean): ITextToken[] {
  let end = token.range.start
  return (token.raw.match(PARTS) ?? []).map((raw) => {
    const range = { start: end, end: end + raw.length }
    end = range.end
    return { ...token, raw, content: isNear(range) ? raw : '', range }
  })
}

/** Hebrew and Arabic letters keep the browser busy at each key. Where nobody sees them, they need no more than their room. */
function classesOf(part: ITextToken): string[] {
  if (!isFar(part) || !/[\u0590-\u08ff]/.test(part.raw)) return ['vn-text-part']
  return ['vn-text-part', 'vn-far-letters', ...(/\s/.test(part.raw) ? [] : ['vn-far-word'])]
}

const NOTHING: { head: IDrawing['nodes']; tail: IDrawing['nodes'] } = { head: [], tail: [] }

const isFar = (token: IInlineToken) => token.type === 'text' && token.content === ''
const looksSame = (a: IInlineToken, b: IInlineToken) => a.type === b.type && a.raw === b.raw && isFar(a) === isFar(b)

/** The nodes before and behind what differs from the last drawing. With the same text something else has changed. */
function unchanged(
  { tokens: old, nodes, places: oldPlaces }: IDrawing,
  tokens: readonly IInlineToken[],
  places: readonly number[],
) {
  const isMarked = ({ range, highlights }: IInlineToken, places: readonly number[]) =>
    Boolean(highlights?.length) || places.some((place) => range.start <= place && place <= range.end)
  const same = sameEnds(old, tokens, (a, b) => looksSame(a, b) && !isMarked(a, oldPlaces) && !isMarked(b, places))
  // What was typed at the border of a format may stand in the element beside it.
  const head = nodes.slice(0, Math.max(same.start - 1, 0))
  const tail = nodes.slice(Math.min(nodes.length - same.end + 1, nodes.length))
  const isThere = [head.at(-1)?.at(-1), tail[0]?.[0]].every((node) => !node || node.isConnected)
  return isThere ? { head, tail } : NOTHING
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

/** What is far is one text, with nothing in it that would be read as its content. */
function joinFar(tokens: readonly IInlineToken[], isNear: (range: IRange) => boolean): IInlineToken[] {
  const joined: IInlineToken[] = []
  let far: ITextToken | null = null
  for (const token of tokens) {
    const { raw, range } = token
    if (isNear(range)) {
      const children = 'children' in token && raw.length > LONG.text && token.children
      joined.push(children ? ({ ...token, children: joinFar(children, isNear) } as IInlineToken) : token)
      far = null
    } else if (far) {
      far.raw += raw
      far.range.end = range.end
    } else {
      far = { type: 'text', raw, content: '', range: { ...range }, parent: joined }
      joined.push(far)
    }
  }
  return joined
}

interface IWindow {
  top: number
  bottom: number
}

function windowOf({ vorna }: Content): IWindow {
  // Not the table around it, which scrolls sideways.
  const { top, bottom } = findScrollContainer(vorna.domNode).getBoundingClientRect()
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
