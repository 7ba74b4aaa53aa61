import { minBy } from 'es-toolkit'
import { BlockGroups } from '../offscreen/blockGroups'
import { farChildrenAt, showFarChildrenIn } from '../offscreen/longBlock'
import { findContentDOM } from '../selection/dom'
import type { IBlockState, JSONPath } from '../types'
import { findScrollContainer, isElement } from '../utils/dom'
import { namespace } from '../utils/logger'
import type { Vorna } from '../vorna'
import type { Content } from './base/content'
import { Parent } from './base/parent'
import type { TreeNode } from './base/treeNode'
import { getBlock } from './base/treeNode'
import { SourceFigure } from './extra/sourceFigure'
import { createBlock, createParagraph, loadBlock, register, registeredBlocks } from './registry'

const debug = namespace('scrollpage:')

/** Pixels that mostly lie between two blocks, at most. */
const GAP = 30
/** Characters that are read at once on the way to a far block. */
const STRETCH = 200_000

/**
 * The root of the live tree: the top-level blocks in the order of the document state. Only what is near the
 * window is in the page (`BlockGroups`).
 */
export class ScrollPage extends Parent<Parent> {
  static override blockName = 'scrollpage'
  static _registeredBlocks = registeredBlocks
  static register = register
  static loadBlock = loadBlock
  static createBlock = createBlock

  #groups = new BlockGroups(this)
  #focused: Content | null = null
  #activeBlocks: Parent[] = []
  #focusFrame: number | null = null
  #isUpdatingLabels = false
  #isGrowing = true
  /** Where the mouse button went down, which is not where every click ends. */
  #isPressedElsewhere = false

  /** The states are shared with the document and not copied: pass `jsonState.stateSoFar`. */
  constructor(vorna: Vorna, states: readonly IBlockState[]) {
    super(vorna)
    // While it is empty: blocks enter the page through their groups.
    this.draw()
    this.extend(states)
    vorna.domNode.append(this.domNode)
    this.#groups.watch()
    this.#groups.open()
    vorna.eventCenter.attachDOMEvent(vorna.domNode, 'mousedown', (event) => {
      this.#isPressedElsewhere = !this.#isBelow(event)
      if (!this.#isPressedElsewhere || !this.#leadsAway(event)) return
      event.preventDefault()
      // The second press of a double click stands beside what the first has unfolded.
      if (event.button === 0 && !event.shiftKey && event.detail < 2) this.#enterTextNear(event)
    })
    vorna.eventCenter.attachDOMEvent(this.domNode, 'click', (event) => this.#clickHandler(event))
    // The scrolling element is the host's choice, and scroll events do not bubble.
    vorna.eventCenter.attachDOMEvent(
      document,
      'scroll',
      ({ target }) => {
        if (!(target instanceof Node && target.contains(this.domNode))) return
        // Another document begins at its start.
        if (findScrollContainer(this.domNode).scrollTop > 0) this.settle()
        else this.#groups.settle()
        showFarChildrenIn(this.domNode)
      },
      { capture: true, passive: true },
    )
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
    debug.warn('You can never call `getState` in scrollPage')
    throw new Error('The root has no state of its own')
  }

  /** Builds the tree anew from states that the document holds already. */
  updateState(states: readonly IBlockState[]) {
    this.#isGrowing = true
    this.empty()
    this.extend(states)
    this.#groups.open()
  }

  /** Adds what has been read of a long document since. */
  extend(states: readonly IBlockState[]) {
    this.#isGrowing = true
    for (const state of states) this.append(createBlock(this.vorna, state))
    this.#isGrowing = false
  }

  /** Whoever looks at the children sees the whole document, even while the end of a long one is being read. */
  override get children() {
    if (!this.#isGrowing) this.jsonState.readOn()
    return super.children
  }
  /** Is there from the start. */
  override get firstChild(): Parent | null {
    return this.#groups.find(0)
  }

  override queryBlock(path: JSONPath): TreeNode | null {
    const offset = path.shift()
    if (offset === undefined) return this
    const block = typeof offset === 'number' ? this.find(offset) : null
    return block && path.length > 0 ? block.queryBlock(path) : block
  }

  // ---------------------------------------------------------------------------------------------
  // Elements

  protected override place(block: Parent, next: Parent | null) {
    this.#groups.insert(block, this.children.before(block), next)
  }
  override displace(block: TreeNode) {
    this.#groups.remove(block)
  }
  protected override reshaped(block: TreeNode) {
    this.#groups.touch(block)
  }
  override empty() {
    this.#groups.clear()
    super.empty()
  }
  override offset(block: TreeNode): number {
    return this.#groups.offset(block)
  }
  override find(offset: number): Parent | null {
    let block = this.#groups.find(offset)
    while (!block && !this.jsonState.isRead) {
      this.jsonState.readOn(STRETCH)
      block = this.#groups.find(offset)
    }
    return block
  }

  /** Puts the block that holds the node into the page. Whoever sets a caret there calls this first. */
  reveal(node: TreeNode) {
    const block = node.isOutMostBlock ? node : node.outMostBlock
    if (block) this.#groups.reveal(block)
    const way: TreeNode[] = []
    for (let inner = node; inner.parent && !inner.isOutMostBlock; inner = inner.parent) way.push(inner)
    for (const inner of way.reverse()) inner.parent?.revealChild(inner)
  }

  /** Those for which an element stands that has no blocks in it, since it is far from the window. */
  farBlocksAt(element: Element): readonly Parent[] {
    return this.#groups.blocksAt(element) ?? farChildrenAt(element)
  }

  /** Shows what is near the window and empties what is far: done by itself on scroll, resize and edits. */
  settle() {
    this.#groups.settle()
  }

  /** Scrolls to a node, however far away. */
  jumpTo(node: TreeNode, options: ScrollIntoViewOptions = { block: 'center' }) {
    this.reveal(node)
    node.domNode.scrollIntoView(options)
    // What is drawn around it now is not as high as it was estimated.
    this.settle()
    node.domNode.scrollIntoView(options)
    this.reading.hold(node)
  }

  get reading() {
    return this.#groups.reading
  }

  /** The contents that have an element, in document order. Those far away render their text when drawn. */
  drawnContents(): Content[] {
    const contents: Content[] = []
    const collect = (node: TreeNode) => {
      if (node.isContent()) contents.push(node)
      else if (node.isParent()) for (const child of node.children) if (child.isDrawn) collect(child)
    }
    for (const block of this.#groups.shownBlocks()) collect(block)
    return contents
  }

  destroy() {
    this.#groups.destroy()
    if (this.#focusFrame !== null) cancelAnimationFrame(this.#focusFrame)
  }

  // ---------------------------------------------------------------------------------------------
  // Focus and clicks

  handleBlurFromContent(content: Content) {
    if (this.#focused === content) this.#focused = null
    this.#markActiveSoon()
  }
  handleFocusFromContent(content: Content) {
    this.#focused = content
    this.#markActiveSoon()
  }

  /** Several moves of the focus in one frame show only where it ended. */
  #markActiveSoon() {
    this.#focusFrame ??= requestAnimationFrame(() => this.#markActive())
  }

  #markActive() {
    this.#focusFrame = null
    const active = this.#focused?.getAncestors() ?? []
    const left = this.#activeBlocks.filter((block) => !active.includes(block))
    // A source that gives way to its preview far above would take along all that follows it.
    const place = left.some((block) => block instanceof SourceFigure) ? this.reading.inSight() : null
    for (const block of left) block.active = false
    for (const block of active) if (!block.active) block.active = true
    this.#activeBlocks = active
    this.reading.restore(place)
  }

  /** The browser composes elsewhere when the text at the caret, as the source of a formula, cannot be seen yet. */
  showFocused() {
    if (this.#focusFrame === null) return
    cancelAnimationFrame(this.#focusFrame)
    this.#markActive()
  }

  /** Whether the mouse is in the blank below the last block. */
  #isBelow({ target, clientY }: MouseEvent): boolean {
    const last = this.lastChild
    if (!last || !isElement(target) || getBlock(target) !== this) return false
    this.reveal(last)
    return clientY > last.domNode.getBoundingClientRect().bottom
  }

  /** Whether a press between or beside the blocks would set the caret elsewhere: a preview has no text of its own. */
  #leadsAway({ target, clientX, clientY }: MouseEvent): boolean {
    if (!isElement(target) || (target !== this.vorna.domNode && getBlock(target) !== this)) return false
    const node = document.caretPositionFromPoint(clientX, clientY)?.offsetNode
    const block = getBlock(findContentDOM(node))?.outMostBlock
    // Without a text there, the browser can go to the start of the document.
    if (!block) return true
    const { top, bottom } = block.domNode.getBoundingClientRect()
    return clientY < top - GAP || clientY > bottom + GAP
  }

  /** Between previews the caret stays where it is, but nobody who clicks there wants to keep a selection. */
  #enterTextNear({ clientY }: MouseEvent) {
    const away = ({ domNode }: Content | Parent) => {
      const { top, bottom } = domNode.getBoundingClientRect()
      return Math.max(top - clientY, clientY - bottom, 0)
    }
    const texts = this.drawnContents().filter(({ domNode }) => domNode.checkVisibility({ opacityProperty: true }))
    // The text of a cell or of code stands further in than its block.
    const block = minBy(texts, ({ outMostBlock }) => away(outMostBlock!))?.outMostBlock
    const content = minBy(
      texts.filter(({ outMostBlock }) => outMostBlock === block),
      away,
    )
    if (!block || !content || (away(block) > GAP && document.getSelection()?.type !== 'Range')) return
    const isAbove = content.domNode.getBoundingClientRect().bottom < clientY
    content.enterWords(isAbove)
  }

  /** A click there continues the document, but a selection may begin or end there too. */
  #clickHandler(event: MouseEvent) {
    const last = this.lastChild
    const hasSelected = event.shiftKey || this.#isPressedElsewhere || document.getSelection()?.isCollapsed === false
    if (!last || hasSelected || !this.#isBelow(event)) return
    const content = last.is('paragraph') ? last.lastContentInDescendant() : null
    if (content?.text === '') {
      content.setCursor(0, 0)
      return
    }
    const paragraph = createParagraph(this.vorna)
    this.append(paragraph, 'user')
    paragraph.lastContentInDescendant()?.setCursor(0, 0, true)
  }

  // ---------------------------------------------------------------------------------------------

  /** A formula that was added, changed or removed gives others another number. */
  updateEquationReferences() {
    for (const content of this.drawnContents()) if (/\\(?:eq)?ref\b/.test(content.text)) content.refresh()
  }

  /** After the definition of a reference label changed: renders the contents again that use it. */
  updateRefLinkAndImage(label: string) {
    // A content that is rendered for it may hold definitions too, which may name the first one.
    if (this.#isUpdatingLabels) return
    this.#isUpdatingLabels = true
    try {
      // No pattern: a label can be longer than one may be.
      const names = (text: string) => text.replace(/\s+/g, ' ').toLowerCase().split(`[${label}]`).slice(1)
      for (const content of this.drawnContents())
        if (names(content.text).some((rest) => !rest.startsWith(':'))) content.refresh()
    } finally {
      this.#isUpdatingLabels = false
    }
  }
}
