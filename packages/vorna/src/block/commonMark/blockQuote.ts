import type { IBlockQuoteState } from '../../types'
import type { Vorna } from '../../vorna'
import { type IExpectedSize, LongBlock } from '../base/longBlock'
import type { Parent } from '../base/parent'
import { extentOf } from '../extent'
import { countFor, numberingOf } from '../numbering'
import { createBlock } from '../registry'

/** It can hold a whole book. */
export class BlockQuote extends LongBlock<Parent> {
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

  protected readonly farTagName = 'div'
  protected expectSize(child: Parent): IExpectedSize {
    return { lines: extentOf(child.peekState()).lines, pixels: 0 }
  }
  protected override fitFar(element: HTMLElement, size: string, children: readonly Parent[]) {
    super.fitFar(element, size, children)
    countFor(element, numberingOf(children.map((child) => child.peekState())))
  }
  protected tellPlace() {}

  protected override build({ children }: IBlockQuoteState) {
    for (const child of children) this.append(createBlock(this.vorna, child))
  }

  override getState(): IBlockQuoteState {
    return { name: 'block-quote', children: this.map((child) => child.getState()) }
  }
}
