/*
 * Draws a list item as `li`, on the same base as a quote.
 */
import { LongContainer } from '../../offscreen/longContainer'
import type { IListItemState } from '../../types'

export class ListItem extends LongContainer<IListItemState> {
  static override blockName = 'list-item'

  override get tagName() {
    return 'li'
  }
}
