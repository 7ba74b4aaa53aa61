import type { Content, IRenderCursor } from '../block/base/content'
import type { Renderer } from '../inlineRenderer/renderer'
import { selectInPage } from '../selection/textSelection'
import type { IInlineToken, IRange } from '../types'
import { firstIndex } from '../utils/firstIndex'
import { LongText } from './longText'
import { opensNow, windowFiller } from './opening'
import { hasManyLetters, RUN_LENGTH, showsSyntaxAt, splitLong, touches } from './runs'
import { WordBorders } from './wordBorders'

/** The texts of one editor that have so many pieces that the browser could not keep up with a writer. */
export class LongTexts {
  /** By the element that shows it. */
  readonly #texts = new WeakMap<HTMLElement, LongText>()
  readonly #borders = new WeakMap<HTMLElement, WordBorders>()

  constructor(private readonly renderer: Renderer) {}

  /** Draws a text if it is one of them, and answers whether it is. */
  show(block: Content, all: readonly IInlineToken[], cursor: IRenderCursor): boolean {
    const { domNode, text } = block
    const tokens = splitLong(all, this.#bordersOf(block))
    // Very many words, or a format around very many pieces, have been split.
    if (tokens === all && tokens.length <= 2 * RUN_LENGTH.tokens) {
      this.#texts.delete(domNode)
      return false
    }
    const long = this.#texts.get(domNode) ?? this.#create(block, tokens)
    const last = tokens.at(-1)?.range.end === text.length ? tokens.at(-1) : undefined
    const ends = endsOf(cursor)
    long.reach(Math.max(0, ...ends))
    const isSought = ({ highlights }: IInlineToken) => highlights?.some(({ active }) => active) ?? false
    const showsSyntax = (token: IInlineToken) => ends.some((offset) => showsSyntaxAt(token, offset)) || isSought(token)
    const isWanted = (token: IInlineToken) => ends.some((offset) => touches(token, offset)) || isSought(token)
    // Only parts of a format show syntax also away from there.
    const among = tokens === all ? { start: Math.min(...ends), end: Math.max(...ends) } : { start: 0, end: text.length }
    const near = indicesTouching(tokens, among)
    const marked = near.filter((index) => showsSyntax(tokens[index]!))
    const wanted = marked.filter((index) => isWanted(tokens[index]!))
    const drawRun = (run: readonly IInlineToken[]) => {
      const drawn = this.renderer.output(run, block, cursor, true)
      return run.at(-1) === last ? block.endOpen(drawn) : drawn
    }
    long.show(text, tokens, drawRun, marked, wanted)
    return true
  }

  /** The next rendering of a text draws all of it, also what reads as before. */
  renew({ domNode }: Content) {
    this.#texts.get(domNode)?.renew()
  }

  /** Lays a place of a text out that has only begun to be drawn. */
  reach(block: Content, offset: number) {
    if (this.#texts.get(block.domNode)?.reach(offset)) drawNear(block)
  }

  #bordersOf({ domNode, text }: Content): WordBorders | null {
    if (!hasManyLetters(text)) return null
    const borders = this.#borders.get(domNode) ?? new WordBorders()
    this.#borders.set(domNode, borders)
    borders.follow(text)
    return borders
  }

  #create(block: Content, tokens: readonly IInlineToken[]): LongText {
    const { options } = this.renderer.vorna
    const last = opensNow() ? tokens.find(windowFiller(options)) : undefined
    const fillsHalf = () => windowFiller(options, 0.5)
    const isComposed = () => block.isComposed
    const long = new LongText(block.domNode, () => drawNear(block), isComposed, fillsHalf, last?.range.end)
    this.#texts.set(block.domNode, long)
    return long
  }
}

/** While somebody scrolls. A caret that was set anew would bring the window back to it. */
function drawNear(block: Content) {
  if (block.isComposed || !block.isDrawn) return
  const cursor = block.getCursor()
  const { anchor = null, focus = null } = cursor ?? {}
  block.update({ anchor, focus, block })
  const now = cursor && block.getCursor()
  const isSame = now?.anchor.offset === anchor?.offset && now?.focus.offset === focus?.offset
  if (cursor && !isSame) selectInPage(cursor.anchor, cursor.focus)
}

function indicesTouching(tokens: readonly IInlineToken[], { start, end }: IRange): number[] {
  const first = firstIndex(tokens, ({ range }) => range.end >= start)
  const next = firstIndex(tokens, ({ range }) => range.start > end)
  return Array.from({ length: Math.max(next - first, 0) }, (_, index) => first + index)
}

/** The offsets at which syntax shows. */
function endsOf({ anchor, focus, start, end }: IRenderCursor): number[] {
  return [...new Set([anchor, focus, start, end].flatMap((place) => place?.offset ?? []))]
}
