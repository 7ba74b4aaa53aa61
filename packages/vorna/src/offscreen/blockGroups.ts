import type { Parent } from '../block/base/parent'
import { createDomNode, type TreeNode } from '../block/base/treeNode'
import type { ScrollPage } from '../block/scrollPage'
import { BLOCK_DOM_PROPERTY } from '../config'
import { findScrollContainer } from '../utils/dom'
import { firstIndex } from '../utils/firstIndex'
import { extentOf } from './extent'
import { counterReset, FIRST_NUMBERS, type INumbering, numberingOf, numbersAfter } from './numbering'
import { ReadingPlace } from './readingPlace'

/** A run of top-level blocks. A far one is an empty element with a height. */
interface IGroup {
  element: HTMLElement
  blocks: Parent[]
  /** The offset of the first block in the document; see `#isCounted`. */
  start: number
  characters: number
  /** Of a far group: estimated at first, the real one once it has been shown. */
  height: number
  /** Null until it is counted again. */
  numbering: INumbering | null
  isShown: boolean
}

const MAX_BLOCKS = 12
const MAX_CHARACTERS = 6000
const MAX_GROUPS = 40
/** So many that are added at once are drawn at once. */
const MAX_ADDED = 100
/** How far beyond the window groups are shown, and from where on they are emptied, in window heights. */
const SHOWN_MARGIN = 1.5
const KEPT_MARGIN = 3
/** The first window is painted before anything beyond it is drawn. */
const MARGIN_DELAY = 100

/**
 * Decides which top-level blocks have elements in the page. With a whole book in one editable element the
 * browser spends a tenth of a second on each key, so only what is near the window is there, in plain `div`s
 * of a dozen blocks, since the browser's work also grows with the number of siblings.
 *
 * Never emptied are the first and the last group and those that hold an end of the selection: the caret and
 * the selection then cross the groups between them by the browser's own means.
 */
export class BlockGroups {
  #groups: IGroup[] = []
  #groupOf = new Map<TreeNode, IGroup>()
  /** Paths are asked for several times at each key, and the groups seldom change. */
  #isCounted = false
  /** Whether each shown group begins with the right numbers. */
  #isNumbered = false
  /** Far groups whose height is not in the page yet. */
  #resized = new Set<IGroup>()
  #frame: number | null = null
  #timer: ReturnType<typeof setTimeout> | null = null
  #resizes = new ResizeObserver(() => {
    this.reading.followSize()
    this.#settleSoon()
  })
  /** The height of the window when it was last measured. */
  #view = innerHeight
  /** How many blocks came since the page was last settled. */
  #added = 0
  readonly reading: ReadingPlace

  constructor(private readonly page: ScrollPage) {
    this.reading = new ReadingPlace(page, this)
  }

  /** Once the page's element stands in the document. */
  watch() {
    this.#resizes.observe(this.page.domNode)
    this.#resizes.observe(findScrollContainer(this.page.domNode))
    this.reading.watch()
  }

  destroy() {
    this.reading.destroy()
    this.#resizes.disconnect()
    if (this.#frame !== null) cancelAnimationFrame(this.#frame)
    if (this.#timer !== null) clearTimeout(this.#timer)
  }

  // ---------------------------------------------------------------------------------------------
  // Which blocks are in which group

  /** The block's offset among all top-level blocks, or -1. */
  offset(block: TreeNode): number {
    const group = this.#groupOf.get(block)
    if (!group || !block.isParent()) return -1
    if (!this.#isCounted) {
      let start = 0
      for (const each of this.#groups) {
        each.start = start
        start += each.blocks.length
      }
      this.#isCounted = true
    }
    return group.start + group.blocks.indexOf(block)
  }

  find(offset: number): Parent | null {
    let left = offset
    for (const { blocks } of this.#groups) {
      if (left < blocks.length) return blocks[left] ?? null
      left -= blocks.length
    }
    return null
  }

  /** Takes in a block that was just linked between these two. */
  insert(block: Parent, previous: Parent | null, next: Parent | null) {
    const group = this.#groupFor(previous, next)
    const before = next && this.#groupOf.get(next) === group ? next : null
    group.blocks.splice(before ? group.blocks.indexOf(before) : group.blocks.length, 0, block)
    this.#groupOf.set(block, group)
    this.#added += 1
    this.#grow(group, block, 1)
    // A block that was moved here brings an element along.
    if (!group.isShown) block.forget()
    else if (before) before.domNode.before(block.domNode)
    else group.element.append(block.domNode)
  }

  remove(block: TreeNode) {
    const group = this.#groupOf.get(block)
    if (!group || !block.isParent()) return
    this.#groupOf.delete(block)
    group.blocks.splice(group.blocks.indexOf(block), 1)
    if (block.isDrawn) block.domNode.remove()
    this.#grow(group, block, -1)
    if (group.blocks.length > 0) return
    const shelf = group.element.parentElement
    group.element.remove()
    if (shelf?.childElementCount === 0) shelf.remove()
    this.#groups.splice(this.#groups.indexOf(group), 1)
    this.#resized.delete(group)
  }

  #grow(group: IGroup, block: Parent, sign: 1 | -1) {
    const { characters, lines } = extentOf(block.peekState())
    const { fontSize, lineHeight } = this.page.vorna.options
    group.characters += sign * characters
    group.height = Math.max(0, group.height + sign * lines * fontSize * lineHeight)
    if (!group.isShown) this.#resized.add(group)
    this.#isCounted = false
    this.#recount(group)
  }

  /** Something inside the block came, went or changed its shape. */
  touch(block: TreeNode) {
    const group = this.#groupOf.get(block)
    if (group) this.#recount(group)
  }

  #recount(group: IGroup) {
    group.numbering = null
    this.#isNumbered = false
    this.#settleSoon()
  }

  clear() {
    const gone = this.page.domNode.querySelectorAll<HTMLElement>('*')
    this.page.domNode.replaceChildren()
    // The browser's own list of undo steps holds on to each text that was typed, and with it to all that hangs together
    // with the text: the whole document, for every one that was ever shown.
    for (const element of gone) {
      delete element[BLOCK_DOM_PROPERTY]
      element.replaceChildren()
    }
    this.#groups = []
    this.#groupOf.clear()
    this.#resized.clear()
    this.reading.forget()
  }

  #groupFor(previous: Parent | null, next: Parent | null): IGroup {
    let before = previous && this.#groupOf.get(previous)
    if (before && !next && !isFull(before)) return before
    let after = next && this.#groupOf.get(next)
    if (before && next && before === after) {
      if (!isFull(before) || !this.#split(before, next)) return before
      // Either side of it may have moved.
      before = previous && this.#groupOf.get(previous)
      after = this.#groupOf.get(next)
    }
    const open = [before, after].filter((group) => group && !isFull(group))
    return open.find((group) => group?.isShown) ?? open[0] ?? this.#add([], before ?? null)
  }

  /** A far group after the given one, or at the start. */
  #add(blocks: Parent[], after: IGroup | null): IGroup {
    const element = createDomNode('div', { classList: ['vn-group', 'vn-far'] })
    // A click between two blocks hits the group and means the root.
    element[BLOCK_DOM_PROPERTY] = this.page
    const group: IGroup = { element, blocks: [], start: 0, characters: 0, height: 0, numbering: null, isShown: false }
    this.#shelve(element, after)
    this.#groups.splice(after ? this.#groups.lastIndexOf(after) + 1 : 0, 0, group)
    for (const block of blocks) {
      group.blocks.push(block)
      this.#groupOf.set(block, group)
      this.#grow(group, block, 1)
    }
    return group
  }

  /**
   * At each key the browser's layout looks at all siblings of what changed, so a book's thousands of groups
   * stand on shelves: in 5 MB that saves a tenth of the work. The class is for the browser, which removes a bare `div` as superfluous when it deletes text.
   */
  #shelve(element: HTMLElement, after: IGroup | null) {
    const shelf = after ? after.element.parentElement : this.page.domNode.firstElementChild
    const isOpen = !after || after.element.nextElementSibling || (shelf?.childElementCount ?? 0) < MAX_GROUPS
    if (shelf && isOpen) {
      if (after) after.element.after(element)
      else shelf.prepend(element)
      return
    }
    const added = createDomNode('div', { classList: ['vn-shelf'] })
    added[BLOCK_DOM_PROPERTY] = this.page
    added.append(element)
    if (shelf) shelf.after(added)
    else this.page.domNode.append(added)
  }

  /** Moves the blocks at one end of a group to a group of their own. */
  #detach(group: IGroup, blocks: Parent[], after: IGroup | null): IGroup {
    group.blocks = group.blocks.filter((block) => !blocks.includes(block))
    for (const block of blocks) this.#grow(group, block, -1)
    return this.#add(blocks, after)
  }

  /**
   * Makes room in the middle of a group by dividing it there. In the page the elements of one side move for
   * it, which would take the caret away from them: a selection that reaches over both sides prevents it.
   */
  #split(group: IGroup, at: Parent): boolean {
    const offset = group.blocks.indexOf(at)
    const [head, tail] = [group.blocks.slice(0, offset), group.blocks.slice(offset)]
    const moved = [tail, head].find((blocks) => !group.isShown || !blocks.some(holdsSelection))
    if (!moved) return false
    const after = moved === tail ? group : (this.#groups[this.#groups.indexOf(group) - 1] ?? null)
    const added = this.#detach(group, moved, after)
    if (group.isShown) this.#show(added)
    // Of thousands that come at once only those near the window are drawn, with the next frame.
    if (this.#added > MAX_ADDED) this.#hide(added)
    return true
  }

  // ---------------------------------------------------------------------------------------------
  // What is in the page

  /** The blocks that are in the page, in order. */
  *shownBlocks(): Generator<Parent, void> {
    for (const { isShown, blocks } of this.#groups) if (isShown) yield* blocks
  }

  /** Of the group that has the element. */
  blocksAt(element: Element): readonly Parent[] | undefined {
    return this.#groups.find((group) => group.element === element)?.blocks
  }

  reveal(block: TreeNode) {
    const group = this.#groupOf.get(block)
    if (!group || group.isShown) return
    this.#show(group)
    this.#drawNumbers()
  }

  /** After the whole document changed: the window first, its surroundings a moment later. */
  open() {
    if (this.#frame !== null) cancelAnimationFrame(this.#frame)
    this.#frame = null
    // The estimates may be too high, and then more fits into the window.
    for (let pass = 0; pass < 4 && this.settle(0); pass++);
    this.#timer ??= setTimeout(() => {
      this.#timer = null
      this.settle()
    }, MARGIN_DELAY)
  }

  /** Shows what is near the window and empties what is far. Answers whether anything had to be shown. */
  settle(margin = SHOWN_MARGIN): boolean {
    this.#added = 0
    this.#writeHeights()
    this.reading.followLines()
    const window = this.#window()
    if (!window) return false

    // All reads of the layout come before the first write.
    const { top, height } = window
    this.#view = height
    const near = new Set(this.#between(top - margin * height, top + (1 + margin) * height))
    for (const group of margin > 0 ? [this.#groups[0], this.#groups.at(-1)] : []) if (group) near.add(group)
    const kept = new Set(this.#between(top - KEPT_MARGIN * height, top + (1 + KEPT_MARGIN) * height))
    const far = this.#groups.filter((group) => group.isShown && !kept.has(group) && !this.#isPinned(group))
    for (const group of far) group.height = (this.#bottomOf(group) - topOf(group)) / group.element.currentCSSZoom
    const isRead = this.reading.note()

    for (const group of far) this.#hide(group)
    const missing = [...near].filter((group) => !group.isShown)
    for (const group of missing) this.#show(group)
    this.#drawNumbers()
    // After a jump there was nothing to read there before.
    if (!isRead) this.reading.note()
    return this.page.vorna.editor.inlineRenderer.longTexts.settle() || missing.length > 0
  }

  #settleSoon() {
    if (this.#timer !== null) return
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = null
      this.settle()
    })
  }

  #show(group: IGroup) {
    // Once they are drawn, their state has to be gathered from each of their parts.
    this.#count(group)
    group.isShown = true
    this.#isNumbered = false
    group.element.classList.remove('vn-far')
    group.element.style.removeProperty('height')
    group.element.append(...group.blocks.map((block) => block.domNode))
  }

  #hide(group: IGroup) {
    group.isShown = false
    group.element.replaceChildren()
    for (const block of group.blocks) block.forget()
    group.element.classList.add('vn-far')
    this.#resized.add(group)
    // What grew by typing is divided now that there are no elements to move.
    for (let last = group; last.blocks.length > MAX_BLOCKS; ) {
      last = this.#detach(last, last.blocks.slice(MAX_BLOCKS), last)
    }
  }

  #isPinned(group: IGroup): boolean {
    return group === this.#groups[0] || group === this.#groups.at(-1) || group.blocks.some(holdsSelection)
  }

  /** The part of the document that can be seen; null while the editor is hidden. */
  #window() {
    const { top, bottom } = findScrollContainer(this.page.domNode).getBoundingClientRect()
    const start = Math.max(0, top)
    const height = Math.min(innerHeight, bottom) - start
    return height > 0 ? { top: start, height } : null
  }

  /** The groups that touch the stretch, found by halving. */
  #between(from: number, to: number): IGroup[] {
    const start = Math.max(firstIndex(this.#groups, (group) => topOf(group) > from) - 1, 0)
    const end = firstIndex(this.#groups, (group) => topOf(group) > to)
    return this.#groups.slice(start, Math.max(end, start + 1))
  }

  /** The first block that is shown below a height of the window, at least in part. */
  firstBelow(top: number): Parent | null {
    for (const { isShown, blocks } of this.#between(top, top + this.#view)) {
      const block = isShown && blocks.find(({ domNode }) => domNode.getBoundingClientRect().bottom > top)
      if (block) return block
    }
    return null
  }

  /** The space between two blocks counts to the upper one. */
  #bottomOf(group: IGroup): number {
    const next = this.#groups[this.#groups.indexOf(group) + 1]
    return next ? topOf(next) : group.element.getBoundingClientRect().bottom
  }

  // ---------------------------------------------------------------------------------------------

  #writeHeights() {
    for (const { isShown, element, height } of this.#resized) if (!isShown) element.style.height = `${height}px`
    this.#resized.clear()
  }

  /** Far headings and equations have no elements to count, so each shown group begins with their number. */
  #drawNumbers() {
    this.#writeHeights()
    if (this.#isNumbered) return
    this.#isNumbered = true
    const last = this.#groups.findLastIndex(({ isShown }) => isShown)
    let numbers = FIRST_NUMBERS
    for (const group of this.#groups.slice(0, last + 1)) {
      if (group.isShown) {
        const reset = counterReset(numbers)
        if (group.element.style.counterReset !== reset) group.element.style.counterReset = reset
      }
      numbers = numbersAfter(numbers, this.#count(group))
    }
  }

  #count(group: IGroup): INumbering {
    group.numbering ??= numberingOf(group.blocks.map((block) => block.peekState()))
    return group.numbering
  }
}

/** Groups in the page may double before they are divided, since that moves elements. */
function isFull({ blocks, characters, isShown }: IGroup): boolean {
  const factor = isShown ? 2 : 1
  return blocks.length >= factor * MAX_BLOCKS || characters >= factor * MAX_CHARACTERS
}

function topOf({ element }: IGroup): number {
  return element.getBoundingClientRect().top
}

function holdsSelection(block: Parent): boolean {
  if (!block.isDrawn) return false
  const selection = getSelection()
  return block.domNode.contains(selection?.anchorNode ?? null) || block.domNode.contains(selection?.focusNode ?? null)
}
