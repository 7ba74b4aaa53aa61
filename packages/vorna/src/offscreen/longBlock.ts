import { sum } from 'es-toolkit'
import { IContainerQueryBlock } from '../block/base/containerQueryBlock'
import type { Parent } from '../block/base/parent'
import { createDomNode, getBlock, type TreeNode } from '../block/base/treeNode'
import { BLOCK_DOM_PROPERTY } from '../config'
import type { IContainerState } from '../types'

/** Numbers of children; a test makes them small. */
export const MANY = {
  /** With fewer nothing is gained, and no more of them stay in the page when they are far from the window. */
  children: 150,
  /** The columns move when their cells come: only what could not be opened otherwise pays that price. */
  cells: 1000,
  /** They fill the window before anything is known about it, at either end: one may come from above or below. */
  ends: 50,
  /** Lines on either side of one that is shown: what is read around a match or a caret. */
  around: 30,
  /** At most so many stand together in a stretch. */
  stretch: 50,
  /** Fewer children are as much when they hold so many lines together, as those of deep lists do. */
  lines: 1000,
}
/** How far beyond the window they stay, in window heights. */
const KEPT_MARGIN = 3

/** Children that never leave the page. */
const kept = new WeakSet<TreeNode>()
/** A list has thousands of items, and hardly one of them is long itself. */
const NO_STRETCHES = new Map<TreeNode, never>()

/** What a far child takes: known once it was shown, and expected in lines before. */
export interface IExpectedSize {
  pixels: number
  lines: number
}

/** Counted from 1. */
export interface IOrdinal {
  number: number
  count: number
}

/** Children in a row that are far from the window: an empty element stands for them, as high as they are. */
interface IStretch<Child> extends IExpectedSize {
  element: HTMLElement
  children: Child[]
}

/**
 * A list or table, which can have thousands of children. The browser would lay all of them out to open the document,
 * and look at each of them at every key.
 */
export abstract class LongBlock<
  Child extends Parent = Parent,
  State extends IContainerState = IContainerState,
> extends IContainerQueryBlock<Child, State> {
  #stretchOf: Map<TreeNode, IStretch<Child>> = NO_STRETCHES
  /** That came into the page one by one since it was last seen what is far. */
  #added = 0
  #frame: number | null = null
  #hasTold = false

  protected get longFrom(): number {
    return MANY.children
  }
  /** Those that were shown leave the page again. */
  protected readonly canLeave: boolean = true
  /** The element that stands for far children. */
  protected abstract readonly farTagName: string
  /** As far as the state of a child tells. */
  protected abstract expectSize(child: Child): IExpectedSize
  /** Those that must be in the page wherever they are. */
  protected childrenToKeep(_children: readonly Child[]): Iterable<Child> {
    return []
  }
  /** For screen readers, which would count what is in the page. Null when all of them are, or the child leaves. */
  protected abstract tellPlace(element: HTMLElement, place: IOrdinal | null): void
  /** Gives the element the size of the children. */
  protected fitFar(element: HTMLElement, size: string, _children: readonly Child[]) {
    element.style.height = size
  }

  protected override drawChildren(): HTMLElement[] {
    this.#stretchOf.clear()
    const children = [...this.children]
    const isMany = children.length >= this.longFrom
    // Each of many counts as a line, however high it is.
    const sizes = children.map((child) => (isMany ? 1 : this.expectSize(child).lines))
    if (!isMany && sum(sizes) < MANY.lines) return super.drawChildren()
    for (const child of this.childrenToKeep(children)) kept.add(child)
    const elements: HTMLElement[] = []
    let far: Child[] = []
    const close = () => {
      if (far.length > 0) elements.push(this.#createStretch(far).element)
      far = []
    }
    const [start, end] = middleOf(sizes)
    let lines = 0
    for (const [index, child] of children.entries()) {
      if (index < start || index >= end || kept.has(child)) {
        close()
        elements.push(child.domNode)
        continue
      }
      if (far.length === 0) lines = 0
      far.push(child)
      lines += sizes[index]!
      if (far.length === MANY.stretch || lines >= 2 * MANY.stretch) close()
    }
    close()
    this.#changeSoon()
    return elements
  }

  /** Many edits at once are looked at once. */
  #changeSoon() {
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = null
      if (!this.isDrawn || !this.domNode.isConnected) return
      if (this.#added > MANY.stretch) this.settle(new Set())
      this.#tellPlaces()
    })
  }

  #tellPlaces() {
    const count = this.length()
    const isWhole = this.#stretchOf.size === 0
    if (isWhole && !this.#hasTold) return
    this.#hasTold = !isWhole
    let number = 0
    for (const child of this.children) {
      number += 1
      if (!this.#stretchOf.has(child)) this.tellPlace(child.domNode, isWhole ? null : { number, count })
    }
  }

  #createStretch(children: Child[], pixels?: number): IStretch<Child> {
    const element = createDomNode(this.farTagName, {
      classList: ['vn-far-children'],
      attributes: { 'aria-hidden': true },
    })
    element[BLOCK_DOM_PROPERTY] = this
    const stretch: IStretch<Child> = { element, children, pixels: pixels ?? 0, lines: 0 }
    if (this.#stretchOf === NO_STRETCHES) this.#stretchOf = new Map()
    for (const child of children) {
      this.#stretchOf.set(child, stretch)
      if (pixels === undefined) this.#grow(stretch, child)
    }
    this.#resize(stretch)
    stretchAt.set(element, stretch)
    observer ??= startObserver()
    observer.observe(element)
    return stretch
  }

  #grow(stretch: IStretch<Child>, child: Child) {
    const { pixels, lines } = this.expectSize(child)
    stretch.pixels += pixels
    stretch.lines += lines
  }

  #resize({ element, children, pixels, lines }: IStretch<Child>) {
    this.fitFar(element, `calc(${pixels.toFixed(1)}px + ${lines.toFixed(1)}lh)`, children)
  }

  protected override place(child: Child, next: Child | null) {
    const stretch = this.isDrawn && next ? this.#stretchOf.get(next) : undefined
    const previous = stretch && this.children.before(child)
    if (this.isDrawn && this.length() >= this.longFrom) {
      this.#added += 1
      this.#changeSoon()
    }
    if (!stretch || !next) super.place(child, next)
    else if (!previous || this.#stretchOf.get(previous) !== stretch) stretch.element.before(child.domNode)
    else {
      // One that was moved here brings an element along.
      child.forget()
      stretch.children.splice(stretch.children.indexOf(next), 0, child)
      this.#stretchOf.set(child, stretch)
      this.#grow(stretch, child)
      this.#resize(stretch)
    }
  }

  override displace(child: TreeNode) {
    super.displace(child)
    if (this.#hasTold && this.isDrawn) {
      if (child.isDrawn) this.tellPlace(child.domNode, null)
      this.#changeSoon()
    }
    const stretch = this.#stretchOf.get(child)
    if (!stretch) return
    this.#stretchOf.delete(child)
    const left = stretch.children.filter((each) => each !== child)
    const share = left.length / stretch.children.length
    Object.assign(stretch, { children: left, pixels: stretch.pixels * share, lines: stretch.lines * share })
    if (stretch.children.length > 0) this.#resize(stretch)
    else this.#discard(stretch)
  }

  /** For good. */
  protected keep(child: Child) {
    kept.add(child)
    this.#show(child)
  }

  override revealChild(child: TreeNode) {
    if (this.#stretchOf.size === 0) return
    this.#show(child)
    for (const side of ['prev', 'next'] as const) {
      let near = child[side] as Child | null
      for (let lines = 0; near && lines < MANY.around; near = near[side] as Child | null) {
        this.#show(near)
        lines += Math.max(Math.floor(this.expectSize(near).lines), 1)
      }
    }
  }

  revealAll() {
    for (const child of [...this.#stretchOf.keys()]) this.#show(child)
  }

  /** Those that stand in the page, in order. */
  shownChildren(): Child[] {
    return [...this.children].filter((child) => !this.#stretchOf.has(child))
  }

  #show(child: TreeNode) {
    const stretch = this.#stretchOf.get(child)
    if (!stretch) return
    for (const each of stretch.children) this.#stretchOf.delete(each)
    stretch.element.before(...stretch.children.map(({ domNode }) => domNode))
    this.#changeSoon()
    this.#discard(stretch)
  }

  #discard({ element }: IStretch<Child>) {
    observer?.unobserve(element)
    element.remove()
  }

  /** Some stretches have come near the window, and others may be far from it now. */
  settle(near: ReadonlySet<Element>) {
    this.#added = 0
    // It has grown long in the page.
    if (this.#stretchOf.size === 0 && this.length() >= this.longFrom)
      for (const child of this.childrenToKeep([...this.children])) kept.add(child)
    // All reads of the layout come before the first write.
    const far = this.#farRuns()
    const shown = new Set([...this.#stretchOf.values()].filter(({ element }) => near.has(element)))
    for (const { children, height } of far) {
      const [first] = children
      const stretch = this.#createStretch(children, height)
      first?.domNode.before(stretch.element)
      for (const child of children) {
        child.domNode.remove()
        child.forget()
      }
    }
    for (const { children } of shown) if (children[0]) this.#show(children[0])
  }

  #farRuns(): Array<{ children: Child[]; height: number }> {
    const children = this.shownChildren()
    if (!this.canLeave || children.length < MANY.children) return []
    const selection = getSelection()
    const isHeld = ({ domNode }: Child) =>
      [selection?.anchorNode, selection?.focusNode].some((node) => node && domNode.contains(node))
    const runs: Array<{ children: Child[]; height: number }> = []
    let last: Child | null = null
    let start = 0
    for (const child of children.slice(MANY.ends / 5, -MANY.ends / 5)) {
      const { top, bottom } = child.domNode.getBoundingClientRect()
      const isNear = bottom > -KEPT_MARGIN * innerHeight && top < (1 + KEPT_MARGIN) * innerHeight
      if (isNear || child.active || kept.has(child) || isHeld(child)) continue
      const run = runs.at(-1)
      const isNext = run && last && this.children.after(last) === child && run.children.length < MANY.stretch
      if (!isNext) start = top
      // With the space between them.
      const height = (bottom - start) / child.domNode.currentCSSZoom
      if (isNext) {
        run.children.push(child)
        run.height = height
      } else runs.push({ children: [child], height })
      last = child
    }
    return runs
  }
}

/** What is left between two ends that fill the window. */
function middleOf(lines: readonly number[]): [start: number, end: number] {
  const reach = (sizes: readonly number[]) => {
    let filled = 0
    return sizes.findIndex((size) => {
      filled += size
      return filled >= MANY.ends
    })
  }
  return [reach(lines) + 1, lines.length - reach(lines.toReversed()) - 1]
}

const stretchAt = new WeakMap<Element, IStretch<Parent>>()

/** Those for which the element stands. */
export const farChildrenAt = (element: Element): readonly Parent[] => stretchAt.get(element)?.children ?? []

/** The observer tells a frame too late for whoever drags the scroll bar: he would see nothing there. */
export function showFarChildrenIn(page: HTMLElement) {
  const elements = [...page.querySelectorAll('.vn-far-children')]
  const seen = elements.filter((element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return bottom > 0 && top < innerHeight
  })
  settleAround(new Set(seen))
}

function settleAround(near: ReadonlySet<Element>) {
  const blocks = new Set([...near].map(getBlock))
  for (const block of blocks) if (block instanceof LongBlock && block.isDrawn) block.settle(near)
}

let observer: IntersectionObserver | null = null

function startObserver(): IntersectionObserver {
  return new IntersectionObserver(
    (entries) => {
      settleAround(new Set(entries.filter(({ isIntersecting }) => isIntersecting).map(({ target }) => target)))
    },
    { rootMargin: '100%', scrollMargin: '100%' },
  )
}
