import { CLASS_NAMES, isFirefox } from '../../config'
import type { ChangeSource, ITaskListItemState, JSONPath } from '../../types'
import { isHTMLInputElement } from '../../utils/dom'
import type { Vorna } from '../../vorna'
import { TreeNode } from '../base/treeNode'
import { cascadeToDescendants, rederiveAncestors } from './checkCascade'
import type { TaskListItem } from './taskListItem'

/** The box of a task item: shows the item's `checked` and is in no state. */
export class TaskListCheckbox extends TreeNode {
  static override blockName = 'task-list-checkbox'

  _checked: boolean

  constructor(vorna: Vorna, { checked }: ITaskListItemState['meta']) {
    super(vorna)
    this._checked = checked
  }

  // Firefox puts no caret beside an input in editable text, so it gets a plain element with the same look.
  override get tagName() {
    return isFirefox ? 'span' : 'input'
  }
  override get classList() {
    return [...super.classList, ...(this._checked ? [CLASS_NAMES.VN_CHECKBOX_CHECKED] : [])]
  }
  override get attributes() {
    return {
      ...(!isFirefox && { type: 'checkbox' }),
      contenteditable: 'false',
      ...(!isFirefox && this._checked && { checked: true }),
    }
  }
  get isContainerBlock(): boolean {
    return false
  }
  /** Where the document state keeps the flag. */
  get path(): JSONPath {
    return this.item ? [...this.item._getJsonPath(), 'meta', 'checked'] : []
  }
  get item(): TaskListItem | null {
    return this.closestBlock('task-list-item')
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    // The caret stays where somebody writes.
    element.addEventListener('mousedown', (event) => event.preventDefault())
    element.addEventListener('click', (event) => {
      event.stopPropagation()
      const checked = isHTMLInputElement(element) ? element.checked : !this._checked
      this.vorna.editor.history.asOneStep(() => this.update(checked, 'user'))
    })
    // The browser ticks with the blank alone.
    element.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      event.stopPropagation()
      element.click()
    })
    return element
  }

  /** With "api" the document state holds the value already, and nothing else follows from it. */
  update(checked: boolean, source: ChangeSource = 'api') {
    this.syncDom(checked)
    const { item } = this
    if (!item) return
    if (source === 'api') {
      item.meta = { checked }
      return
    }
    item.checked = checked
    if (this.vorna.options.autoCheck) {
      cascadeToDescendants(item, checked)
      rederiveAncestors(item)
    }
    item.closestBlock('task-list')?.orderIfNecessary()
  }

  /** Shows the value and changes nothing else. */
  syncDom(checked: boolean) {
    this._checked = checked
    if (!this.isDrawn) return
    const { domNode } = this
    domNode.classList.toggle(CLASS_NAMES.VN_CHECKBOX_CHECKED, checked)
    if (isHTMLInputElement(domNode)) domNode.checked = checked
  }
}
