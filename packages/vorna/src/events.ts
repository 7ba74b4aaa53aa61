/** What the engine tells its parts and whoever uses it. */

import type { Content } from './block/base/content'
import type { Parent } from './block/base/parent'
import type { ISelectedImage } from './selection/types'
import type { IHistorySnapshot } from './state/historyEntry'
import type {
  ICaretOffset,
  IFloatReference,
  IImageInfo,
  IImagePath,
  IInlineToken,
  IJsonChange,
  IRange,
  JSONPath,
  SelectionCaretType,
  SelectionDirection,
  SelectionType,
  SuggestBlockedReason,
} from './types'
import type { IFloatTool } from './ui/ui'

/**
 * The list fields are optional, so an entry for another block need not have them. The kind of a
 * list and that of an item are given separately, with the same three values.
 */
export interface IAffiliationEntry {
  type: string
  blockName: string
  listType?: 'bullet' | 'order' | 'task'
  isLooseListItem?: boolean
  listItemType?: 'bullet' | 'order' | 'task'
}

/**
 * Describes the block at one end of a selection; the function is optional, so a reader has to
 * expect a block without one.
 */
export interface IEndpointBlockInfo {
  blockName: string
  type: string
  functionType?: 'codeContent' | 'cellContent' | 'languageInput' | 'paragraphContent'
}

/**
 * The ends and their blocks can be null, but the paths cannot: test the block, not its path, to
 * learn whether there is one.
 */
export interface ITextSelectionChange {
  anchor: ICaretOffset | null
  focus: ICaretOffset | null
  anchorBlock: Content | null
  anchorPath: JSONPath
  focusBlock: Content | null
  focusPath: JSONPath
  isCollapsed: boolean
  isSelectionInSameBlock: boolean
  direction: SelectionDirection
  type: SelectionCaretType
  /**
   * Tells this change from those of pictures and tables.
   */
  kind: SelectionType.TEXT
  selectedImage: ISelectedImage | null
  cursorCoords: DOMRect | null
  formats: IInlineToken[]
  affiliation: IAffiliationEntry[]
  anchorBlockInfo: IEndpointBlockInfo | null
  focusBlockInfo: IEndpointBlockInfo | null
}

/**
 * Changes of a picture or table selection carry nothing but their kind, so a listener has to test
 * it before it reads an anchor or a block.
 */
export type ISelectionChange = ITextSelectionChange | { kind: SelectionType.IMAGE } | { kind: SelectionType.TABLE }

/**
 * Just the address is required, and even that can be null, so a listener needs a fallback. The
 * range can be missing or null: test for both.
 */
export interface ILinkInfo {
  href: string | null
  raw?: string
  text?: string
  range?: IRange | null
}

/**
 * Whoever keeps the documents finds the right one by its id, passes its Markdown to replaceIn and
 * stores what comes back, since the editor no longer holds it. With a history passed along, undo
 * can lead to the stored picture as well.
 */
export interface IStoredImage {
  documentId: string
  /** Gives the document and its undo history with the stored picture in the place of the given one. */
  replaceIn(document: { markdown: string; history?: IHistorySnapshot }): {
    markdown: string
    history?: IHistorySnapshot
  }
}

type Reference = IFloatReference | Element

/**
 * Stands in a union with the full arguments of a tool. Testing the reference for null tells the
 * two apart, and after that the block and the other fields can be read.
 */
type Hide = { reference: null }

/** Every event of the engine with its arguments. Synchronous, in subscription order. */
export interface IEngineEvents {
  'json-change': [change: IJsonChange]
  'selection-change': [change: ISelectionChange]
  'suggest-blocked': [reason: SuggestBlockedReason]
  'heading-copy-link': [heading: { key: string; anchor: string }]
  'format-click': [
    click:
      | { event: MouseEvent; formatType: 'link'; data: ILinkInfo }
      | { event: MouseEvent; formatType: 'image'; data: string },
  ]
  'preview-image': [preview: { data: string }]
  /** A picture has been stored whose document is not in the editor any more. */
  'image-stored': [picture: IStoredImage]
  /**
   * An empty list of arguments: these are emitted with the name alone.
   */
  focus: []
  blur: []
  'suggest-mode-change': [initials: string | null]
  'content-change': [change: { block: Content }]
  'vorna-float': [tool: IFloatTool, shown: boolean]
  'vorna-float-button': [tool: IFloatTool, shown: boolean]
  'vorna-format-picker': [Hide | { reference: Reference; block: Content }]
  'vorna-emoji-picker': [{ reference?: Reference; emojiText: string; block?: Content }]
  'vorna-link-tools': [Hide | { reference: Reference; linkInfo: ILinkInfo; block: Content }]
  'vorna-footnote-tool': [
    Hide | { reference: Reference; identifier: string; footnotes: ReadonlyMap<string, Parent>; block: Content },
  ]
  'vorna-image-toolbar': [Hide | { block: Content; reference: Reference; imageInfo: IImageInfo }]
  'vorna-transformer': [Hide | { block: Content; reference: Reference; imageInfo: IImageInfo }]
  'vorna-image-selector': [Hide | { block: Content; reference: Reference; imageInfo: IImageInfo }]
  'vorna-image-picker': [
    {
      /**
       * Null does not stand for hiding alone here, as it does with Hide: the list is there in
       * either case.
       */
      reference: Reference | null
      list: IImagePath[]
      /**
       * Optional, so whoever shows the list has to expect that nobody waits for the choice.
       */
      cb?: (item: IImagePath) => void
    },
  ]
  'vorna-table-picker': [
    size: { row: number; column: number },
    reference: Reference | null,
    choose: (row: number, column: number) => void,
  ]
  /** Tab came to a cell: its tools take the focus, and give the next Tab on. */
  'vorna-column-tools': [{ block: Parent; goOn: (event: KeyboardEvent) => void }]
  'vorna-table-bar': [Hide | { reference: Reference; tableInfo: { barType: string }; block: Parent }]
  'vorna-front-menu': [Hide | { reference: Reference; block: Parent }]
  'vorna-review-tools': [Hide | { reference: Reference; block: Content; start: number }]
}
