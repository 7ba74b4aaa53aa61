import type { Vorna } from '../vorna'
import type { IFloatTool } from './ui'

/** Milliseconds after which a press is no click any more. */
const HOLD = 300
/** Pixels from the edge of the text within which it scrolls, and the most that it does so in one frame. */
const EDGE = 50
const SPEED = 16

/** What a drag does. Exactly one of `drop` and `cancel` ends it. */
export interface IDrag {
  /** The mouse has moved, or the text under it has: with a `scroller`, that is asked in each frame. */
  move(event: MouseEvent): void
  drop(): void
  cancel(): void
  /** Scrolls along the axis when the mouse comes near its edge. */
  scroller?: HTMLElement
  axis?: 'x' | 'y'
  /** It scrolls no further than to the edges of this. */
  within?: HTMLElement
}

/**
 * A handle that is held starts a drag; a short press stays a click. Escape, and whatever closes all tools, gives the
 * drag up: so while it lasts it counts as an open tool.
 */
export class HoldDrag implements IFloatTool {
  capturesContentKeydown = true
  /** Whether the last press was held, so that the click at its end means nothing. */
  wasHeld = false
  private _timer: ReturnType<typeof setTimeout> | null = null
  private _drag: IDrag | null = null
  private _last: MouseEvent | null = null
  private _frame: number | null = null
  private _events: string[] = []

  constructor(
    private vorna: Vorna,
    handle: HTMLElement,
    private start: (press: MouseEvent) => IDrag | null,
    private hold = HOLD,
  ) {
    vorna.eventCenter.attachDOMEvent(handle, 'mousedown', (event) => this._press(event))
  }

  /** From the press on. */
  get isPressed(): boolean {
    return this._events.length > 0
  }

  private _press(event: MouseEvent) {
    // The caret and the focus stay where they are.
    event.preventDefault()
    event.stopPropagation()
    if (event.button !== 0) return
    this.hide()
    this.wasHeld = false
    const { eventCenter } = this.vorna
    this._events = [
      eventCenter.attachDOMEvent(document, 'mousemove', (move) => this._move(move)),
      // Wherever the button is released, outside the window too.
      eventCenter.attachDOMEvent(document, 'mouseup', (release) => this._release(release), true),
    ]
    this._last = event
    this._timer = setTimeout(() => this._begin(event), this.hold)
  }

  private _begin(press: MouseEvent) {
    this._timer = null
    this.wasHeld = true
    this._drag = this.start(press)
    if (!this._drag) return this._end()
    const { eventCenter } = this.vorna
    // The bar over selected words would lie over what moves.
    eventCenter.emit('vorna-format-picker', { reference: null })
    eventCenter.emit('vorna-float', this, true)
    if (this._drag.scroller) this._frame = requestAnimationFrame(() => this._follow())
    if (this._last && this._last !== press) this._drag.move(this._last)
  }

  private _move(event: MouseEvent) {
    // The release went to another window.
    if (event.buttons === 0) return this.hide()
    this._last = event
    if (!this._drag) return
    event.preventDefault()
    this._drag.move(event)
  }

  private _release(event: MouseEvent) {
    const drag = this._drag
    if (drag) event.preventDefault()
    this._end()
    drag?.drop()
  }

  /** A wheel scrolls the text as well, and what comes into view can have another height than was expected. */
  private _follow() {
    const { _last: last, _drag: drag } = this
    if (!last || !drag) return
    this._frame = requestAnimationFrame(() => this._follow())
    scrollNear(last, drag)
    drag.move(last)
  }

  /** Gives up what is under way. */
  hide() {
    const drag = this._drag
    this._end()
    drag?.cancel()
  }

  private _end() {
    if (this._timer !== null) clearTimeout(this._timer)
    this._timer = null
    if (this._frame !== null) cancelAnimationFrame(this._frame)
    this._frame = null
    for (const id of this._events) this.vorna.eventCenter.detachDOMEvent(id)
    this._events = []
    if (this._drag) this.vorna.eventCenter.emit('vorna-float', this, false)
    this._drag = null
  }
}

function scrollNear({ clientX, clientY }: MouseEvent, { scroller, axis, within }: IDrag) {
  if (!scroller) return
  const extentOf = (element: HTMLElement): readonly [number, number] => {
    const { left, top, right, bottom } = element.getBoundingClientRect()
    return axis === 'x' ? [left, right] : [top, bottom]
  }
  const at = axis === 'x' ? clientX : clientY
  const [start, end] = extentOf(scroller)
  const [first, last] = within ? extentOf(within) : [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  const before = first < start ? Math.min(at - start - EDGE, 0) : 0
  const behind = last > end ? Math.max(at - end + EDGE, 0) : 0
  const step = Math.max(-1, Math.min((before + behind) / EDGE, 1)) * SPEED
  if (step !== 0) scroller[axis === 'x' ? 'scrollLeft' : 'scrollTop'] += step
}
