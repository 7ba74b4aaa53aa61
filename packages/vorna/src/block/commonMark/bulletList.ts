import { CLASS_NAMES } from '../../config'
import type { IBulletListState } from '../../types'
import type { Vorna } from '../../vorna'
import { List } from '../base/list'
import { loadBlock } from '../registry'
import type { ListItem } from './listItem'

export class BulletList extends List<ListItem> {
  static override blockName = 'bullet-list'

  static create(vorna: Vorna, state: IBulletListState): BulletList {
    return new BulletList(vorna, state)
  }

  meta: Readonly<IBulletListState['meta']>

  constructor(vorna: Vorna, state: IBulletListState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return 'ul'
  }
  override get classList() {
    return [CLASS_NAMES.VN_BULLET_LIST, ...super.classList]
  }
  override get datasets() {
    return { marker: this.meta.marker }
  }

  protected override build({ children }: IBulletListState) {
    for (const item of children) this.append(loadBlock('list-item').create(this.vorna, item))
  }

  override getState(): IBulletListState {
    return { name: 'bullet-list', meta: { ...this.meta }, children: this.map((item) => item.getState()) }
  }
}
