import { BLOCK_DOM_PROPERTY } from '../../config'
import type { JSONState } from '../../state/jsonState'
import type { ChangeSource } from '../../types'
import type { Vorna } from '../../vorna'
import type { BlockClasses, BlockOf } from '../registerBlocks'
import type { ScrollPage } from '../scrollPage'
import type { Content } from './content'
import type { LinkedList } from './linkedList'
import type { Parent } from './parent'

declare global {
  interface Node {
    [BLOCK_DOM_PROPERTY]?: TreeNode
  }
}

/** The block or content that drew an element. */
export function getBlock(element: Node | null | undefined): TreeNode | undefined {
  return element?.[BLOCK_DOM_PROPERTY]
}

export type AttributeValues = Readonly<Record<string, string | number | boolean>>

interface IElementShape {
  classList?: readonly string[]
  attributes?: AttributeValues
  /** Keys in camel case: `fooBar` becomes `data-foo-bar`. */
  datasets?: AttributeValues
}

export function createDomNode(
  tagName: string,
  { classList = [], attributes = {}, datasets = {} }: IElementShape = {},
): HTMLElement {
  const element = document.createElement(tagName)
  if (classList.length > 0) element.classList.add(...classList)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value))
  for (const [name, value] of Object.entries(datasets)) element.dataset[name] = String(value)
  return element
}

/** Writes nothing that stands there already, and takes the attribute away without a value. */
export function setAttribute(element: HTMLElement, name: string, value: string | number | undefined) {
  if (value === undefined) element.removeAttribute(name)
  else if (element.getAttribute(name) !== String(value)) element.setAttribute(name, String(value))
}

const NO_VALUES: AttributeValues = {}

/**
 * A node of the live tree. The tree is complete from the start, the page is not: a node gets its element
 * when `domNode` is first read, and loses it again when it is far from the window. So a loop over the tree
 * asks `isDrawn` before it touches `domNode`, or it builds the whole document; and whatever must outlast
 * the element is kept in the node.
 */
export class TreeNode {
  /** The key in the registry; for a block also the `name` of its state. */
  static blockName = 'tree.node'

  prev: TreeNode | null = null
  next: TreeNode | null = null
  parent: Parent | null = null
  /** The list that holds the node: its parent's children or attachments. */
  list: LinkedList | null = null
  #element: HTMLElement | null = null

  constructor(readonly vorna: Vorna) {}

  /** Detached, with its whole subtree. A block is made from its state, which it shares with the document. */
  static create<Node, Values extends unknown[]>(
    this: new (
      vorna: Vorna,
      ...values: Values
    ) => Node,
    vorna: Vorna,
    ...values: Values
  ): Node {
    return new this(vorna, ...values)
  }

  // The element's shape. A class overrides these as getters, which are asked once for each drawing, so that
  // a node carries no records of its own.

  get tagName(): string {
    return ''
  }
  get classList(): readonly string[] {
    return [`vn-${this.blockName.replaceAll('.', '-')}`]
  }
  get attributes(): AttributeValues {
    return NO_VALUES
  }
  get datasets(): AttributeValues {
    return NO_VALUES
  }

  /** Draws the node when it is first read. */
  get domNode(): HTMLElement {
    return this.#element ?? this.draw()
  }

  get isDrawn(): boolean {
    return this.#element !== null
  }

  /**
   * Makes the element. An override calls this first and then fills the element (`domNode` is there by
   * then); it also attaches the element's listeners, which `forget` detaches.
   */
  protected draw(): HTMLElement {
    const element = createDomNode(this.tagName, this)
    element[BLOCK_DOM_PROPERTY] = this
    this.#element = element
    return element
  }

  /** Lets the element go; the next reader of `domNode` gets a new one. */
  forget() {
    this.#element = null
  }

  get static(): typeof TreeNode {
    return this.constructor as typeof TreeNode
  }
  get blockName(): string {
    return this.static.blockName
  }
  get jsonState(): JSONState {
    return this.vorna.editor.jsonState
  }
  get scrollPage(): ScrollPage | null {
    return this.vorna.editor.scrollPage
  }
  get isScrollPage(): boolean {
    return this.blockName === 'scrollpage'
  }
  get isOutMostBlock(): boolean {
    return this.parent?.isScrollPage ?? false
  }
  /** The top-level block that holds the node; null for the root and for detached nodes. */
  get outMostBlock(): Parent | null {
    for (let node: Parent | null = this.isParent() ? this : this.parent; node; node = node.parent) {
      if (node.isOutMostBlock) return node
    }
    return null
  }

  isContent(): this is Content {
    return 'text' in this
  }
  isParent(): this is Parent {
    return 'children' in this
  }

  isFirstChild(): boolean {
    return this.prev === null
  }
  isLastChild(): boolean {
    return this.next === null
  }
  isOnlyChild(): boolean {
    return this.isFirstChild() && this.isLastChild()
  }

  /** Whether the block is a proper ancestor. */
  isInBlock(block: Parent): boolean {
    for (let node = this.parent; node; node = node.parent) if (node === block) return true
    return false
  }

  /** The node itself counts. */
  closestBlock<K extends keyof BlockClasses>(blockName: K): BlockOf<K> | null {
    for (let node: TreeNode | null = this; node; node = node.parent) if (node.is(blockName)) return node
    return null
  }

  /** Whether the node is of this kind; tells the compiler its class too. */
  is<K extends keyof BlockClasses>(blockName: K): this is BlockOf<K> {
    return this.blockName === blockName
  }

  /** The editable leaf before this one in document order. */
  previousContentInContext(): Content | null {
    for (let node = this.parent; node && !node.isScrollPage; node = node.parent) {
      for (let sibling = node.prev; sibling; sibling = sibling.prev) {
        const content = sibling.isParent() ? sibling.lastContentInDescendant() : sibling.isContent() ? sibling : null
        if (content) return content
      }
    }
    return null
  }

  /** The editable leaf after this one in document order. */
  nextContentInContext(): Content | null {
    if (this.blockName === 'language-input') return this.parent?.lastContentInDescendant() ?? null
    for (let node = this.parent; node && !node.isScrollPage; node = node.parent) {
      // The end of a long document may be read only now.
      const next = node.next ?? node.parent?.children.after(node) ?? null
      for (let sibling = next; sibling; sibling = sibling.next) {
        const content = sibling.isParent() ? sibling.firstContentInDescendant() : sibling.isContent() ? sibling : null
        if (content) return content
      }
    }
    return null
  }

  /** Moves the node; recorded as a removal and an insertion. At the end without a reference block. */
  insertInto(parent: Parent, reference: TreeNode | null = null) {
    if (this === reference || (this.parent === parent && this.next === reference)) return
    this.remove()
    parent.insertBefore(this, reference)
  }

  /** Records nothing whatever the source: only the removal of a block is an edit of its own. */
  remove(_source: ChangeSource = 'user'): this | undefined {
    const { parent } = this
    if (!parent) return
    this.list?.remove(this)
    parent.displace(this)
    this.parent = null
    return this
  }
}
