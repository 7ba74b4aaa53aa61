/*
 * Keeps a handle beside the top block under the pointer. Mouse moves are looked at with pauses
 * between them, and a look shows, redraws or hides the handle; while it is shown, its place
 * follows the block through scrolling and changes of layout. A click asks for the menu by an
 * event, and a hold hides the handle and hands the block to a drag. All of this turns on the block
 * that is kept here, where null means that the handle is hidden.
 */
import { autoUpdate, computePosition, flip, hide, limitShift, offset, shift } from '@floating-ui/dom'
import { throttle } from 'es-toolkit'
import { GripVertical, type IconNode } from 'lucide'
import { isList } from '../block/base/lists'
import type { Parent } from '../block/base/parent'
import { iconOf } from '../block/kinds'
import { labelOf } from '../block/turnInto'
import { h } from '../inlineRenderer/elements'
import { morph } from '../inlineRenderer/morph'
import type { IUiPluginInstance } from '../types'
import { findScrollContainer, isElement } from '../utils'
import type { Vorna } from '../vorna'
import { BlockDrag } from './blockDrag'
import { HoldDrag } from './holdDrag'
import { drawIcon } from './icons'
import { titleOf } from './quickInsertItems'
import type { IFloatTool } from './ui'
import { findTopBlock, isOverText } from './underPointer'

/** Milliseconds between two looks at what lies under the pointer. */
const PAUSE = 300

/** The handle beside the block under the pointer: a click opens its menu, and held, it moves the block. */
export class ParagraphFrontButton implements IFloatTool, IUiPluginInstance {
  private _block: Parent | null = null
  private _box = h('div', ['vn-front-button-wrapper'], [])
  private _container = h('div', ['vn-front-button'], [], { role: 'button', 'aria-haspopup': 'menu' })
  /**
   * Ends the following of the current block, and also serves as its mark: a position worked out
   * for another one is dropped.
   */
  private _stop: (() => void) | null = null
  private _hold: HoldDrag
  /**
   * The last move within a pause is looked at when the pause ends, so the handle still reaches the
   * block where the pointer came to rest.
   */
  private _follow = throttle((event: MouseEvent) => this._look(event), PAUSE)

  constructor(private vorna: Vorna) {
    const { eventCenter } = vorna
    this._box.append(this._container)
    eventCenter.attachDOMEvent(document, 'mousemove', this._follow)
    // Whoever writes wants to see text alone.
    eventCenter.attachDOMEvent(vorna.domNode, 'beforeinput', () => this.hide())
    this._hold = new HoldDrag(vorna, this._container, () => this._drag())
    eventCenter.attachDOMEvent(this._container, 'click', () => {
      const { _block: block, _container: container } = this
      // Letting go after a hold is a click as well, and must not open the menu.
      if (!block || this._hold.wasHeld) return
      const reference = {
        // Measured at the time of the call, so the menu gets the place where the handle is now.
        getBoundingClientRect: () => container.getBoundingClientRect(),
        contextElement: block.domNode,
      }
      eventCenter.emit('vorna-front-menu', { reference, block })
    })
  }

  private _look(event: MouseEvent) {
    const { target, buttons } = event
    // An open menu of the handle keeps it, and whoever selects text with the mouse wants no other tool.
    if (buttons !== 0 || !isElement(target) || target.closest('.vn-float-wrapper')) return
    const block = isOverText(this.vorna, this._box, target) ? findTopBlock(this.vorna, event) : null
    if (!block) return this.hide()
    // An unchanged block keeps its position, but is still rendered, as it may look different by
    // now.
    this.show(block)
    this.render()
    this._container.classList.toggle('vn-near', block.domNode.contains(target))
  }

  show(block: Parent) {
    if (block === this._block) return
    this._block = block
    // Otherwise the previous block would go on being watched.
    this._stop?.()
    document.body.append(this._box)
    const element = block.domNode
    const padding = Number.parseFloat(getComputedStyle(element).paddingTop) || 0
    // A loose list that is no task list gets twice the distance: 16 pixels for a padding of 8.
    const isLoose = isList(block) && !block.is('task-list') && block.meta.loose
    const boundary = findScrollContainer(this.vorna.domNode)
    const middleware = [
      offset({ mainAxis: isLoose ? 2 * padding : padding }),
      flip({ crossAxis: false }),
      // The handle of a block that is higher than the window stays in sight, and none leaves the text.
      shift({ boundary, limiter: limitShift() }),
      hide({ boundary }),
    ]
    // This runs once before "autoUpdate" returns, so "stop" may be read no earlier than after the
    // await.
    const stop = autoUpdate(element, this._box, async () => {
      if (!element.isConnected) return this.hide()
      const { x, y, middlewareData } = await computePosition(element, this._box, {
        placement: 'left-start',
        middleware,
      })
      // Meanwhile the handle may have been hidden or gone to another block, and this position
      // would be the wrong one.
      if (this._stop !== stop) return
      // A block scrolled out of sight takes the handle with it, though it still counts as shown.
      const opacity = middlewareData.hide?.referenceHidden ? '0' : '1'
      Object.assign(this._box.style, { left: `${x}px`, top: `${y}px`, opacity })
    })
    this._stop = stop
    this.vorna.eventCenter.emit('vorna-float-button', this, true)
  }

  render() {
    const { _block: block } = this
    if (!block) return
    const picture = (icon: IconNode, name: string) => h('div', [name], [drawIcon(icon)])
    const label = labelOf(block)
    const pictures = [picture(iconOf(label), 'paragraph'), picture(GripVertical, 'drag')]
    this._container.ariaLabel = this.vorna.i18n.t(titleOf(label))
    morph(this._container, h('div', [], [h('div', ['vn-icon-wrapper'], pictures)]))
    // As high as one line, the handle stands beside the first line of a long block.
    this._container.style.height = getComputedStyle(block.domNode).lineHeight
  }

  hide() {
    // Many moves lead here with nothing shown; the event is not to be repeated for them.
    if (!this._block) return
    this._block = null
    this._stop?.()
    this._stop = null
    Object.assign(this._box.style, { left: '-9999px', top: '-9999px', opacity: '0' })
    this.vorna.eventCenter.emit('vorna-float-button', this, false)
  }

  /**
   * Called when the handle was held; null means there is nothing to drag. The block is taken
   * first, because hiding forgets it.
   */
  private _drag() {
    const { _block: block } = this
    if (!block || block.is('frontmatter')) return null
    this.hide()
    return new BlockDrag(block)
  }

  destroy() {
    // A look that is still waiting would otherwise put the handle back into the page.
    this._follow.cancel()
    this._hold.hide()
    this._stop?.()
    this._box.remove()
  }
}
