/*
 * Adds its marker to what `List` does: "+" shows as `data-marker="+"`.
 */
import type { IBulletListState } from '../../types'
import { List } from '../base/list'
import type { ListItem } from './listItem'

export class BulletList extends List<IBulletListState, ListItem> {
  static override blockName = 'bullet-list'

  override get datasets() {
    return { marker: this.meta.marker }
  }
}
