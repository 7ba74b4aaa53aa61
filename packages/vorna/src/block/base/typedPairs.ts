/** Brackets, quotation marks and markers of one text that typing has completed: each keeps its partner while it is written in. */
import { BRACKET_HASH } from '../../config'
import type { IRange } from '../../types'
import { isInputEvent } from '../../utils'
import { type ITypedPair, pairInput } from './autoPair'
import { spliced } from './changeText'
import type { Content } from './content'
import { isFormat } from './formatText'
import type { ICaretInText } from './typedText'

/** A text that the page has left, as it is to stand. */
export interface ITypedText extends ICaretInText {
  needRender: boolean
}

export class TypedPairs {
  #pairs: readonly ITypedPair[] = []

  constructor(private readonly content: Content) {}

  /** Those that stand where they did, whatever was changed between them. */
  get all(): readonly ITypedPair[] {
    const { text } = this.content
    return this.#pairs.filter(({ start, end }) => BRACKET_HASH[text.charAt(start)] === text.charAt(text.length - end))
  }

  /** The partners that end the text. */
  get atEnd(): string {
    const { text } = this.content
    const ends = new Set(this.all.map(({ end }) => end))
    let count = 0
    while (ends.has(count + 1)) count++
    return text.slice(text.length - count)
  }

  /** Completes a pair that was typed or deleted, given the text and the caret as the page has left them. */
  complete(event: Event, { text, offset }: ICaretInText, isLiteral = false): ITypedText {
    const { content } = this
    const { anchor, focus } = content.selection
    const old = content.text
    if (!isInputEvent(event) || event.type !== 'input' || text === old || !anchor || !focus)
      return { text, offset, needRender: false }
    const from = Math.min(anchor.offset, focus.offset)
    const to = Math.max(anchor.offset, focus.offset)
    const { inputType, data } = event
    const { pairs, caret, ...paired } = pairInput(
      { old, from, to, text, caret: offset, inputType, data, pairs: this.all },
      { options: content.vorna.options, isFormat: isFormat(content), isLiteral },
    )
    this.#pairs = pairs
    return { ...paired, offset: caret }
  }

  /** Of the text that was this one's as another kind of block, with the caret there and here. */
  keep(from: Content, caret: number, own: number) {
    this.#pairs = from.pairs.#pairs.map(({ start, end }) => ({ start: start + own - caret, end }))
  }

  /** Those that begin behind a place go along when characters are taken out there. */
  moveUp(place: number, count: number) {
    this.#pairs = this.#pairs.map(({ start, end }) => ({ start: start < place ? start : start - count, end }))
  }

  /** Of two signs with nothing between them, of which typing has put in the second one, both. */
  withPartner(range: IRange): IRange {
    const { length } = this.content.text
    const pair = this.all.find(({ start, end }) => start + 1 === length - end)
    const isHalf = pair && range.end === range.start + 1 && (range.start === pair.start || range.end === pair.start + 2)
    return isHalf ? { start: pair.start, end: pair.start + 2 } : range
  }

  /** An opening character that is typed over a selection puts that between the pair. */
  wrap(event: KeyboardEvent): boolean {
    const { content } = this
    const { key } = event
    const partner = key === '`' ? key : key.length === 1 ? BRACKET_HASH[key] : undefined
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || partner === undefined) return false

    const { autoPairQuote, autoPairBracket, autoPairMarkdownSyntax } = content.vorna.options
    const isWanted = /["']/.test(key)
      ? autoPairQuote
      : '{[('.includes(key)
        ? autoPairBracket
        : autoPairMarkdownSyntax && isFormat(content)
    const cursor = isWanted ? content.getCursor() : null
    if (!cursor || cursor.isCollapsed) return false

    event.preventDefault()
    event.stopPropagation()
    content.vorna.editor.history.markInputBoundary('insertText', key)
    const range = { start: cursor.start.offset, end: cursor.end.offset }
    const wrapped = spliced(content.text, range, key + content.text.slice(range.start, range.end) + partner)
    content.write(wrapped.text, wrapped.start + 1, wrapped.end - 1)
    content.checkInlineUpdate()
    return true
  }
}
