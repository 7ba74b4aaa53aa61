import { CLASS_NAMES } from '../../config'
import type { ITaskListItemState } from '../../types'
import type { Vorna } from '../../vorna'
import { LongContainer } from '../base/longContainer'
import type { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { loadBlock } from '../registry'

let lastName = 0

export class TaskListItem extends LongContainer {
  static override blockName = 'task-list-item'

  static create(vorna: Vorna, state: ITaskListItemState): TaskListItem {
    return new TaskListItem(vorna, state)
  }

  meta: Readonly<ITaskListItemState['meta']>

  constructor(vorna: Vorna, state: ITaskListItemState) {
    super(vorna, state)
    this.meta = state.meta
  }

  override get tagName() {
    return 'li'
  }
  override get classList() {
    return [CLASS_NAMES.VN_TASK_LIST_ITEM]
  }

  get checked(): boolean {
    return this.meta.checked
  }
  /** Records the change. */
  set checked(checked: boolean) {
    const old = this.meta.checked
    if (old === checked) return
    this.meta = { checked }
    this.jsonState.replaceOperation([...this._getJsonPath(), 'meta', 'checked'], old, checked)
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    this.#nameBox()
    return element
  }
  protected override place(node: Parent, next: Parent | null) {
    super.place(node, next)
    this.#nameBox()
  }
  override displace(node: TreeNode) {
    super.displace(node)
    this.#nameBox()
  }
  /** A screen reader calls the box by the item's own words. */
  #nameBox() {
    const box = this.attachments.head
    // The text itself: a line is then read with the box and its words once.
    const words = this.firstContentInDescendant()
    if (!this.isDrawn || !box || !words) return
    words.domNode.id ||= `vn-task-${++lastName}`
    box.domNode.setAttribute('aria-labelledby', words.domNode.id)
  }

  protected override build(state: ITaskListItemState) {
    this.appendAttachment(loadBlock('task-list-checkbox').create(this.vorna, this.meta))
    super.build(state)
  }

  override getState(): ITaskListItemState {
    return { name: 'task-list-item', meta: { ...this.meta }, children: this.map((child) => child.getState()) }
  }
}
