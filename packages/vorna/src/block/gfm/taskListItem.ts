/*
 * Holds the blocks of one task with its box as an attachment. The checked flag lives in the item's
 * meta; the box passes a user's click to the setter here, which also records it in the document
 * state.
 */
import { LongContainer } from '../../offscreen/longContainer'
import type { ITaskListItemState } from '../../types'
import type { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import { loadBlock } from '../registry'

/**
 * Shared by the items of every editor on the page, so that no two get the same id.
 */
let lastName = 0

export class TaskListItem extends LongContainer<ITaskListItemState> {
  static override blockName = 'task-list-item'

  override get tagName() {
    return 'li'
  }

  get checked(): boolean {
    return this.meta.checked
  }
  /** Records the change. */
  set checked(checked: boolean) {
    // Read before meta is replaced, since the recorded operation needs both values. An equal value
    // records nothing.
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
    // Items change before they are drawn too; drawing then makes up for the name.
    if (!this.isDrawn || !box || !words) return
    words.domNode.id ||= `vn-task-${++lastName}`
    box.domNode.setAttribute('aria-labelledby', words.domNode.id)
  }

  protected override build(state: ITaskListItemState) {
    this.appendAttachment(loadBlock('task-list-checkbox').create(this.vorna, this.meta))
    super.build(state)
  }
}
