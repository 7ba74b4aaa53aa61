/*
 * Turns each child state into a block and leaves it to the base class which of them stay in the
 * page. Sizes are reckoned from the children's states, in lines alone, so nothing has to be drawn
 * or measured for them.
 */
import type { Parent } from '../block/base/parent'
import { createBlock } from '../block/registry'
import type { IContainerState } from '../types'
import { extentOf } from './extent'
import { type IExpectedSize, type IOrdinal, LongBlock } from './longBlock'
import { countFor, numberingOf } from './numbering'

/** It holds blocks of whatever kind its state names, and can hold a whole book. */
export abstract class LongContainer<State extends IContainerState, Child extends Parent = Parent> extends LongBlock<
  Child,
  State
> {
  override get isContainerBlock() {
    return true
  }

  protected readonly farTagName: string = 'div'
  protected expectSize(child: Child): IExpectedSize {
    return { lines: extentOf(child.peekState()).lines, pixels: 0 }
  }
  /**
   * Runs at each resize of a stretch, so the numbering is worked out anew whenever a child joins
   * or leaves it.
   */
  protected override fitFar(element: HTMLElement, size: string, children: readonly Child[]) {
    super.fitFar(element, size, children)
    countFor(element, numberingOf(children.map((child) => child.peekState())))
  }
  protected tellPlace(_element: HTMLElement, _place: IOrdinal | null) {}

  protected override build({ children }: State) {
    for (const child of children) this.append(createBlock(this.vorna, child) as Child)
  }
}
