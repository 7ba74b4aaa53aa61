import { CLASS_NAMES } from '../../config'
import type { ITaskListState } from '../../types'
import type { Vorna } from '../../vorna'
import { List } from '../base/list'
import { loadBlock } from '../registry'
import type { TaskListItem } from './taskListItem'

export class TaskList extends List<TaskListItem> {
  static override blockName = 'task-list'

  static create(vorna: Vorna, state: ITaskListState): TaskList {
    return new TaskList(vorna, state)
  }

  meta: Readonly<ITaskListState['meta']>

  constructor(vorna: Vorna, state: ITaskListState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return 'ul'
  }
  override get classList() {
    return [CLASS_NAMES.VN_TASK_LIST, ...super.classList]
  }
  override get datasets() {
    return { marker: this.meta.marker }
  }

  protected override build({ children }: ITaskListState) {
    for (const item of children) this.append(loadBlock('task-list-item').create(this.vorna, item))
  }

  override getState(): ITaskListState {
    return { name: 'task-list', meta: { ...this.meta }, children: this.map((item) => item.getState()) }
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
