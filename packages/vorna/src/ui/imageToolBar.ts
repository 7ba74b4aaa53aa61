/*
 * Offers editing, alignment and removal for a clicked picture. The event that opens the bar stores
 * the picture and its reference, from which the buttons are drawn and the chosen action is carried
 * out. Alignment and removal change the block as one undo step each, while editing is passed on by
 * event to the panel for the source.
 */
import { AlignCenterVertical, AlignEndVertical, AlignStartVertical, Pencil, TextWrap, Trash } from 'lucide'
import { Format } from '../block/base/format'
import { isInPlace } from '../selection/imageSelection'
import type { ISelectedImage } from '../selection/types'
import type { IFloatReference } from '../types'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'
import type { FloatReference } from './baseFloat'

const BUTTONS: readonly IBarButton[] = [
  { type: 'edit', icon: Pencil, label: 'Edit Image' },
  { type: 'inline', icon: TextWrap, label: 'Inline Image', isActive: false },
  { type: 'left', icon: AlignStartVertical, label: 'Align Left', isActive: false },
  { type: 'center', icon: AlignCenterVertical, label: 'Align Center', isActive: false },
  { type: 'right', icon: AlignEndVertical, label: 'Align Right', isActive: false },
  { type: 'delete', icon: Trash, label: 'Remove Image' },
]

/** The bar over a picture that was clicked. */
export class ImageToolBar extends BaseBar {
  static pluginName = 'imageToolbar'

  private _reference: FloatReference | null = null
  private _image: ISelectedImage | null = null

  constructor(vorna: Vorna) {
    super(vorna, 'vn-image-toolbar', { placement: 'top', offsetOptions: 10 })
    this.vorna.eventCenter.subscribe('vorna-image-toolbar', (event) => {
      this._reference = event.reference
      if (event.reference === null) return this.hide()
      this._image = { ...event.imageInfo, block: event.block }
      this.show(event.reference)
      this.render()
    })
  }

  render() {
    const attributes: Record<string, string | undefined> = this._image?.token.attrs ?? {}
    // A picture without the attribute counts as inline, so that button is then the active one.
    const layout = attributes['data-align'] ?? 'inline'
    // The active button is a copy, since the list is shared by all drawings and must keep its
    // inactive state.
    this.draw(BUTTONS.map((button) => (button.type === layout ? { ...button, isActive: true } : button)))
  }

  /** Undo, or whatever else a key does, leaves another picture than the one that was clicked. */
  keydownHandler(event: KeyboardEvent): boolean {
    // Tab moves the focus into the bar and is used up; every other key closes it.
    if (event.key === 'Tab') {
      this.container.querySelector<HTMLElement>('.item')?.focus()
      return true
    }
    this.hide()
    // Other keys are reported as not handled, so that they still have their effect in the text.
    if (event.key !== 'Escape') return false
    // Whoever leaves the picture goes on in the text.
    this.vorna.editor.selection.keyOverImage(event)
    return true
  }

  override selectItem(_event: Event, { type }: IBarButton) {
    const { _image: image, _reference: reference, vorna } = this
    this.hide()
    // The bar can outlast the state it was opened for: nothing is done unless the picture still
    // stands where it was recorded.
    if (!image || !reference || !(image.block instanceof Format) || !isInPlace(image)) return
    const { block, ...imageInfo } = image
    const { eventCenter } = vorna
    const { history } = vorna.editor
    if (type === 'edit') {
      // The resize handles are closed first, as the panel is about to lie over the picture.
      eventCenter.emit('vorna-transformer', { reference: null })
      eventCenter.emit('vorna-image-selector', { block, reference: topEdgeOf(reference), imageInfo })
    } else if (type === 'delete') {
      history.asOneStep(() => block.deleteImage(imageInfo))
    } else {
      // The remaining types, inline, left, center and right, are themselves the values written to
      // the attribute.
      history.asOneStep(() => block.updateImage(imageInfo, 'data-align', type))
    }
  }
}

/** What is placed below it lies over the picture. */
function topEdgeOf(reference: FloatReference): IFloatReference {
  const { x, y, width } = reference.getBoundingClientRect()
  // With no height, the bottom edge equals the top one: a picture at y 120 and 200 high gives a
  // bottom of 120 instead of 320. The position is measured once and does not follow later
  // scrolling.
  return { getBoundingClientRect: () => new DOMRect(x, y, width, 0) }
}
