import type { ILeafState, JSONPath } from '../../types'
import type { Content } from './content'
import { Parent } from './parent'
import type { TreeNode } from './treeNode'

/** A block of one text. Around that can be holders that are in no state. */
export abstract class LeafQueryBlock<
  State extends ILeafState = ILeafState,
  Child extends TreeNode = Content,
> extends Parent<Child, State> {
  protected get source(): string {
    return this.lastContentInDescendant()?.text ?? ''
  }

  override queryBlock([step]: JSONPath): TreeNode | null {
    return step === 'text' ? this.lastContentInDescendant() : this
  }

  override getState(): State {
    return this.stateWith({ text: this.source })
  }
}
