/*
 * Puts a handle at the left and right edge of a clicked picture and changes its width by dragging.
 * An event supplies the picture, and the handles follow its position until they are hidden. During
 * a drag only the width attribute of the shown element changes; the document is written once, on
 * drop, and a cancelled drag restores the attribute.
 */
import { autoUpdate } from '@floating-ui/dom'
import { Format } from '../block/base/format'
import { h } from '../inlineRenderer/elements'
import { isInPlace } from '../selection/imageSelection'
import type { ISelectedImage } from '../selection/types'
import type { IUiPluginInstance } from '../types'
import { isElement } from '../utils'
import type { Vorna } from '../vorna'
import { whenLeft } from './baseFloat'
import { HoldDrag, type IDrag } from './holdDrag'
import type { IFloatTool } from './ui'

const VERTICAL_BAR = ['left', 'right'] as const
type Side = (typeof VERTICAL_BAR)[number]
/** Half of a handle's width, and its height. */
const CIRCLE_RADIO = 5
const BAR_HEIGHT = 50
const MIN_WIDTH = 50

/** Handles at both edges of the picture that was clicked, to make it wider or narrower. */
export class ImageResizeBar implements IFloatTool, IUiPluginInstance {
  static pluginName = 'transformer'

  private _container = h('div', ['vn-transformer'], [])
  private _reference: Element | null = null
  private _image: ISelectedImage | null = null
  /**
   * Set while the handles are shown, and so also the flag that hide() checks; aborting it stops
   * the tracking of the picture's position.
   */
  private _showing: AbortController | null = null
  private _drag: HoldDrag

  constructor(private vorna: Vorna) {
    // With a hold of 0 the drag begins right after the press, not after the usual delay.
    this._drag = new HoldDrag(vorna, this._container, (press) => this._startResizing(press), 0)
    vorna.eventCenter.subscribe('vorna-transformer', (event) => {
      this._reference = event.reference instanceof Element ? event.reference : null
      if (event.reference === null) return this.hide()
      this._image = { ...event.imageInfo, block: event.block }
      this._render()
    })
  }

  private _render() {
    const { _reference: reference, vorna } = this
    if (!reference?.isConnected || vorna.suggestInitials) return
    // Ends the tracking of the picture before, so that no two trackers move the same handles.
    this.hide()
    this._container.replaceChildren(
      ...VERTICAL_BAR.map((side) => h('div', ['bar', side], [], { 'data-position': side })),
    )
    document.body.append(this._container)
    this._showing = new AbortController()
    const { signal } = this._showing
    whenLeft(vorna, signal, () => {
      // A drag takes the pointer off the picture all the time, which must not close the handles
      // under it.
      if (!this._drag.isPressed) this.hide()
    })
    signal.addEventListener(
      'abort',
      autoUpdate(reference, this._container, () => this._update()),
    )
    vorna.eventCenter.emit('vorna-float', this, true)
  }

  private _update() {
    if (!this._reference) return
    const { left, right, top, height } = this._reference.getBoundingClientRect()
    const zoom = this._container.currentCSSZoom
    for (const bar of this._container.querySelectorAll<HTMLElement>('.bar')) {
      // Screen coordinates are divided by the zoom, as the style is scaled by it again. With a
      // left edge at 200 and a zoom of 2 the handle gets 200 / 2 - 5 = 95px.
      bar.style.left = `${(bar.dataset.position === 'left' ? left : right) / zoom - CIRCLE_RADIO}px`
      bar.style.top = `${(top + height / 2) / zoom - BAR_HEIGHT / 2}px`
    }
  }

  private _startResizing({ target }: MouseEvent): IDrag | null {
    const { _reference: reference, _image: image } = this
    const picture = reference?.querySelector('img')
    const side = isElement(target) ? target.closest<HTMLElement>('.bar')?.dataset.position : undefined
    // Null tells HoldDrag to give up, so a press beside the handles or without a picture starts
    // nothing.
    if (!reference || !picture || !image || !side) return null
    this.vorna.eventCenter.emit('vorna-image-toolbar', { reference: null })

    // Null means that there was no width attribute, and cancelling then removes it instead of
    // writing one.
    const before = picture.getAttribute('width')
    // Stays null until the mouse moves, so a press without movement writes nothing on drop.
    let width: number | null = null
    return {
      move: ({ clientX }) => {
        width = widthTo(clientX, side as Side, reference)
        picture.setAttribute('width', String(width))
        this._update()
      },
      drop: () => {
        if (width !== null) this._write(image, width)
      },
      cancel: () => {
        if (before === null) picture.removeAttribute('width')
        else picture.setAttribute('width', before)
      },
    }
  }

  private _write(image: ISelectedImage, width: number) {
    const { block, ...imageInfo } = image
    this.hide()
    // The text may have changed since the picture was clicked; its stored range is used only if
    // the picture still stands there.
    if (!(block instanceof Format) || !isInPlace(image)) return
    this.vorna.editor.history.asOneStep(() => block.updateImage(imageInfo, 'width', String(width)))
    // The click that ends the drag would take the selection from the picture again.
    const swallow = (event: Event) => event.stopPropagation()
    window.addEventListener('click', swallow, { capture: true, once: true })
    // When no click follows the release, the listener goes away here and cannot swallow a later
    // one.
    setTimeout(() => window.removeEventListener('click', swallow, true))
  }

  /** Undo, or whatever else a key does, leaves another picture than the one that was clicked. */
  keydownHandler(): boolean {
    this.hide()
    return false
  }

  hide() {
    if (!this._showing) return
    this._showing.abort()
    this._showing = null
    this._container.remove()
    this.vorna.eventCenter.emit('vorna-float', this, false)
  }

  destroy() {
    this._showing?.abort()
    this._container.remove()
  }
}

/** From the edge that stays to the pointer. */
function widthTo(pointer: number, side: Side, picture: Element): number {
  const { left, right } = picture.getBoundingClientRect()
  // Dragging the left handle keeps the right edge: with that at 500 and the pointer at 380 the
  // width is 120, or 60 at a zoom of 2. A pointer at 480 would give 20 at a zoom of 1, which is
  // raised to 50.
  const width = (side === 'left' ? right - pointer : pointer - left) / picture.currentCSSZoom
  return Math.floor(Math.max(MIN_WIDTH, width))
}
