import { opensComment } from '../../state/comments'
import { trim } from '../../state/trim'
import { isKeyboardEvent } from '../../utils'
import { joinNext, placeCursorIn, removeWithEmptyContainers, splitText, staysApart } from '../base/breakText'
import { Format } from '../base/format'
import { isListItem, loosenAround, replaceOutside } from '../base/lists'
import type { Parent } from '../base/parent'
import { copyColumn, TAB_COLUMNS } from '../base/typedLine'
import { DRAWN_BLOCKS } from '../kinds'
import { createBlock, createParagraph } from '../registry'
import { replaceAside } from '../turnInto'
import { findOpener, openBlock } from './blockOpeners'
import { jumpOverCloser } from './endOfFormat'
import { breakOut, createItemLike, findTypedBreak, indentItem, liftItem, unindentItem } from './listItems'
import { underlineTitle } from './typedUnderline'
import { openWrittenTable } from './writtenTable'

/** Words would be lost in a formula or a drawing, and run into those of a cell. */
const CLOSED = new Set([...DRAWN_BLOCKS, 'frontmatter', 'table'])

/** A comment alone in its line says the same in a text. */
const TAG_AT_START = /^ {0,3}<(?!!--.*-->\s*$)[a-z/!?]/im

/** The leaf in which most typing happens: Enter, Backspace and Tab also build quotes and lists around it. */
export class ParagraphContent extends Format {
  static override blockName = 'paragraph.content'

  /** The text before anybody wrote in it. */
  private _known: string | null = null

  override get attributes() {
    return { ...super.attributes, 'empty-hint': this.vorna.i18n.t('Type / to insert...') }
  }

  override inputHandler(event: Event) {
    super.inputHandler(event)
    this._announceChange()
  }

  override focusHandler() {
    super.focusHandler()
    this._known ??= this.text
  }
  override blurHandler() {
    super.blurHandler()
    if (this.text !== this._known && TAG_AT_START.test(this.text)) requestAnimationFrame(() => this._readHtml())
  }

  /** HTML that begins a line takes in the words beside it, and is text where it does not end. */
  private _readHtml() {
    const { parent: paragraph, jsonState, selection, text } = this
    const isHeld = [selection.anchorBlock, selection.focusBlock].includes(this)
    // Whoever is going back through his steps does not mean to change anything.
    if (!paragraph?.outMostBlock || isHeld || this.vorna.editor.history.canRedo) return
    const state = paragraph.getState()
    // It may end in another paragraph.
    if (opensComment(state)) return
    const states = jsonState.markdownToState(jsonState.getMarkdownFromState([state]))
    const [read] = states
    const isSame = states.length === 1 && read?.name === 'paragraph' && trim(read.text) === trim(text)
    if (!isSame) replaceAside(paragraph, states)
  }

  private _announceChange() {
    this.vorna.eventCenter.emit('content-change', { block: this })
  }

  /** After the blocks around the paragraph have changed: the caret stays on its letter. */
  private _keepCursor({ start, end }: { start: number; end: number }) {
    this.setCursor(start, end, true)
    this.focusHandler()
  }

  // ---------------------------------------------------------------------------------------------
  // Enter

  override enterHandler(event: Event) {
    const { parent: paragraph } = this
    const container = paragraph?.parent
    if (!isKeyboardEvent(event) || !paragraph || !container) return
    if (event.shiftKey) return this.shiftEnterHandler(event)
    // A line of blanks is an empty one, and so is one with nothing but the mark of every quoted line.
    const isQuoted = this.closestBlock('block-quote') !== null && /^(?:> ?)+$/.test(this.text)
    const isEmptied = this.typing.continuedAt !== null && this.text !== '' && (isQuoted || !this.text.trim())
    if (isEmptied) this.write('', 0)
    // No mark can tell that a text has become another block.
    if (!this.vorna.suggestInitials && this._openBlock(event, paragraph)) return
    if (isListItem(container)) return this._enterInListItem(event, paragraph, container)
    // It parts two paragraphs of the quote.
    if (isEmptied && isQuoted && container.is('block-quote')) return event.preventDefault()
    // A note goes on after an empty line, but not when a second one follows.
    const isEnd = !container.is('footnote') || (!paragraph.next && !paragraph.isOnlyChild())
    if (this.text === '' && container.isContainerBlock && isEnd) return this._leaveContainer(event, paragraph)
    super.enterHandler(event)
  }

  private _openBlock(event: Event, paragraph: Parent): boolean {
    const { text } = this
    if (openWrittenTable(paragraph) || underlineTitle(this)) {
      event.preventDefault()
      return true
    }
    const opener = findOpener(text, this.getCursor()?.start.offset ?? 0)
    if (!opener) return false
    event.preventDefault()
    event.stopPropagation()
    const { state, rest, caret } = openBlock(opener.conversion, opener.text)
    const block = createBlock(this.vorna, state)
    copyColumn(paragraph, block)
    if (opener.start > 0) {
      this.text = text.slice(0, opener.start - 1)
      this.update()
      paragraph.parent?.insertAfter(block, paragraph)
    } else {
      paragraph.replaceWith(block)
    }
    // What is written behind the block gets a line of its own.
    const behind = rest && !caret ? `\n${rest}` : rest
    const next = rest || !caret ? createParagraph(this.vorna, behind) : null
    if (next) block.parent?.insertAfter(next, block)
    loosenAround(block)
    if (next && !caret) {
      placeCursorIn(next)
      return true
    }

    const body = block.is('table') ? block.cellAt(1, 0) : block
    const target = caret?.isInLast ? body?.lastContentInDescendant() : body?.firstContentInDescendant()
    const offset = caret?.offset ?? 0
    target?.setCursor(offset, offset, true)
    return true
  }

  private _leaveContainer(event: Event, paragraph: Parent) {
    event.preventDefault()
    event.stopPropagation()
    const outside = createParagraph(this.vorna)
    replaceOutside(paragraph, outside)
    placeCursorIn(outside)
  }

  private _enterInListItem(event: Event, paragraph: Parent, item: Parent) {
    event.preventDefault()
    event.stopPropagation()
    if (this.text === '') return placeCursorIn(breakOut(paragraph, item))
    const isAtStart = paragraph.isFirstChild() && this.getCursor()?.end.offset === 0
    if (!paragraph.isOnlyChild() && !isAtStart) return super.enterHandler(event)

    this.typing.end()
    const cursor = this.getCursor()
    if (!cursor) return
    const [before, after] = splitText(this, cursor)
    const typedBreak = this.vorna.suggestInitials ? null : findTypedBreak(paragraph, before)
    if (typedBreak) return this._endBreak(typedBreak.item, typedBreak.text, after)
    if (!before) {
      // The words keep their box, and an empty item comes above them.
      item.parent?.insertBefore(createItemLike(item, [{ name: 'paragraph', text: '' }]), item)
      this.text = after
      return this._keepCursor({ start: 0, end: 0 })
    }
    const next = createItemLike(item, [{ name: 'paragraph', text: after }])
    this.text = before
    this.update()
    item.parent?.insertAfter(next, item)
    placeCursorIn(next)
  }

  private _endBreak(item: Parent, text: string, after: string) {
    const line = createBlock(this.vorna, { name: 'thematic-break', text })
    const next = createParagraph(this.vorna, after)
    replaceOutside(item, line)
    line.parent?.insertAfter(next, line)
    loosenAround(next)
    placeCursorIn(next)
  }

  // ---------------------------------------------------------------------------------------------
  // Backspace

  override backspaceHandler(event: Event) {
    const cursor = this.getCursor()
    const { parent: paragraph } = this
    const container = paragraph?.parent
    if (!cursor || !paragraph || !container) return
    if (cursor.end.offset > 0) {
      this._announceChange()
      return
    }

    event.preventDefault()
    const start = { start: 0, end: 0 }
    if (paragraph.isFirstChild() && isListItem(container)) {
      liftItem(container)
      this._keepCursor(start)
      this.typing.continuedAt = null
    } else if (paragraph.isFirstChild() && container.isContainerBlock && !container.is('footnote')) {
      const outside = paragraph.clone()
      replaceOutside(paragraph, outside)
      placeCursorIn(outside)
    } else {
      this._joinPreviousText(paragraph)
    }
  }

  private _joinPreviousText(paragraph: Parent) {
    const previous = this.previousContentInContext()
    const block = previous?.getAnchor()
    if (!previous || !block) return
    if (block.is('thematic-break') && !this.text) {
      removeWithEmptyContainers(paragraph)
      previous.setCursor(previous.text.length, previous.text.length, true)
      return
    }
    if (block.is('thematic-break')) {
      removeWithEmptyContainers(block)
      this._keepCursor({ start: 0, end: 0 })
      return
    }
    if (this.text && (CLOSED.has(block.blockName) || staysApart(previous, this))) {
      previous.setCursor(previous.text.length, previous.text.length, true)
      return
    }
    previous.text += this.typing.partedBreak
    const offset = joinNext(previous, this)
    removeWithEmptyContainers(paragraph)
    previous.setCursor(offset, offset, true)
    previous.checkInlineUpdate()
  }

  // ---------------------------------------------------------------------------------------------
  // Tab

  override tabHandler(event: Event) {
    event.preventDefault()
    const cursor = isKeyboardEvent(event) ? this.getCursor() : null
    if (!isKeyboardEvent(event) || !cursor?.isCollapsed) return
    const { offset } = cursor.start
    const place = { start: offset, end: offset }
    const item = this.parent?.parent
    const { continuedAt } = this.typing
    if (event.shiftKey) {
      if (isListItem(item) && unindentItem(item)) this._keepCursor(place)
      return
    }
    const lineStart = this.text.lastIndexOf('\n', offset - 1) + 1
    const jump = jumpOverCloser(this.inlineRenderer.tokensOf(this), offset)
    if (jump > 0) this.setCursor(offset + jump, offset + jump, true)
    else if (isListItem(item) && indentItem(item)) {
      this._keepCursor(place)
      if (continuedAt !== null) this.typing.continuedAt = continuedAt + TAB_COLUMNS
    }
    // An indent is not saved, and before bold words it would make code of them.
    else if (this.seenBetween(lineStart, offset).some(({ text }) => /\S/.test(text))) {
      // The star of a bullet, whose partner nobody needs.
      if (this.typing.isPaired) this.typing.end()
      this.insertTab()
    }
  }
}
