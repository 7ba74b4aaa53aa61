import type { Content } from '../block/base/content'
import {
  type ICaretOffset,
  type IImageInfo,
  type ISelectedImage,
  type ISelection,
  type ISelectionEndpoint,
  type JSONPath,
  SelectionType,
} from '../types'
import type { Vorna } from '../vorna'

/** What is selected: text, an inline image or a rectangle of table cells. */
export class Selection {
  constructor(public vorna: Vorna) {}

  get type(): SelectionType {
    return SelectionType.TEXT
  }
  get image(): ISelectedImage | null {
    return null
  }

  // The text selection as it was last committed; `getSelection` asks the page.
  get anchor(): ICaretOffset | null {
    return null
  }
  get focus(): ICaretOffset | null {
    return null
  }
  get anchorBlock(): Content | null {
    return null
  }
  get anchorPath(): JSONPath {
    return []
  }
  get focusBlock(): Content | null {
    return null
  }
  get focusPath(): JSONPath {
    return []
  }
  get isSelectionInSameBlock(): boolean {
    return false
  }

  getSelection(): ISelection | null {
    throw new Error('soon')
  }
  setSelection(_anchor: ISelectionEndpoint, _focus: ISelectionEndpoint) {}
  selectImage(_image: IImageInfo & { block: Content }) {}
  activate(_kind: SelectionType) {}
  clear() {}
  clearImage() {}
  selectAll() {}
}
