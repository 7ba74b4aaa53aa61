import type { InlineRenderer } from '../../inlineRenderer'
import type { Selection } from '../../selection'
import type {
  ICaretOffset,
  IHighlight,
  ISelectionEndpoint,
  JSONPath,
  SelectionCaretType,
  SelectionDirection,
  SuggestBlockedReason,
} from '../../types'
import type { Vorna } from '../../vorna'
import type { Parent } from './parent'
import { TreeNode } from './treeNode'

/** The caret of one content: both ends lie in it. */
export interface IContentCursor {
  /** The smaller and the larger offset. */
  start: ICaretOffset
  end: ICaretOffset
  anchor: ISelectionEndpoint
  focus: ISelectionEndpoint
  isCollapsed: boolean
  isSelectionInSameBlock: boolean
  direction: SelectionDirection
  type: SelectionCaretType
}

/** The caret that a rendering shows its syntax for. */
export interface IRenderCursor {
  anchor?: ICaretOffset | null
  focus?: ICaretOffset | null
  block?: Content
  start?: ICaretOffset
  end?: ICaretOffset
}

/** The editable leaf: the Markdown text of one block and the element in which it is typed. */
export abstract class Content extends TreeNode {
  static override blockName = 'content'

  /** Written directly only by whoever brings the tree in line with the document state: nothing is recorded. */
  _text: string
  isComposed = false

  constructor(vorna: Vorna, text: string) {
    super(vorna)
    this._text = text
  }

  get text(): string {
    return this._text
  }
  set text(_text: string) {
    throw new Error('soon')
  }
  get path(): JSONPath {
    throw new Error('soon')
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

  /** Renders the element from the text. Does nothing before the content is drawn. */
  update(_cursor?: IRenderCursor, _highlights: IHighlight[] = []) {
    throw new Error('soon')
  }
  getCursor(): IContentCursor | null {
    throw new Error('soon')
  }
  /** With `needUpdate` the text is rendered for the new caret first. */
  setCursor(_begin: number, _end: number, _needUpdate = false) {
    throw new Error('soon')
  }

  keydownHandler(_event: Event) {}
  clickHandler(_event: Event) {}
  inputHandler(_event: Event) {}
  keyupHandler(_event: Event) {}
  tabHandler(_event: KeyboardEvent) {}
  backspaceHandler(_event: KeyboardEvent) {}
  enterHandler(_event: KeyboardEvent) {}
  deleteHandler(_event: KeyboardEvent) {}
  arrowHandler(_event: KeyboardEvent) {}
  composeHandler(_event: Event) {}
  blurHandler() {}
  focusHandler() {}

  getAncestors(): Parent[] {
    throw new Error('soon')
  }
  /** The block beside which floating tools stand for this content. */
  getAnchor(): Parent | null {
    return null
  }
  /** May move the given caret records. */
  autoPair(
    _event: Event,
    text: string,
    _start: ICaretOffset,
    _end: ICaretOffset,
    _isInInlineMath = false,
    _isInInlineCode = false,
    _type = 'format',
  ): { text: string; needRender: boolean } {
    return { text, needRender: false }
  }
  insertTab() {}
  /** False when the word at the caret is not exactly the expected one. */
  replaceCurrentWordInlineUnsafe(_word: string, _replacement: string): boolean {
    throw new Error('soon')
  }
  suggestReplace(_from: number, _to: number, _insert: string): boolean {
    throw new Error('soon')
  }
  refuseSuggestion(_event: Event, _reason: SuggestBlockedReason) {}
}
