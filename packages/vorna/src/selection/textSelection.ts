import type { Content } from '../block/base/content'
import { SelectionCaretType, SelectionDirection, SelectionType } from '../types'
import type { Vorna } from '../vorna'
import type { Selection } from '.'
import { getCursorCoords } from './dom'
import { placeIn, wholeEnds } from './enterText'
import { isBefore, isSamePlace, legalPosition, readEndpoint } from './pagePlaces'
import { buildSelectionAffiliation, endpointBlockInfo, formatsAround } from './surroundings'
import type { ISelection, ISelectionEndpoint, ITextPlace } from './types'

/**
 * The caret and the text range. What the page shows and what was committed last are two things: between two
 * commits the page's selection moves freely (typing, arrows, a drag in progress).
 */
export class TextSelection {
  /** With the paths that they had then. */
  anchor: ISelectionEndpoint | null = null
  focus: ISelectionEndpoint | null = null

  constructor(
    public vorna: Vorna,
    private _selection: Selection,
  ) {}

  get isSelectionInSameBlock(): boolean {
    return this.anchor !== null && this.anchor.block === this.focus?.block
  }

  /** The live selection. Null while the page has none, or has an end outside every content. */
  getSelection(): ISelection | null {
    const selection = document.getSelection()
    if (!selection?.anchorNode || !selection.focusNode) return null
    const anchor = readEndpoint({ node: selection.anchorNode, offset: selection.anchorOffset })
    if (!anchor) return null
    const focus = selection.isCollapsed
      ? anchor
      : readEndpoint({ node: selection.focusNode, offset: selection.focusOffset })
    if (!focus) return null

    const isSelectionInSameBlock = anchor.block === focus.block
    const isCollapsed = isSamePlace(anchor, focus)
    return {
      anchor,
      focus,
      isCollapsed,
      isSelectionInSameBlock,
      direction: directionOf(anchor, focus),
      type: caretType(isCollapsed),
    }
  }

  setSelection(anchor: ITextPlace, focus: ITextPlace) {
    const { editor } = this.vorna
    const { activeContentBlock: active } = editor
    // Commands act on the active content: one that the selection has left must not get them.
    if (active !== anchor.block && active !== focus.block) editor.activeContentBlock = null
    this._keep(...(anchor.block === focus.block ? ([anchor, focus] as const) : wholeEnds(anchor, focus)))
    this._updateSelection()
    this.tellPlace()
  }

  /** For when the text gets the focus again; until then nothing is shown there. */
  keepPlace(block: Content, offset: number) {
    this._keep({ block, offset }, { block, offset })
  }

  private _keep(anchor: ITextPlace, focus: ITextPlace) {
    this.anchor = { block: anchor.block, offset: anchor.offset, path: anchor.block.path }
    this.focus = { block: focus.block, offset: focus.offset, path: focus.block.path }
  }

  collapse() {
    this.anchor = null
    this.focus = null
    this._updateSelection()
    this.tellPlace()
  }

  selectAllContent() {
    const first = this.vorna.editor.scrollPage?.firstContentInDescendant()
    const last = this.vorna.editor.scrollPage?.lastContentInDescendant()
    if (!first || !last) return
    this.setSelection(placeIn(first, false), placeIn(last, true))
    const { activeElement } = document
    if (activeElement instanceof HTMLElement && activeElement.classList.contains('vn-content')) activeElement.blur()
  }

  /** Brings the page's selection in line with the stored one. */
  private _updateSelection() {
    const selection = document.getSelection()
    if (!selection) return
    const { anchor, focus } = this
    if (!anchor || !focus) {
      selection.removeAllRanges()
      return
    }

    // Both groups first: showing one can empty another.
    const { scrollPage } = this.vorna.editor
    scrollPage?.reveal(anchor.block)
    if (focus.block !== anchor.block) scrollPage?.reveal(focus.block)
    const from = legalPosition(anchor)
    const to = isSamePlace(anchor, focus) ? from : legalPosition(focus)

    // Setting what is set already would end a composition and forget which line a caret at a wrap stands on.
    const isSame =
      selection.anchorNode === from.node &&
      selection.anchorOffset === from.offset &&
      selection.focusNode === to.node &&
      selection.focusOffset === to.offset
    if (isSame) return
    // Over thousands of lines that it has just got, the browser would lay the page out again and again.
    this.vorna.domNode.getBoundingClientRect()
    selection.setBaseAndExtent(from.node, from.offset, to.node, to.offset)
  }

  tellPlace() {
    const { anchor, focus, isSelectionInSameBlock } = this
    const isCollapsed = anchor !== null && focus !== null && isSamePlace(anchor, focus)
    const direction = !anchor || !focus || isCollapsed ? SelectionDirection.NONE : directionOf(anchor, focus)
    const [anchorBlock, focusBlock] = [anchor?.block ?? null, focus?.block ?? null]
    this.vorna.eventCenter.emit('selection-change', {
      anchor: anchor && { offset: anchor.offset },
      anchorBlock,
      anchorPath: anchor?.path ?? [],
      focus: focus && { offset: focus.offset },
      focusBlock,
      focusPath: focus?.path ?? [],
      isCollapsed,
      isSelectionInSameBlock,
      direction,
      type: anchor ? caretType(isCollapsed) : SelectionCaretType.NONE,
      kind: SelectionType.TEXT,
      selectedImage: this._selection.image,
      cursorCoords: getCursorCoords(direction === SelectionDirection.FORWARD),
      formats: isSelectionInSameBlock && anchorBlock ? formatsAround(anchorBlock) : [],
      affiliation: buildSelectionAffiliation(anchorBlock, focusBlock),
      anchorBlockInfo: endpointBlockInfo(anchorBlock),
      focusBlockInfo: endpointBlockInfo(focusBlock),
    })
  }
}

const directionOf = (anchor: ITextPlace, focus: ITextPlace) =>
  isBefore(anchor, focus) ? SelectionDirection.FORWARD : SelectionDirection.BACKWARD

const caretType = (isCollapsed: boolean) => (isCollapsed ? SelectionCaretType.CARET : SelectionCaretType.RANGE)
