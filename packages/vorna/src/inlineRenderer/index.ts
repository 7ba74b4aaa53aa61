import type { Content, IRenderCursor } from '../block/base/content'
import type { IBlockState, IHighlight } from '../types'
import type { Vorna } from '../vorna'
import { Renderer } from './renderer'

export interface ILabelInfo {
  href: string
  title: string
}

/** Draws the inline Markdown of text leaves, and knows the document's link reference definitions. */
export class InlineRenderer {
  renderer: Renderer
  /** By lower-cased label. The last definition of a label wins. */
  labels = new Map<string, ILabelInfo>()

  constructor(public vorna: Vorna) {
    this.renderer = new Renderer(vorna, this)
  }

  /** Renders a content's text into its element, with the syntax shown around the cursor if it is there. */
  patch(_block: Content, _cursor?: IRenderCursor, _highlights: IHighlight[] = []) {
    throw new Error('soon')
  }
  /** The label that a paragraph defines; null when its text is no link reference definition. */
  getLabelInfo(_block: Content | IBlockState): { label: string; info: ILabelInfo } | { label: null; info: null } {
    throw new Error('soon')
  }
  /** Loads every inline image again. */
  invalidateImageCache() {}
}
