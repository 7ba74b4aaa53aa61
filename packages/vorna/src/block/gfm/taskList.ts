import type { ITaskListState } from '../../types'
import { List } from '../base/list'
import type { TaskListItem } from './taskListItem'

export class TaskList extends List<ITaskListState, TaskListItem> {
  static override blockName = 'task-list'

  override get datasets() {
    return { marker: this.meta.marker }
  }

  /**
   * With the option `autoMoveCheckedToEnd`: the unchecked items first, each group in its order. Only
   * unchecked items that stand after a checked one move, the last of them first.
   */
  orderIfNecessary() {
    if (!this.vorna.options.autoMoveCheckedToEnd) return
    const items = [...this.children]
    let anchor = items.find((item) => item.checked)
    const moving = anchor ? items.slice(items.indexOf(anchor)).filter((item) => !item.checked) : []
    if (moving.length === 0) return

    // Moving its element takes the caret away from a text.
    const { activeContentBlock } = this.vorna.editor
    const cursor = activeContentBlock?.isInBlock(this) ? activeContentBlock.getCursor() : null
    for (const item of moving.reverse()) {
      item.insertInto(this, anchor)
      anchor = item
    }
    if (cursor) activeContentBlock?.setCursor(cursor.anchor.offset, cursor.focus.offset)
  }
}
