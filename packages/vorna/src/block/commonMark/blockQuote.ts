import type { IBlockQuoteState } from '../../types'
import type { Vorna } from '../../vorna'
import { LongContainer } from '../base/longContainer'

export class BlockQuote extends LongContainer {
  static override blockName = 'block-quote'

  static create(vorna: Vorna, state: IBlockQuoteState): BlockQuote {
    return new BlockQuote(vorna, state)
  }

  override get tagName() {
    return 'blockquote'
  }
  override get classList() {
    return ['vn-block-quote']
  }

  override getState(): IBlockQuoteState {
    return { name: 'block-quote', children: this.map((child) => child.getState()) }
  }
}
