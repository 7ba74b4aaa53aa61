/** A text with review marks, and how it reads once they are accepted. The places of the one are found in the other. */
import type { IReadText } from '../block/base/textPieces'
import { type ISeenText, seenIn } from '../selection/seenText'
import type { ICriticToken, IInlineToken, IRange } from '../types'
import { edited, movedBy } from '../utils/ranges'
import { cutsOf, placeBefore } from './decide'
import { collectCritics, isAttribution } from './marks'

export class Reviewed {
  readonly tokens: readonly IInlineToken[]
  /** Their signatures are folded in. */
  readonly marks: readonly ICriticToken[]
  /** As it reads once they are accepted. */
  readonly accepted: string
  private readonly _cuts: readonly IRange[]

  constructor(
    readonly text: string,
    readonly read: IReadText['read'],
  ) {
    this.tokens = read(text)
    this.marks = collectCritics(this.tokens).filter((mark) => !isAttribution(mark))
    this._cuts = cutsOf(this.tokens, 'accept')
    this.accepted = edited(text, this._cuts)
  }

  toAccepted(place: number): number {
    return movedBy(this._cuts, place)
  }

  /** Without the marks that touch a part; of a place, with all that are there. */
  toMarked = ({ start, end }: IRange): IRange => {
    const isPlace = start === end
    return { start: placeBefore(this._cuts, start, !isPlace), end: placeBefore(this._cuts, end, isPlace) }
  }

  rejecting(marks: readonly ICriticToken[]): Reviewed {
    const isMeant = ({ range }: ICriticToken) => marks.some((mark) => mark.range.start === range.start)
    return new Reviewed(edited(this.text, cutsOf(this.tokens, 'reject', isMeant)), this.read)
  }

  /** What is seen of it by whoever reads past the marks. */
  get seen(): ISeenText {
    const text = this.accepted
    const tokens = this.read(text)
    return { text, seenBetween: (start, end, caret, by) => seenIn(text, tokens, { start, end }, caret, by) }
  }
}
