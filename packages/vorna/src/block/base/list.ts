import { extentOf } from '../extent'
import { IContainerQueryBlock } from './containerQueryBlock'
import type { Parent } from './parent'

/** Items from which on the browser lays out only those near the window. */
const LONG = 60
/** Extents count in the space between blocks, of which items have little. */
const SHARE_OF_LINES = 0.7

/** What lists of all kinds have in common. */
export abstract class List<Item extends Parent> extends IContainerQueryBlock<Item> {
  abstract meta: Readonly<{ loose: boolean }>

  /** Of a long list, what is far from the window is only as high as it is expected to be. */
  get isLong(): boolean {
    return this.length() >= LONG
  }

  override get classList(): string[] {
    return [...(this.meta.loose ? [] : ['vn-tight-list']), ...(this.isLong ? ['vn-long-list'] : [])]
  }

  protected override draw(): HTMLElement {
    const items = this.isLong ? [...this.children] : []
    const lines = items.map((item) => extentOf(item.peekState()).lines * SHARE_OF_LINES)
    const element = super.draw()
    for (const [index, { domNode }] of items.entries())
      domNode.style.containIntrinsicBlockSize = `auto ${lines[index]?.toFixed(1)}lh`
    return element
  }

  protected override place(item: Item, next: Item | null) {
    super.place(item, next)
    if (this.isDrawn && this.length() === LONG) this.domNode.classList.add('vn-long-list')
  }
}
