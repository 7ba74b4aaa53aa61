import type { IListItemState } from '../../types'
import { LongContainer } from '../base/longContainer'

export class ListItem extends LongContainer<IListItemState> {
  static override blockName = 'list-item'

  override get tagName() {
    return 'li'
  }
}
