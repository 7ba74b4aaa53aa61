import {
  autoUpdate,
  computePosition,
  flip,
  type OffsetOptions,
  offset,
  type Placement,
  shift,
  size,
} from '@floating-ui/dom'
import type { IFloatReference, IUiPluginInstance } from '../types'
import { findScrollContainer } from '../utils'
import type { Vorna } from '../vorna'
import type { IFloatTool } from './ui'

export type FloatReference = Element | IFloatReference

export interface IFloatOptions {
  placement: Placement
  offsetOptions: OffsetOptions
}

/** These report themselves as buttons: they go when all tools are hidden, and take no keys. */
const BUTTON_GROUP: readonly string[] = ['vn-table-drag-bar', 'vn-front-button']

/** These change neither the text nor the caret. */
const NON_EDITING_KEYS: readonly string[] = ['Shift', 'Control', 'Meta', 'Alt', 'Tab']

/** Pixels that stay free between a tool and the edges of the window. */
const EDGE = { padding: 4 }
/** A tool is at least as high, however little room there is. */
const MIN_HEIGHT = 100

/**
 * Milliseconds for which a tool that the mouse has called lets the mouse through: who only passes on the way to the text
 * below clicks into that text, not on a button that has just come to lie over it.
 */
const PASSING_TIME = 300

/** Pixels by which the text may scroll under a tool. */
const SCROLL_LIMIT = 50

/**
 * A shown tool is left by a click elsewhere in the page, by keys that lead from the text to a field of the host, and when
 * the text has scrolled away from under it: counted from now on, so that one scrolled to a far place does not vanish at
 * the first touch.
 */
export function whenLeft({ domNode }: Vorna, signal: AbortSignal, leave: () => void) {
  const scroller = findScrollContainer(domNode)
  const scrolledFrom = scroller.scrollTop
  const scrolled = () => {
    if (Math.abs(scroller.scrollTop - scrolledFrom) > SCROLL_LIMIT) leave()
  }
  const focused = ({ target }: FocusEvent) => {
    const isHere = target instanceof Element && (domNode.contains(target) || target.closest('.vn-float-wrapper'))
    if (!isHere) leave()
  }
  document.addEventListener('click', leave, { signal })
  document.addEventListener('focusin', focused, { signal })
  scroller.addEventListener('scroll', scrolled, { signal, passive: true })
}

/**
 * A tool that floats beside the text: one box at the end of the page's body, kept beside its reference while it is
 * shown. Its elements enter the page when it is first shown; until then it costs nothing. What goes on in the text,
 * such as its keys, reaches the tool through `Ui`.
 */
export class BaseFloat<Choice extends unknown[] = []> implements IFloatTool, IUiPluginInstance {
  options: IFloatOptions
  /** True while the tool is shown. */
  status = false
  /** While the tool is shown, the text leaves it Enter, Escape, Tab and the vertical arrows. */
  capturesContentKeydown = false
  /** A tool that would lie over its reference elsewhere says no. */
  staysInWindow = true
  floatBox = document.createElement('div')
  container = document.createElement('div')
  /** Called with the user's choice. */
  cb: (...choice: Choice) => void = () => {}
  private _showing: AbortController | null = null
  private _resizeObserver: ResizeObserver | null = null
  private _passingTimer: ReturnType<typeof setTimeout> | undefined
  private _changeTimer: ReturnType<typeof setTimeout> | undefined

  constructor(
    public vorna: Vorna,
    public name: string,
    options: Partial<IFloatOptions> = {},
  ) {
    this.options = { placement: 'bottom-start', offsetOptions: 10, ...options }
    this.floatBox.classList.add('vn-float-wrapper')
    this.container.classList.add(name, 'vn-float-container')
    this.floatBox.append(this.container)
    // A press would take the focus, and with it the caret, out of the text. Fields of the tool are meant to have it.
    this.floatBox.addEventListener('mousedown', (event) => {
      const isField = event.target instanceof Element && event.target.closest('input, textarea, select')
      if (!isField) event.preventDefault()
    })
    // No tool hears of a click inside another one.
    this.floatBox.addEventListener('click', (event) => {
      event.stopPropagation()
      event.preventDefault()
    })
  }

  /** Review tools say yes: what the others change cannot be recorded as a suggestion. */
  get availableWhileSuggesting(): boolean {
    return false
  }

  show(reference: FloatReference, cb: (...choice: Choice) => void = () => {}) {
    if (this.vorna.suggestInitials && !this.availableWhileSuggesting) return
    clearTimeout(this._changeTimer)
    this._showing?.abort()
    this._enterPage()
    this.floatBox.inert = false
    this.cb = cb
    const boundary = findScrollContainer(this.vorna.domNode)
    this._showing = new AbortController()
    const { signal } = this._showing
    whenLeft(this.vorna, signal, () => this.hide())
    const stop = autoUpdate(reference, this.floatBox, async () => {
      const { placement, offsetOptions } = this.options
      const middleware = [
        offset(offsetOptions),
        this.staysInWindow && flip({ boundary }),
        this.staysInWindow && shift(EDGE),
        // Where a list has no room for its full height, it scrolls.
        size({
          ...EDGE,
          apply: ({ availableHeight }) => {
            this.floatBox.style.setProperty('--float-room', `${Math.max(Math.floor(availableHeight), MIN_HEIGHT)}px`)
          },
        }),
      ]
      const { x, y } = await computePosition(reference, this.floatBox, { placement, middleware })
      if (!signal.aborted) Object.assign(this.floatBox.style, { left: `${x}px`, top: `${y}px`, opacity: '1' })
    })
    signal.addEventListener('abort', stop)
    this.status = true
    this._report(true)
  }

  /** Shows or hides it in a moment, unless something else is asked for until then. */
  protected later(change: () => void, delay = 0) {
    clearTimeout(this._changeTimer)
    this._changeTimer = setTimeout(change, delay)
  }

  /** For a tool that the pointer calls: it stays while the pointer is on it, and no longer. */
  protected stayUnderPointer() {
    this.container.addEventListener('mouseover', () => clearTimeout(this._changeTimer))
    this.container.addEventListener('mouseleave', () => this.hide())
  }

  /** For a tool that lies over the text, when the mouse has just called it. */
  protected letMouseThrough() {
    clearTimeout(this._passingTimer)
    this.floatBox.classList.add('vn-passed')
    this._passingTimer = setTimeout(() => this._holdMouse(), PASSING_TIME)
  }

  private _holdMouse() {
    clearTimeout(this._passingTimer)
    this.floatBox.classList.remove('vn-passed')
  }

  /** The box takes the container's size, one frame later: never while sizes are being observed. */
  private _enterPage() {
    if (this._resizeObserver) return
    document.body.append(this.floatBox)
    this._resizeObserver = new ResizeObserver(() => {
      requestAnimationFrame(() => {
        // To the fraction: a box that is rounded down makes the words in it scroll.
        const { width, height } = this.container.getBoundingClientRect()
        const zoom = this.container.currentCSSZoom
        Object.assign(this.floatBox.style, { width: `${width / zoom}px`, height: `${height / zoom}px` })
      })
    })
    this._resizeObserver.observe(this.container)
  }

  /** For a tool that belongs to what stands at its place now, and would lie over what is written next. */
  protected hideOnEditingKey({ key, ctrlKey, metaKey }: KeyboardEvent) {
    if (!ctrlKey && !metaKey && !NON_EDITING_KEYS.includes(key)) this.hide()
  }

  hide() {
    if (!this.status) return
    this.status = false
    this._showing?.abort()
    this._showing = null
    this._holdMouse()
    Object.assign(this.floatBox.style, { left: '-9999px', top: '-9999px', opacity: '0' })
    // Tab must not lead to what nobody sees.
    this.floatBox.inert = true
    this.cb = () => {}
    this._report(false)
  }

  private _report(isShown: boolean) {
    const event = BUTTON_GROUP.includes(this.name) ? 'vorna-float-button' : 'vorna-float'
    this.vorna.eventCenter.emit(event, this, isShown)
  }

  destroy() {
    clearTimeout(this._passingTimer)
    clearTimeout(this._changeTimer)
    this._resizeObserver?.disconnect()
    this._showing?.abort()
    this.floatBox.remove()
  }
}
