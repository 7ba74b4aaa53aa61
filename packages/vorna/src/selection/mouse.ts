import { SelectionType } from '../types'
import { elementOf, findScrollContainer, isElement } from '../utils'
import type { Vorna } from '../vorna'
import type { Selection } from '.'
import { isInPlace } from './imageSelection'
import { endpointAt, isBefore, readEndpoint, selectInPage } from './pagePlaces'
import type { ITextPlace } from './types'

/** Pixels that a hand moves the mouse during a click. */
const CLICK_SLACK = 3

type IPoint = Pick<MouseEvent, 'clientX' | 'clientY'>

/** Whether the mouse has only trembled on its way from a press. */
export const isOneClick = (press: IPoint, { clientX, clientY }: IPoint) =>
  Math.hypot(clientX - press.clientX, clientY - press.clientY) <= CLICK_SLACK

/**
 * What the mouse selects in texts. The page finds it by all that it holds: in hidden sources, on the edge of a table, and
 * under what has moved there since the button was pressed.
 */
export class MouseSelection {
  /** It is extending a selection. */
  #isSelecting = false
  #pressed: ITextPlace | null = null
  #press = { clientX: 0, clientY: 0, scrollTop: 0 }
  #released: ITextPlace | null = null
  /** What is still to be done for a click. */
  #settle: (() => void) | null = null

  constructor(
    private readonly vorna: Vorna,
    private readonly selection: Selection,
  ) {
    const { eventCenter, domNode } = vorna
    eventCenter.attachDOMEvent(domNode, 'mousedown', (event) => this.#begin(event))
    // A key that comes at once means the place that was clicked.
    eventCenter.attachDOMEvent(domNode, 'keydown', () => this.#settle?.())
    // What is typed may move the caret before the click is done with; an emoji panel sends no key.
    for (const type of ['keydown', 'beforeinput'] as const)
      eventCenter.attachDOMEvent(domNode, type, () => {
        this.#pressed = null
        this.#released = null
      })
    eventCenter.attachDOMEvent(domNode, 'mousemove', ({ buttons }) => {
      if (buttons === 1) this.#isSelecting = true
    })
    eventCenter.attachDOMEvent(domNode, 'mouseup', (event) => this.#end(event))
    eventCenter.attachDOMEvent(domNode, 'mouseleave', (event) => this.#end(event))
  }

  /** The page moves the caret only after the click. */
  afterClick(act: () => void) {
    const settle = () => {
      if (this.#settle !== settle) return
      this.#settle = null
      act()
    }
    this.#settle = settle
    requestAnimationFrame(settle)
  }

  /** Both ends of what the page has selected, at places that are seen. */
  meantEnds(anchor: ITextPlace, focus: ITextPlace): { anchor: ITextPlace; focus: ITextPlace } {
    const meant = (end: ITextPlace, noted: ITextPlace | null) => (noted?.block === end.block ? noted : end)
    return { anchor: meant(anchor, this.#pressed), focus: meant(focus, this.#released) }
  }

  /** Beside a table the page has not selected what was meant, or nothing at all. */
  finishClick(event: MouseEvent) {
    const { anchorNode = null, anchorOffset = 0, focusNode = null } = document.getSelection() ?? {}
    const isAtTable = [anchorNode, focusNode].some((node) => elementOf(node)?.closest('.vn-table'))
    const focus = isAtTable ? endpointAt(event) : null
    if (!focus || !anchorNode || this.selection.getSelection()?.focus.block === focus.block) return
    const anchor = this.#pressed ?? readEndpoint({ node: anchorNode, offset: anchorOffset }) ?? focus
    this.selection.setSelection(anchor, focus)
  }

  #begin(event: MouseEvent) {
    const { shiftKey, clientX, clientY } = event
    if (shiftKey) this.#beginAtImage(event)
    if (shiftKey) this.#extendOverLink(event)
    this.#isSelecting = shiftKey
    this.#pressed = shiftKey || event.detail > 1 ? null : endpointAt(event)
    // The frame after the first click of two may come only now.
    this.#released = null
    this.#press = { clientX, clientY, scrollTop: findScrollContainer(this.vorna.domNode).scrollTop }
  }

  /**
   * A drag or a Shift-click over several contents is committed once, when the button is released. Inside one
   * content it is that content's own business.
   */
  #end(event: MouseEvent) {
    this.#released = event.detail > 1 ? null : endpointAt(event)
    const selection = this.#isSelecting ? this.selection.getSelection() : null
    this.#isSelecting = false
    if (this.#pressed && this.#isScrolledClick(event)) {
      this.#released = this.#pressed
      this.selection.setSelection(this.#pressed, this.#pressed)
      return
    }
    // A press in selected text only gives that up afterwards.
    if (!selection || selection.isSelectionInSameBlock || this.selection.isAt(selection.anchor, selection.focus)) return
    const { anchor, focus } = this.meantEnds(selection.anchor, selection.focus)
    this.selection.setSelection(anchor, focus)
  }

  /** What is still being scrolled moves on under the mouse, and whoever clicks there marks nothing by that. */
  #isScrolledClick(event: MouseEvent): boolean {
    const { scrollTop } = findScrollContainer(this.vorna.domNode)
    return isOneClick(this.#press, event) && this.#press.scrollTop !== scrollTop
  }

  /** A selected picture has no caret from which the page could select on. */
  #beginAtImage(event: MouseEvent) {
    const { image } = this.selection
    const place = image && isInPlace(image) ? endpointAt(event) : null
    if (!image || !place) return
    const { block, token } = image
    const { start, end } = token.range
    const offset = isBefore({ block, offset: start }, place) ? start : end
    this.selection.activate(SelectionType.TEXT)
    block.setCursor(offset, offset, true)
  }

  /** To the browser a link that is clicked with Shift is no text: it would begin anew there. */
  #extendOverLink(event: MouseEvent) {
    const isLink = isElement(event.target) && event.target.closest('a') !== null
    const anchor = isLink ? this.selection.getSelection()?.anchor : null
    const focus = anchor ? endpointAt(event) : null
    if (!anchor || !focus) return
    event.preventDefault()
    selectInPage(anchor, focus)
  }
}
