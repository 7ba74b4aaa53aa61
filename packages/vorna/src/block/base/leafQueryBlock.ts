import type { JSONPath } from '../../types'
import type { Content } from './content'
import { Parent } from './parent'
import type { TreeNode } from './treeNode'

/** A block whose one child is its text. */
export abstract class LeafQueryBlock extends Parent<Content> {
  override queryBlock(path: JSONPath): TreeNode | null {
    return path.shift() === 'text' ? this.firstChild : this
  }
}
