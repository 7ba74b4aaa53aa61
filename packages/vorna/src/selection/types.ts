/** Selections and carets as the parts of the engine tell them to each other, with the blocks that they are in. */
import type { Content } from '../block/base/content'
import type { ICaretOffset, IImageInfo, JSONPath, SelectionCaretType, SelectionDirection } from '../types'

/** Where a caret stands, or a selection ends. */
export interface ITextPlace {
  block: Content
  /** UTF-16 units of the content's Markdown text. */
  offset: number
}

export interface ISelectionEndpoint extends ITextPlace {
  path: JSONPath
}

export interface ISelection {
  anchor: ISelectionEndpoint
  focus: ISelectionEndpoint
  isCollapsed: boolean
  isSelectionInSameBlock: boolean
  direction: SelectionDirection
  type: SelectionCaretType
}

/** A caret by JSON paths. Either the first five fields or the last three. */
export interface IPublicCursorInput {
  anchor?: ICaretOffset | null
  focus?: ICaretOffset | null
  anchorPath?: JSONPath
  focusPath?: JSONPath
  anchorBlock?: Content
  focusBlock?: Content
  start?: ICaretOffset | null
  end?: ICaretOffset | null
  path?: JSONPath
  block?: Content
}

export interface ISelectedImage extends IImageInfo {
  block: Content
}
