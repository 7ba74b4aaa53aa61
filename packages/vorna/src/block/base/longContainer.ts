/*
 * Estimates the height and numbering of children far from the window from their states, so that
 * blocks nobody has looked into stay unbuilt.
 */
import type { IContainerState } from '../../types'
import { extentOf } from '../extent'
import { countFor, numberingOf } from '../numbering'
import { createBlock } from '../registry'
import { type IExpectedSize, LongBlock } from './longBlock'
import type { Parent } from './parent'

/** It holds blocks of whatever kind its state names, and can hold a whole book. */
export abstract class LongContainer extends LongBlock<Parent> {
  override get isContainerBlock() {
    return true
  }

  protected readonly farTagName = 'div'
  protected expectSize(child: Parent): IExpectedSize {
    return { lines: extentOf(child.peekState()).lines, pixels: 0 }
  }
  protected override fitFar(element: HTMLElement, size: string, children: readonly Parent[]) {
    super.fitFar(element, size, children)
    countFor(element, numberingOf(children.map((child) => child.peekState())))
  }
  /**
   * Does nothing here; lists override it to set the ARIA position and count.
   */
  protected tellPlace() {}

  protected override build({ children }: IContainerState) {
    // Without "user" as its last argument, append records no operation: the state holds these
    // children already.
    for (const child of children) this.append(createBlock(this.vorna, child))
  }
}
