/**
 * What is typed into a formatted text: the page edits its element, and the text follows. Where that would not hold it as it
 * is, or a command has begun a format for it, it comes to stand as its writer means it.
 */
import { LongTexts } from '../../offscreen/longTexts'
import { editRegion } from '../../review/suggest'
import { getTextContent, PREVIEW_CLASSES } from '../../selection/dom'
import { revealCaret } from '../../selection/revealCaret'
import type { IInlineToken, IRange } from '../../types'
import { offerEmoji } from '../../ui/offers'
import { isInputEvent } from '../../utils'
import { partnersAt } from './autoPair'
import { spliced } from './changeText'
import type { IContentCursor } from './content'
import type { Format } from './format'
import { isImage, tokensAround } from './formatText'
import { suggest, suggestOver } from './suggesting'
import { emptied, TypedFormats } from './typedFormats'
import type { ITypedText } from './typedPairs'
import {
  goOnAtEdge,
  type ICaretInText,
  type ITyped,
  type ITypedAtEdge,
  roomFor,
  typedAtEdge,
  typedOver,
  withTyped,
} from './typedText'

/** Of one text, with what the last keys have begun in it. */
export class Typing {
  /** What was typed last at the edge of emphasis. */
  atEdge: ITypedAtEdge | null = null
  /** The same, while a key goes on with it. */
  #goneOn: ITyped | null = null
  /** Those that the caret stands in. */
  formats = new TypedFormats()
  /** The text as a typed character was given its partner in it, until something else changes it. */
  #pairedText: string | null = null
  /** The text as a typed marker has left it. */
  #markedText: string | null = null

  /** ">" alone makes a quote; the space that most people type behind it belongs to the marker. */
  ignoresNextSpace = false
  /** The column that Tab has brought the caret to in a line that Enter has just made; null in others. */
  continuedAt: number | null = null
  /** Shift+Enter has made room for the line between two others of a paragraph. */
  isOpenedLine = false
  /** The line break that Enter has put the text in the place of: Backspace brings it back. */
  partedBreak = ''

  constructor(private readonly content: Format) {}

  get isMarker(): boolean {
    return this.#markedText === this.content.text
  }
  /** Whether the last key has brought two characters. */
  get isPaired(): boolean {
    return this.#pairedText === this.content.text
  }

  // ---------------------------------------------------------------------------------------------
  // From the page's edit to the text

  /** Before the page edits the element. */
  begin(event: InputEvent) {
    const { content } = this
    const { inputType, data } = event
    const cursor = content.getCursor()
    if (!cursor || event.defaultPrevented) return
    if (!cursor.isCollapsed) return this.#editSelected(event, cursor)
    if (inputType !== 'insertText' || !data) return
    const { offset } = cursor.start
    const isHeld = this.goOn('', data) || (data.trim() && this.#makeRoom(data))
    // Beside an image the page types where it likes, such as behind one that begins a line.
    if (!isHeld && !tokensAround(content.inlineRenderer.tokensOf(content), offset).some(isImage)) return
    event.preventDefault()
    this.#type(data, content.getCursor()?.start.offset ?? offset)
  }

  /** The page would leave half of a format behind, or a picture. */
  #editSelected(event: InputEvent, { start, end }: IContentCursor) {
    if (!event.cancelable) return
    event.preventDefault()
    const { content } = this
    const { inputType } = event
    const typed = /^insert/.test(inputType) ? (event.data ?? event.dataTransfer?.getData('text/plain') ?? '') : ''
    const range = { start: start.offset, end: end.offset }
    if (content.vorna.suggestInitials) {
      content.markInput(inputType, typed)
      suggestOver(content, range, typed, inputType)
    } else if (typed) this.#type(typed, this.clear(range))
    else content.vorna.editor.history.asOneStep(() => content.replace(range, ''))
  }

  /** Takes away what is to be typed over, and puts the caret there: what is typed belongs to the same step. */
  clear(range: IRange): number {
    const { history } = this.content.vorna.editor
    const { text, offset } = roomFor(this.content.source(), range)
    history.asOneStep(() => this.content.write(text, offset))
    history.continueStep()
    return offset
  }

  /** What the page would do for a letter. The caret is only set behind it when the text has followed. */
  #type(data: string, offset: number) {
    const range = document.getSelection()?.getRangeAt(0)
    if (!range) return
    const { startContainer, startOffset } = range
    if (startContainer instanceof Text) startContainer.insertData(startOffset, data)
    else range.insertNode(document.createTextNode(data))
    this.follow(new InputEvent('input', { inputType: 'insertText', data }), offset + data.length)
    revealCaret(this.content.vorna.domNode)
  }

  /** The page has edited the element, and left the caret there. */
  follow(event: Event, caret: number) {
    const { content } = this
    const inputType = isInputEvent(event) ? event.inputType : ''
    const data = 'data' in event && typeof event.data === 'string' ? event.data : null
    // The page's own history knows nothing of the document's.
    if (inputType === 'historyUndo' || inputType === 'historyRedo') return content.setCursor(caret, caret, true)

    const isMarkerSpace = this.ignoresNextSpace && data === ' ' && caret === 1
    this.ignoresNextSpace = false
    if (isMarkerSpace) return content.setCursor(0, 0, true)

    const { text, offset, needRender } = this.#read(event, caret, inputType)
    const hasNewSyntax = content._checkNotSameToken(content.text, text)
    content.markInput(inputType, data)
    // Undo that stopped between empty markers would lose the undone words as soon as those go.
    if (this.hasEmptyFormats) content.vorna.editor.history.continueStep()
    const growth = text.length - content.text.length
    content.text = text
    this.#markedText = /^[*_~]$/.test(data ?? '') ? text : null
    this.#pairedText = data?.length === 1 && growth === 2 ? text : null
    // An emoji and what was composed are several characters, and the first stands beside syntax.
    const typed = { start: { offset: offset - Math.max((data?.length ?? 0) - 1, 0) }, end: { offset } }
    const isRendered = needRender || hasNewSyntax || LongTexts.isLong(content) || content.checkNeedRender(typed)
    content.setCursor(offset, offset, isRendered)

    if (inputType !== 'insertFromPaste' && inputType !== 'deleteByCut') offerEmoji(content, offset)
    content.checkInlineUpdate()
  }

  /** The text as the page has left it: with its pairs completed, or with a review mark. */
  #read(event: Event, offset: number, inputType: string): ITypedText {
    const { content } = this
    const text = getTextContent(content.domNode, PREVIEW_CLASSES)
    const goneOn = this.#goneOn
    this.#goneOn = null
    const region = editRegion(content.text, text, offset)
    if (content.vorna.suggestInitials) {
      const suggested = suggest(content, region, inputType)
      return { text: suggested.text, offset: suggested.caret, needRender: true }
    }
    const spaced = isInputEvent(event) && event.data === ' ' && this.formats.typeSpace({ text, offset })
    if (spaced) return { ...spaced, needRender: true }
    const source = content.source()
    const { at, removed, inserted } = region
    const range = { start: at, end: at + removed.length }
    const held = typedOver(source, range, inserted)
    if (held) return { text: held.text, offset: held.inner.end, needRender: true }
    const isIn = (type: IInlineToken['type']) => content._checkCursorInTokenType(text, offset, type) !== undefined
    const isLiteral = this.formats.holdsSign({ text, offset }, inserted) || isIn('inline_math') || isIn('inline_code')
    const paired = content.pairs.complete(event, { text, offset }, isLiteral)
    if (paired.text === content.text) this.formats.passMarker({ text: paired.text, offset: at }, paired.offset)
    if (paired.text !== text) return paired
    const input =
      goneOn && goneOn.typed.length > removed.length
        ? { ...goneOn, typed: goneOn.typed.slice(0, goneOn.typed.length - removed.length) + inserted }
        : { text: content.text, range, typed: inserted }
    const atEdge = typedAtEdge(input, source.read, this.isMarker)
    if (!atEdge) return paired
    this.atEdge = atEdge
    return { ...atEdge.written, needRender: true }
  }

  // ---------------------------------------------------------------------------------------------
  // At the edge of emphasis

  /** What goes on with a letter, or with what is typed next, behind the last one there. */
  #goOnAt(place: ICaretInText | null, next?: string): ITyped | null {
    const { atEdge, content } = this
    return atEdge && place && !content.vorna.suggestInitials
      ? goOnAtEdge(atEdge, place, content.source().read, next)
      : null
  }

  get #caret(): ICaretInText | null {
    const cursor = this.content.getCursor()
    return cursor?.isCollapsed ? { text: this.content.text, offset: cursor.end.offset } : null
  }

  /** Whether the text stands as it does only for the key that is being pressed. */
  get isGoingOn(): boolean {
    return this.#goneOn !== null
  }

  /** Bold words go on behind the blank that has ended them, or lose it again. */
  goOn(key = '', next?: string): boolean {
    this.#goneOn = null
    if (this.#keepSigns(next ?? key)) return true
    const goneOn = this.atEdge && this.#goOnAt(this.#caret, next)
    if (!goneOn) return false
    const { text, offset } = withTyped(goneOn)
    const deleted = key === 'Backspace' ? text.charAt(offset - 1) : key === 'Delete' ? text.charAt(offset) : ''
    if (/[*_~<>]/.test(deleted)) return false
    this.#goneOn = goneOn
    this.content.write(text, offset)
    return true
  }

  // ---------------------------------------------------------------------------------------------
  // Formats that were begun for what is typed next

  /** Whether a command or a deletion has left some at the caret for words that are to come. */
  get hasEmptyFormats(): boolean {
    return this.formats.isEmpty(this.content.text)
  }

  /** Their last letter goes. They stay for what is typed next, as if a command had begun them, the outermost first. */
  emptyFormats(formats: readonly IInlineToken[]) {
    const steps = emptied(this.content.text, formats)
    this.formats = new TypedFormats()
    for (const [index, { type }] of formats.entries()) this.formats.begin(type, steps[index]!, steps[index + 1]!)
    const { text, offset } = steps.at(-1)!
    this.content.write(text, offset)
  }

  /** Whether the formats that were begun had to stand otherwise for what is typed first. */
  #makeRoom(typed: string): boolean {
    const { content } = this
    const goOn = (place: ICaretInText) => {
      const goneOn = this.#goOnAt(place, typed)
      return goneOn && withTyped(goneOn)
    }
    const room = content.vorna.suggestInitials ? null : this.formats.makeRoom(content.text, typed, goOn)
    if (room) content.vorna.editor.history.inNewestStep(() => content.write(room.text, room.offset))
    return room !== null
  }

  /** Stars that were typed in bold words, as in "2*3", have not ended these: so says a letter, a key or a command behind them. */
  #keepSigns(next = ' '): boolean {
    const caret = this.#caret
    const words = caret && this.formats.wordsAt(caret, next)
    if (words) this.content.write(words.text, words.offset)
    return words !== null
  }

  /** Before Enter: what was put in for text that did not come, or has come, must not go to the next line. */
  end() {
    const { content } = this
    const { text } = content
    const cursor = content.getCursor()
    if (cursor && this.isPaired) {
      // A ":(" or a "*" for a footnote: nothing was to stand between the two.
      const { offset } = cursor.end
      return content.write(spliced(text, { start: offset, end: offset + partnersAt(text, offset) }, '').text, offset)
    }
    // The bracket or quotation mark that was put in ends the sentence.
    const behind = cursor?.isCollapsed ? text.slice(cursor.end.offset) : ''
    const isPutIn = content.pairs.atEnd.endsWith(behind) && partnersAt(text, text.length - behind.length) === 0
    if (isPutIn && /^[)\]}"']+$/.test(behind)) content.setCursor(text.length, text.length, true)
    this.endFormats()
  }

  /** The caret leaves the formats that were begun for what has been typed; of a type, or all. */
  endFormats(type?: string): boolean {
    this.#keepSigns(type)
    const caret = this.#caret
    if (!caret) return false
    const goneOn = this.#goOnAt(caret)
    const left = this.formats.end(goneOn ? withTyped(goneOn) : caret, type)
    if (!left && !(goneOn && this.atEdge?.type === type)) return false
    this.atEdge = null
    if (left) this.content.write(left.text, left.offset)
    return true
  }

  /** The caret has gone elsewhere. Gives the place of empty markers that went with it. */
  leave(): IRange | null {
    const { content } = this
    const formats = this.formats
    this.formats = new TypedFormats()
    this.atEdge = null
    this.#goneOn = null
    let gone: IRange | null = null
    if (!content.outMostBlock) return gone
    for (let empty = formats.abandon(content.text); empty; empty = formats.abandon(content.text)) {
      const { start } = empty
      // An empty line would end the paragraph.
      const [lineEnd = ''] =
        content.text.charAt(start - 1) === '\n' ? (/^[ \t]*\n/.exec(content.text.slice(empty.end)) ?? []) : []
      const end = empty.end + lineEnd.length
      // Each goes with the step that brought it: there is nothing to undo then.
      content.vorna.editor.history.inNewestStep(() => {
        content.text = spliced(content.text, { start, end }, '').text
      })
      gone = { start, end: end + (gone ? gone.end - gone.start : 0) }
    }
    return gone
  }

  /** Empty formats go. False where there are none. */
  dropFormats(): boolean {
    const { content } = this
    // What is composed is there already, though the text does not hold it yet.
    if (content.isComposed || !this.hasEmptyFormats) return false
    const cursor = content.getCursor()
    if (cursor) content.follow(cursor, true)
    else this.leaveText()
    return true
  }

  /** The caret has gone to another text. False if nothing went with it. */
  leaveText(): boolean {
    const { content } = this
    this.ignoresNextSpace = false
    this.continuedAt = null
    this.isOpenedLine = false
    if (content.text) this.partedBreak = ''
    const gone = this.leave()
    if (!gone) return false
    // Whoever comes back from a dialog goes on at the same place.
    if (content.selection.anchorBlock === content) content.selection.keepPlace(content, gone.start)
    content.update()
    return true
  }
}
