import type { IExpectedSize, IOrdinal } from '../../offscreen/longBlock'
import { LongContainer } from '../../offscreen/longContainer'
import type { IBulletListState, IOrderListState, ITaskListState } from '../../types'
import type { Parent } from './parent'
import { setAttribute } from './treeNode'

/** Items from which on the browser lays out only those near the window. */
const LONG = 60
/** Extents count in the space between blocks, of which items have little. */
const SHARE_OF_LINES = 0.7

/** What lists of all kinds have in common. */
export abstract class List<
  State extends IBulletListState | IOrderListState | ITaskListState,
  Item extends Parent,
> extends LongContainer<State, Item> {
  /** Of a long list, what is far from the window is only as high as it is expected to be. */
  get isLong(): boolean {
    return this.length() >= LONG
  }

  override get tagName() {
    return 'ul'
  }
  override get classList(): string[] {
    return [
      `vn-${this.blockName}`,
      ...(this.meta.loose ? [] : ['vn-tight-list']),
      ...(this.isLong ? ['vn-long-list'] : []),
    ]
  }

  protected override readonly farTagName = 'li'
  protected override expectSize(item: Item): IExpectedSize {
    const { lines, pixels } = super.expectSize(item)
    return { lines: lines * SHARE_OF_LINES, pixels }
  }
  protected override tellPlace(element: HTMLElement, place: IOrdinal | null) {
    setAttribute(element, 'aria-posinset', place?.number)
    setAttribute(element, 'aria-setsize', place?.count)
  }
  protected override fitFar(element: HTMLElement, size: string, items: readonly Item[]) {
    super.fitFar(element, size, items)
    element.style.counterIncrement += ` list-item ${items.length}`
  }

  protected override drawChildren(): HTMLElement[] {
    const elements = super.drawChildren()
    for (const item of this.isLong ? this.shownChildren() : [])
      item.domNode.style.containIntrinsicBlockSize = `auto ${this.expectSize(item).lines.toFixed(1)}lh`
    return elements
  }

  protected override place(item: Item, next: Item | null) {
    super.place(item, next)
    if (this.isDrawn && this.length() === LONG) this.domNode.classList.add('vn-long-list')
  }
}
