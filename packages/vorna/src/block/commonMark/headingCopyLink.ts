import type { ChangeSource } from '../../types'
import type { Vorna } from '../../vorna'
import { TreeNode } from '../base/treeNode'

export class HeadingCopyLink extends TreeNode {
  static override blockName = 'heading-copy-link'

  static create(vorna: Vorna): HeadingCopyLink {
    return new HeadingCopyLink(vorna)
  }

  override remove(source?: ChangeSource) {
    return super.remove(source)
  }
}
