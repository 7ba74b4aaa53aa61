/*
 * Lets a block be dragged to another place: a copy of it follows the pointer while a line marks
 * where it would land. Each `move` works out the place anew, and `drop` clears copy and line away
 * and passes the last place to `moveBlock`, while `cancel` only clears. `moveBlock` needs no drag,
 * just a block and a place; it changes the document in one step of the history and then sets the
 * caret again.
 */
import { joinNeighborLists } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { settle } from '../block/turnInto'
import { dropPlaceAt, type IDropPlace, showDropPlace } from '../editor/dropPlace'
import { h } from '../inlineRenderer/elements'
import { findScrollContainer } from '../utils'
import type { IDrag } from './holdDrag'
import { findTopBlock } from './underPointer'

/** A top-level block on its way to another place among its like. */
export class BlockDrag implements IDrag {
  readonly axis = 'y'
  readonly scroller: HTMLElement
  private _place: IDropPlace | null = null
  private _shadow: HTMLElement
  private _line = h('div', ['vn-line-ghost'], [])

  constructor(private block: Parent) {
    const { domNode, vorna } = block
    this.scroller = findScrollContainer(vorna.domNode)
    const copy = domNode.cloneNode(true)
    // The copy hangs on the body, where it does not inherit the block's font and colour, so both
    // are written onto the shadow.
    const text = getComputedStyle(domNode)
    this._shadow = h('div', ['vn-shadow'], [copy], { inert: '' })
    const { left, top, width } = domNode.getBoundingClientRect()
    // The rectangle is measured with the zoom in it, and style lengths are zoomed once more: a
    // left of 150 at zoom 1.5 has to be written as 100px.
    const zoom = domNode.currentCSSZoom
    Object.assign(this._shadow.style, {
      left: `${left / zoom}px`,
      top: `${top / zoom}px`,
      width: `${width / zoom}px`,
      font: text.font,
      color: text.color,
    })
    document.body.append(this._shadow)
    document.body.style.cursor = 'grabbing'
  }

  move(event: MouseEvent) {
    this._shadow.style.top = `${event.clientY / this._shadow.currentCSSZoom}px`
    this._place = this._findPlace(event)
    showDropPlace(this._line, this._place)
  }

  private _findPlace(event: MouseEvent): IDropPlace | null {
    const target = findTopBlock(this.block.vorna, event) ?? this._nearest(event)
    // Nothing stands above front matter, or it would be none.
    return !target || target === this.block || target.is('frontmatter') ? null : dropPlaceAt(event, target)
  }

  /** Between the blocks, and below the last one. */
  private _nearest({ clientX, clientY }: MouseEvent): Parent | null {
    const { parent } = this.block
    const { left, right, top, bottom } = this.scroller.getBoundingClientRect()
    if (clientX < left || clientX > right || clientY < top || clientY > bottom) return null
    const distance = ({ domNode }: Parent) => {
      const { top, bottom } = domNode.getBoundingClientRect()
      // Negative inside the block, otherwise the gap to its closer edge: for a block from 100 to
      // 140, a pointer at 150 gives 10 and one at 120 gives -20.
      return Math.max(top - clientY, clientY - bottom)
    }
    const blocks = [...(parent?.children ?? [])].filter(
      (block): block is Parent => block.isParent() && block.isDrawn && !block.is('frontmatter'),
    )
    return blocks.reduce<Parent | null>(
      (nearest, block) => (nearest && distance(nearest) <= distance(block) ? nearest : block),
      null,
    )
  }

  drop() {
    const { _place: place, block } = this
    this.cancel()
    // The place dates from the last `move`, so a target that has left the block's parent since
    // then is not used.
    if (place?.target.parent && place.target.parent === block.parent) moveBlock(block, place)
  }

  cancel() {
    this._line.remove()
    this._shadow.remove()
    document.body.style.cursor = ''
  }
}

export function moveBlock(block: Parent, { target, position }: IDropPlace) {
  const { vorna, parent, prev } = block
  if (!parent) return
  const reference = position === 'up' ? target : parent.children.after(target)
  // With A, B, C and B moving, "down" on A gives B itself and "up" on C gives what already follows
  // B. Neither changes the order, so no step is made.
  if (reference === block || parent.children.after(block) === reference) return
  const selection = vorna.getSelection()
  vorna.editor.history.asOneStep(() => {
    block.insertInto(parent, reference)
    // What stood apart because of the block reads as one list now.
    joinNeighborLists(prev)
    settle(block)
  })
  if (!selection) return
  const { anchor, focus, isSelectionInSameBlock } = selection
  // The page has forgotten the caret that went along.
  if (isSelectionInSameBlock) {
    // A selection made backwards, from 7 to 3, comes back as 3 to 7.
    const [start, end] = [anchor.offset, focus.offset].sort((a, b) => a - b)
    if (anchor.block.isInBlock(block)) anchor.block.setCursor(start ?? 0, end ?? 0)
  } else if (anchor.block.isInBlock(block) || focus.block.isInBlock(block)) {
    anchor.block.setCursor(anchor.offset, anchor.offset)
  }
}
