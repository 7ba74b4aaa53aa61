import type { IBlockQuoteState } from '../../types'
import { LongContainer } from '../base/longContainer'

export class BlockQuote extends LongContainer<IBlockQuoteState> {
  static override blockName = 'block-quote'

  override get tagName() {
    return 'blockquote'
  }
}
