import { CodeView } from '../../code/codeView'
import { highlighter } from '../../code/highlighter'
import { isKnownLanguage, loadedLanguages, loadLanguage, transformAliasToOrigin } from '../../code/languages'
import type { LineNumbers } from '../../code/lineNumbers'
import { getCursorCoords, getOffsetOfPosition } from '../../selection/dom'
import { appendParagraph } from '../../selection/leaveText'
import type { ISelection } from '../../selection/types'
import type {
  ICodeBlockState,
  IDiagramState,
  IFrontmatterState,
  IHighlight,
  IHtmlBlockState,
  IMathBlockState,
} from '../../types'
import { firstWordOfInfo, isInputEvent, isKeyboardEvent } from '../../utils'
import { namespace } from '../../utils/logger'
import type { Vorna } from '../../vorna'
import { placeCursorIn } from '../base/breakText'
import { Content, type IRenderCursor } from '../base/content'
import { isListItem, loosenAround } from '../base/lists'
import type { Parent } from '../base/parent'
import { typedColumn } from '../base/typedLine'
import { SourcePreview } from '../extra/sourcePreview'
import { createBlock, createParagraph } from '../registry'
import { replaceByRow } from '../turnInto'
import {
  breakLine,
  closeLines,
  expandTag,
  type IEditedCode,
  indentLines,
  indentStep,
  withoutBlanks,
  withoutClosingLine,
} from './codeText'
import { createItemLike } from './listItems'

const debug = namespace('codeblock:')

export type ICodeLikeState = ICodeBlockState | IFrontmatterState | IHtmlBlockState | IMathBlockState | IDiagramState

/** Code up to this length is coloured at each key. The colours of longer code follow after the frame. */
const SHORT = 4000
/** Milliseconds for them between two frames. Who needs more waits for a pause in the typing. */
const SLICE = 6
const PATIENCE = 20
/** Pixels between a caret that is scrolled to and the edge. */
const CARET_ROOM = 8

/** The source of a code-like block, in the colours of its language. */
export class CodeBlockContent extends Content {
  static override blockName = 'codeblock.content'

  constructor(vorna: Vorna, { text }: ICodeLikeState) {
    super(vorna, text)
  }

  #view: CodeView | null = null
  /** The grammar that was asked for last. */
  #awaited = ''
  #timer: ReturnType<typeof setTimeout> | null = null
  #idle = 0
  /** Milliseconds that reading the colours took last. */
  #cost = 0
  /** The source as a typed closing line has left it, and without that. */
  #typedEnd: { text: string; source: string } | null = null

  /** What an empty source shows: the style sheet takes the one that fits the block. */
  override get attributes() {
    const { i18n } = this.vorna
    const frontMatter = i18n.t('Input Front Matter...')
    return { ...super.attributes, frontMatter, math: i18n.t('Input Mathematical Formula...') }
  }

  /** The block as the document knows it, around the holders of the source. */
  get outContainer(): Parent | null {
    const container = this.parent?.parent ?? null
    return container?.blockName.endsWith('-container') ? container.parent : container
  }
  override getAnchor(): Parent | null {
    return this.outContainer
  }

  /** The language word of the block's info string. */
  get lang(): string {
    const container = this.parent?.parent
    return container && 'lang' in container ? firstWordOfInfo(String(container.lang)) : ''
  }

  // ---------------------------------------------------------------------------------------------
  // Rendering

  override update(_cursor?: IRenderCursor, highlights: readonly IHighlight[] = []) {
    const preview = this.outContainer?.attachments.head
    if (preview instanceof SourcePreview) preview.update()
    if (!this.isDrawn) return

    this.#view ??= new CodeView(this.domNode, (lines, show) => {
      const { anchorNode = null, focusNode = null } = document.getSelection() ?? {}
      if (lines.contains(anchorNode) || lines.contains(focusNode)) this.#keepSelection(show)
      else show()
      this.#lineNumbers?.fit()
    })
    const view = this.#view
    view.language = this.#findGrammar()
    view.write(this.text)
    if (this.text.length <= SHORT) while (!view.isRead) view.readOn()
    this.#show(view, highlights)
    if (!view.isRead) this.#readOnSoon()
  }

  #show(view: CodeView, highlights: readonly IHighlight[] = []) {
    view.show(highlights.length > 0 ? highlights : this.vorna.editor.searchModule.highlightsOf(this))
    this.#lineNumbers?.update(view.lines)
  }

  get #lineNumbers(): LineNumbers | null {
    return this.parent?.is('code') ? this.parent.lineNumbers : null
  }

  /** The component to colour with; asks for its grammar when that is not there yet. */
  #findGrammar(): string | null {
    const { lang } = this
    const [component = lang] = transformAliasToOrigin([lang])
    if (highlighter() && loadedLanguages.has(component)) return component
    if (isKnownLanguage(component) && this.#awaited !== component) {
      this.#awaited = component
      loadLanguage(component).then(
        () => this.#recolour(),
        (error: unknown) => debug.error(`no colours for ${component}:`, error),
      )
    }
    return null
  }

  /** Another language, or a grammar that has arrived. The caret stays. */
  #recolour() {
    if (!this.isComposed) this.#keepSelection(() => this.update())
  }

  #readOnSoon() {
    this.#stopReading()
    const pause = this.#cost > PATIENCE ? Math.min(10 * this.#cost, 1000) : 0
    this.#timer = setTimeout(() => {
      this.#idle = requestIdleCallback(() => this.#readOn(), { timeout: 1000 })
    }, pause)
  }

  #stopReading() {
    if (this.#timer !== null) clearTimeout(this.#timer)
    cancelIdleCallback(this.#idle)
    this.#timer = null
  }

  #readOn() {
    const view = this.#view
    // The input method's own text must not be touched. Its end renders anyway.
    if (!view || this.isComposed || !this.domNode.isConnected) return
    const start = performance.now()
    do view.readOn()
    while (!view.isRead && performance.now() - start < SLICE)
    this.#cost = performance.now() - start
    // In a long text it takes a while to find the caret's place.
    const { anchorNode = null, focusNode = null } = document.getSelection() ?? {}
    if (view.isStaleAt(anchorNode) || view.isStaleAt(focusNode)) this.#keepSelection(() => this.#show(view))
    else if (view.isStaleInView) this.#show(view)
    if (!view.isRead) this.#readOnSoon()
  }

  /** Elements that are coloured anew take the caret away when it stands in them. */
  #keepSelection(change: () => void) {
    const before = this.selection.getSelection()
    change()
    if (before && !isSame(before, this.selection.getSelection())) {
      this.selection.setSelection(before.anchor, before.focus)
    }
  }

  override forget() {
    super.forget()
    this.#stopReading()
    this.#view = null
  }

  override setCursor(begin: number, end: number, needUpdate = false) {
    super.setCursor(begin, end, needUpdate)
    this.revealCaret()
  }

  /** The page scrolls long lines for the caret that it moves itself, but not for one that is set. */
  revealCaret() {
    const caret = getCursorCoords(true)
    const { left, right, width } = this.domNode.getBoundingClientRect()
    if (!caret || width === 0 || (caret.left >= left && caret.left <= right)) return
    const zoom = this.domNode.currentCSSZoom
    const place = this.domNode.scrollLeft + (caret.left - left) / zoom
    this.domNode.scrollLeft = place < width / zoom ? 0 : place - width / zoom + CARET_ROOM
  }

  // ---------------------------------------------------------------------------------------------
  // Typing

  override inputHandler(event: Event) {
    const cursor = this.isComposed ? null : this.getCursor()
    if (!cursor) return
    if (isInputEvent(event)) this.markInput(event.inputType, event.data)
    const { start, end } = cursor
    const shown = this.#view?.readTyped(document.getSelection()?.anchorNode ?? null) ?? ''
    const closed = isInputEvent(event) && event.data ? closeLines(shown, start.offset, this.pairs.all) : null
    if (closed) {
      this.text = closed.text
      return super.setCursor(closed.start, closed.end, true)
    }
    const { text, offset } = this.pairs.complete(event, { text: shown, offset: end.offset })
    this.text = text
    super.setCursor(offset, offset, true)
    const isEnd = isInputEvent(event) && /^[`~$>]$/.test(event.data ?? '')
    const source = isEnd ? this.#closedSource(offset) : null
    this.#typedEnd = source === null ? null : { text, source }
  }

  /** Without the closing line that ends at the caret; null where there is none. */
  #closedSource(start: number, end = start): string | null {
    const { outContainer: block, text } = this
    if (this.#typedEnd?.text === text && start === text.length) return this.#typedEnd.source
    if (start < end || !block || (block.is('code-block') && block.meta.type !== 'fenced')) return null
    const typed = withoutBlanks(text.slice(0, start), typedColumn(block))
    const behind = text.slice(end)
    // Brackets that were put in behind the caret stay there, but no line that anybody has written follows.
    const putIn = this.pairs.all.filter(({ end }) => end <= behind.length)
    const rest = putIn.length > 0 && behind.replace(/\s/g, '').length === putIn.length ? behind : ''
    const source = withoutClosingLine(typed + behind.slice(rest.length), typed.length, block.blockName)
    return source === null ? null : source + rest
  }

  override blurHandler() {
    super.blurHandler()
    if (this.outMostBlock) this.#dropClosingLine()
    this.#typedEnd = null
  }

  /** Enter still leaves the code. */
  override settle() {
    if (this.isComposed || !this.#dropClosingLine()) return
    this.setCursor(this.text.length, this.text.length, true)
  }

  #dropClosingLine(): boolean {
    const { text, source } = this.#typedEnd ?? {}
    if (source === undefined || text !== this.text || text === source) return false
    this.vorna.editor.history.inNewestStep(() => {
      this.text = source
    })
    this.update()
    this.#typedEnd = { text: source, source }
    return true
  }

  /**
   * The browser edits lines. Where a line feed goes it would join the elements that hold them, and does so in its
   * own way.
   */
  override beforeInputHandler(event: InputEvent) {
    const [range] = event.getTargetRanges()
    if (!range || !event.cancelable) return
    const start = getOffsetOfPosition({ node: range.startContainer, offset: range.startOffset }, this.domNode)
    const end = getOffsetOfPosition({ node: range.endContainer, offset: range.endOffset }, this.domNode)
    if (!this.text.slice(start, end).includes('\n')) return
    event.preventDefault()
    this.#replace(start, end, event.inputType.startsWith('insert') ? (event.data ?? '') : '', event.inputType)
  }

  override composeHandler(event: Event) {
    const cursor = event.type === 'compositionstart' ? this.getCursor() : null
    if (cursor && this.text.slice(cursor.start.offset, cursor.end.offset).includes('\n')) {
      this.#replace(cursor.start.offset, cursor.end.offset, '', 'deleteContent')
    }
    // Where the text does not take it, what the page shows of it is painted over.
    if (event.type === 'compositionend') this.#view?.readTyped(document.getSelection()?.anchorNode ?? null)
    super.composeHandler(event)
  }

  #replace(from: number, to: number, inserted: string, inputType: string) {
    const text = this.text.slice(0, from) + inserted + this.text.slice(to)
    this.#edit({ text, start: from + inserted.length, end: from + inserted.length }, inputType, inserted)
  }

  #edit({ text, start, end }: IEditedCode, inputType: string, data: string | null = null) {
    this.markInput(inputType, data)
    this.write(text, start, end)
  }

  /** A new line in the place of what is selected. It keeps the indentation. With Shift it leaves the code. */
  override enterHandler(event: Event) {
    event.preventDefault()
    const cursor = this.getCursor()
    if (!cursor) return
    if (isKeyboardEvent(event) && event.shiftKey) {
      const next = this.nextContentInContext() ?? appendParagraph(this)
      next?.setCursor(0, 0, true)
      return
    }
    const { outContainer: block } = this
    const column = block ? typedColumn(block) : 0
    const source = this.#closedSource(cursor.start.offset, cursor.end.offset)
    if (block && source !== null) return this.#leave(block, source, column > 0)
    const typed = withoutBlanks(this.text.slice(0, cursor.start.offset), column)
    this.pairs.moveUp(typed.lastIndexOf('\n') + 1, cursor.start.offset - typed.length)
    const left = typed + this.text.slice(this.#endOfLine(cursor.end.offset))
    this.#edit(breakLine(left, typed.length, this.tab), 'insertText', '\n')
  }

  /** Behind the quotation marks that were put in and nobody came to: a string, or what was none, ends with its line. */
  #endOfLine(offset: number): number {
    const { text, pairs } = this
    const isPutIn = (place: number) => pairs.all.some(({ end }) => text.length - end === place)
    while (/["']/.test(text.charAt(offset)) && isPutIn(offset)) offset += 1
    return offset
  }

  #leave(block: Parent, source: string, isTypedInItem: boolean) {
    this.markInput('insertParagraph', '\n')
    this.text = source
    this.update()
    const item = block.parent
    const paragraph = { name: 'paragraph', text: '' } as const
    const isItem = isTypedInItem && isListItem(item)
    const next = isItem ? createItemLike(item, [paragraph]) : createBlock(this.vorna, paragraph)
    const above = isItem ? item : block
    above.parent?.insertAfter(next, above)
    loosenAround(next)
    placeCursorIn(next)
  }

  protected override get tab(): string {
    // The program that reads such a file takes nothing else.
    return /^make(?:file)?$/i.test(this.lang) ? '\t' : indentStep(this.text, this.vorna.options.tabSize)
  }

  /** Writes out the tag before the caret, or moves lines in and out. */
  override tabHandler(event: Event) {
    event.preventDefault()
    const cursor = this.getCursor()
    if (!cursor) return
    const { text } = this
    const selected = { text, start: cursor.start.offset, end: cursor.end.offset }
    if (isKeyboardEvent(event) && event.shiftKey)
      return this.#edit(indentLines(selected, this.tab, true), 'deleteContent')

    const word = text.slice(0, selected.start).split(/\s/).at(-1) ?? ''
    const expanded = /markup|html|xml|svg|mathml/.test(this.lang) ? expandTag(selected, word) : null
    if (expanded) this.#edit(expanded, 'insertText')
    else if (text.slice(selected.start, selected.end).includes('\n'))
      this.#edit(indentLines(selected, this.tab, false), 'insertText')
    else this.insertTab()
  }

  /** At the start of the code its block becomes a paragraph; what a file says of itself stays together. */
  override backspaceHandler(event: Event) {
    const cursor = this.getCursor()
    if (!cursor?.isCollapsed || cursor.start.offset > 0) return
    event.preventDefault()
    const { outContainer: block, text } = this
    if (block?.is('frontmatter') && text.trim()) return
    if (!block) return
    // Read again, HTML would be the same block: up to its first empty line it becomes words.
    const [words = ''] = block.is('html-block') ? text.split(/\n(?=[ \t]*\n)/, 1) : []
    const rest = text.slice(words.length)
    const states = rest.trim() || !words ? this.jsonState.markdownToState(rest) : []
    const blocks = states.map((state) => createBlock(this.vorna, state))
    if (words) blocks.unshift(createParagraph(this.vorna, words))
    replaceByRow(block, blocks)
    blocks[0]?.firstContentInDescendant()?.setCursor(0, 0, true)
  }
}

function isSame(before: ISelection, after: ISelection | null): boolean {
  return (
    after !== null &&
    [before.anchor, before.focus].every(({ block, offset }, index) => {
      const end = index === 0 ? after.anchor : after.focus
      return end.block === block && end.offset === offset
    })
  )
}
