import type { Content } from '../block/base/content'
import type { Parent } from '../block/base/parent'
import { getBlock, type TreeNode } from '../block/base/treeNode'
import type { ScrollPage } from '../block/scrollPage'
import { CLASS_NAMES } from '../config'
import type { JSONPath } from '../types'
import { findScrollContainer } from '../utils/dom'
import type { BlockGroups } from './blockGroups'
import { letterAt, topOfLetter } from './readLetter'

/** A block or a letter of a text, by which a document that was built anew finds back to what was read. */
export interface IReadingPlace {
  path: JSONPath
  offset: number
  /** How far down the screen it stands. */
  top: number
}

interface IPlace<Node extends TreeNode = TreeNode> {
  node: Node
  offset: number
  top: number
}
type IBlockPlace = IPlace<Parent | Content>

const HOLDING_FRAMES = 4
/** Pictures that are still to come push away what stands below them; for so many milliseconds a jump waits for them. */
const LOADING_TIME = 8000
const LOADING = `.${CLASS_NAMES.VN_IMAGE_LOADING}`
const MOVING_KEY = /^(?:Arrow|Page|Home|End)/

/**
 * What somebody reads stays where it is on the screen. The browser sees to that when text above the window changes its
 * height, but not when all lines break anew, when blocks are built again, or on the last steps of a jump.
 */
export class ReadingPlace {
  /** What was in sight when the page was settled last. */
  #seen: IPlace | null = null
  /** Where a jump has led, until its surroundings have their real heights. */
  #held: IPlace | null = null
  /** All that decides where lines break, and how often fonts have come since. */
  #lines = ''
  #fonts = 0

  constructor(
    private readonly page: ScrollPage,
    private readonly groups: BlockGroups,
  ) {}

  get #scroller() {
    return findScrollContainer(this.page.domNode)
  }

  /** Once the page's element stands in the document. */
  watch() {
    // The host's element may outlive the page.
    for (const name of ['wheel', 'pointerdown', 'keydown'] as const)
      this.page.vorna.eventCenter.attachDOMEvent(this.#scroller, name, this.#letGo, { capture: true, passive: true })
    document.fonts.addEventListener('loadingdone', this.#followFonts)
  }

  destroy() {
    document.fonts.removeEventListener('loadingdone', this.#followFonts)
  }

  #followFonts = () => {
    this.#fonts += 1
    this.followLines()
  }

  /** The reader goes on by himself. */
  #letGo = (event: Event) => {
    // The lines of a window that has just become narrower would take him back with the next frame.
    if (event instanceof KeyboardEvent && MOVING_KEY.test(event.key)) this.followLines()
    this.#held = null
  }

  /** They break anew in another width, theme or type size, or with a font that comes late. */
  followLines() {
    // In a narrow window the space beside them shrinks before the page does.
    const element = this.page.domNode.firstElementChild ?? this.page.domNode
    const { font, lineHeight } = getComputedStyle(element)
    const lines = [element.clientWidth, font, lineHeight, this.#fonts].join()
    if (element.clientWidth === 0 || lines === this.#lines) return
    const isFirst = this.#lines === ''
    this.#lines = lines
    if (!isFirst) this.restore(this.#held ?? this.#seen)
  }

  /** The page has another size. */
  followSize() {
    this.followLines()
    this.restore(this.#held)
  }

  /** Before anything above it changes. Answers whether there was something to read. */
  note(): boolean {
    this.#seen = this.inSight()
    return this.#seen !== null
  }

  forget() {
    this.#seen = null
  }

  /**
   * Keeps a node, or a letter of it, where it is now: blocks get their real heights only with the next frames, and push
   * away what stands below them.
   */
  hold(node: TreeNode, offset = 0) {
    const place: IPlace = { node, offset, top: 0 }
    this.#held = place
    let frames = 0
    let lines = this.#lines
    const end = performance.now() + LOADING_TIME
    const aim = () => {
      if (node.isDrawn) place.top = topOf(place)
      else this.#held = null
    }
    const wait = () => {
      if (this.#held !== place) return
      frames += 1
      // The host may have gone on from there, but lines that break anew must not.
      if (frames === 1) {
        this.followLines()
        aim()
      }
      // The room beside the lines changes in steps after the window has.
      const isMoving = lines !== this.#lines || this.page.domNode.querySelector(LOADING)
      lines = this.#lines
      if (performance.now() < end && isMoving) frames = Math.min(frames, 2)
      if (frames < HOLDING_FRAMES) requestAnimationFrame(wait)
      else this.#held = null
    }
    aim()
    requestAnimationFrame(wait)
  }

  /** Runs a change that breaks all lines anew, such as another type size, or that builds the same blocks again. */
  keep(change: () => void) {
    const place = this.inSight()
    const record = place && recordOf(place)
    change()
    if (record) this.show(record, place.node.outMostBlock ? place.node : undefined)
  }

  /** Of the first line in the window. */
  readFirst(): IReadingPlace | null {
    const place = this.#first()
    return place && recordOf(place)
  }

  /** Of the letter that has to stay in its place while the document is shown as text, which knows no blocks. */
  readLine(): IReadingPlace | null {
    const { node, offset } = this.inSight() ?? {}
    const text = node?.isParent() ? node.firstContentInDescendant() : node
    return text ? recordOf(placeOf(text, offset)) : null
  }

  show({ path, offset, top }: IReadingPlace, node = this.page.queryBlock([...path])) {
    if (!node) return
    const place = { node, offset, top }
    // What is drawn around it is not as high as it was estimated.
    for (let pass = 0; pass < 2; pass++) {
      this.restore(place)
      this.groups.settle()
    }
    this.hold(node, offset)
  }

  restore(place: IPlace | null) {
    if (!place?.node.outMostBlock) return
    this.page.reveal(place.node)
    this.#scroller.scrollTop += (topOf(place) - place.top) / this.#scroller.currentCSSZoom
  }

  /** The caret's line as long as it can be seen, or else the first one in the window. */
  inSight(): IBlockPlace | null {
    const { focusBlock, focus } = this.page.vorna.editor.selection
    if (focusBlock?.isDrawn && focusBlock.outMostBlock && focus) {
      const caret = placeOf(focusBlock, focus.offset)
      const { top, bottom } = this.#scroller.getBoundingClientRect()
      if (caret.top >= Math.max(top, 0) && caret.top < Math.min(bottom, innerHeight)) return caret
    }
    return this.#first()
  }

  #first(): IBlockPlace | null {
    const top = Math.max(this.#scroller.getBoundingClientRect().top, 0)
    const block = this.groups.firstBelow(top)
    if (!block) return null
    const isWhole = block.domNode.getBoundingClientRect().top >= top
    const letter = isWhole ? null : letterAt(block.domNode, top)
    const text = getBlock(letter?.text)
    return letter && text?.isContent() ? placeOf(text, letter.offset) : placeOf(block)
  }
}

function placeOf(node: Parent | Content, offset = 0): IBlockPlace {
  return { node, offset, top: topOf({ node, offset }) }
}

const recordOf = ({ node, offset, top }: IBlockPlace): IReadingPlace => ({ path: [...node.path], offset, top })

function topOf({ node, offset }: Pick<IPlace, 'node' | 'offset'>): number {
  // A source without a width has a preview in its stead.
  const isHidden = node.isContent() && node.domNode.getBoundingClientRect().width === 0
  const seen = (isHidden && node.getAnchor()) || node
  const letter = seen.isContent() ? topOfLetter({ text: seen.domNode, offset }) : null
  return letter ?? seen.domNode.getBoundingClientRect().top
}
