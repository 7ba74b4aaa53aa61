import { CLASS_NAMES } from '../../config'
import { shownToken } from '../../inlineRenderer/shownToken'
import { goToLineEdge } from '../../selection/caretKeys'
import { PREVIEW_CLASSES } from '../../selection/dom'
import { type ISeen, type SeenBy, seenIn } from '../../selection/seenText'
import type { IHighlight, IImageInfo, IImageSource, IInlineToken, IRange } from '../../types'
import { deleteImage, replaceImage, setEmoji, unlink, updateImage } from '../../ui/inlineEdits'
import { offerFootnote, offerFormats, offerImageSource } from '../../ui/offers'
import { isElement, isKeyboardEvent, isMouseEvent } from '../../utils'
import { sameEnds } from '../../utils/ranges'
import { aimDeletion, withEmptiedMark } from './aimDeletion'
import { closeOpenedLine, deleteForward, insertLineBreak, openEmptiedLine, splitParagraph } from './breakText'
import { changeText, copyOf, cutsFormat, type IChangeOptions, partOf } from './changeText'
import { Content, type ICaretEnds, type IContentCursor, type IRenderCursor } from './content'
import { formatsInRange, type IFormatsInRange, syntaxOf, tokensAround, touching } from './formatText'
import { leaveNote, suggestOver } from './suggesting'
import { type IReadText, type ITextPiece, piecesOf } from './textPieces'
import { haveFormat, type IToggled, toggleFormat } from './toggleFormat'
import { convertToParagraph, convertTypedText } from './typedBlocks'
import { roomFor } from './typedText'
import { Typing } from './typing'
import type { IChangedText } from './writePieces'

export type { IFormatsInRange }

/** A text of inline Markdown. What is typed into it goes through `Typing`. */
export abstract class Format extends Content {
  static override blockName = 'format'

  #typing: Typing | null = null
  #toggled: IToggled | null = null

  override get autoPairType(): string {
    return 'format'
  }
  override get acceptsSuggestions(): boolean {
    return true
  }
  get typing(): Typing {
    this.#typing ??= new Typing(this)
    return this.#typing
  }

  // ---------------------------------------------------------------------------------------------
  // What the text says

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

  override changed(range: IRange, pieces: readonly ITextPiece[] = [], options: IChangeOptions = {}): IChangedText {
    const source = this.source(options.text)
    const whole = pieces.length > 0 ? range : withEmptiedMark(source.read(source.text), range)
    return changeText(source, whole, pieces, options)
  }

  // ---------------------------------------------------------------------------------------------
  // Syntax shows at the caret

  override update(cursor?: IRenderCursor, highlights: IHighlight[] = []) {
    this.inlineRenderer.patch(this, cursor, highlights)
  }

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
  override checkNeedRender(cursor: IRenderCursor | null = this.selection): boolean {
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

  /** Commits a caret that was moved from where something was typed. */
  override follow(cursor: ICaretEnds, needRender = this.checkNeedRender(cursor) || this.checkNeedRender()) {
    const gone = this.typing.leave()
    const [anchor, focus] = [cursor.anchor, cursor.focus].map(({ offset }) =>
      gone && offset > gone.start ? Math.max(gone.start, offset - gone.end + gone.start) : offset,
    ) as [number, number]
    this.setCursor(anchor, focus, needRender || gone !== null)
    if (anchor !== focus) offerFormats(this)
  }

  override clickHandler(event: Event) {
    if (!isMouseEvent(event) || !isElement(event.target)) return
    if (this._handleClickInlineRuleRender(event, event.target)) return
    const footnote = event.target.closest(`.${CLASS_NAMES.VN_INLINE_FOOTNOTE_IDENTIFIER}`)
    if (footnote) offerFootnote(this, footnote)

    super.clickHandler(event)
  }

  override keyupHandler(_event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (!cursor) return
    if (!this.selection.isAt(cursor.anchor, cursor.focus)) this.follow(cursor)
    else if (!cursor.isCollapsed) offerFormats(this)
    if (!this._checkCursorInTokenType(this.text, cursor.anchor.offset, 'emoji')) {
      this.vorna.eventCenter.emit('vorna-emoji-picker', { emojiText: '' })
    }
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
  // Keys and what is typed

  override beforeInputHandler(event: InputEvent) {
    this.typing.begin(event)
  }
  override inputHandler(event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (cursor) this.typing.follow(event, cursor.end.offset)
  }

  override keydownHandler(event: Event) {
    if (!isKeyboardEvent(event)) return
    const isDeletion = event.key === 'Backspace' || event.key === 'Delete'
    // An input method begins where the caret is.
    const isByWord = event.ctrlKey || event.altKey || event.metaKey
    if (/^(?:Process|Dead)$/.test(event.key) || (isDeletion && !isByWord)) this.typing.goOn(event.key)
    if (isDeletion && !this.isComposed && aimDeletion(this, event)) return
    if (event.key === 'Enter' && !this.isComposed && leaveNote(this)) return event.preventDefault()
    super.keydownHandler(event)
    if (!event.defaultPrevented && !this.isComposed) goToLineEdge(this, event)
  }

  override enterHandler(event: Event) {
    event.preventDefault()
    this.typing.end()
    this.markInput('insertParagraph', '\n')
    splitParagraph(this)
  }
  shiftEnterHandler(event: Event) {
    insertLineBreak(this, event)
  }
  override deleteHandler(event: Event) {
    deleteForward(this, event)
  }

  /** A table cell holds text alone. */
  override checkInlineUpdate() {
    if (this.typing.isOpenedLine && /^.*\S/.test(this.text)) return closeOpenedLine(this)
    if (openEmptiedLine(this)) return
    // "**" and its partners are no break: words are to come between them.
    const isBegun = this.typing.isPaired && /(?:^|\n)([*_])\1+$/.test(this.text)
    if (this.blockName !== 'table.cell.content' && !isBegun) convertTypedText(this)
  }

  /** Unless forced, a setext heading stays: its marker is not in its text. */
  convertToParagraph(force = false) {
    const cursor = this.getCursor()
    const place = { content: this, start: cursor?.start.offset ?? 0, end: cursor?.end.offset ?? 0 }
    const next = this.parent && convertToParagraph(place, this.parent, force)
    if (cursor && next) next.content.setCursor(next.start, next.end, true)
  }

  /** Whether the page can type over it alone; else it would leave half of a format behind, or write into a hidden address. */
  isTypedOverByPage(range: IRange): boolean {
    const source = this.source()
    if (cutsFormat(source, range)) return false
    const { text, offset } = roomFor(source, range)
    return offset === range.start && text === this.text.slice(0, range.start) + this.text.slice(range.end)
  }

  override blurHandler() {
    super.blurHandler()
    if (!this.#typing?.leaveText() && this.checkNeedRender()) this.update()
  }

  override settle() {
    // An address that waits for other words is not to be lost when the text is saved meanwhile.
    if (!this.typing.formats.hasAddress) this.typing.dropFormats()
  }

  override suggestReplace(from: number, to: number, insert: string): boolean {
    const { history } = this.vorna.editor
    this.vorna.flush()
    history.cutoff()
    const inputType = insert ? 'insertText' : 'deleteContentBackward'
    const isChanged = suggestOver(this, { start: from, end: to }, insert, inputType)
    this.vorna.flush()
    history.cutoff()
    return isChanged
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
    const toggled = toggleFormat(this.source(), range, type, this.#toggled)
    this.#toggled = 'given' in toggled ? toggled : null
    this.text = toggled.text
    return toggled
  }

  /** Toggles an inline format over the selection. */
  format(type: string) {
    const { typing } = this
    // Begun elsewhere in the text.
    if (!typing.formats.isUntouched(this.getCursor()?.end.offset ?? 0)) typing.dropFormats()
    const cursor = this.getCursor()
    if (!cursor || typing.endFormats(type)) return
    const old = { text: this.text, offset: cursor.start.offset }
    // A step of its own for undo.
    const { history } = this.vorna.editor
    history.cutoff()
    const { start, end } = this.formatRange({ start: cursor.start.offset, end: cursor.end.offset }, type)
    requestAnimationFrame(() => history.cutoff())
    this.setCursor(start, end, true)
    if (type === 'image') requestAnimationFrame(() => offerImageSource(this, start))
    if (cursor.isCollapsed && type !== 'link' && type !== 'image')
      typing.formats.begin(type, old, { text: this.text, offset: start })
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
