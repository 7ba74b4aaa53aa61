import {
  AlignCenterVertical,
  AlignEndVertical,
  AlignStartVertical,
  type IconNode,
  Pencil,
  TextWrap,
  Trash,
} from 'lucide'
import { Format } from '../block/base/format'
import toolbar from '../data/image-toolbar.json'
import { isInPlace } from '../selection/imageSelection'
import type { IFloatReference, ISelectedImage } from '../types'
import type { Vorna } from '../vorna'
import { BaseBar, type IBarButton } from './baseBar'
import type { FloatReference, IFloatOptions } from './baseFloat'

const ICONS: Readonly<Record<string, IconNode>> = {
  edit: Pencil,
  inline: TextWrap,
  left: AlignStartVertical,
  center: AlignCenterVertical,
  right: AlignEndVertical,
  delete: Trash,
}
const LAYOUTS = ['inline', 'left', 'center', 'right']

const DEFAULT_OPTIONS: IFloatOptions = {
  placement: 'top',
  offsetOptions: { mainAxis: 10, crossAxis: 0, alignmentAxis: 0 },
}

/** The bar over a picture that was clicked. */
export class ImageToolBar extends BaseBar {
  static pluginName = 'imageToolbar'

  private _reference: FloatReference | null = null
  private _image: ISelectedImage | null = null

  constructor(vorna: Vorna, options: Partial<IFloatOptions> = {}) {
    super(vorna, 'vn-image-toolbar', { ...DEFAULT_OPTIONS, ...options })
    this.listen()
  }

  override listen() {
    super.listen()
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
    const layout = attributes['data-align'] ?? 'inline'
    const buttons = toolbar.flatMap(({ type, tooltip }) => {
      const icon = ICONS[type]
      const state = LAYOUTS.includes(type) ? { isActive: type === layout } : {}
      return icon ? [{ type, icon, label: this.vorna.i18n.t(tooltip), ...state }] : []
    })
    this.draw(buttons)
  }

  /** Undo, or whatever else a key does, leaves another picture than the one that was clicked. */
  keydownHandler(event: KeyboardEvent): boolean {
    if (event.key === 'Tab') {
      this.container.querySelector<HTMLElement>('.item')?.focus()
      return true
    }
    this.hide()
    if (event.key !== 'Escape') return false
    // Whoever leaves the picture goes on in the text.
    this.vorna.editor.selection.keyOverImage(event)
    return true
  }

  override selectItem(_event: Event, { type }: IBarButton) {
    const { _image: image, _reference: reference, vorna } = this
    this.hide()
    if (!image || !reference || !(image.block instanceof Format) || !isInPlace(image)) return
    const { block, ...imageInfo } = image
    const { eventCenter } = vorna
    const { history } = vorna.editor
    if (type === 'edit') {
      eventCenter.emit('vorna-transformer', { reference: null })
      eventCenter.emit('vorna-image-selector', { block, reference: topEdgeOf(reference), imageInfo })
    } else if (type === 'delete') {
      history.asOneStep(() => block.deleteImage(imageInfo))
    } else {
      history.asOneStep(() => block.updateImage(imageInfo, 'data-align', type))
    }
  }
}

/** What is placed below it lies over the picture. */
function topEdgeOf(reference: FloatReference): IFloatReference {
  const { x, y, width } = reference.getBoundingClientRect()
  return { getBoundingClientRect: () => new DOMRect(x, y, width, 0) }
}
