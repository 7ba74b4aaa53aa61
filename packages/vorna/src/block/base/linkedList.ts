import type { TreeNode } from './treeNode'

/**
 * An ordered list whose links live in its nodes: a node is in one list at a time. Never touches `parent`.
 * Walks take a snapshot first, so that a callback may unlink nodes.
 */
export class LinkedList<T extends TreeNode = TreeNode> {
  head: T | null = null
  tail: T | null = null
  length = 0

  contains(node: TreeNode): node is T {
    return node.list === this
  }

  *[Symbol.iterator](): Generator<T, void> {
    for (let node = this.head, next: T | null; node; node = next) {
      next = this.after(node)
      yield node
    }
  }

  append(...nodes: T[]) {
    for (const node of nodes) this.insertBefore(node)
  }

  /** At the end without a reference node. */
  insertBefore(node: T | null | undefined, reference: T | null = null) {
    if (!node) return
    const previous = reference ? this.before(reference) : this.tail
    node.prev = previous
    node.next = reference
    node.list = this
    if (previous) previous.next = node
    else this.head = node
    if (reference) reference.prev = node
    else this.tail = node
    this.length += 1
  }

  /** The removed node keeps its own links, so that a walk that stands on it can go on. */
  remove(node: TreeNode) {
    if (!this.contains(node)) return
    const previous = this.before(node)
    const next = this.after(node)
    if (previous) previous.next = next
    else this.head = next
    if (next) next.prev = previous
    else this.tail = previous
    node.list = null
    this.length -= 1
  }

  /** -1 for a node of another list. */
  offset(node: TreeNode): number {
    if (!this.contains(node)) return -1
    let offset = 0
    for (let previous = node.prev; previous; previous = previous.prev) offset += 1
    return offset
  }

  find(index: number): T | null {
    if (index < 0 || index >= this.length) return null
    let node = this.head
    for (let left = index; node && left > 0; left--) node = this.after(node)
    return node
  }

  forEach(callback: (node: T, index: number) => void) {
    for (const [index, node] of [...this].entries()) callback(node, index)
  }

  map<R>(callback: (node: T, index: number) => R): R[] {
    return [...this].map(callback)
  }

  // A neighbour in the list has the list's type, which the link itself cannot say.
  before(node: T): T | null {
    return node.prev as T | null
  }
  after(node: T): T | null {
    return node.next as T | null
  }
}
