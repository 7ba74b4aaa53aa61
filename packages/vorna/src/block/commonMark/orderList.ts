/*
 * Draws a numbered list as `ol`: a `start` of 7 makes the browser count from 7, and the delimiter
 * goes into `data-delimiter`.
 */
import type { IOrderListState } from '../../types'
import { List } from '../base/list'
import type { ListItem } from './listItem'

export class OrderList extends List<IOrderListState, ListItem> {
  static override blockName = 'order-list'

  override get tagName() {
    return 'ol'
  }
  override get attributes() {
    return { start: this.meta.start }
  }
  override get datasets() {
    return { delimiter: this.meta.delimiter }
  }
}
