/*
 * Finds blocks by a JSON path, one container at a time, and gathers a container's state from that
 * of its children.
 */
import type { IContainerState, JSONPath } from '../../types'
import { Parent } from './parent'
import type { TreeNode } from './treeNode'

/** A block whose children are reached by their offset, after a step such as "children". */
export abstract class IContainerQueryBlock<
  Child extends Parent = Parent,
  State extends IContainerState = IContainerState,
> extends Parent<Child, State> {
  /**
   * Uses up the path it is given, so pass a copy if it is needed later. An empty path, or
   * "children" alone, gives this block.
   */
  override queryBlock(path: JSONPath): TreeNode | null {
    if (typeof path[0] === 'string' && /children|meta|align|type|lang/.test(path[0])) path.shift()
    const offset = path.shift()
    if (offset === undefined) return this
    const child = typeof offset === 'number' ? this.find(offset) : null
    return child && path.length > 0 ? child.queryBlock(path) : child
  }

  override getState(): State {
    return this.stateWith({ children: this.map((child) => child.getState()) })
  }
}
