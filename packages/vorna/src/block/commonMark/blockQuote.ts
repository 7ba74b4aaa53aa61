/*
 * Draws a quote as a `blockquote`; `LongContainer` looks after its children, however many.
 */
import { LongContainer } from '../../offscreen/longContainer'
import type { IBlockQuoteState } from '../../types'

export class BlockQuote extends LongContainer<IBlockQuoteState> {
  static override blockName = 'block-quote'

  override get tagName() {
    return 'blockquote'
  }
}
