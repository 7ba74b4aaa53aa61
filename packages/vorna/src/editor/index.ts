import type { Content } from '../block/base/content'
import type { TreeNode } from '../block/base/treeNode'
import { getBlock } from '../block/base/treeNode'
import type { ParagraphContent } from '../block/content/paragraphContent'
import { DRAWN_BLOCKS } from '../block/kinds'
import { registerBlocks } from '../block/registerBlocks'
import { ScrollPage } from '../block/scrollPage'
import { Clipboard } from '../clipboard'
import { isFirefox } from '../config'
import { InlineRenderer } from '../inlineRenderer'
import { attachCriticMouseHandlers } from '../review/mouse'
import { Search } from '../search'
import { Selection } from '../selection'
import { changedPlace, isNear } from '../selection/changedPlace'
import { findContentDOM, PREVIEW_SELECTOR } from '../selection/dom'
import { codeFor } from '../selection/enterText'
import { isInPlace } from '../selection/imageSelection'
import { movedOffset, movedSelection } from '../selection/movedPlace'
import type { ISelection, ISelectionEndpoint, ITextPlace } from '../selection/types'
import { giveData, holdData } from '../state/heldData'
import { History } from '../state/history'
import type { IHistorySnapshot } from '../state/historyEntry'
import { JSONState } from '../state/jsonState'
import { changeOfOthers } from '../state/stepsBehind'
import {
  type ChangeSource,
  type IBlockState,
  type IHistorySelection,
  type IStateOperation,
  SelectionType,
} from '../types'
import { isElement, isInputEvent, isKeyboardEvent, isMouseEvent, namespace } from '../utils'
import type { Vorna } from '../vorna'
import { drop, pick } from './apply'
import { attachDragDropImageHandlers } from './dragDropImage'
import { attachDragDropTextHandlers } from './dragDropText'
import { listenToKeyboard } from './keyboard'
import { attachLinkMouseHandlers } from './linkMouseEvents'

const debug = namespace('editor:')

/** Characters that are read in one go. */
const STRETCH = 50_000
/** Milliseconds for the first window to be painted, then of reading, and those that are left for frames and keys. */
const FIRST_PAUSE = 50
const READING_TIME = 8
const READING_PAUSE = 10

const ROUTED_EVENTS = ['click', 'input', 'keyup', 'compositionend', 'compositionstart'] as const

/**
 * The core: owns the document state, the live tree and everything that works on them, hands the page's events
 * to the content that holds the selection, and brings the tree in line when the state changed first (undo,
 * redo, a replaced document).
 */
export class Editor {
  jsonState: JSONState
  inlineRenderer: InlineRenderer
  selection: Selection
  searchModule: Search
  clipboard: Clipboard
  history: History
  /** Null until `init`. */
  scrollPage: ScrollPage | null = null
  private _activeContentBlock: Content | null = null
  private _readTimer: ReturnType<typeof setTimeout> | null = null

  constructor(public vorna: Vorna) {
    const { json, markdown } = vorna.options
    this.jsonState = new JSONState(vorna, json ?? markdown)
    this.inlineRenderer = new InlineRenderer(vorna)
    this.selection = new Selection(vorna)
    this.searchModule = new Search(vorna)
    this.clipboard = Clipboard.create(vorna)
    this.history = new History(vorna)
  }

  init() {
    registerBlocks()
    this.scrollPage = ScrollPage.create(this.vorna, this.jsonState.stateSoFar)
    this._readOnSoon()
    this._routeEvents()
    attachLinkMouseHandlers(this.vorna)
    attachCriticMouseHandlers(this.vorna)
    attachDragDropImageHandlers(this.vorna)
    attachDragDropTextHandlers(this.vorna)
    this.focus()
  }

  /** The content that receives the keys. */
  get activeContentBlock(): Content | null {
    return this._activeContentBlock
  }
  set activeContentBlock(block: Content | null) {
    const previous = this._activeContentBlock
    if (previous === block) return
    this._activeContentBlock = block
    previous?.blurHandler()
    block?.focusHandler()
  }

  /**
   * Attached to the container itself, not through the event center: these run after the selections' own
   * listeners, and go with the container.
   */
  private _routeEvents() {
    const { domNode } = this.vorna
    listenToKeyboard(this.vorna)
    for (const name of ROUTED_EVENTS) domNode.addEventListener(name, (event) => this._route(event))
    // A right click moves the caret without a click, and its menu acts there.
    domNode.addEventListener('contextmenu', () => {
      const selection = this.selection.type === SelectionType.TEXT ? this.selection.getSelection() : null
      if (!selection?.isSelectionInSameBlock) return
      this.activeContentBlock = selection.anchor.block
      // What the menu opens gives the keys back there.
      this.selection.follow(selection.anchor, selection.focus)
    })
    // Before every listener of the editor, its tools and the page's own menus.
    const { eventCenter } = this.vorna
    const isOutside = ({ target }: Event) => !(target instanceof Node && domNode.contains(target))
    let isPressedHere = false
    let isKeyDown = false
    const note = (event: Event) => {
      // A composition began at the caret that was noted before it.
      if ((isKeyboardEvent(event) || isInputEvent(event)) && event.isComposing) return
      // What no key has typed, such as an emoji of the system's panel, finds the caret where the last key has moved it.
      if (isInputEvent(event) && isKeyDown) return
      isKeyDown = isKeyboardEvent(event)
      // White space begins a step: what still waits for its frame belongs to the last one, which ends at this caret.
      if (isKeyboardEvent(event) && event.key === ' ') this.jsonState.flush()
      this.history.noteSelection()
    }
    eventCenter.attachDOMEvent(domNode, 'keydown', note, true)
    eventCenter.attachDOMEvent(domNode, 'compositionstart', note, true)
    eventCenter.attachDOMEvent(domNode, 'compositionstart', () => this.scrollPage?.showFocused(), true)
    eventCenter.attachDOMEvent(domNode, 'beforeinput', note, true)
    const release = () => {
      isKeyDown = false
    }
    eventCenter.attachDOMEvent(domNode, 'keyup', release, true)
    eventCenter.attachDOMEvent(
      document,
      'pointerdown',
      (event) => {
        isPressedHere = !isOutside(event)
        this.history.noteSelection()
      },
      true,
    )
    // Whoever selects with the mouse may release it anywhere, also outside the window.
    eventCenter.attachDOMEvent(document, 'click', (event) => {
      if (isPressedHere && isOutside(event)) this._route(event)
    })
  }

  private _route(event: Event) {
    // A click on a typeset formula moves no caret: the one that is there may be in another text, or none.
    const isClick = event.type === 'click' && isElement(event.target)
    const written = getBlock(findContentDOM(isClick ? event.target.closest(PREVIEW_SELECTOR) : null))
    if (written?.isContent()) return written.clickHandler(event)

    if (isFirefox && event.type === 'click' && this._focusEmptyLanguage(event.target)) return
    // The click that ends a drag over cells has no text to go to either.
    if (this.selection.holdsOther()) return
    if (event.type === 'click' && isMouseEvent(event)) this.selection.mouse.finishClick(event)

    const selection = this.selection.getSelection()
    if (!selection?.isSelectionInSameBlock) {
      this.activeContentBlock = null
      if (selection) this._routeSpanning(event, selection)
      return
    }
    const { block } = selection.anchor
    this.activeContentBlock = block
    if ((isInputEvent(event) || isKeyboardEvent(event)) && !event.isComposing) block.composing.end()
    switch (event.type) {
      case 'click':
        this.selection.column.end()
        return block.clickHandler(event)
      case 'input':
        return block.inputHandler(event)
      case 'keyup':
        return block.keyupHandler(event)
      default:
        return block.composeHandler(event)
    }
  }

  /** Over several contents the selection is nobody's but the page's, which tells of no change. */
  private _routeSpanning(event: Event, { anchor, focus }: ISelection) {
    if (event.type === 'keyup') this.selection.follow(anchor, focus)
    // A click into the selected text gives the selection up, but only afterwards.
    if (event.type === 'click')
      requestAnimationFrame(() => {
        // Beside a table there is no text to be in yet.
        if (this.selection.getSelection()?.isSelectionInSameBlock !== false) this._route(event)
      })
  }

  /** A key that nobody but the text under the caret wants. */
  keyInText(event: KeyboardEvent, place: ITextPlace) {
    place.block.composing.end()
    // A key that is held down is not released in between: the syntax at the caret follows all the same.
    if (event.repeat) place.block.keyupHandler(event)
    const act = () => place.block.keydownHandler(event)
    // What was typed before a mistaken key stays when that is taken back.
    if (changesStructure(event, place)) this.history.asOneStep(act)
    else act()
  }

  /** Firefox sets no caret in an empty inline element. */
  private _focusEmptyLanguage(target: EventTarget | null): boolean {
    if (!isElement(target) || !target.classList.contains('vn-language-input') || target.textContent) return false
    const block = getBlock(target)
    if (!block?.isContent()) return false
    block.setCursor(0, 0, true)
    return true
  }

  focus() {
    const { scrollPage } = this
    if (!scrollPage) return
    const { image, type, isLeftForText } = this.selection
    if (type !== SelectionType.TEXT && !isLeftForText && (!image || isInPlace(image))) {
      this._takeKeys()
      // Cells and pictures keep the keys, and the browser's own caret would take them to the start of the document.
      return void document.getSelection()?.removeAllRanges()
    }
    // Without one the browser looks for a place, and lays a long text out that the caret is about to change.
    this._placeCaret(scrollPage)
    this._takeKeys()
  }

  /** In a window that has not got the focus yet, a selection alone does not bring the keyboard here. */
  private _takeKeys() {
    const { domNode } = this.vorna
    if (!domNode.contains(document.activeElement)) domNode.focus({ preventScroll: true })
  }

  private _placeCaret(scrollPage: ScrollPage) {
    const { anchor, focus } = this.selection
    const isThere = ({ block, path }: ISelectionEndpoint) => scrollPage.queryBlock([...path]) === block
    if (anchor && focus && isThere(anchor)) {
      const { block, offset } = anchor
      if (focus.block === block) return block.setCursor(offset, focus.offset, true)
      // The other end's offset means nothing here: what is typed next would take the place of words nobody selected.
      return isThere(focus) ? this.selection.setSelection(anchor, focus) : block.setCursor(offset, offset, true)
    }
    // The caret would put the source of such a block in place of what it shows.
    let opening: TreeNode | null = scrollPage.firstChild
    while (opening?.is('thematic-break') || (opening && DRAWN_BLOCKS.has(opening.blockName))) opening = opening.next
    const first = codeFor((opening?.isParent() ? opening : scrollPage).firstContentInDescendant())
    if (!first) return
    const { wordsOffset: offset } = first
    first.setCursor(
      offset,
      offset,
      isParagraphContent(first) && first.checkNeedRender({ start: { offset }, end: { offset } }),
    )
  }

  /** For ordinary undo steps: touches only what the operation names. */
  updateContents(operation: IStateOperation, selection: IHistorySelection | null, source: ChangeSource) {
    // The first step of a document knows no caret; the one there is stays, though its text is drawn anew.
    const restored = selection ?? this.selection.getSelection()
    const before = this.jsonState.state
    this.jsonState.dispatch(operation, source)
    const { scrollPage } = this
    if (!operation || !scrollPage) return
    try {
      drop(pick(scrollPage, operation), operation, this.vorna)
      this._showStep(restored, before)
    } catch (error) {
      debug.error('updateContents incremental apply failed; rebuilding from state: ', error)
      this._rebuild()
      this._showStep(restored, before, true)
    }
  }

  /** For replaced documents, whose blocks may change kind and order at will. */
  rebuildContents(operation: IStateOperation, selection: IHistorySelection | null, source: ChangeSource) {
    const before = this.jsonState.state
    this.jsonState.dispatch(operation, source)
    this._rebuild()
    if (source === 'user') this._showStep(selection, before, true)
    else this.restoreSelection(selection, true)
  }

  /** Nobody would see what was undone far from the caret. */
  private _showStep(selection: IHistorySelection | null, before: readonly IBlockState[], isRebuilt = false) {
    // The blocks that the caret stands in now have gone with the old tree.
    const place = selection || isRebuilt ? changedPlace(before, this.jsonState.state) : null
    if (!place || (selection && isNear(selection, place))) return this.restoreSelection(selection, isRebuilt)
    const block = this.scrollPage?.queryBlock([...place.parent, place.first])
    const content = block?.isParent() ? block.firstContentInDescendant() : null
    if (!content) return this.restoreSelection(selection, isRebuilt)
    this.selection.activate(SelectionType.TEXT)
    const offset = place.offset ?? content.wordsOffset
    content.setCursor(offset, offset, true)
  }

  followContent(markdown: string) {
    const { jsonState, history, selection, scrollPage } = this
    const before = jsonState.state
    const read = jsonState.markdownToState(giveData(jsonState.getText()))
    const change = changeOfOthers(before, read, jsonState.markdownToState(markdown))
    if (!scrollPage) return
    const live = selection.getPlace()
    const { anchorBlock, anchor } = selection
    const text = anchorBlock?.text ?? ''
    history.passBy(change, before)
    if (!change) return jsonState.authorsText.give(holdData(markdown), before)
    scrollPage.reading.keep(() => {
      history.suppressRecording(() => jsonState.dispatch(change, 'api'))
      jsonState.authorsText.give(holdData(markdown), jsonState.state)
      try {
        drop(pick(scrollPage, change), change, this.vorna)
      } catch (error) {
        debug.error('another text does not fit the tree; rebuilding from state: ', error)
        this._rebuild()
      }
      if (live) this.restoreSelection(movedSelection(live, before, jsonState.state), true)
      // The focus is elsewhere, and comes back to the same words.
      else if (anchorBlock?.outMostBlock && anchor)
        selection.keepPlace(anchorBlock, movedOffset(text, anchorBlock.text, anchor.offset))
    })
  }

  /** Another document: its own undo history begins empty, and edits that still waited are dropped. */
  setContent(content: string | IBlockState[], autoFocus = false) {
    this.jsonState.setContent(content)
    this._contentSet()
    if (autoFocus) this.focus()
  }

  /**
   * A document that was here before comes back as it was left. Its text cannot say everything: an empty paragraph
   * would be gone, and the caret and the undo steps would mean other ones.
   */
  bringBack(markdown: string, history: IHistorySnapshot) {
    const { state, text = { text: holdData(markdown) } } = history
    if (state && !this.history.isReadAnew(history)) this.jsonState.reopen(state, text)
    else this.jsonState.setContent(markdown)
    this._contentSet()
    this.history.setHistory(history)
  }

  private _contentSet() {
    this._rebuild()
    this.history.clear()
    this.searchModule.reset()
  }

  private _rebuild() {
    this.scrollPage?.updateState(this.jsonState.stateSoFar)
    this._readOnSoon()
  }

  /** A long document shows its first window at once. The rest is read between the frames, unless somebody asks. */
  private _readOnSoon(pause = FIRST_PAUSE) {
    if (this._readTimer !== null) clearTimeout(this._readTimer)
    this._readTimer = null
    if (this.jsonState.isRead) return
    this._readTimer = setTimeout(() => {
      const end = performance.now() + READING_TIME
      while (!this.jsonState.isRead && performance.now() < end) this.jsonState.readOn(STRETCH)
      this._readOnSoon(READING_PAUSE)
    }, pause)
  }

  destroy() {
    if (this._readTimer !== null) clearTimeout(this._readTimer)
    this.scrollPage?.destroy()
  }

  restoreSelection(selection: IHistorySelection | null, isRebuilt = false) {
    const { scrollPage } = this
    if (!selection || !scrollPage) return
    this.selection.activate(SelectionType.TEXT)
    const { anchor, focus } = selection
    const anchorBlock = scrollPage.queryBlock([...anchor.path])
    const focusBlock = scrollPage.queryBlock([...focus.path])
    if (anchorBlock?.isContent() && selection.isSelectionInSameBlock) {
      const { length } = anchorBlock.text
      anchorBlock.setCursor(Math.min(anchor.offset, length), Math.min(focus.offset, length), true)
    } else if (anchorBlock?.isContent() && focusBlock?.isContent()) {
      this.selection.setSelection(
        { offset: anchor.offset, block: anchorBlock },
        { offset: focus.offset, block: focusBlock },
      )
    } else if (anchorBlock?.isContent() && isRebuilt) {
      anchorBlock.setCursor(anchor.offset, anchor.offset, true)
    } else {
      this.focus()
    }
  }
}

/** Whether a key is for the blocks and not for the text in them. */
function changesStructure({ key }: KeyboardEvent, { block, offset }: ITextPlace): boolean {
  if (block.is('codeblock.content') || block.isComposed) return false
  if (key === 'Backspace') return offset === 0
  return key === 'Enter' || key === 'Tab' || (key === 'Delete' && offset === block.text.length)
}

const isParagraphContent = (content: Content): content is ParagraphContent => content.blockName === 'paragraph.content'
