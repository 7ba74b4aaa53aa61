import { isEqual } from 'es-toolkit'
import type { Content } from './block/base/content'
import type { Parent } from './block/base/parent'
import { replaceWord } from './block/base/words'
import { PARSE_AFFECTING_OPTIONS, VORNA_DEFAULT_OPTIONS } from './config'
import { APPEARANCE, applyAppearance, getContainer } from './container'
import { Editor } from './editor'
import { createTable, deleteParagraph, duplicate, insertImage, insertParagraph } from './editor/commands/blocks'
import { format } from './editor/commands/format'
import { resetToParagraph, updateParagraph } from './editor/commands/paragraph'
import { insertImageFiles } from './editor/dragDropImage'
import { type EngineEventName, type EngineListener, EventCenter } from './eventCenter'
import { I18n } from './i18n'
import * as review from './review/commands'
import type { Decision } from './review/decide'
import { getMarkdownForExport, type IExportReader } from './review/export'
import { normalizeInitials, type ReviewScope } from './review/marks'
import type { IReplaceOptions, Search } from './search'
import type { ISearchOptions } from './search/match'
import { isInPlace } from './selection/imageSelection'
import { movedSelection } from './selection/movedPlace'
import { isBefore } from './selection/pagePlaces'
import {
  getCursorOffset,
  getLineInSight,
  setCursor,
  setCursorByOffset,
  showLineInSight,
} from './selection/sourceCursor'
import type { IPublicCursorInput, ISelection, ITextPlace } from './selection/types'
import { addressRewrite } from './state/addresses'
import { findAnchor } from './state/anchors'
import { giveData, holdData } from './state/heldData'
import { plainHistory, withoutBlocks } from './state/history'
import type { IHistorySnapshot } from './state/historyEntry'
import { replaceRun } from './state/historyTexts'
import { sharedNames } from './state/notes'
import { isEmptyOperation } from './state/operations'
import { rewriteBlock } from './state/rewriteBlock'
import { type IPlainStart, type ITextSteps, readSteps } from './state/textSteps'
import type {
  IBlockState,
  ICriticMark,
  IHistorySelection,
  IIndexCursor,
  ILineInSight,
  ILocale,
  ITocEntry,
  IUiPluginInstance,
  IVornaOptions,
} from './types'
import { Ui } from './ui/ui'

/** Given by the page that bundles the engine. */
declare const VORNA_VERSION: string | undefined

/** A floating tool. The host registers it once per page, before the engine starts. */
export interface IUiPlugin {
  pluginName?: string
  new (vorna: Vorna, options: Record<string, unknown>): IUiPluginInstance
}

/**
 * The one object through which a page creates, configures, reads, commands and ends an engine. It holds
 * little logic of its own: most operations belong to the part that they name.
 */
export class Vorna {
  static plugins: Array<{ plugin: IUiPlugin; options: Record<string, unknown> }> = []

  /** Page-wide, for every engine that starts afterwards: register each tool once. */
  static use(plugin: IUiPlugin, options: Record<string, unknown> = {}) {
    Vorna.plugins.push({ plugin, options })
  }

  version = typeof VORNA_VERSION === 'undefined' ? 'dev' : VORNA_VERSION
  options: IVornaOptions
  eventCenter: EventCenter
  /** The editable container, which also scrolls. */
  domNode: HTMLElement
  editor: Editor
  ui: Ui
  i18n: I18n
  /** The initials under which suggest mode records every edit; null while it is off. */
  suggestInitials: string | null = null
  /** This engine's tools by their `pluginName`. */
  _uiPlugins: Record<string, IUiPluginInstance> = {}
  /** All of them: a tool need not have a name, and two may share one. */
  private _tools: IUiPluginInstance[] = []

  constructor(element: HTMLElement, options: Partial<IVornaOptions> = {}) {
    this.options = { ...VORNA_DEFAULT_OPTIONS, ...options }
    this.eventCenter = new EventCenter()
    this.domNode = getContainer(element, this.options)
    this.editor = new Editor(this)
    this.ui = new Ui(this)
    this.i18n = new I18n(this, this.options.locale)
    this.eventCenter.attachDOMEvent(this.domNode, 'focus', () => this.eventCenter.emit('focus'))
    this.eventCenter.attachDOMEvent(this.domNode, 'blur', () => this.eventCenter.emit('blur'))
  }

  init() {
    this.editor.init()
    for (const { plugin: Tool, options } of Vorna.plugins) {
      const tool = new Tool(this, options)
      this._tools.push(tool)
      if (Tool.pluginName) this._uiPlugins[Tool.pluginName] = tool
    }
  }

  /** The engine is not used again. */
  destroy() {
    this.eventCenter.detachAllDomEvents()
    this.eventCenter.unsubscribeAll()
    this.editor.destroy()
    this.domNode.remove()
    this.ui.hideAllFloatTools()
    for (const tool of this._tools) tool.destroy?.()
  }

  // ---------------------------------------------------------------------------------------------
  // Options and language

  /** `forceRender` shows the new values in what stands already, reading the Markdown again where it matters. */
  setOptions(options: Partial<IVornaOptions>, forceRender = false) {
    // What was typed before the change is read by the old rules.
    if (forceRender) this.flush()
    const { jsonState, history } = this.editor
    const isReadAgain = forceRender && PARSE_AFFECTING_OPTIONS.some((key) => key in options)
    const before = isReadAgain ? { text: jsonState.getText(), history: history.getHistory() } : null
    Object.assign(this.options, options)
    const { domNode } = this
    const { spellcheckEnabled, spellcheckHideMarks, hideQuickInsertHint } = options
    if (spellcheckEnabled !== undefined) domNode.setAttribute('spellcheck', String(spellcheckEnabled))
    if (spellcheckHideMarks !== undefined) domNode.classList.toggle('vn-hide-spelling-marks', spellcheckHideMarks)
    if (hideQuickInsertHint !== undefined) {
      domNode.classList.toggle('vn-show-quick-insert-hint', !hideQuickInsertHint)
    }
    const apply = () => applyAppearance(domNode, options)
    const { scrollPage } = this.editor
    // Another type size breaks all lines anew. For anything else a document that has just opened is not laid out.
    if (scrollPage && APPEARANCE.some((key) => key in options)) scrollPage.reading.keep(apply)
    else apply()
    if (before) {
      jsonState.setContent(before.text)
      history.setHistory(before.history)
    }
    if (forceRender) this._render()
  }

  setListIndentation(listIndentation: IVornaOptions['listIndentation']) {
    this.setOptions({ listIndentation }, true)
  }

  setFocusMode(on: boolean) {
    this.domNode.classList.toggle('vn-focus-mode', on)
    this.options.focusMode = on
  }

  locale(locale: ILocale) {
    this.i18n.locale(locale)
    this.flush()
    this._render()
  }

  /** Builds the live tree anew from the document state. The selection stays. */
  private _render() {
    const { scrollPage, jsonState, selection } = this.editor
    if (!scrollPage) return
    // What they stand beside is about to go.
    this.hideAllFloatTools()
    const live = selection.getPlace()
    const { anchorBlock, anchor } = selection
    const path = anchorBlock?.outMostBlock && anchorBlock.path
    // The caret can be far from what is being read.
    scrollPage.reading.keep(() => {
      scrollPage.updateState(jsonState.state)
      const block = path && scrollPage.queryBlock([...path])
      if (live) this.editor.restoreSelection(live, true)
      // The focus is elsewhere, and comes back to the same words.
      else if (block?.isContent() && anchor) selection.keepPlace(block, anchor.offset)
      this.editor.searchModule.findAnew()
    })
  }

  // ---------------------------------------------------------------------------------------------
  // Events

  on<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.eventCenter.on(event, listener)
  }
  off<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.eventCenter.off(event, listener)
  }
  once<K extends EngineEventName>(event: K, listener: EngineListener<K>) {
    this.eventCenter.once(event, listener)
  }

  // ---------------------------------------------------------------------------------------------
  // The document

  getState(): IBlockState[] {
    return this.editor.jsonState.getState()
  }
  /** All laid out in one way. What is saved, and shown as plain text, is `getText`. */
  getMarkdown(): string {
    return giveData(this.editor.clipboard.uploads.resolve(this.editor.jsonState.getMarkdown(true)))
  }
  /**
   * The document as its author has laid it out. It has names in place of the data of pictures: `giveData` makes the
   * Markdown of it.
   */
  getText(): string {
    const { clipboard, jsonState } = this.editor
    return holdData(clipboard.uploads.resolve(jsonState.getText()))
  }
  getTOC(): ITocEntry[] {
    return this.editor.jsonState.getTOC()
  }
  /** The text that a link within the document leads to, by a name, an id or a heading; null without such a place. */
  findAnchor(anchor: string): Content | null {
    this.flush()
    const { jsonState, inlineRenderer } = this.editor
    const path = findAnchor(jsonState.state, anchor, { ...this.options, labels: inlineRenderer.labels })
    const text = path && this.editor.scrollPage?.queryBlock([...path])
    return text?.isContent() ? text : null
  }
  /** Applies the edits that wait for the next frame. */
  flush() {
    this.editor.activeContentBlock?.composing.record()
    this.editor.jsonState.flush()
  }
  /** Before the text goes to a file or out of sight: markers of a format for words that did not come stay behind. */
  settle() {
    this.editor.activeContentBlock?.settle()
    this.flush()
  }
  /** Another document, with an undo history of its own. */
  setContent(content: string | IBlockState[], autoFocus = false) {
    this.editor.setContent(content, autoFocus)
  }
  /** A document that was here before, as it was left, with its undo history. */
  bringBack(markdown: string, history: IHistorySnapshot) {
    this.editor.bringBack(markdown, history)
  }

  /** Replaces the whole document as one undo step on top of the earlier ones; false when nothing differs. */
  replaceContent(content: string | IBlockState[]): boolean {
    this.flush()
    const { jsonState, history, selection } = this.editor
    const { op, prevState, nextState } = jsonState.buildReplaceOp(content)
    if (!op || op.length === 0) return false
    const live = selection.getPlace()
    history.recordRebuild(op, prevState, live)
    const moved = live && movedSelection(live, prevState, nextState)
    history.suppressRecording(() => this.editor.rebuildContents(op, moved, 'api'))
    if (typeof content === 'string') jsonState.authorsText.give(holdData(content), jsonState.state)
    return true
  }

  /**
   * What was done to a document as plain text, with every step that led there. `start` is the document as it was
   * before; this one may have followed some of the steps since.
   */
  takeSteps(start: IPlainStart, steps: ITextSteps) {
    this.flush()
    const { jsonState, history, selection } = this.editor
    const { state, text, undo, redo } = readSteps(start, steps, (markdown) => jsonState.markdownToState(markdown))
    const live = selection.getPlace()
    const moved = live && movedSelection(live, jsonState.state, state)
    const change = replaceRun(jsonState.state, state, isEqual)
    if (!isEmptyOperation(change)) history.suppressRecording(() => this.editor.rebuildContents(change, moved, 'api'))
    jsonState.authorsText.bringBack(text)
    history.takeSteps(start.history, undo, redo)
  }
  /** For `takeSteps`. */
  getStart(selection: IHistorySelection | null): IPlainStart {
    this.flush()
    const { state, authorsText } = this.editor.jsonState
    const history = this.putAside()
    return { state: history.state ?? state, text: authorsText.keep(), history, selection: withoutBlocks(selection) }
  }

  /**
   * The text that another hand has made of the document. No undo step brings the old one back, and caret and window
   * stay at their words.
   */
  followContent(markdown: string) {
    this.flush()
    this.editor.followContent(markdown)
  }

  /**
   * For a document that went to another folder. It is as if it had always had these addresses: whoever takes back
   * an edit keeps his pictures.
   */
  changeAddresses(change: (address: string) => string) {
    this.flush()
    const { jsonState, history, selection } = this.editor
    const rewrite = addressRewrite(change)
    const { op, prevState, nextState } = jsonState.buildReplaceOp(
      jsonState.state.map((state) => rewriteBlock(state, rewrite)),
    )
    if (!op || op.length === 0) return
    const live = selection.getPlace()
    const moved = live && movedSelection(live, prevState, nextState)
    history.rewriteTexts(rewrite)
    history.suppressRecording(() => this.editor.rebuildContents(op, moved, 'api'))
  }

  undo() {
    this.flush()
    this.ui.hideOffers()
    this.editor.history.undo()
  }
  redo() {
    this.flush()
    this.ui.hideOffers()
    this.editor.history.redo()
  }
  /** For `bringBack`. */
  putAside(): IHistorySnapshot {
    return this.editor.clipboard.uploads.getHistory()
  }
  /** Plain data that survives JSON. */
  getHistory(): IHistorySnapshot {
    return plainHistory(this.putAside())
  }
  setHistory(history: IHistorySnapshot) {
    const { jsonState } = this.editor
    // The text does not say everything: an empty paragraph is gone, and a fence without an end has become code.
    if (history.state && !isEqual(history.state, jsonState.state)) this.bringBack(jsonState.getText(), history)
    else this.editor.history.setHistory(history)
  }
  clearHistory() {
    this.editor.history.clear()
  }

  // ---------------------------------------------------------------------------------------------
  // Find and replace: the answer is the module itself, with `matches`, `index` and `value`

  search(value: string, options: Partial<ISearchOptions> = {}): Search {
    return this.editor.searchModule.search(value, options)
  }
  find(action: 'next' | 'prev'): Search {
    return this.editor.searchModule.find(action)
  }
  replace(value: string, options: IReplaceOptions = {}): Search {
    return this.editor.searchModule.replace(value, options)
  }

  // ---------------------------------------------------------------------------------------------
  // Focus, caret and selection

  focus() {
    this.editor.focus()
  }

  blur(isRemoveAllRange = false, unSelect = false) {
    if (isRemoveAllRange) document.getSelection()?.removeAllRanges()
    if (unSelect) this.editor.selection.clearImage()
    this.editor.activeContentBlock = null
    this.hideAllFloatTools()
    this.domNode.blur()
  }

  hasFocus(): boolean {
    return this.domNode.contains(document.activeElement)
  }
  selectAll() {
    this.editor.selection.selectAll()
  }
  getSelection(): ISelection | null {
    return this.editor.selection.getSelection()
  }
  setCursor(cursor: IPublicCursorInput) {
    setCursor(this, cursor)
  }
  setCursorByOffset(cursor: IIndexCursor): boolean {
    return setCursorByOffset(this, cursor)
  }
  getCursorOffset(): IIndexCursor | null {
    return getCursorOffset(this)
  }
  /** What stays in its place on the screen when the document is shown as plain text, and the way back. */
  getLineInSight(): ILineInSight | null {
    return getLineInSight(this)
  }
  showLineInSight(line: ILineInSight) {
    showLineInSight(this, line)
  }
  replaceCurrentWordInlineUnsafe(word: string, replacement: string): boolean {
    const content = this.editor.activeContentBlock
    let isReplaced = false
    this.editor.history.asOneStep(() => {
      isReplaced = content !== null && replaceWord(content, word, replacement)
    })
    return isReplaced
  }

  // ---------------------------------------------------------------------------------------------
  // Commands at the caret, each a step of its own: without one, or with a word that they do not know, they do nothing

  /** Toggles an inline format over the selection. */
  format(type: string) {
    this.editor.history.asOneStep(() => format(this, type))
  }
  /** Turns the block at the caret into another kind, or back. */
  updateParagraph(type: string) {
    this.editor.history.asOneStep(() => updateParagraph(this, type))
  }
  resetToParagraph(block: Parent) {
    this.editor.history.asOneStep(() => resetToParagraph(this, block))
  }
  duplicate() {
    this.editor.history.asOneStep(() => duplicate(this))
  }
  deleteParagraph() {
    this.editor.history.asOneStep(() => deleteParagraph(this))
  }
  insertParagraph(location: 'before' | 'after' = 'after', text = '', outMost = false) {
    this.editor.history.asOneStep(() => insertParagraph(this, location, text, outMost))
  }
  createTable(size: { rows: number; columns: number }, { replace = false } = {}) {
    this.editor.history.asOneStep(() => createTable(this, size, replace))
  }
  insertImage({ src = '', alt = '' }: { src?: string; alt?: string }) {
    this.editor.history.asOneStep(() => insertImage(this, { src, alt }))
  }
  /** As if they were dropped below the block at the caret. */
  insertImageFiles(files: readonly File[]) {
    insertImageFiles(this, files)
  }

  // ---------------------------------------------------------------------------------------------
  // Clipboard

  copyAsMarkdown() {
    this.editor.clipboard.copyAsMarkdown()
  }
  copyAsHtml() {
    this.editor.clipboard.copyAsHtml()
  }
  copyAsRich() {
    this.editor.clipboard.copyAsRich()
  }
  pasteAsPlainText(): Promise<void> {
    return this.editor.clipboard.pasteAsPlainText()
  }
  /** The path of a stored picture, or a data address. */
  pasteImage(source: string): Promise<void> {
    return this.editor.clipboard.pasteImage(source)
  }

  // ---------------------------------------------------------------------------------------------
  // Review

  /** Null ends suggest mode; false when the initials are not one to four letters. */
  setSuggestMode(initials: string | null): boolean {
    const normalized = initials === null ? null : normalizeInitials(initials)
    if (initials !== null && normalized === null) return false
    this.suggestInitials = normalized
    this.eventCenter.emit('suggest-mode-change', normalized)
    return true
  }

  /** The review marks of all formatted texts in document order; `index` is what selects one. */
  getCriticMarks(): ICriticMark[] {
    return review.getCriticMarks(this)
  }
  /** Brings a mark into view and the caret behind it. False when there is none with that index. */
  selectCriticMark(index: number): boolean {
    return review.selectCriticMark(this, index)
  }
  hasCriticAtCursor(): boolean {
    return review.hasCriticAtCursor(this)
  }
  /** Decides the mark at the caret, if there is one. */
  resolveCriticAtCursor(decision: Decision): boolean {
    return review.resolveCriticAtCursor(this, decision)
  }
  /** Decides the mark that starts at an offset of a text, wherever the caret is. */
  resolveCriticInBlock(content: Content, start: number, decision: Decision): boolean {
    return review.resolveCriticInBlock(content, start, decision)
  }
  /** The number of texts that changed. */
  resolveAllCritics(decision: Decision, scope: ReviewScope): number {
    return review.resolveAllInDocument(this, decision, scope)
  }
  /** The document for another program: its marks as tracked changes, or the text that accepting all would leave. */
  getMarkdownForExport(mode: 'tracked' | 'accept-all', reader?: IExportReader): string {
    return getMarkdownForExport(this, mode, reader)
  }
  /** The names that several notes of the document have. */
  getSharedNoteNames(): string[] {
    return sharedNames(this.editor.jsonState.state)
  }
  /** An empty note at the selection, for the reviewer to write. */
  addComment(initials: string): boolean {
    return review.addComment(this, initials)
  }

  /** The live selection in document order. */
  _liveSelectionRange(): IOrderedRange | null {
    const { image, isLeftForText } = this.editor.selection
    // The page's own caret is anywhere then.
    if (image && !isLeftForText) {
      const { block, token } = image
      return isInPlace(image)
        ? { first: block, firstOffset: token.range.start, last: block, lastOffset: token.range.end }
        : null
    }
    const selection = this.getSelection()
    return selection && inOrder(selection.anchor, selection.focus)
  }

  /**
   * The committed selection in document order: it outlives a trip into a menu or a dialog, but can lag behind
   * what the mouse selected last.
   */
  _orderedSelectionRange(): IOrderedRange | null {
    const { anchor, focus } = this.editor.selection
    return anchor && focus && inOrder(anchor, focus)
  }

  hideAllFloatTools() {
    this.ui.hideAllFloatTools()
  }
  /** Loads every picture again. */
  invalidateImageCache() {
    this.editor.inlineRenderer.invalidateImageCache()
  }
}

/** Two ends in document order. */
export interface IOrderedRange {
  first: Content
  firstOffset: number
  last: Content
  lastOffset: number
}

function inOrder(anchor: ITextPlace, focus: ITextPlace): IOrderedRange {
  const [first, last] = isBefore(focus, anchor) ? [focus, anchor] : [anchor, focus]
  return { first: first.block, firstOffset: first.offset, last: last.block, lastOffset: last.offset }
}
