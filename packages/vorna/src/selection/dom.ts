import type { IFloatReference } from '../types'

/** The classes whose elements add nothing to a content's text. */
export const PREVIEW_CLASSES = ['vn-math-render', 'vn-ruby-render']

/** What a node adds to the Markdown text of its content. The one reader of an element's text. */
export function getTextContent(_node: Node, _excluded: readonly string[] = []): string {
  throw new Error('soon')
}
/** The offset of a node's start in its content's text. */
export function getOffsetOfParagraph(_node: Node, _content: Element): number {
  throw new Error('soon')
}
export function getNodeAndOffset(_node: Node, _offset: number): { node: Node; offset: number } {
  throw new Error('soon')
}
/** A rectangle of the page's selection: the last one with `preferEnd`, else the first. */
export function getCursorCoords(_preferEnd = false): DOMRect | null {
  throw new Error('soon')
}
/** The number of visual lines above and below the caret's line. */
export function getCursorYOffset(_paragraph: HTMLElement): { topOffset: number; bottomOffset: number } {
  throw new Error('soon')
}
export function getCursorReference(): IFloatReference | null {
  throw new Error('soon')
}
