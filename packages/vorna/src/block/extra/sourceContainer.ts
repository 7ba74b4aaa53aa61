import type { JSONPath } from '../../types'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import type { Code } from '../commonMark/code'
import type { ICodeLikeState } from '../content/codeBlockContent'
import { loadBlock } from '../registry'

/** Holds the source of an HTML, math or diagram block; adds no step to its path. */
export abstract class SourceContainer extends Parent<Code> {
  override get tagName() {
    return 'pre'
  }
  override get classList() {
    return [`vn-${this.blockName}`]
  }
  override get path(): JSONPath {
    return this.parent?.path ?? []
  }

  override get active(): boolean {
    return super.active
  }
  /** Until now the source had no width, and was scrolled for that. */
  override set active(active: boolean) {
    super.active = active
    const content = this.lastContentInDescendant()
    if (!active || !content?.is('codeblock.content')) return
    content.domNode.scrollLeft = 0
    content.revealCaret()
  }

  protected override build(state: ICodeLikeState) {
    this.append(loadBlock('code').create(this.vorna, state))
  }

  override queryBlock(): TreeNode | null {
    return this.lastContentInDescendant()
  }
  override getState(): never {
    throw new Error('A source container has no state of its own')
  }
}
