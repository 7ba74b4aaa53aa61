import type { Content } from '../block/base/content'
import { isFormat, isImage, syntaxOf, tokensAround } from '../block/base/formatText'
import { getBlock } from '../block/base/treeNode'
import { CLASS_NAMES } from '../config'
import { getImageSrc } from '../inlineRenderer/imageSource'
import { getImageInfo } from '../inlineRenderer/images'
import { findLinkWrapper, isModifierClick } from '../inlineRenderer/linkInfo'
import { type IFloatReference, type IImageInfo, type IInlineToken, type IRange, SelectionType } from '../types'
import { isHTMLElement } from '../utils'
import type { Vorna } from '../vorna'
import type { Selection } from '.'
import { findContentDOM } from './dom'
import type { ISelectedImage } from './types'

/** Where a key leaves the image. */
const SIDES: Readonly<Record<string, 'start' | 'end'>> = {
  ArrowLeft: 'start',
  ArrowUp: 'start',
  Home: 'start',
  PageUp: 'start',
  ArrowRight: 'end',
  ArrowDown: 'end',
  End: 'end',
  PageDown: 'end',
  Escape: 'end',
}

/** The inline image that the user has selected, and the mouse and the keys around inline images. */
export class ImageSelection {
  #selected: ISelectedImage | null = null

  constructor(
    public vorna: Vorna,
    private _selection: Selection,
  ) {}

  attach() {
    const { eventCenter, domNode } = this.vorna
    eventCenter.attachDOMEvent(domNode, 'click', (event) => this._clickHandler(event))
    let clicked: ISelectedImage | null = null
    const note = () => {
      clicked = this.#selected
    }
    eventCenter.attachDOMEvent(window, 'click', note, true)
    // Menus that lie over the page are no part of it: what is chosen there is meant for the picture. What the click
    // itself has selected, as on something that was found, stays.
    eventCenter.attachDOMEvent(document, 'click', ({ target }) => {
      const isSame = this.#selected === clicked
      if (isSame && target instanceof Node && document.body.contains(target)) this._clickBeside()
    })
  }

  get selected(): ISelectedImage | null {
    return this.#selected
  }
  /** Shows at once; what is drawn later asks for itself. */
  set selected(image) {
    const { VN_INLINE_IMAGE_SELECTED } = CLASS_NAMES
    if (this.#selected)
      this.vorna.domNode.querySelector(`.${VN_INLINE_IMAGE_SELECTED}`)?.classList.remove(VN_INLINE_IMAGE_SELECTED)
    this.#selected = image
    // Not by its id: the same picture can begin another paragraph too.
    if (image) findImageWrapper(image.block, image.token.range.start)?.classList.add(VN_INLINE_IMAGE_SELECTED)
  }

  clear() {
    this.selected = null
  }

  /** Beside the text a click makes no caret, and the browser's own would stand at the start of the document. */
  private _clickBeside() {
    const { selected, _selection } = this
    this.clear()
    if (!selected || _selection.anchor || !isInPlace(selected)) return
    const { block, token } = selected
    const { end } = besideImage(block, token)
    if (this.vorna.hasFocus()) block.setCursor(end, end, true)
    else _selection.keepPlace(block, end)
  }

  private _clickHandler(event: MouseEvent) {
    const { target } = event
    if (!isHTMLElement(target)) return
    this.clear()
    const image = target.closest<HTMLElement>(`.${CLASS_NAMES.VN_INLINE_IMAGE}`)
    if (image) this._clickImage(event, target, image)
  }

  private _clickImage(event: MouseEvent, target: HTMLElement, image: HTMLElement) {
    event.preventDefault()
    event.stopPropagation()
    // Those of another place, which hear nothing of this click.
    this.vorna.hideAllFloatTools()
    const { eventCenter } = this.vorna
    const imageInfo = getImageInfo(image)
    const block = getBlock(findContentDOM(image))
    if (!block?.isContent()) return

    if (target.closest('.vn-image-icon-close')) {
      if (!this._isRefused()) deleteImage(block, imageInfo)
      return
    }
    if (target instanceof HTMLImageElement) {
      if (isModifierClick(event) && !findLinkWrapper(image)) {
        const data = this._sourceOf(imageInfo, target)
        if (data) eventCenter.emit('format-click', { event, formatType: 'image', data })
      }
      this._selection.selectImage({ ...imageInfo, block })
      showImageTools(this.vorna)
      return
    }
    const { classList } = image
    if (classList.contains(CLASS_NAMES.VN_EMPTY_IMAGE) || classList.contains(CLASS_NAMES.VN_IMAGE_FAIL)) {
      const reference = referenceAt(image.getBoundingClientRect(), image)
      eventCenter.emit('vorna-image-selector', { block, reference, imageInfo })
    }
  }

  /** True when the key goes on in the text: the caret stands beside the image then. */
  keydownHandler(event: KeyboardEvent): boolean {
    const { selected } = this
    if (!selected) return true
    const { key, ctrlKey, altKey, metaKey } = event
    const hasModifier = ctrlKey || altKey || metaKey
    const side = SIDES[key]
    if (key === ' ') {
      event.preventDefault()
      const picture = document.getElementById(selected.imageId)?.querySelector('img')
      const data = this._sourceOf(selected, picture)
      if (data) this.vorna.eventCenter.emit('preview-image', { data })
    } else if (['Backspace', 'Delete', 'Enter'].includes(key)) {
      event.preventDefault()
      if (!this._isRefused()) this.deleteSelected()
    } else if (side && isInPlace(selected)) {
      const offset = besideImage(selected.block, selected.token)[side]
      this._selection.activate(SelectionType.TEXT)
      selected.block.setCursor(offset, offset, true)
      // That was the step itself. All others begin there.
      if (hasModifier || !/^(?:Arrow|Escape)/.test(key)) return true
      event.preventDefault()
    } else if (key.length === 1 && !hasModifier) {
      // What is typed goes on behind the picture, and not to nobody.
      this._selection.leaveImage()
    }
    return false
  }

  /** A removed image cannot be recorded as a suggestion. */
  private _isRefused(): boolean {
    if (!this.vorna.suggestInitials) return false
    this.vorna.eventCenter.emit('suggest-blocked', 'structure')
    return true
  }

  /** Removes the image from its text, where the caret goes. */
  deleteSelected() {
    const { selected } = this
    if (!selected) return
    const { block, ...imageInfo } = selected
    if (isInPlace(selected)) deleteImage(block, imageInfo)
    this._selection.activate(SelectionType.TEXT)
  }

  /** Where the host finds the picture: the document's source, or what the page shows. */
  private _sourceOf({ token }: IImageInfo, picture: HTMLImageElement | null | undefined): string {
    const source = 'src' in token ? token.src : (token.attrs.src ?? '')
    return getImageSrc(source).src || picture?.getAttribute('src') || ''
  }
}

/** Undo and redo change texts under a selected image. */
export function isInPlace({ block, token }: ISelectedImage): boolean {
  return block.outMostBlock !== null && block.text.slice(token.range.start, token.range.end) === token.raw
}

/** Where one writes beside a picture: at the edge of a link, as behind linked words, that is outside of it. */
export function besideImage(block: Content, { range: { start, end } }: IInlineToken): IRange {
  const tokens = isFormat(block) ? tokensAround(block.inlineRenderer.tokensOf(block), start, end) : []
  const link = tokens.find(({ type }) => type === 'link' || type === 'reference_link')
  const [opening, closing] = link ? syntaxOf(link) : []
  return {
    start: link && opening?.end === start ? link.range.start : start,
    end: link && closing?.start === end ? link.range.end : end,
  }
}

/** Whose source holds this part of the text. */
export function imageAround(block: Content, start: number, end: number): IInlineToken | undefined {
  const tokens = isFormat(block) ? tokensAround(block.inlineRenderer.tokensOf(block), start, end) : []
  return tokens.find((token) => isImage(token) && token.range.start <= start && end <= token.range.end)
}

function deleteImage(block: Content, imageInfo: IImageInfo) {
  if (isFormat(block)) block.deleteImage(imageInfo)
}

/**
 * Opens the toolbar and the resize handles on a loaded image that was just selected. By then its text has been drawn
 * without the syntax that the caret had shown, and the click that asks for them has closed all other tools.
 */
export function showImageTools({ eventCenter, editor }: Vorna) {
  requestAnimationFrame(() => {
    const { image } = editor.selection
    const wrapper = image && findImageWrapper(image.block, image.token.range.start)
    const shown = wrapper?.querySelector(`.${CLASS_NAMES.VN_IMAGE_CONTAINER}`)
    if (!image || !shown) return
    const { block, ...imageInfo } = image
    eventCenter.emit('vorna-image-toolbar', { block, reference: shown, imageInfo })
    eventCenter.emit('vorna-transformer', { block, reference: shown, imageInfo })
  })
}

/** The last one when none begins there. */
export function findImageWrapper({ domNode }: Content, offset: number): HTMLElement | null {
  const wrappers = [...domNode.querySelectorAll<HTMLElement>(`.${CLASS_NAMES.VN_INLINE_IMAGE}`)]
  return wrappers.find((wrapper) => getImageInfo(wrapper).token.range.start === offset) ?? wrappers.at(-1) ?? null
}

/** Rectangle and size as they are now. */
function referenceAt(rect: DOMRect, { offsetWidth, offsetHeight }: HTMLElement): IFloatReference {
  return { getBoundingClientRect: () => rect, width: offsetWidth, height: offsetHeight }
}
