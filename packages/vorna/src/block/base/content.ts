import diff, { type Diff } from 'fast-diff'
import { BRACKET_HASH } from '../../config'
import type { InlineRenderer } from '../../inlineRenderer'
import { morph } from '../../inlineRenderer/morph'
import type { Selection } from '../../selection'
import { stepLine, stepSideways } from '../../selection/caretKeys'
import { getOffsetOfParagraph, getTextContent, PREVIEW_CLASSES } from '../../selection/dom'
import { placeIn, textBeside } from '../../selection/enterText'
import { selectInPage } from '../../selection/pagePlaces'
import type { ISeen, SeenBy } from '../../selection/seenText'
import type { ISelection } from '../../selection/types'
import { diffToTextOp } from '../../state/jsonState'
import type { ICaretOffset, IHighlight, IRange, JSONPath, SuggestBlockedReason } from '../../types'
import { isElement, isInputEvent, isKeyboardEvent, isMouseEvent } from '../../utils'
import { edited, type ITextEdit, sameEnds } from '../../utils/ranges'
import type { Vorna } from '../../vorna'
import { openAbove } from '../content/insertParagraph'
import { createBlock } from '../registry'
import { type ITypedPair, pairInput } from './autoPair'
import { type IChangeOptions, spliced } from './changeText'
import type { Parent } from './parent'
import type { ITextPiece } from './textPieces'
import { type AttributeValues, TreeNode } from './treeNode'
import { extractWord } from './words'
import type { IChangedText } from './writePieces'

const ZERO_WIDTH_SPACE = '\u200b'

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
 * The editable leaf: the Markdown text of one block, and the element in which the browser types. The
 * element is only ever read while its own input is handled; everything else goes by `text`.
 */
export abstract class Content extends TreeNode {
  static override blockName = 'content'

  /** Written directly only by whoever brings the tree in line with the document state: nothing is recorded. */
  _text: string
  /** An input method is composing. */
  isComposed = false
  private _composedBeside: Text | null = null
  /** What is composed here was meant for a selection that cannot be written over. */
  refusedOver: ISelection | null = null
  /** The pairs that typing has completed. */
  private _typedPairs: readonly ITypedPair[] = []

  constructor(vorna: Vorna, text: string) {
    super(vorna)
    this._text = text
  }

  override get tagName(): string {
    return 'span'
  }
  override get classList(): readonly string[] {
    return ['vn-content', ...super.classList]
  }
  override get attributes(): AttributeValues {
    return HEARD
  }

  protected override draw(): HTMLElement {
    const element = super.draw()
    this.update()
    return element
  }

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

  /** The block becomes what its text spells now. */
  checkInlineUpdate() {}

  replaceSelected(text: string) {
    const cursor = this.getCursor()
    if (cursor) this.replace({ start: cursor.start.offset, end: cursor.end.offset }, text)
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
  /** The text with pieces in the place of a range: the one way to change it other than by typing. */
  changed(range: IRange, pieces: readonly ITextPiece[] = [], { text = this.text }: IChangeOptions = {}): IChangedText {
    return spliced(text, range, pieces.map((piece) => piece.source).join(''))
  }

  /** Where the document state keeps the text. */
  get path(): JSONPath {
    const path = this.parent?.path ?? []
    return this.blockName === 'language-input' ? [...path, 'meta', 'lang'] : [...path, 'text']
  }
  get selection(): Selection {
    return this.vorna.editor.selection
  }
  get inlineRenderer(): InlineRenderer {
    return this.vorna.editor.inlineRenderer
  }
  get hasSelection(): boolean {
    return this.getCursor() !== null
  }
  get isCollapsed(): boolean {
    return this.getCursor()?.isCollapsed ?? false
  }
  /** Selects the Markdown-marker rules of auto-pairing. */
  get autoPairType(): string {
    return this.blockName
  }
  get isContainerBlock(): boolean {
    return false
  }
  /** Whether suggest mode can record edits here as review marks. */
  get acceptsSuggestions(): boolean {
    return false
  }

  /** Whether syntax shows, or would show, at a caret. */
  checkNeedRender(_cursor?: IRenderCursor | null): boolean {
    return false
  }

  /** Commits a caret that was moved. Only syntax shows at a caret. */
  follow({ anchor, focus }: { anchor: ICaretOffset; focus: ICaretOffset }, _needRender: boolean) {
    this.setCursor(anchor.offset, focus.offset)
  }

  /** Renders the element from the text. Does nothing before the content is drawn. */
  update(_cursor?: IRenderCursor, _highlights: IHighlight[] = []) {
    if (!this.isDrawn) return
    const text = document.createElement('span')
    text.className = 'vn-syntax-text'
    text.textContent = this.text
    const content = document.createDocumentFragment()
    content.append(text)
    this.show(content)
  }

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

  // ---------------------------------------------------------------------------------------------
  // Events, as the editor core hands them to the content that holds the selection

  keydownHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    if (event.key === 'Enter' && !this.isComposed && this.leaveNote()) return event.preventDefault()
    if (this._suggestKeydown(event)) return
    if (!this.vorna.suggestInitials && this._wrapSelectionWithAutoPair(event)) return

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

  clickHandler(event: Event) {
    if (!isMouseEvent(event)) return
    requestAnimationFrame(() => {
      // An extended selection across contents is the selection's business.
      const { anchorBlock } = this.selection
      if (event.shiftKey && anchorBlock && anchorBlock !== this) return
      const cursor = this.getCursor()
      if (cursor) this.setCursor(cursor.anchor.offset, cursor.focus.offset)
    })
  }

  /** Before the page edits the element. Whoever edits the text instead prevents that. */
  beforeInputHandler(_event: InputEvent) {}

  /** The page has edited the element: the text follows. */
  inputHandler(event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (!cursor) return
    const { start, end } = cursor
    const shown = getTextContent(this.domNode, PREVIEW_CLASSES)
    const { text, needRender } = this.autoPair(event, shown, start, end, false, false, this.autoPairType)
    this.text = text
    this.setCursor(start.offset, end.offset, needRender)
  }

  /** Tells the undo history what is coming. White space begins a step, also when both keys fall into one frame. */
  markInput(inputType: string, data: string | null = null) {
    if (/\s/.test(data ?? '')) this.vorna.flush()
    this.vorna.editor.history.markInputBoundary(inputType, data)
  }

  /** The page has moved the caret: the selection follows. */
  keyupHandler(_event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (!cursor || this.selection.isAt(cursor.anchor, cursor.focus)) return
    this.setCursor(cursor.anchor.offset, cursor.focus.offset)
  }
  /** The page would lead the focus out of the text, and what is typed next would be lost. */
  tabHandler(event: Event) {
    event.preventDefault()
  }
  backspaceHandler(_event: Event) {}
  enterHandler(_event: Event) {}

  /** The page would join the next block's text without the tree knowing. */
  deleteHandler(event: Event) {
    const cursor = this.getCursor()
    if (cursor?.isCollapsed && cursor.start.offset === this.text.length) event.preventDefault()
  }

  composeHandler(event: Event) {
    this.isComposed = event.type === 'compositionstart'
    if (event.type !== 'compositionend') return
    this._removeComposedBeside()
    const { refusedOver } = this
    this.refusedOver = null
    const isText = !this.vorna.suggestInitials || this.acceptsSuggestions
    if (isText && !refusedOver) return this.inputHandler(event)
    // It could not be prevented before.
    const { offset } = this.selection.anchor ?? { offset: 0 }
    this.setCursor(offset, offset, true)
    if (refusedOver) this.selection.setSelection(refusedOver.anchor, refusedOver.focus)
    else this.vorna.eventCenter.emit('suggest-blocked', 'not-text')
  }

  /** Records what is being composed, for whoever saves the document now. The composition goes on. */
  commitComposed() {
    if (!this.isComposed || !this.isDrawn || this.vorna.suggestInitials || this.is('language-input')) return
    const text = getTextContent(this.domNode, PREVIEW_CLASSES)
    const sign = this._composedBeside
    const isThere = sign?.isConnected && sign.data.includes(ZERO_WIDTH_SPACE)
    const at = isThere ? getOffsetOfParagraph(sign, this.domNode) + sign.data.indexOf(ZERO_WIDTH_SPACE) : text.length
    this.text = text.slice(0, at) + text.slice(at + 1)
  }

  /**
   * An input method needs a text to compose into. Where the page has none, beside a picture or in an empty cell, it would
   * begin elsewhere, or the layout jumps: an invisible sign stands there until it has ended.
   */
  composeBesideSign(range: Range) {
    this._composedBeside = document.createTextNode(ZERO_WIDTH_SPACE)
    range.insertNode(this._composedBeside)
    document.getSelection()?.collapse(this._composedBeside, 1)
  }

  private _removeComposedBeside() {
    const sign = this._composedBeside
    this._composedBeside = null
    const at = sign?.data.indexOf(ZERO_WIDTH_SPACE) ?? -1
    if (at >= 0) sign?.deleteData(at, 1)
  }

  /** The page does not always tell the end of a composition. */
  endComposed() {
    this._removeComposedBeside()
    this.commitComposed()
    this.isComposed = false
  }

  /** Takes away what was only put in for text to come. */
  settle() {}

  blurHandler() {
    this.endComposed()
    this.scrollPage?.handleBlurFromContent(this)
  }
  focusHandler() {
    this.scrollPage?.handleFocusFromContent(this)
  }

  /** To the line above or below, and over the edges of the text; among its letters the arrows are the page's. */
  arrowHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    if (!stepSideways(this, event)) stepLine(this, event)
  }

  /** Up or down, to the next text. */
  leaveLines(isUp: boolean, { focus: { offset }, isCollapsed }: IContentCursor) {
    const isEnd = !isUp && !isCollapsed
    const start = placeIn(this, false)
    const target = textBeside(this, !isUp, isUp) ?? (isUp || isEnd || !this.text ? null : this.appendParagraph())
    if (target) {
      const place = this.selection.column.find(target, isUp)
      this.update()
      if (place === null) target.enterWords(isUp)
      else target.setCursor(place, place, true)
    } else if (isUp && !(isCollapsed && openAbove(this.previousContentInContext() ?? this)) && offset > start.offset) {
      this.follow({ anchor: start, focus: start }, true)
    } else if (isEnd) this.setCursor(this.text.length, this.text.length, true)
  }

  /**
   * Sideways, to the next text. Where there is none, the caret passes what is hidden at the end of this one, and a step by
   * a letter makes room for more.
   */
  leave(isForward: boolean, isByWord = false) {
    const edge = isForward ? this.text.length : 0
    const beside = textBeside(this, isForward)
    if (!beside && !this._isCaretAt(edge)) return this.setCursor(edge, edge, true)
    const target = beside ?? (isForward && !isByWord && this.text ? this.appendParagraph() : null)
    if (!target) return
    this.update()
    target.enterWords(!isForward)
  }

  protected _isCaretAt(offset: number): boolean {
    const cursor = this.getCursor()
    return cursor?.isCollapsed === true && cursor.start.offset === offset
  }

  get isRTL(): boolean {
    return this.domNode.closest('[dir]')?.getAttribute('dir') === 'rtl'
  }

  /** An empty paragraph at the end of the document. */
  appendParagraph(): Content | null {
    const { scrollPage } = this
    if (!scrollPage) return null
    const paragraph = createBlock(this.vorna, { name: 'paragraph', text: '' })
    this.vorna.editor.history.keepRedo(() => scrollPage.append(paragraph, 'user'))
    return paragraph.firstContentInDescendant()
  }

  /** The parents, nearest first, up to and including the root. */
  getAncestors(): Parent[] {
    const ancestors: Parent[] = []
    for (let node = this.parent; node; node = node.parent) ancestors.push(node)
    return ancestors
  }

  /** Where its words begin, behind a marker that is hidden until the caret is in it. */
  get wordsOffset(): number {
    return 0
  }
  /** The caret goes before the first word, or behind the last: a letter before its marker would end a heading. */
  enterWords(isAtEnd = false) {
    const { offset } = placeIn(this, isAtEnd)
    this.setCursor(offset, offset, true)
  }

  /** The block beside which floating tools stand for this content. */
  getAnchor(): Parent | null {
    return this.parent
  }

  // ---------------------------------------------------------------------------------------------
  // Pairs, tabs and words

  /**
   * Completes a typed or deleted pair. Given the text and the caret as they are after the input; may move
   * the caret records.
   */
  autoPair(
    event: Event,
    text: string,
    start: ICaretOffset,
    end: ICaretOffset,
    isInInlineMath = false,
    isInInlineCode = false,
    type = 'format',
  ): { text: string; needRender: boolean } {
    const { anchor, focus } = this.selection
    const old = this.text
    const isTyped = isInputEvent(event) && event.type === 'input' && text !== old && start.offset === end.offset
    if (!isTyped || !anchor || !focus) return { text, needRender: false }

    const from = Math.min(anchor.offset, focus.offset)
    const to = Math.max(anchor.offset, focus.offset)
    const { inputType, data } = event
    const paired = pairInput(
      { old, from, to, text, caret: start.offset, inputType, data, pairs: this.typedPairs },
      { options: this.vorna.options, isFormat: type === 'format', isLiteral: isInInlineMath || isInInlineCode },
    )
    this._typedPairs = paired.pairs
    start.offset = paired.caret
    end.offset = paired.caret
    return paired
  }

  /** Those that stand where they did, whatever was changed between them. */
  protected get typedPairs(): readonly ITypedPair[] {
    const { text } = this
    return this._typedPairs.filter(
      ({ start, end }) => BRACKET_HASH[text.charAt(start)] === text.charAt(text.length - end),
    )
  }

  /** Of the text that was this one's as another kind of block, with the caret there and here. */
  keepPairs(from: Content, caret: number, own: number) {
    this._typedPairs = from._typedPairs.map(({ start, end }) => ({ start: start + own - caret, end }))
  }

  /** Of two signs with nothing between them, of which typing has put in the second one, both. */
  withPartner(range: IRange): IRange {
    const pair = this.typedPairs.find(({ start, end }) => start + 1 === this.text.length - end)
    const isHalf = pair && range.end === range.start + 1 && (range.start === pair.start || range.end === pair.start + 2)
    return isHalf ? { start: pair.start, end: pair.start + 2 } : range
  }

  protected get tab(): string {
    return ' '.repeat(this.vorna.options.tabSize)
  }

  /** Only at a collapsed caret. */
  insertTab() {
    if (this.isCollapsed) this.replaceSelected(this.tab)
  }

  /** False when neither the selected text nor the word at the caret is exactly the expected one. */
  replaceCurrentWordInlineUnsafe(word: string, replacement: string): boolean {
    const cursor = this.getCursor()
    if (!cursor) return false
    const { start, end } = cursor
    const letters = this.seenBetween(start.offset, end.offset).flatMap((piece) =>
      Array.from({ length: piece.end - piece.start }, (_, index) => piece.start + index),
    )
    // A selected word may hold what parts others, such as an apostrophe.
    const isSelected = letters.map((offset) => this.text.charAt(offset)).join('') === word
    if (isSelected && word !== replacement && letters.length < end.offset - start.offset)
      return this._replaceLetters(letters, word, replacement)
    const found = isSelected ? { left: start.offset, right: end.offset, word } : extractWord(this.text, start.offset)
    if (!found || found.word !== word) return false

    const { left, right } = found
    if (word === replacement) {
      this.setCursor(right, right)
      return true
    }
    if (this.vorna.suggestInitials) return this.suggestReplace(left, right, replacement)
    this.replace({ start: left, end: right }, replacement)
    return true
  }

  /** Of a word that is partly bold only the wrong letters change, and each new one looks like that before it. */
  private _replaceLetters(letters: readonly number[], word: string, replacement: string): boolean {
    const same = sameEnds(word.split(''), replacement.split(''))
    const insert = replacement.slice(same.start, replacement.length - same.end)
    const wrong = letters.slice(same.start, letters.length - same.end)
    const [first = 0] = letters
    const start = wrong[0] ?? (letters[same.start - 1] ?? first - 1) + 1
    if (this.vorna.suggestInitials) return this.suggestLetters(wrong, start, insert)

    const behind = this.text.length - (letters.at(-1) ?? 0) - 1
    const text = this.text.split('')
    const replaced = wrong.slice(0, insert.length)
    replaced.forEach((offset, index) => {
      text[offset] = insert.charAt(index)
    })
    text.splice((replaced.at(-1) ?? start - 1) + 1, 0, insert.slice(replaced.length))
    this.text = text.join('')
    const [surplus] = wrong.slice(insert.length)
    const rest = surplus === undefined ? null : this.changed({ start: surplus, end: (wrong.at(-1) ?? surplus) + 1 })
    if (rest) this.text = rest.text
    const caret = Math.max(rest?.start ?? 0, this.text.length - behind)
    this.setCursor(caret, caret, true)
    return true
  }

  /** Typing an opening character over a selection puts the selection between the pair. */
  private _wrapSelectionWithAutoPair(event: KeyboardEvent): boolean {
    if (this.isComposed || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return false
    const { key } = event
    const partner = key === '`' ? key : key.length === 1 ? BRACKET_HASH[key] : undefined
    if (partner === undefined) return false

    const { autoPairQuote, autoPairBracket, autoPairMarkdownSyntax } = this.vorna.options
    const isWanted =
      key === '"' || key === "'"
        ? autoPairQuote
        : '{[('.includes(key)
          ? autoPairBracket
          : autoPairMarkdownSyntax && this.autoPairType === 'format'
    const cursor = isWanted ? this.getCursor() : null
    if (!cursor || cursor.isCollapsed) return false

    event.preventDefault()
    event.stopPropagation()
    this.vorna.editor.history.markInputBoundary('insertText', key)
    const { start, end } = cursor
    const range = { start: start.offset, end: end.offset }
    const wrapped = spliced(this.text, range, key + this.text.slice(range.start, range.end) + partner)
    this.write(wrapped.text, wrapped.start + 1, wrapped.end - 1)
    this.checkInlineUpdate()
    return true
  }

  // ---------------------------------------------------------------------------------------------
  // Suggest mode

  /** Records a replacement as suggest mode would; false when it cannot. */
  suggestReplace(_from: number, _to: number, _insert: string): boolean {
    this.vorna.eventCenter.emit('suggest-blocked', 'not-text')
    return false
  }

  /** Puts others in the place of single letters. */
  suggestLetters(_wrong: readonly number[], start: number, insert: string): boolean {
    return this.suggestReplace(start, start, insert)
  }

  /** The note of a comment is written: the caret goes on behind it. False when it is in none. */
  protected leaveNote(): boolean {
    return false
  }

  /** Whether a writer with the caret there has the whole text before it. */
  protected endsAt(offset: number): boolean {
    return offset === this.text.length
  }

  refuseSuggestion(event: Event, reason: SuggestBlockedReason) {
    event.preventDefault()
    event.stopPropagation()
    this.vorna.eventCenter.emit('suggest-blocked', reason)
  }

  /** True for the keys that go no further in suggest mode: refused, or left to the page and its input event. */
  private _suggestKeydown(event: KeyboardEvent): boolean {
    if (!this.vorna.suggestInitials || this.isComposed) return false
    if (!['Enter', 'Backspace', 'Delete', 'Tab'].includes(event.key)) return false

    const cursor = this.getCursor()
    const isCollapsed = cursor?.start.offset === cursor?.end.offset
    const offset = cursor?.start.offset ?? 0
    const isAtEnd = isCollapsed && offset === this.text.length
    switch (event.key) {
      case 'Enter':
        if (!event.shiftKey && this.acceptsSuggestions && isCollapsed && this.endsAt(offset)) {
          if (!isAtEnd) this.setCursor(this.text.length, this.text.length, true)
          return false
        }
        this.refuseSuggestion(event, 'split-paragraph')
        return true
      case 'Backspace':
        if (isCollapsed && offset === 0) this.refuseSuggestion(event, 'join-paragraph')
        return true
      case 'Delete':
        if (isAtEnd) this.refuseSuggestion(event, 'join-paragraph')
        return true
      default:
        this.refuseSuggestion(event, 'structure')
        return true
    }
  }
}
