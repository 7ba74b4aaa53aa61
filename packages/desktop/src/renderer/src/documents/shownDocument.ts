/**
 * All tabs of a window share one engine. This is the document that it holds: how it came from its tab, and how
 * text, caret, undo steps and reading place go back there.
 */
import {
  giveData,
  type IHistorySelection,
  type IReadingPlace,
  type IStoredImage,
  movesBetween,
  type Vorna,
} from 'vorna'
import type { FileChange } from '../bus'
import { scrollToCursor, selectInPlace } from '../components/editorView/scrolling'
import type { useEditorStore } from '../store/editor'
import type { useReviewStore } from '../store/review'
import { applyCursor, cursorInText, isIndexCursor, movedCursor, placeInText, serializeCursor } from './carets'
import type { OpenDocument } from './openDocument'
import { PendingCommit } from './pendingCommit'
import { WordCounter } from './wordCounter'

const REVIEW_DELAY = 250
const READING_CHECK = 100

export class ShownDocument {
  /** That the engine holds: the current one, but for the moment of a change. */
  #document: OpenDocument | null = null
  /** Plain text is laid over the document, which only follows. */
  isCovered = false
  /** The tab's text when it was covered. */
  #coveredText = ''
  /** Where the caret was then: undoing what was done in the plain text leads back to it. */
  #coveredSelection: IHistorySelection | null = null
  /** The text that the engine was given last, or wrote. */
  #text = ''
  #pending = new PendingCommit((since) => this.#commit(since))

  #counter = new WordCounter()
  #reviewTimer: ReturnType<typeof setTimeout> | undefined
  #readingTimer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly engine: Vorna,
    private readonly editor: ReturnType<typeof useEditorStore>,
    private readonly review: ReturnType<typeof useReviewStore>,
  ) {}

  get tabId(): string {
    return this.#document?.id ?? ''
  }

  // ---------------------------------------------------------------------------------------------
  // To the tab

  /** The engine has changed the document. */
  changed(): void {
    // The covering view has the newer text.
    if (this.isCovered) return
    // That there is something to save shows at once.
    this.#pending.schedule(this.editor.currentFile?.isSaved === true)
    this.#findReviewMarks(REVIEW_DELAY)
  }

  #commit(since?: number): void {
    const { engine, tabId: id } = this
    if (!id) return
    // What is compared and counted has none of the data of its pictures.
    const text = engine.getText()
    const markdown = giveData(text)
    this.#text = markdown
    this.editor.LISTEN_FOR_CONTENT_CHANGE({
      id,
      markdown,
      wordCount: this.#counter.count(text),
      toc: engine.getTOC(),
      since,
    })
  }

  /** They are looked for in the whole document, which waits for a pause in the typing. */
  #findReviewMarks(delay: number): void {
    clearTimeout(this.#reviewTimer)
    this.#reviewTimer = setTimeout(() => this.review.SET_MARKS(this.engine.getCriticMarks()), delay)
  }

  flush(): void {
    this.engine.settle()
    this.#pending.flush()
  }

  /** Before the engine gets another document. */
  #leave(): void {
    const document = this.#document
    if (!document) return
    const { engine } = this
    this.#follow(document.markdown)
    const history = engine.putAside()
    if (!this.isCovered) this.#placeCaret()
    const ownPlace = this.notePlace()
    const ownCursor = this.isCovered ? null : serializeCursor(engine.getSelection())
    document.left = { text: document.markdown, history, cursor: document.cursor, ownCursor, ownPlace }
  }

  /** While a tool has the focus, or cells are selected, the text has none. */
  #placeCaret(): void {
    const { engine } = this
    const { selection } = engine.editor
    const place = serializeCursor(selection.getPlace())
    if (!place) engine.focus()
    else if (selection.holdsOther()) engine.setCursor(place)
  }

  /** Tells the tab where its caret and its reader are; answers the reader's place among the engine's own blocks. */
  notePlace(): IReadingPlace | undefined {
    const { engine } = this
    const tab = this.#document
    const isAtStart = engine.domNode.scrollTop === 0
    const place = (!this.isCovered && !isAtStart && engine.editor.scrollPage?.reading.readFirst()) || undefined
    if (tab) {
      tab.readingPlace = place && placeInText(engine, place)
      if (!this.isCovered) tab.cursor = cursorInText(engine) ?? tab.cursor
    }
    return place
  }

  /** A document that was put aside gets what was still on its way, as if it had been there before. */
  changeAside(id: string, change: IStoredImage['replaceIn']): void {
    const tab = this.editor.tabs.find((candidate) => candidate.id === id)
    if (!tab) return
    const { left, markdown: before } = tab
    const { markdown } = change({ markdown: before })
    if (markdown === before) return
    this.editor.LISTEN_FOR_CONTENT_CHANGE({ id, markdown })
    if (!left) return
    const { markdown: text, history = left.history } = change({ markdown: left.text, history: left.history })
    tab.left = { ...left, text: left.text === before ? tab.markdown : text, history }
  }

  /** In a document that was put aside, caret and reader stay at their words when another program changes its text. */
  movePlaces(id: string, before: string): void {
    const tab = this.editor.tabs.find((candidate) => candidate.id === id)
    if (!tab) return
    const { left, cursor, readingPlace } = tab
    const { jsonState } = this.engine.editor
    const move = movesBetween(jsonState.markdownToState(before), jsonState.markdownToState(tab.markdown))
    if (readingPlace) tab.readingPlace = { ...readingPlace, ...move(readingPlace) }
    if (!cursor || isIndexCursor(cursor)) return
    tab.cursor = movedCursor(cursor, move)
    if (left?.cursor === cursor) tab.left = { ...left, cursor: tab.cursor }
  }

  /** The engine ends. */
  stop(): void {
    this.#pending.cancel()
    clearTimeout(this.#reviewTimer)
    clearTimeout(this.#readingTimer)
  }

  // ---------------------------------------------------------------------------------------------
  // From the tab

  handleFileChange(change: FileChange): void {
    const { id, markdown, cursor, isUntouched, isReload } = change
    const { engine } = this
    if (isUntouched !== undefined) this.#takeBack(change)
    else if (isReload && id === this.tabId) this.#takeOver(change)
    else if (id === this.tabId && this.isCovered) {
      // A place to go to, in the plain text that lies over this one.
    } else if (id === this.tabId && markdown === this.#text) {
      applyCursor(engine, cursor)
      scrollToCursor(engine, 0)
      engine.editor.selection.showFoundImage()
    } else this.#load(change)
  }

  /** What another program has made of the document. */
  #takeOver({ markdown, before = '', changeAddress, isChosen }: FileChange): void {
    const { engine } = this
    // What was written into the plain text is the writer's own.
    if (before) this.#follow(before)
    if (isChosen) engine.replaceContent(markdown)
    else if (changeAddress && !this.isCovered) engine.changeAddresses(changeAddress)
    else engine.followContent(markdown)
    if (this.isCovered) this.#coveredText = markdown
    if (this.#document) this.#document.plainStart = undefined
    this.#replaced()
  }

  /** Plain text was shown and edited. */
  #takeBack({ id, markdown, cursor, isUntouched }: FileChange): void {
    if (id !== this.tabId) return
    const { engine } = this
    const isEdited = this.#takeSteps(markdown)
    this.uncover()
    if (isEdited) this.#replaced()
    // An edit that was taken back there has left the tab unsaved.
    else this.#commit()
    const own = isUntouched ? serializeCursor(this.#coveredSelection) : null
    this.#coveredSelection = null
    selectInPlace(() => {
      applyCursor(engine, own ?? cursor)
      // The caret stood where the rendered document has no text.
      if (!engine.hasFocus()) engine.focus()
    })
    this.#showLine()
  }

  #replaced(): void {
    this.#pending.cancel()
    this.#commit()
    this.#contentsChanged()
  }

  #load({ id, markdown, cursor }: FileChange): void {
    const { engine } = this
    this.#pending.flush()
    this.#leave()
    this.#document = this.editor.tabs.find((candidate) => candidate.id === id) ?? null
    this.#coveredSelection = null
    engine.hideAllFloatTools()
    const left = this.#document?.left
    const text = left?.text ?? markdown
    if (left) engine.bringBack(text, left.history)
    else engine.setContent(text)
    this.#text = text
    this.#coveredText = text
    this.#contentsChanged()
    const isWhereLeft = left !== undefined && cursor === left.cursor
    const ownCursor = (isWhereLeft && left.ownCursor) || cursor
    this.#goTo(ownCursor, left ? left.ownPlace : this.#document?.readingPlace)
    if (this.isCovered) {
      this.#keepCoveredCaret(isIndexCursor(ownCursor))
      this.noteLine()
    }
    // Meanwhile another program has changed it.
    if (markdown !== text) this.#takeOver({ id, markdown })
  }

  /** The tab that is current when the view mounts; the engine has opened its text. */
  open(): void {
    const tab = this.editor.currentFile
    if (!tab) return
    this.#document = tab
    this.#text = tab.markdown
    this.#contentsChanged()
    this.#goTo(tab.cursor, tab.readingPlace)
  }

  #goTo(cursor: FileChange['cursor'], place: IReadingPlace | undefined): void {
    const { engine } = this
    engine.domNode.scrollTop = 0
    // A caret whose place is gone leaves the focus to the start of the document.
    engine.focus()
    applyCursor(engine, cursor)
    if (!this.isCovered && this.#document?.inSight) this.#showLine()
    else if (place) engine.editor.scrollPage?.reading.show(place)
    else if (isIndexCursor(cursor)) scrollToCursor(engine)
  }

  /** A long text shows before it is read to its end, and asking for its headings would not let that wait. */
  #contentsChanged(): void {
    clearTimeout(this.#readingTimer)
    if (this.engine.editor.jsonState.isRead) {
      this.editor.UPDATE_TOC(this.engine.getTOC())
      this.#findReviewMarks(0)
    } else {
      this.editor.UPDATE_TOC([])
      this.#readingTimer = setTimeout(() => this.#contentsChanged(), READING_CHECK)
    }
  }

  // ---------------------------------------------------------------------------------------------
  // Source mode

  /** Just before plain text is laid over the document: its view opens on the text and caret of the tab. */
  cover(): void {
    const { engine } = this
    this.flush()
    engine.hideAllFloatTools()
    this.#placeCaret()
    this.#coveredText = this.editor.currentFile?.markdown ?? ''
    this.#keepCoveredCaret()
    this.noteLine()
    this.isCovered = true
    // No key may reach a text that nobody sees.
    engine.domNode.inert = true
  }

  /** Plain text will show the same there. It is asked for before the bars around the text change. */
  noteLine(): void {
    const tab = this.editor.currentFile
    if (tab) tab.inSight ??= this.engine.getLineInSight() ?? undefined
  }

  /** Where the plain text was left. */
  #showLine(): void {
    const tab = this.#document
    if (tab?.inSight) this.engine.showLineInSight(tab.inSight)
    if (tab) tab.inSight = undefined
  }

  #keepCoveredCaret(isKnownInText = false): void {
    const tab = this.editor.currentFile
    if (tab && !isKnownInText) tab.cursor = this.engine.getCursorOffset()
    this.#coveredSelection = this.engine.getSelection()
  }

  /** Before the engine is asked for the document: it gets what was typed into the plain text over it. */
  catchUp(): void {
    this.editor.flushActiveEditor()
    if (this.#follow(this.editor.currentFile?.markdown ?? '')) this.#contentsChanged()
  }

  /** Answers whether the plain text has become another one. */
  #follow(markdown: string): boolean {
    if (!this.isCovered || markdown === this.#coveredText) return false
    this.#takeSteps(markdown)
    return true
  }

  /** What was done in the plain text can be taken back here, step by step. Answers whether it was anything. */
  #takeSteps(markdown: string): boolean {
    const tab = this.#document
    if (!tab) return false
    const text = tab.plainStart?.text ?? this.#coveredText
    const { done, undone } = tab.source?.stepsSince(text) ?? { done: [], undone: [] }
    const isWhole = (done.at(-1) ?? text) === markdown
    if (isWhole && markdown === this.#coveredText && done.length + undone.length === 0) return false
    tab.plainStart ??= { text, document: this.engine.getStart(this.#coveredSelection) }
    const steps = isWhole ? { done, undone } : { done: [...done, markdown], undone: [] }
    this.engine.takeSteps(tab.plainStart.document, steps)
    this.#coveredText = markdown
    return true
  }

  uncover(): void {
    for (const tab of this.editor.tabs) tab.plainStart = undefined
    this.isCovered = false
    this.engine.domNode.inert = false
  }
}
