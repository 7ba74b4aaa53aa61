import type { Content } from '../block/base/content'
import { getImageInfo } from '../inlineRenderer/images'
import { type IHistorySelection, type JSONPath, SelectionCaretType, SelectionDirection, SelectionType } from '../types'
import type { Vorna } from '../vorna'
import { CaretColumn } from './caretColumn'
import { getCursorCoords, getCursorYOffset, getSelectionStart } from './dom'
import { besideImage, findImageWrapper, ImageSelection, imageAround } from './imageSelection'
import { MouseSelection } from './mouse'
import { isSamePlace } from './pagePlaces'
import { attachRepeatedClicks } from './repeatedClicks'
import { TableRectSelection } from './tableRectSelection'
import { TextSelection } from './textSelection'
import { tintSelectedPreviews } from './tintedPreviews'
import type { ISelectedImage, ISelection, ISelectionEndpoint, ITextPlace } from './types'

/** What is selected: text, an inline image, or a rectangle of table cells. */
export class Selection {
  static getCursorYOffset = getCursorYOffset
  static getCursorCoords = getCursorCoords
  static getSelectionStart = getSelectionStart

  readonly column: CaretColumn
  readonly mouse: MouseSelection
  private _text: TextSelection
  private _image: ImageSelection
  private _table: TableRectSelection

  constructor(public vorna: Vorna) {
    this.column = new CaretColumn(vorna)
    // The order in which their listeners run.
    this._text = new TextSelection(vorna, this)
    this.mouse = new MouseSelection(vorna, this)
    this._image = new ImageSelection(vorna, this)
    this._image.attach()
    this._table = TableRectSelection.create(vorna)
    attachRepeatedClicks(vorna)
    tintSelectedPreviews(vorna)
    const { eventCenter, domNode } = vorna
    eventCenter.attachDOMEvent(document, 'mousemove', ({ buttons }) => {
      if (buttons === 0 && domNode.contains(document.activeElement)) this.holdsOther()
    })
  }

  /** An image outranks a rectangle of cells, and both outrank text. */
  get type(): SelectionType {
    if (this._image.selected) return SelectionType.IMAGE
    return this._table.hasSelection ? SelectionType.TABLE : SelectionType.TEXT
  }
  get current(): TextSelection | ImageSelection | TableRectSelection {
    if (this._image.selected) return this._image
    return this._table.hasSelection ? this._table : this._text
  }
  /** An undo, a search or the host has put a caret into some text since the image or the cells were selected. */
  get isLeftForText(): boolean {
    return this._image.selected ? this.anchor !== null : this._table.isLeftForText
  }
  /**
   * While an image or cells are selected there is no caret, but the browser makes one at the start of the document
   * with the next key or movement of the mouse.
   */
  holdsOther(): boolean {
    if (this.type === SelectionType.TEXT) return false
    if (this.isLeftForText) {
      this.activate(SelectionType.TEXT)
      return false
    }
    document.getSelection()?.removeAllRanges()
    return true
  }
  get image(): ISelectedImage | null {
    return this._image.selected
  }
  get table(): TableRectSelection {
    return this._table
  }

  // The text selection as it was last committed; `getSelection` asks the page.
  get anchor(): ISelectionEndpoint | null {
    return this._text.anchor
  }
  get focus(): ISelectionEndpoint | null {
    return this._text.focus
  }
  get anchorBlock(): Content | null {
    return this._text.anchor?.block ?? null
  }
  get anchorPath(): JSONPath {
    return this._text.anchor?.path ?? []
  }
  get focusBlock(): Content | null {
    return this._text.focus?.block ?? null
  }
  get focusPath(): JSONPath {
    return this._text.focus?.path ?? []
  }
  get isSelectionInSameBlock(): boolean {
    return this._text.isSelectionInSameBlock
  }

  getSelection(): ISelection | null {
    return this._text.getSelection()
  }

  /**
   * What an undo step brings back. An image or cells have no caret, whatever the browser makes of that, but what is
   * done to them happens there.
   */
  getPlace(): IHistorySelection | null {
    const { image } = this
    const block = image ? image.block : this._table.cells[0]?.firstChild
    if (!block?.outMostBlock || this.isLeftForText) return this.getSelection()
    const caret = { offset: image?.token.range.start ?? 0, path: block.path }
    return {
      anchor: caret,
      focus: caret,
      isCollapsed: true,
      isSelectionInSameBlock: true,
      direction: SelectionDirection.BACKWARD,
      type: SelectionCaretType.CARET,
    }
  }

  /** Commits what the page has selected, unless that is known. */
  follow(anchor: ITextPlace, focus: ITextPlace) {
    if (!this.isAt(anchor, focus)) this._text.setSelection(anchor, focus)
  }

  /** Whether that was committed last. */
  isAt(anchor: ITextPlace, focus: ITextPlace): boolean {
    return isSamePlace(anchor, this.anchor) && isSamePlace(focus, this.focus)
  }

  /** Ends no image or cell selection: those end by their own listeners, or through `activate`. */
  setSelection(anchor: ITextPlace, focus: ITextPlace) {
    this._text.setSelection(anchor, focus)
  }

  /** For when the text gets the focus again. */
  keepPlace(block: Content, offset: number) {
    this._text.keepPlace(block, offset)
  }
  /** To those who show what stands there. */
  tellPlace() {
    this._text.tellPlace()
  }

  selectImage(image: ISelectedImage) {
    this._image.selected = image
    this.vorna.editor.activeContentBlock = null
    this.activate(SelectionType.IMAGE)
  }

  activate(kind: SelectionType) {
    if (kind !== SelectionType.TEXT) this._text.collapse()
    if (kind !== SelectionType.TABLE) this._table.clear()
    if (kind !== SelectionType.IMAGE) this._image.clear()
    if (kind !== SelectionType.TEXT) this.vorna.eventCenter.emit('selection-change', { kind })
  }

  clear() {
    this._text.collapse()
    this._table.clear()
    this._image.clear()
  }

  keyOverImage(event: KeyboardEvent): boolean {
    return this._image.keydownHandler(event)
  }

  /** The caret goes to where the image was. */
  deleteImage() {
    this._image.deleteSelected()
  }

  /** Without a caret, the text's place is from then on behind the image. */
  clearImage() {
    const { image } = this
    if (image && !this.anchor) this._text.keepPlace(image.block, besideImage(image.block, image.token).end)
    this._image.clear()
  }

  /** For what needs a caret, which goes behind the image. */
  leaveImage() {
    if (!this.image) return
    this.clearImage()
    this.vorna.focus()
  }

  /** What was found in the source of an image is shown by the image. */
  showFoundImage() {
    const { anchorBlock: block, anchor, focus, isSelectionInSameBlock } = this
    if (!block || !anchor || !focus || !isSelectionInSameBlock || anchor.offset === focus.offset) return
    const image = imageAround(block, Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset))
    if (!image) return
    // Its source gives way to the picture.
    block.setCursor(image.range.end, image.range.end, true)
    const wrapper = findImageWrapper(block, image.range.start)
    if (wrapper) this.selectImage({ ...getImageInfo(wrapper), block })
  }

  /** Each call selects more: the content or the cell, then the table, then the document. */
  selectAll() {
    const table = this._table
    if (table.hasSelection) {
      if (!table.isWholeTableSelected) return table.selectWholeTable()
      table.clear()
      return this._text.selectAllContent()
    }

    // With an image selected there is none, whatever the browser makes of that.
    const live = this.holdsOther() ? null : this.getSelection()
    const block = live ? live.anchor.block : this.anchorBlock
    const anchor = live ? live.anchor : this.anchor
    const focus = live ? live.focus : this.focus
    const isInOneContent = live ? live.isSelectionInSameBlock : this.isSelectionInSameBlock
    // A stored selection can lie in a document that was replaced.
    if (block?.outMostBlock && anchor && focus && isInOneContent) {
      const cell = block.blockName === 'table.cell.content' ? block.closestBlock('table.cell') : null
      if (cell) return table.selectSingleCell(cell)
      const { length } = block.text
      if (Math.abs(anchor.offset - focus.offset) < length) {
        return this.setSelection({ offset: 0, block }, { offset: length, block })
      }
    }
    this._text.selectAllContent()
  }
}
