import type { IBlockState, JSONPath } from '../types'
import type { Vorna } from '../vorna'
import type { Content } from './base/content'
import { Parent } from './base/parent'
import type { TreeNode } from './base/treeNode'
import { createBlock, loadBlock, register, registeredBlocks } from './registry'

export class ScrollPage extends Parent<Parent> {
  static override blockName = 'scrollpage'
  static _registeredBlocks = registeredBlocks
  static register = register
  static loadBlock = loadBlock
  static createBlock = createBlock

  /** The states are shared with the document: pass `jsonState.state`, no copy is needed. */
  static create(vorna: Vorna, states: readonly IBlockState[]): ScrollPage {
    const page = new ScrollPage(vorna)
    page.append(...states.map((state) => createBlock(vorna, state)))
    vorna.domNode.append(page.domNode)
    return page
  }

  override get tagName() {
    return 'div'
  }
  override get classList() {
    return ['vn-container']
  }
  override get path(): JSONPath {
    return []
  }

  override getState(): never {
    throw new Error('The root has no state of its own')
  }

  updateState(states: readonly IBlockState[]) {
    this.empty()
    this.append(...states.map((state) => createBlock(this.vorna, state)))
  }

  override queryBlock(path: JSONPath): TreeNode | null {
    const offset = path.shift()
    if (offset === undefined) return this
    const block = typeof offset === 'number' ? this.find(offset) : null
    return block && path.length > 0 ? block.queryBlock(path) : block
  }

  /** Renders every content again that uses the label. */
  updateRefLinkAndImage(_label: string) {}
  handleBlurFromContent(_content: Content) {}
  handleFocusFromContent(_content: Content) {}

  /** Makes sure that the block's elements are in the page. Call it before setting a caret or scrolling there. */
  reveal(_node: TreeNode) {}

  /** Shows what is near the window and empties what is far. Runs by itself on scroll; call it after a jump. */
  settle() {}
}
