import type { IBlockQuoteState } from '../../types'
import type { Vorna } from '../../vorna'
import { ContainerBlock } from '../base/containerQueryBlock'

export class BlockQuote extends ContainerBlock {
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
