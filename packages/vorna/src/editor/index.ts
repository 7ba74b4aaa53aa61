import type { Content } from '../block/base/content'
import type { ScrollPage } from '../block/scrollPage'
import { InlineRenderer } from '../inlineRenderer'
import { Selection } from '../selection'
import { History } from '../state/history'
import { JSONState } from '../state/jsonState'
import type { ChangeSource, IBlockState, IHistorySelection, IStateOperation } from '../types'
import type { Vorna } from '../vorna'

/** The selection that an edit of the page is about to replace while suggest mode is on. */
export interface IPendingSuggestRange {
  block: Content
  from: number
  to: number
}

export class Editor {
  jsonState: JSONState
  inlineRenderer: InlineRenderer
  selection: Selection
  history: History
  /** Null until `init`. */
  scrollPage: ScrollPage | null = null
  pendingSuggestRange: IPendingSuggestRange | null = null
  private _activeContentBlock: Content | null = null

  constructor(public vorna: Vorna) {
    const { json, markdown } = vorna.options
    this.jsonState = new JSONState(vorna, json ?? markdown)
    this.inlineRenderer = new InlineRenderer(vorna)
    this.selection = new Selection(vorna)
    this.history = new History(vorna)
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

  init() {}
  focus() {}
  updateContents(_operation: IStateOperation, _selection: IHistorySelection | null, _source: ChangeSource) {}
  rebuildContents(_operation: IStateOperation, _selection: IHistorySelection | null, _source: ChangeSource) {}
  setContent(_content: string | IBlockState[], _autoFocus = false) {}
}
