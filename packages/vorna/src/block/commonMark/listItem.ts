import { CLASS_NAMES } from '../../config'
import type { IListItemState } from '../../types'
import type { Vorna } from '../../vorna'
import { LongContainer } from '../base/longContainer'

export class ListItem extends LongContainer {
  static override blockName = 'list-item'

  static create(vorna: Vorna, state: IListItemState): ListItem {
    return new ListItem(vorna, state)
  }

  override get tagName() {
    return 'li'
  }
  override get classList() {
    return [CLASS_NAMES.VN_LIST_ITEM]
  }

  override getState(): IListItemState {
    return { name: 'list-item', children: this.map((child) => child.getState()) }
  }
}
