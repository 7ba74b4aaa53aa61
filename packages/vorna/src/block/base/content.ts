import diff, { type Diff } from 'fast-diff'
import type { InlineRenderer } from '../../inlineRenderer'
import { morph } from '../../inlineRenderer/morph'
import type { Selection } from '../../selection'
import { stepLine, stepSideways } from '../../selection/caretKeys'
import { placeIn } from '../../selection/enterText'
import { selectInPage } from '../../selection/pagePlaces'
import type { ISeen, SeenBy } from '../../selection/seenText'
import type { ISelection } from '../../selection/types'
import { diffToTextOp } from '../../state/jsonState'
import type { ICaretOffset, IHighlight, IRange, JSONPath } from '../../types'
import { isElement, isKeyboardEvent, isMouseEvent } from '../../utils'
import { edited, type ITextEdit } from '../../utils/ranges'
import type { Vorna } from '../../vorna'
import { type IChangeOptions, spliced } from './changeText'
import { Composing } from './composing'
import type { Parent } from './parent'
import { suggestKeydown } from './suggesting'
import type { ITextPiece } from './textPieces'
import { type AttributeValues, TreeNode } from './treeNode'
import { TypedPairs } from './typedPairs'
import type { IChangedText } from './writePieces'

export interface ICaretEnds {
  anchor: ICaretOffset
  focus: ICaretOffset
}

/** The caret of one content: both ends lie in it. */
export interface IContentCursor extends ISelection {
  /** The smaller and the larger offset. */
  start: ICaretOffset
  end: ICaretOffset
}

/** The caret that a rendering shows the syntax for: an anchor and a focus, or a start and an end. */
export interface IRenderCursor {
  anchor?: ICaretOffset | null
  focus?: ICaretOffset | null
  block?: Content
  start?: ICaretOffset
  end?: ICaretOffset
}

/**
 * A screen reader is told of an empty line only when its element says something for it, be it what holds anyway. Whoever
 * made it editable by itself would make it a field of its own: of a caret that comes back to where it was in a field,
 * screen readers hear nothing.
 */
const HEARD: AttributeValues = { 'aria-busy': false }

/**
 * The editable leaf: the text of one block, and the element in which the browser types. The element is only ever read
 * while its own input is handled; everything else goes by `text`. `Format` is one of Markdown.
 */
export abstract class Content extends TreeNode {
  static override blockName = 'content'

  /** Written directly only by whoever brings the tree in line with the document state: nothing is recorded. */
  _text: string
  /** Few texts are ever written in. */
  #composing: Composing | null = null
  #pairs: TypedPairs | null = null

  constructor(vorna: Vorna, text: string) {
    super(vorna)
    this._text = text
  }

  /** Selects the Markdown-marker rules of auto-pairing. */
  get autoPairType(): string {
    return this.blockName
  }

  /** Whether suggest mode can record edits here as review marks. */
  get acceptsSuggestions(): boolean {
    return false
  }

  get isContainerBlock(): boolean {
    return false
  }
  get inlineRenderer(): InlineRenderer {
    return this.vorna.editor.inlineRenderer
  }
  get selection(): Selection {
    return this.vorna.editor.selection
  }

  /** The parents, nearest first, up to and including the root. */
  getAncestors(): Parent[] {
    const ancestors: Parent[] = []
    for (let node = this.parent; node; node = node.parent) ancestors.push(node)
    return ancestors
  }

  /** The block beside which floating tools stand for this content. */
  getAnchor(): Parent | null {
    return this.parent
  }

  // ---------------------------------------------------------------------------------------------
  // The text

  get text(): string {
    return this._text
  }
  /** Records the change. Does not render: an `update` or a `setCursor` follows. */
  set text(value: string) {
    const old = this._text
    // Half a character cannot be saved, and edits behind it would miss their place.
    const text = value.toWellFormed()
    if (old === text) return
    this._text = text
    this.jsonState.editOperation(this.path, diffToTextOp(diff(old, text)), { before: old, after: text })
  }

  /** The same for edits that are known, in their order: looking for them takes its time in a whole book. */
  edit(edits: readonly ITextEdit[]) {
    const { text: old } = this
    const text = edited(old, edits)
    const pieces = edits.flatMap(({ start, end, text: put = '' }, index): Diff[] => [
      [0, old.slice(edits[index - 1]?.end, start)],
      [-1, old.slice(start, end)],
      [1, put],
    ])
    if (!pieces.every(([, piece]) => piece.isWellFormed())) {
      this.text = text
      return
    }
    this._text = text
    const changes = pieces.filter(([, piece]) => piece !== '')
    this.jsonState.editOperation(this.path, diffToTextOp(changes))
  }

  /** Where the document state keeps the text. */
  get path(): JSONPath {
    const path = this.parent?.path ?? []
    return this.blockName === 'language-input' ? [...path, 'meta', 'lang'] : [...path, 'text']
  }

  /** Puts a changed text in the place of the old one, with the caret or a selection in it. */
  write(text: string, start: number, end = start) {
    this.text = text
    this.setCursor(start, end, true)
  }

  /** Puts a text in the place of a part, as if it had been written there, with the caret behind it. */
  replace(range: IRange, text: string) {
    const changed = this.changed(range, this.read(text), { isWritten: true })
    this.write(changed.text, changed.end)
    this.checkInlineUpdate()
  }

  replaceSelected(text: string) {
    const cursor = this.getCursor()
    if (cursor) this.replace({ start: cursor.start.offset, end: cursor.end.offset }, text)
  }

  /** The block becomes what its text spells now. */
  checkInlineUpdate() {}

  /** The text with pieces in the place of a range: the one way to change it other than by typing. */
  changed(range: IRange, pieces: readonly ITextPiece[] = [], { text = this.text }: IChangeOptions = {}): IChangedText {
    return spliced(text, range, pieces.map((piece) => piece.source).join(''))
  }

  /** What a text shows, to be put into this one. */
  read(text: string): readonly ITextPiece[] {
    return text ? [{ source: text, seen: text, formats: [] }] : []
  }

  /** What is seen between two places. */
  textBetween(start: number, end: number): string {
    return this.text.slice(start, end)
  }

  /** The same for the clipboard: of a bold word a letter is just a letter. */
  copyBetween(start: number, end: number): string {
    return this.text.slice(start, end)
  }

  /** What people read between two places; a source that holds the caret is open, and read as it stands. */
  seenBetween(start: number, end: number, _caret?: number, _by?: SeenBy): ISeen[] {
    return start < end ? [{ start, end, text: this.text.slice(start, end) }] : []
  }

  /** Where its words begin, behind a marker that is hidden until the caret is in it. */
  get wordsOffset(): number {
    return 0
  }

  // ---------------------------------------------------------------------------------------------
  // Its element

  override get tagName(): string {
    return 'span'
  }
  override get classList(): readonly string[] {
    return ['vn-content', ...super.classList]
  }
  override get attributes(): AttributeValues {
    return HEARD
  }
  get isRTL(): boolean {
    return this.domNode.closest('[dir]')?.getAttribute('dir') === 'rtl'
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    this.update()
    return element
  }

  /** Renders the element from the text. Does nothing before the content is drawn. */
  abstract update(cursor?: IRenderCursor, highlights?: IHighlight[]): void

  /** Renders the same text again, since something that it names has changed. The caret stays, and so does the reader. */
  refresh() {
    if (this.isComposed || !this.isDrawn) return
    const cursor = this.getCursor()
    const { anchor = null, focus = null } = cursor ?? {}
    this.update({ anchor, focus, block: this })
    // It may have stood in an element that has gone.
    if (cursor) selectInPage(cursor.anchor, cursor.focus)
  }

  /** Brings the element in line with a rendering of the text. */
  show(content: DocumentFragment) {
    const { domNode, parent, text } = this
    morph(domNode, this.endOpen(content))
    // Of words that speak for themselves nobody would hear the column or the level.
    const isPart = parent?.is('table.cell') || parent?.parent?.is('list-item')
    if (isPart && text) domNode.removeAttribute('aria-busy')
    else domNode.setAttribute('aria-busy', 'false')
  }

  /** Completes a rendering that ends with the text. */
  endOpen(content: DocumentFragment): DocumentFragment {
    // A line feed at the end opens no line of its own, and nothing can be typed behind an image that ends the
    // text, unless a break follows.
    const { lastChild } = content
    const endsWithImage = isElement(lastChild) && lastChild.classList.contains('vn-inline-image')
    const isOpen = this.text.endsWith('\n') || endsWithImage
    if (isOpen) content.append(document.createElement('br'))
    return content
  }

  // ---------------------------------------------------------------------------------------------
  // The caret

  getCursor(): IContentCursor | null {
    const selection = this.selection.getSelection()
    if (!selection || selection.anchor.block !== this || selection.focus.block !== this) return null
    const { anchor, focus } = selection
    const [start, end] = anchor.offset <= focus.offset ? [anchor, focus] : [focus, anchor]
    return { ...selection, start: { offset: start.offset }, end: { offset: end.offset } }
  }

  /** With `needUpdate` the text is rendered for the new caret first. */
  setCursor(begin: number, end: number, needUpdate = false) {
    const { path } = this
    const anchor = { offset: begin, block: this, path }
    const focus = { offset: end, block: this, path }
    // A far block has no element yet, and the one it gets would not know of the caret.
    this.scrollPage?.reveal(this)
    if (needUpdate) this.update({ anchor, focus, block: this })
    this.vorna.editor.activeContentBlock = this
    this.selection.setSelection(anchor, focus)
  }

  isCaretAt(offset: number): boolean {
    const cursor = this.getCursor()
    return cursor?.isCollapsed === true && cursor.start.offset === offset
  }

  /** The caret goes before the first word, or behind the last: a letter before its marker would end a heading. */
  enterWords(isAtEnd = false) {
    const { offset } = placeIn(this, isAtEnd)
    this.setCursor(offset, offset, true)
  }

  /** Commits a caret that was moved. Only syntax shows at a caret. */
  follow({ anchor, focus }: ICaretEnds, _needRender?: boolean) {
    this.setCursor(anchor.offset, focus.offset)
  }

  /** Whether syntax shows, or would show, at a caret. */
  checkNeedRender(_cursor?: IRenderCursor | null): boolean {
    return false
  }

  // ---------------------------------------------------------------------------------------------
  // Keys and clicks, as the editor core hands them to the content that holds the selection

  keydownHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    if (suggestKeydown(this, event)) return
    if (!this.vorna.suggestInitials && !this.isComposed && this.pairs.wrap(event)) return

    switch (event.key) {
      case 'Backspace':
        return this.backspaceHandler(event)
      case 'Delete':
        return this.deleteHandler(event)
    }
    // These belong to the input method while it composes.
    if (this.isComposed) return
    switch (event.key) {
      case 'Enter':
        return this.enterHandler(event)
      case 'ArrowUp':
      case 'ArrowDown':
      case 'ArrowLeft':
      case 'ArrowRight':
        return this.arrowHandler(event)
      case 'Tab':
        return this.tabHandler(event)
    }
  }

  backspaceHandler(_event: Event) {}
  enterHandler(_event: Event) {}

  /** The page would join the next block's text without the tree knowing. */
  deleteHandler(event: Event) {
    const cursor = this.getCursor()
    if (cursor?.isCollapsed && cursor.start.offset === this.text.length) event.preventDefault()
  }

  /** To the line above or below, and over the edges of the text; among its letters the arrows are the page's. */
  arrowHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    if (!stepSideways(this, event)) stepLine(this, event)
  }

  /** The page would lead the focus out of the text, and what is typed next would be lost. */
  tabHandler(event: Event) {
    event.preventDefault()
  }

  protected get tab(): string {
    return ' '.repeat(this.vorna.options.tabSize)
  }

  /** Only at a collapsed caret. */
  insertTab() {
    if (this.getCursor()?.isCollapsed) this.replaceSelected(this.tab)
  }

  /** The page has moved the caret: the selection follows. */
  keyupHandler(_event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (cursor && !this.selection.isAt(cursor.anchor, cursor.focus)) this.follow(cursor)
  }

  clickHandler(event: Event) {
    if (!isMouseEvent(event)) return
    this.selection.mouse.afterClick(() => {
      // An extended selection across contents is the selection's business.
      const { anchorBlock } = this.selection
      if (event.shiftKey && anchorBlock && anchorBlock !== this) return
      const live = this.getCursor()
      if (!live) return
      const { anchor, focus } = this.selection.mouse.meantEnds(live.anchor, live.focus)
      const [start, end] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
      // Nobody marks a hidden marker by itself.
      const isSeen = this.seenBetween(start, end, this.selection.focus?.offset, 'arrows').length > 0
      const cursor = { anchor: isSeen ? anchor : focus, focus }
      this.follow(cursor, this.checkNeedRender(cursor) || (anchorBlock === this && this.checkNeedRender()))
      if (start === end) this.selection.column.standAtClick(this, end, event.clientY)
    })
  }

  // ---------------------------------------------------------------------------------------------
  // What is typed

  /** Before the page edits the element. Whoever edits the text instead prevents that. */
  beforeInputHandler(_event: InputEvent) {}

  /** The page has edited the element: the text follows. */
  abstract inputHandler(event: Event): void

  /** Tells the undo history what is coming. White space begins a step, also when both keys fall into one frame. */
  markInput(inputType: string, data: string | null = null) {
    if (/\s/.test(data ?? '')) this.vorna.flush()
    this.vorna.editor.history.markInputBoundary(inputType, data)
  }

  get pairs(): TypedPairs {
    this.#pairs ??= new TypedPairs(this)
    return this.#pairs
  }
  get composing(): Composing {
    this.#composing ??= new Composing(this)
    return this.#composing
  }

  /** An input method is composing. */
  get isComposed(): boolean {
    return this.#composing?.isOn ?? false
  }

  composeHandler(event: Event) {
    this.composing.follow(event)
  }

  /** Records a replacement as suggest mode would; false when it cannot. */
  suggestReplace(_from: number, _to: number, _insert: string): boolean {
    this.vorna.eventCenter.emit('suggest-blocked', 'not-text')
    return false
  }

  focusHandler() {
    this.scrollPage?.handleFocusFromContent(this)
  }

  blurHandler() {
    this.composing.end()
    this.scrollPage?.handleBlurFromContent(this)
  }

  /** Takes away what was only put in for text to come. */
  settle() {}
}
