import type { JSONPath } from '../../types'
import { Parent } from '../base/parent'
import type { TreeNode } from '../base/treeNode'
import type { SourceContainer } from './sourceContainer'

/** A formula, a diagram or HTML: its preview, and the source that takes the preview's place at the caret. */
export abstract class SourceFigure<Container extends SourceContainer> extends Parent<Container> {
  override get tagName() {
    return 'figure'
  }

  /** Its path goes on to the source as to the text of any other block. */
  override queryBlock([step]: JSONPath): TreeNode | null {
    return step === 'text' ? this.lastContentInDescendant() : this
  }

  protected get source(): string {
    return this.lastContentInDescendant()?.text ?? ''
  }
}
