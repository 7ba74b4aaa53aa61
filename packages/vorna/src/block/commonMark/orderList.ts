import { CLASS_NAMES } from '../../config'
import type { IOrderListState } from '../../types'
import type { Vorna } from '../../vorna'
import { List } from '../base/list'
import { loadBlock } from '../registry'
import type { ListItem } from './listItem'

export class OrderList extends List<ListItem> {
  static override blockName = 'order-list'

  static create(vorna: Vorna, state: IOrderListState): OrderList {
    return new OrderList(vorna, state)
  }

  meta: Readonly<IOrderListState['meta']>

  constructor(vorna: Vorna, state: IOrderListState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return 'ol'
  }
  override get classList() {
    return [CLASS_NAMES.VN_ORDER_LIST, ...super.classList]
  }
  override get attributes() {
    return { start: this.meta.start }
  }
  override get datasets() {
    return { delimiter: this.meta.delimiter }
  }

  protected override build({ children }: IOrderListState) {
    for (const item of children) this.append(loadBlock('list-item').create(this.vorna, item))
  }

  override getState(): IOrderListState {
    return { name: 'order-list', meta: { ...this.meta }, children: this.map((item) => item.getState()) }
  }
}
