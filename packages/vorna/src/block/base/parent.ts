import { CLASS_NAMES } from '../../config'
import type { ChangeSource, IBlockState, JSONPath } from '../../types'
import { namespace } from '../../utils/logger'
import type { Vorna } from '../../vorna'
import { createBlock } from '../registry'
import type { Content } from './content'
import { LinkedList } from './linkedList'
import { TreeNode } from './treeNode'

const debug = namespace('parent:')

type MetaOf<State> = State extends { meta: unknown } ? Readonly<State['meta']> : undefined

/**
 * A node with children. Edits with the source "user" change the tree at once and queue the matching
 * operation at the document state. "api" is for edits that the state holds already, and for building a
 * subtree before it is inserted.
 */
export abstract class Parent<
  Child extends TreeNode = TreeNode,
  State extends IBlockState = IBlockState,
> extends TreeNode {
  _active = false
  #children: LinkedList<Child> | null = null
  #attachments: LinkedList | null = null
  /** What the children will be made of; null once they are. */
  #source: State | null
  /** What its state says of the block besides what it holds. Shared with the document: a change makes a new one. */
  meta: MetaOf<State>

  /**
   * With a `source`, `build` makes the children from it when somebody first asks for them: most blocks of a
   * long document are never looked into. The state is shared with the document, so nobody changes it.
   */
  constructor(vorna: Vorna, source: State | null = null) {
    super(vorna)
    this.#source = source
    this.meta = (source && 'meta' in source ? source.meta : undefined) as MetaOf<State>
  }

  /** Appends the children and attachments for the state that the block was created from. */
  protected build(_state: State) {}

  #ensureBuilt() {
    const source = this.#source
    if (!source) return
    this.#source = null
    this.build(source)
  }

  get children(): LinkedList<Child> {
    this.#ensureBuilt()
    this.#children ??= new LinkedList()
    return this.#children
  }

  /** Nodes shown inside the element that are in no state: a heading's link, a task's box, a preview. */
  get attachments(): LinkedList {
    this.#ensureBuilt()
    this.#attachments ??= new LinkedList()
    return this.#attachments
  }

  protected override draw(): HTMLElement {
    // First, so that a preview finds its source.
    this.#ensureBuilt()
    const element = super.draw()
    if (this._active) element.classList.add(CLASS_NAMES.VN_ACTIVE)
    for (const node of this.attachments) element.append(node.domNode)
    // One by one: a block can have more children than a call takes arguments.
    for (const child of this.drawChildren()) element.append(child)
    return element
  }

  /** Their elements, in order. */
  protected drawChildren(): HTMLElement[] {
    return this.map((node) => node.domNode)
  }

  /** Puts a child into the page, although it is far from the window. */
  revealChild(_child: TreeNode) {}

  override forget() {
    if (!this.isDrawn) return
    super.forget()
    if (this.#source) return
    for (const node of this.attachments) node.forget()
    for (const node of this.children) node.forget()
  }

  /** The one place where a child's element enters the page; the child is linked already. */
  protected place(node: Child, next: Child | null) {
    if (!this.isDrawn) return
    if (next) next.domNode.before(node.domNode)
    else this.domNode.append(node.domNode)
  }

  /** The one place where it leaves; the child is unlinked already. */
  displace(node: TreeNode) {
    if (node.isDrawn) node.domNode.remove()
  }

  /** Told up the tree when a block came or went after its surroundings were built. */
  protected reshaped(_child: TreeNode) {
    this.parent?.reshaped(this)
  }

  /** Whether the block holds the focused content. */
  get active(): boolean {
    return this._active
  }
  set active(active: boolean) {
    this._active = active
    if (this.isDrawn) this.domNode.classList.toggle(CLASS_NAMES.VN_ACTIVE, active)
  }

  get firstChild(): Child | null {
    return this.children.head
  }
  get lastChild(): Child | null {
    return this.children.tail
  }

  /** Container blocks are those whose `path` ends in "children". */
  get isContainerBlock(): boolean {
    return false
  }

  /** Computed from the links, so that it holds after any edit. */
  get path(): JSONPath {
    if (!this.parent) return []
    const address = [...this.parent.path, this.parent.offset(this)]
    return this.isContainerBlock ? [...address, 'children'] : address
  }

  /** The address of the block's own state. */
  _getJsonPath(): JSONPath {
    const { path } = this
    return this.isContainerBlock ? path.slice(0, -1) : path
  }

  /** The node that the rest of a path leads to. The path is consumed: pass a copy. */
  abstract queryBlock(path: JSONPath): TreeNode | null

  /** A state of its own, read from the live subtree. */
  abstract getState(): State
  /** With what it says of the block itself. */
  protected stateWith(content: { text: string } | { children: IBlockState[] }): State {
    const { blockName: name, meta } = this
    return { name, ...(meta && { meta }), ...content } as unknown as State
  }

  /** The state for a look: shared with the document where nobody has looked into the block yet. */
  peekState(): State {
    return this.#source ?? this.getState()
  }

  /** A detached copy. */
  clone(): Parent {
    return createBlock(this.vorna, this.getState())
  }

  length(): number {
    return this.children.length
  }
  offset(node: TreeNode): number {
    return this.children.offset(node)
  }
  find(offset: number): Child | null {
    return this.children.find(offset)
  }

  /** A text at the end is the source: "api" unless told otherwise. */
  append(...args: Array<Child | ChangeSource>) {
    const nodes = args.filter((node): node is Child => typeof node !== 'string')
    for (const node of nodes) this.#link(node, null)
    if (args.at(-1) !== 'user') return
    this.reshaped(this)
    for (const node of nodes) this.#recordInsert(node)
  }

  /** Only while the block is being built, and before its children. */
  appendAttachment(...nodes: TreeNode[]) {
    for (const node of nodes) {
      this.attachments.append(node)
      node.parent = this
      if (this.isDrawn) this.domNode.append(node.domNode)
    }
  }

  /** At the end without a reference node. */
  insertBefore<T extends Child>(node: T, reference: Child | null = null, source: ChangeSource = 'user'): T {
    this.#link(node, reference)
    this.reshaped(node)
    if (source === 'user') this.#recordInsert(node)
    return node
  }

  insertAfter<T extends Child>(node: T, reference: Child | null = null, source: ChangeSource = 'user'): T {
    const { children } = this
    return this.insertBefore(node, reference && children.after(reference), source)
  }

  #link(node: Child, next: Child | null) {
    this.children.insertBefore(node, next)
    node.parent = this
    this.place(node, next)
  }

  #recordInsert(node: TreeNode) {
    if (node.isParent()) this.jsonState.insertOperation(node._getJsonPath(), node.getState())
  }

  /** Puts the block where this one stands. */
  replaceWith<T extends Parent>(block: T, source: ChangeSource = 'user'): T | undefined {
    if (!this.parent) {
      debug.warn('Call replaceWith need has a parent block')
      return
    }
    this.parent.insertBefore(block, this, source)
    this.remove(source)
    return block
  }

  override remove(source: ChangeSource = 'user'): this | undefined {
    const { parent } = this
    if (source === 'user' && parent) this.jsonState.removeOperation(this._getJsonPath())
    parent?.reshaped(this)
    return super.remove(source)
  }

  /** Records nothing; attachments stay. */
  empty() {
    for (const node of this.children) node.remove('api')
  }

  forEach(callback: (node: Child, index: number) => void) {
    this.children.forEach(callback)
  }
  map<R>(callback: (node: Child, index: number) => R): R[] {
    return this.children.map(callback)
  }

  /** Goes down first children only: null when that line ends in a block without children. */
  firstContentInDescendant(): Content | null {
    let node: TreeNode | null = this
    while (node?.isParent()) node = node.firstChild
    return node?.isContent() ? node : null
  }
  lastContentInDescendant(): Content | null {
    let node: TreeNode | null = this
    while (node?.isParent()) node = node.lastChild
    return node?.isContent() ? node : null
  }

  /** Both walks start with the node itself and leave attachments out. */
  breadthFirstTraverse(callback: (node: TreeNode) => void) {
    const queue: TreeNode[] = [this]
    for (const node of queue) {
      callback(node)
      // One by one: a document can have more blocks than a call takes arguments.
      if (node.isParent()) for (const child of node.children) queue.push(child)
    }
  }
  depthFirstTraverse(callback: (node: TreeNode) => void) {
    callback(this)
    this.forEach((node) => {
      if (node.isParent()) node.depthFirstTraverse(callback)
      else callback(node)
    })
  }
}
