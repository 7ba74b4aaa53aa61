/**
 * With the option `autoCheck` a task and its nested tasks follow each other. Each change is recorded on its
 * own, in the order in which it is made.
 */
import type { TreeNode } from '../base/treeNode'
import type { TaskList } from './taskList'
import type { TaskListCheckbox } from './taskListCheckbox'
import type { TaskListItem } from './taskListItem'

const isTaskItem = (node: TreeNode | null): node is TaskListItem => node?.is('task-list-item') ?? false
const isTaskList = (node: TreeNode | null): node is TaskList => node?.is('task-list') ?? false
const isCheckbox = (node: TreeNode): node is TaskListCheckbox => node.is('task-list-checkbox')

export function setItemChecked(item: TaskListItem, checked: boolean) {
  if (item.checked === checked) return
  item.checked = checked
  checkboxOf(item)?.syncDom(checked)
}

/** Only the last nested task list counts as the item's own. */
export function cascadeToDescendants(item: TaskListItem, checked: boolean) {
  for (const child of [...item.children].findLast(isTaskList)?.children ?? []) {
    if (!isTaskItem(child)) continue
    setItemChecked(child, checked)
    cascadeToDescendants(child, checked)
  }
}

/** Climbs only through the lists that hold the changed item, and as long as something changes. */
export function rederiveAncestors(item: TaskListItem) {
  for (let list = item.parent; isTaskList(list); list = list.parent?.parent ?? null) {
    const owner = list.parent
    if (!isTaskItem(owner)) return
    const checked = allSiblingsChecked(list)
    if (owner.checked === checked) return
    setItemChecked(owner, checked)
  }
}

function allSiblingsChecked(list: TaskList): boolean {
  return [...list.children].every((item) => !isTaskItem(item) || item.checked)
}

export function checkboxOf(item: TaskListItem): TaskListCheckbox | undefined {
  return [...item.attachments].findLast(isCheckbox)
}
