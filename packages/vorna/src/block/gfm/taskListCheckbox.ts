import type { ChangeSource, ITaskListItemState } from '../../types'
import type { Vorna } from '../../vorna'
import { TreeNode } from '../base/treeNode'

export class TaskListCheckbox extends TreeNode {
  static override blockName = 'task-list-checkbox'

  static create(vorna: Vorna, meta: ITaskListItemState['meta']): TaskListCheckbox {
    return new TaskListCheckbox(vorna, meta)
  }

  _checked: boolean

  constructor(vorna: Vorna, { checked }: ITaskListItemState['meta']) {
    super(vorna)
    this._checked = checked
  }

  override get tagName() {
    return 'input'
  }

  update(_checked: boolean, _source: ChangeSource = 'api') {
    throw new Error('soon')
  }
}
