import { CLASS_NAMES } from '../../config'
import { shownToken } from '../../inlineRenderer/shownToken'
import { LongTexts } from '../../offscreen/longTexts'
import { isAuthorTag, isCriticComment } from '../../review/marks'
import { Reviewed } from '../../review/reviewed'
import { editRegion, type IEditRegion, suggestEdit } from '../../review/suggest'
import { goToLineEdge } from '../../selection/caretKeys'
import { getTextContent, PREVIEW_CLASSES } from '../../selection/dom'
import { revealCaret } from '../../selection/revealCaret'
import { type ISeen, type SeenBy, seenIn } from '../../selection/seenText'
import type {
  ICaretOffset,
  IHighlight,
  IImageInfo,
  IImageSource,
  IInlineToken,
  IRange,
  SuggestBlockedReason,
} from '../../types'
import { deleteImage, replaceImage, setEmoji, unlink, updateImage } from '../../ui/inlineEdits'
import { offerEmoji, offerFootnote, offerFormats, offerImageSource } from '../../ui/offers'
import { isElement, isInputEvent, isKeyboardEvent, isMouseEvent } from '../../utils'
import { sameEnds } from '../../utils/ranges'
import { aimDeletion, withEmptiedMark } from './aimDeletion'
import { closesAt, partnersAt } from './autoPair'
import { closeOpenedLine, deleteForward, insertLineBreak, openEmptiedLine, splitParagraph } from './breakText'
import { changeText, copyOf, cutsFormat, type IChangeOptions, isEmptyAnchor, partOf, spliced } from './changeText'
import { Content, type IContentCursor, type IRenderCursor } from './content'
import {
  closingOf,
  formatsInRange,
  type IFormatsInRange,
  isImage,
  syntaxOf,
  tokensAround,
  touching,
} from './formatText'
import { type IReadText, type ITextPiece, piecesOf } from './textPieces'
import { haveFormat, type IToggled, toggleFormat } from './toggleFormat'
import { convertToParagraph, convertTypedText } from './typedBlocks'
import { emptied, TypedFormats } from './typedFormats'
import {
  cutsThing,
  goOnAtEdge,
  type ICaretInText,
  type ITyped,
  type ITypedAtEdge,
  roomFor,
  typedAtEdge,
  typedOver,
  withTyped,
} from './typedText'
import type { IChangedText } from './writePieces'

export type { IFormatsInRange }

type Caret = Pick<IRenderCursor, 'anchor' | 'focus' | 'start' | 'end'>

/** The editable leaf of a block whose text is inline Markdown. */
export abstract class Format extends Content {
  static override blockName = 'format'

  /** ">" alone makes a quote; the space that most people type behind it belongs to the marker. */
  ignoresNextSpace = false
  /** The column that Tab has brought the caret to in a line that Enter has just made; null in others. */
  continuedAt: number | null = null
  /** Shift+Enter has made room for it between two lines of a paragraph. */
  isOpenedLine = false
  /** The line break that Enter has put it in the place of: Backspace brings it back. */
  partedBreak = ''
  /** Those that the caret stands in. */
  private _typedFormats: TypedFormats | null = null
  /** The text as a typed character was given its partner in it, until something else changes it. */
  private _pairedText: string | null = null
  /** The text as a typed marker has left it. */
  private _markedText: string | null = null
  private _toggled: IToggled | null = null
  /** What was typed last at the edge of emphasis. */
  private _atEdge: ITypedAtEdge | null = null
  /** The same, while a key goes on with it. */
  private _typedOn: ITyped | null = null

  override get autoPairType(): string {
    return 'format'
  }
  override get acceptsSuggestions(): boolean {
    return true
  }

  /** What is struck, what closes formats and review marks, and who signed them, is none of the writer's words. */
  protected override endsAt(offset: number): boolean {
    const tokens = tokensAround(this.inlineRenderer.tokensOf(this), offset, this.text.length)
    const isStruck = (token: IInlineToken) => token.type === 'critic' && token.kind === 'deletion'
    const closing = tokens.map((token) => (isStruck(token) ? token.range : closingOf(token)))
    const end = closing
      .toSorted((a, b) => a.start - b.start)
      .reduce((reached, range) => (range.start <= reached ? Math.max(reached, range.end) : reached), offset)
    return end === this.text.length
  }

  override update(cursor?: IRenderCursor, highlights: IHighlight[] = []) {
    this.inlineRenderer.patch(this, cursor, highlights)
  }

  // ---------------------------------------------------------------------------------------------
  // Syntax shows at the caret

  /** The first token of a type that holds the offset inside it, not at its edge. */
  _checkCursorInTokenType(text: string, offset: number, type: IInlineToken['type']): IInlineToken | undefined {
    const tokens = tokensAround(this.inlineRenderer.tokensOf(this, text), offset)
    return tokens.find((token) => token.type === type && token.range.start < offset && offset < token.range.end)
  }

  /** Whether a text has other constructs than before. */
  _checkNotSameToken(old: string, text: string): boolean {
    const typesOf = (text: string) => this.inlineRenderer.tokensOf(this, text).map(({ type }) => type)
    const before = typesOf(old)
    const now = typesOf(text)
    const { start, end } = sameEnds(before, now)
    const differing = (types: readonly string[]) =>
      types
        .slice(start, types.length - end)
        .sort()
        .join()
    return differing(before) !== differing(now)
  }

  /** At the last one that was set by default. */
  override checkNeedRender(cursor: Caret | null = this.selection): boolean {
    const start = cursor?.start ?? cursor?.anchor
    const end = cursor?.end ?? cursor?.focus
    if (!start || !end) return false
    const tokens = this.inlineRenderer.tokensOf(this)
    return [start, end].some(({ offset }) =>
      touching(tokens, offset - 1, offset + 1).some(
        ({ type, raw }) => type !== 'text' && type !== 'soft_line_break' && !/^ +\n$/.test(raw),
      ),
    )
  }

  override blurHandler() {
    super.blurHandler()
    this.ignoresNextSpace = false
    this.continuedAt = null
    this.isOpenedLine = false
    if (this.text) this.partedBreak = ''
    if (!this._dropTypedFormats() && this.checkNeedRender()) this.update()
  }

  private _dropTypedFormats(): boolean {
    const gone = this._abandonTypedFormats()
    if (!gone) return false
    // Whoever comes back from a dialog goes on at the same place.
    if (this.selection.anchorBlock === this) this.selection.keepPlace(this, gone.start)
    this.update()
    return true
  }

  override settle() {
    // An address that waits for other words is not to be lost when the text is saved meanwhile.
    if (!this._typedFormats?.hasAddress) this.dropEmptyFormats()
  }

  /** Whether a command or a deletion has left some at the caret for words that are to come. */
  get hasEmptyFormats(): boolean {
    return this._typedFormats?.isEmpty(this.text) ?? false
  }

  dropEmptyFormats() {
    // What is composed is there already, though the text does not hold it yet.
    if (this.isComposed || !this.hasEmptyFormats) return
    const cursor = this.getCursor()
    if (cursor) this.follow(cursor, true)
    else this._dropTypedFormats()
  }

  // ---------------------------------------------------------------------------------------------
  // Typing: the page edits the element, and the text follows

  override inputHandler(event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (cursor) this._followInput(event, cursor)
  }

  private _followInput(event: Event, { start, end }: Pick<IContentCursor, 'start' | 'end'>) {
    const inputType = isInputEvent(event) ? event.inputType : ''
    const data = 'data' in event && typeof event.data === 'string' ? event.data : null
    // The page's own history knows nothing of the document's.
    if (inputType === 'historyUndo' || inputType === 'historyRedo')
      return this.setCursor(start.offset, end.offset, true)

    const isMarkerSpace = this.ignoresNextSpace && data === ' ' && start.offset === 1
    this.ignoresNextSpace = false
    if (isMarkerSpace) return this.setCursor(0, 0, true)

    const { text, needRender } = this._readInput(event, start, end, inputType)
    const hasNewSyntax = this._checkNotSameToken(this.text, text)
    this.markInput(inputType, data)
    // Undo that stopped between empty markers would lose the undone words as soon as those go.
    if (this.hasEmptyFormats) this.vorna.editor.history.continueStep()
    const growth = text.length - this.text.length
    this.text = text
    this._markedText = /^[*_~]$/.test(data ?? '') ? text : null
    this._pairedText = data?.length === 1 && growth === 2 ? text : null
    // An emoji and what was composed are several characters, and the first stands beside syntax.
    const typed = { offset: start.offset - Math.max((data?.length ?? 0) - 1, 0) }
    const isRendered =
      needRender || hasNewSyntax || LongTexts.isLong(this) || this.checkNeedRender({ start: typed, end })
    this.setCursor(start.offset, end.offset, isRendered)

    if (inputType !== 'insertFromPaste' && inputType !== 'deleteByCut') offerEmoji(this, start.offset)
    this.checkInlineUpdate()
  }

  override beforeInputHandler(event: InputEvent) {
    const { inputType, data } = event
    const cursor = this.getCursor()
    if (!cursor || event.defaultPrevented) return
    if (!cursor.isCollapsed) return this._editSelected(event, cursor)
    if (inputType !== 'insertText' || !data) return
    if (this._goOn('', data) || (data.trim() && this._makeRoom(data))) {
      event.preventDefault()
      return this._type(data, this.getCursor()?.start.offset ?? 0)
    }
    // Beside an image the page types where it likes, such as behind one that begins a line.
    const { offset } = cursor.start
    if (!tokensAround(this.inlineRenderer.tokensOf(this), offset).some(isImage)) return
    event.preventDefault()
    this._type(data, offset)
  }

  /** What the page would do for a letter. The caret is only set behind it when the text has followed. */
  private _type(data: string, offset: number) {
    const range = document.getSelection()?.getRangeAt(0)
    if (!range) return
    const { startContainer, startOffset } = range
    if (startContainer instanceof Text) startContainer.insertData(startOffset, data)
    else range.insertNode(document.createTextNode(data))
    const end = offset + data.length
    const typed = new InputEvent('input', { inputType: 'insertText', data })
    this._followInput(typed, { start: { offset: end }, end: { offset: end } })
    revealCaret(this.vorna.domNode)
  }

  /** The text as the page has left it: with its pairs completed, or with a review mark. May move the caret records. */
  private _readInput(event: Event, start: ICaretOffset, end: ICaretOffset, inputType: string) {
    const text = getTextContent(this.domNode, PREVIEW_CLASSES)
    const typedOn = this._typedOn
    this._typedOn = null
    if (this.vorna.suggestInitials) {
      const suggested = this._suggest(editRegion(this.text, text, start.offset), inputType)
      start.offset = suggested.caret
      end.offset = suggested.caret
      return { text: suggested.text, needRender: true }
    }
    const spaced =
      event instanceof InputEvent && event.data === ' ' && this._typedFormats?.typeSpace({ text, offset: start.offset })
    if (spaced) return { text: spaced.text, needRender: true }
    const source = this.source()
    const { at, removed, inserted } = editRegion(this.text, text, start.offset)
    const range = { start: at, end: at + removed.length }
    if (cutsThing(source, range, inserted)) {
      const typed = typedOver(source, range, inserted)
      start.offset = typed.inner.end
      end.offset = typed.inner.end
      return { text: typed.text, needRender: true }
    }
    const isIn = (type: IInlineToken['type']) => this._checkCursorInTokenType(text, start.offset, type) !== undefined
    const paired = this.autoPair(event, text, start, end, isIn('inline_math'), isIn('inline_code'))
    const input =
      typedOn && typedOn.typed.length > removed.length
        ? { ...typedOn, typed: typedOn.typed.slice(0, typedOn.typed.length - removed.length) + inserted }
        : { text: this.text, range, typed: inserted }
    const atEdge = paired.text === text && typedAtEdge(input, source.read, this._markedText === this.text)
    if (!atEdge) return paired
    this._atEdge = atEdge
    start.offset = atEdge.written.offset
    end.offset = atEdge.written.offset
    return { text: atEdge.written.text, needRender: true }
  }

  /** What goes on with a letter, or what is typed next, behind the last one at the edge of emphasis. */
  private _goneOn(next?: string): ITyped | null {
    const cursor = this._atEdge && !this.vorna.suggestInitials ? this.getCursor() : null
    return this._atEdge && cursor?.isCollapsed
      ? goOnAtEdge(this._atEdge, { text: this.text, offset: cursor.end.offset }, this.source().read, next)
      : null
  }

  /** Bold words go on behind the blank that has ended them, or lose it again. */
  private _goOn(key = '', next?: string): boolean {
    const goneOn = this._goneOn(next)
    if (!goneOn) return false
    const { text, offset } = withTyped(goneOn)
    const deleted = key === 'Backspace' ? text.charAt(offset - 1) : key === 'Delete' ? text.charAt(offset) : ''
    if (/[*_~<>]/.test(deleted)) return false
    this._typedOn = goneOn
    this.write(text, offset)
    return true
  }

  override keydownHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    const isDeletion = event.key === 'Backspace' || event.key === 'Delete'
    // An input method begins where the caret is.
    const isByWord = event.ctrlKey || event.altKey || event.metaKey
    if (/^(?:Process|Dead)$/.test(event.key) || (isDeletion && !isByWord)) this._goOn(event.key)
    if (isDeletion && !this.isComposed && aimDeletion(this, event)) return
    super.keydownHandler(event)
    if (!event.defaultPrevented && !this.isComposed) goToLineEdge(this, event)
  }

  /** A table cell holds text alone. */
  override checkInlineUpdate() {
    if (this.isOpenedLine && /^.*\S/.test(this.text)) return closeOpenedLine(this)
    if (openEmptiedLine(this)) return
    // "**" and its partners are no break: words are to come between them.
    const isBegun = this._pairedText === this.text && /(?:^|\n)([*_])\1+$/.test(this.text)
    if (this.blockName !== 'table.cell.content' && !isBegun) convertTypedText(this)
  }

  /** Unless forced, a setext heading stays: its marker is not in its text. */
  convertToParagraph(force = false) {
    const cursor = this.getCursor()
    const place = { content: this, start: cursor?.start.offset ?? 0, end: cursor?.end.offset ?? 0 }
    const next = this.parent && convertToParagraph(place, this.parent, force)
    if (cursor && next) next.content.setCursor(next.start, next.end, true)
  }

  /** Of a command that nothing was typed after. */
  takeBackFormats(): boolean {
    const cursor = this._typedFormats ? this.getCursor() : null
    const gone = cursor && this._typedFormats?.isUntouched(cursor.end.offset) ? this._abandonTypedFormats() : null
    if (gone) this.setCursor(gone.start, gone.start, true)
    return gone !== null
  }
  override deleteHandler(event: Event) {
    deleteForward(this, event)
  }

  /** With the reader that it is shown by. */
  source(text = this.text): IReadText {
    return { text, read: (text) => this.inlineRenderer.tokensOf(this, text) }
  }

  override read(text: string): readonly ITextPiece[] {
    return piecesOf(this.source(text))
  }

  override textBetween(start: number, end: number): string {
    return partOf(this.source(), { start, end })
  }

  override copyBetween(start: number, end: number): string {
    return copyOf(this.source(), { start, end })
  }

  override seenBetween(start: number, end: number, caret?: number, by?: SeenBy): ISeen[] {
    return seenIn(this.text, this.inlineRenderer.tokensOf(this), { start, end }, caret, by)
  }

  /** Whether the page can type over it alone; else it would leave half of a format behind, or write into a hidden address. */
  isTypedOverByPage(range: IRange): boolean {
    const source = this.source()
    if (cutsFormat(source, range)) return false
    const { text, offset } = roomFor(source, range)
    return offset === range.start && text === this.text.slice(0, range.start) + this.text.slice(range.end)
  }

  override changed(range: IRange, pieces: readonly ITextPiece[] = [], options: IChangeOptions = {}): IChangedText {
    const source = this.source(options.text)
    const whole = pieces.length > 0 ? range : withEmptiedMark(source.read(source.text), range)
    return changeText(source, whole, pieces, options)
  }

  /** What a key takes that the page would not take alone. */
  deleteRange(range: IRange, isForward: boolean) {
    const { text } = this
    const inputType = isForward ? 'deleteContentForward' : 'deleteContentBackward'
    this.markInput(inputType)
    if (this.vorna.suggestInitials) {
      const removed = text.slice(range.start, range.end)
      return void this._suggestRegion({ at: range.start, removed, inserted: '', by: 'word' }, inputType)
    }
    const anchors = tokensAround(this.inlineRenderer.tokensOf(this), range.start, range.end).filter(
      (token) => isEmptyAnchor(token) && range.start <= token.range.start && token.range.end <= range.end,
    )
    this.replace(range, anchors.map(({ raw }) => raw).join(''))
  }

  /** The page would leave half of a format behind, or a picture. */
  private _editSelected(event: InputEvent, { start, end }: IContentCursor) {
    if (!event.cancelable) return
    const typed = /^insert/.test(event.inputType) ? (event.data ?? event.dataTransfer?.getData('text/plain') ?? '') : ''
    if (this.vorna.suggestInitials) {
      event.preventDefault()
      this.markInput(event.inputType, typed)
      const removed = this.text.slice(start.offset, end.offset)
      const region = { at: start.offset, removed, inserted: typed, by: 'selection' } as const
      return void this._suggestRegion(region, event.inputType)
    }
    event.preventDefault()
    const range = { start: start.offset, end: end.offset }
    if (!typed) return this.vorna.editor.history.asOneStep(() => this.replace(range, ''))
    this._type(typed, this.clearForTyping(range))
  }

  /** Takes away what is to be typed over, and puts the caret there: what is typed belongs to the same step. */
  clearForTyping(range: IRange): number {
    const { history } = this.vorna.editor
    const { text, offset } = roomFor(this.source(), range)
    history.asOneStep(() => this.write(text, offset))
    history.continueStep()
    return offset
  }

  private _noteAround(offset: number): IInlineToken | undefined {
    return tokensAround(this.inlineRenderer.tokensOf(this), offset).find(
      (mark) => isCriticComment(mark) && !isAuthorTag(mark) && mark.range.start < offset && offset < mark.range.end,
    )
  }

  protected override leaveNote(): boolean {
    const cursor = this.getCursor()
    const note = cursor?.isCollapsed ? this._noteAround(cursor.start.offset) : undefined
    if (!note) return false
    this.setCursor(note.range.end, note.range.end, true)
    return true
  }

  override enterHandler(event: Event) {
    event.preventDefault()
    this.endTypedText()
    splitParagraph(this)
  }
  shiftEnterHandler(event: Event) {
    insertLineBreak(this, event)
  }

  override clickHandler(event: Event) {
    if (!isMouseEvent(event) || !isElement(event.target)) return
    if (this._handleClickInlineRuleRender(event, event.target)) return
    const footnote = event.target.closest(`.${CLASS_NAMES.VN_INLINE_FOOTNOTE_IDENTIFIER}`)
    if (footnote) offerFootnote(this, footnote)

    this.selection.mouse.afterClick(() => {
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

  override keyupHandler(_event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (!cursor) return
    if (!this.selection.isAt(cursor.anchor, cursor.focus)) {
      this.follow(cursor, this.checkNeedRender(cursor) || this.checkNeedRender())
    } else if (!cursor.isCollapsed) {
      offerFormats(this)
    }
    if (!this._checkCursorInTokenType(this.text, cursor.anchor.offset, 'emoji')) {
      this.vorna.eventCenter.emit('vorna-emoji-picker', { emojiText: '' })
    }
  }

  /** Commits a caret that was moved from where something was typed. */
  override follow(cursor: { anchor: ICaretOffset; focus: ICaretOffset }, needRender: boolean) {
    const gone = this._abandonTypedFormats()
    const [anchor, focus] = [cursor.anchor, cursor.focus].map(({ offset }) =>
      gone && offset > gone.start ? Math.max(gone.start, offset - gone.end + gone.start) : offset,
    ) as [number, number]
    this.setCursor(anchor, focus, needRender || gone !== null)
    if (anchor !== focus) offerFormats(this)
  }

  /** A click on a typeset preview selects its source. */
  private _handleClickInlineRuleRender(event: Event, target: Element): boolean {
    const preview = target.closest<HTMLElement>(PREVIEW_CLASSES.map((name) => `.${name}`).join(','))
    if (!preview) return false
    event.preventDefault()
    event.stopPropagation()
    const isTypeset = ({ type }: IInlineToken) => type === 'inline_math' || type === 'html_tag'
    const token = shownToken(preview.previousElementSibling ?? preview, isTypeset)
    const [open, close] = token ? syntaxOf(token) : []
    if (open && close) this.setCursor(open.end, close.start, true)
    return true
  }

  // ---------------------------------------------------------------------------------------------
  // Formats

  getFormatsInRange(cursor: IContentCursor | null = this.getCursor()): IFormatsInRange {
    if (!cursor) return { formats: [], tokens: [], neighbors: [] }
    const range = { start: cursor.start.offset, end: cursor.end.offset }
    return formatsInRange(this.inlineRenderer.tokensOf(this), range)
  }

  /** Whether all words of a part have a format, so that its command takes it off. */
  hasFormat(range: IRange, type: string): boolean {
    return haveFormat(piecesOf(this.source(), range), type)
  }

  /** Toggles an inline format over a part of the text and gives that part as it stands afterwards. */
  formatRange(range: IRange, type: string): IRange {
    const toggled = toggleFormat(this.source(), range, type, this._toggled)
    this._toggled = 'given' in toggled ? toggled : null
    this.text = toggled.text
    return toggled
  }

  /** Before Enter: what was put in for text that did not come, or has come, must not go to the next line. */
  endTypedText() {
    const { text } = this
    const cursor = this.getCursor()
    const offset = this._pairedText === text ? cursor?.end.offset : undefined
    if (offset === undefined) {
      // The bracket or quotation mark that was put in ends the sentence.
      const end = cursor?.isCollapsed ? cursor.end.offset : text.length
      const isPutIn = this.typedPairs.filter((pair) => pair.end <= text.length - end).length === text.length - end
      if (isPutIn && closesAt(text, end)) this.setCursor(text.length, text.length, true)
      return void this.endTypedFormats()
    }
    // A ":(" or a "*" for a footnote: nothing was to stand between the two.
    this.write(spliced(text, { start: offset, end: offset + partnersAt(text, offset) }, '').text, offset)
  }

  /** The caret leaves the formats that were begun for what has been typed; of a type, or all. */
  endTypedFormats(type?: string): boolean {
    const cursor = this.getCursor()
    if (!cursor?.isCollapsed) return false
    const goneOn = this._goneOn()
    const left = this._typedFormats?.end(
      goneOn ? withTyped(goneOn) : { text: this.text, offset: cursor.start.offset },
      type,
    )
    if (!left && !(goneOn && this._atEdge?.type === type)) return false
    this._atEdge = null
    if (!left) return true
    this.write(left.text, left.offset)
    return true
  }

  /** Whether the formats that were begun had to stand otherwise for what is typed first. */
  private _makeRoom(typed: string): boolean {
    const goOn = (place: ICaretInText) => {
      const goneOn = this._atEdge && goOnAtEdge(this._atEdge, place, this.source().read, typed)
      return goneOn && withTyped(goneOn)
    }
    const room = this.vorna.suggestInitials ? null : this._typedFormats?.makeRoom(this.text, typed, goOn)
    if (room) this.vorna.editor.history.inNewestStep(() => this.write(room.text, room.offset))
    return Boolean(room)
  }

  /** Their last letter goes. They stay for what is typed next, as if a command had begun them, the outermost first. */
  emptyFormats(formats: readonly IInlineToken[]) {
    const steps = emptied(this.text, formats)
    this._typedFormats = new TypedFormats()
    for (const [index, { type }] of formats.entries()) this._typedFormats.begin(type, steps[index]!, steps[index + 1]!)
    const { text, offset } = steps.at(-1)!
    this.write(text, offset)
  }

  /** The caret has gone elsewhere. Gives the place of empty markers that went with it. */
  private _abandonTypedFormats(): IRange | null {
    const formats = this.outMostBlock && this._typedFormats
    this._typedFormats = null
    this._atEdge = null
    this._typedOn = null
    let gone: IRange | null = null
    for (let empty = formats?.abandon(this.text); empty; empty = formats?.abandon(this.text)) {
      const { start } = empty
      // An empty line would end the paragraph.
      const [lineEnd = ''] =
        this.text.charAt(start - 1) === '\n' ? (/^[ \t]*\n/.exec(this.text.slice(empty.end)) ?? []) : []
      const end = empty.end + lineEnd.length
      // Each goes with the step that brought it: there is nothing to undo then.
      this.vorna.editor.history.inNewestStep(() => {
        this.text = spliced(this.text, { start, end }, '').text
      })
      gone = { start, end: end + (gone ? gone.end - gone.start : 0) }
    }
    return gone
  }

  /** Toggles an inline format over the selection. */
  format(type: string) {
    // Begun elsewhere in the text.
    if (!this._typedFormats?.isUntouched(this.getCursor()?.end.offset ?? 0)) this.dropEmptyFormats()
    const cursor = this.getCursor()
    if (!cursor || this.endTypedFormats(type)) return
    const old = { text: this.text, offset: cursor.start.offset }
    // A step of its own for undo.
    const { history } = this.vorna.editor
    history.cutoff()
    const { start, end } = this.formatRange({ start: cursor.start.offset, end: cursor.end.offset }, type)
    requestAnimationFrame(() => history.cutoff())
    this.setCursor(start, end, true)
    if (type === 'image') requestAnimationFrame(() => offerImageSource(this, start))
    if (!cursor.isCollapsed || type === 'link' || type === 'image') return
    this._typedFormats ??= new TypedFormats()
    this._typedFormats.begin(type, old, { text: this.text, offset: start })
  }

  // ---------------------------------------------------------------------------------------------
  // Suggest mode

  /** The text with the edit as a review mark. A refused edit leaves the old text, and the caret where the key was pressed. */
  private _suggest(region: IEditRegion, inputType: string): { text: string; caret: number } {
    const { text } = this
    const { suggestInitials, eventCenter } = this.vorna
    const direction = inputType.endsWith('Forward') ? 'forward' : 'backward'
    const refuse = (reason: SuggestBlockedReason) => {
      eventCenter.emit('suggest-blocked', reason)
      return { text, caret: region.at + (direction === 'forward' ? 0 : region.removed.length) }
    }
    if (region.at < this.wordsOffset) return refuse('structure')
    const begun = { atEdge: this._atEdge, isMarker: this._markedText === text }
    const reviewer = { initials: suggestInitials ?? '', direction } as const
    const result = suggestEdit(text, region, reviewer, this.source().read, begun)
    if (result.blocked) return refuse(result.reason)
    if (result.atEdge !== undefined) this._atEdge = result.atEdge
    return result
  }

  /** False if nothing has changed. */
  private _suggestRegion(region: IEditRegion, inputType: string): boolean {
    const old = this.text
    const { text, caret } = this._suggest(region, inputType)
    // What was selected stays so.
    if (text === old && region.by === 'selection') return false
    this.write(text, caret)
    return text !== old
  }

  override suggestReplace(from: number, to: number, insert: string): boolean {
    const { history } = this.vorna.editor
    this.vorna.flush()
    history.cutoff()
    const region = { at: from, removed: this.text.slice(from, to), inserted: insert, by: 'selection' } as const
    const isChanged = this._suggestRegion(region, insert ? 'insertText' : 'deleteContentBackward')
    this.vorna.flush()
    history.cutoff()
    return isChanged
  }

  /**
   * A suggestion over the border of a format would tear it: there is one for each side, the last one made first. Its
   * mark may begin before it, and the letters of the others are found again behind that.
   */
  override suggestLetters(wrong: readonly number[], start: number, insert: string): boolean {
    const reviewed = () => new Reviewed(this.text, this.source().read)
    const given = reviewed()
    const borders = wrong.flatMap((offset, index) => (index > 0 && offset !== wrong[index - 1]! + 1 ? index : []))
    const ends = [...borders, wrong.length]
    return [0, ...borders]
      .map((from, index) => {
        const to = ends[index] ?? from
        const text = insert.slice(from, to === wrong.length ? undefined : to)
        const range = {
          start: given.toAccepted(wrong[from] ?? start),
          end: given.toAccepted((wrong[to - 1] ?? start - 1) + 1),
        }
        return { range, text }
      })
      .toReversed()
      .map(({ range, text }) => {
        const { start, end } = reviewed().toMarked(range)
        return this.suggestReplace(start, end, text)
      })
      .some(Boolean)
  }

  // ---------------------------------------------------------------------------------------------
  // Edits that the floating tools ask for

  setEmoji(name: string) {
    setEmoji(this, name)
  }
  replaceImage(image: IImageInfo, source: Partial<IImageSource>) {
    replaceImage(this, image, source)
  }
  updateImage(image: IImageInfo, attribute: string, value: string) {
    updateImage(this, image, attribute, value)
  }
  unlink({ range, text }: { range?: IRange | null; text: string }) {
    if (range) unlink(this, range, text)
  }
  deleteImage(image: IImageInfo) {
    deleteImage(this, image)
  }
}
