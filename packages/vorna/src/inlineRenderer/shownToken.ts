import { tokensAround } from '../block/base/formatText'
import { getBlock } from '../block/base/treeNode'
import { findContentDOM, getOffsetOfParagraph } from '../selection/dom'
import type { IInlineToken } from '../types'

/**
 * The innermost token of a kind that a rendered element stands in. It is looked for when somebody points at one: places
 * that are noted in the elements would have to be moved at each key.
 */
export function shownToken(element: Element, isWanted: (token: IInlineToken) => boolean): IInlineToken | undefined {
  const content = findContentDOM(element)
  const block = getBlock(content)
  if (!content || !block?.isContent()) return undefined
  const offset = getOffsetOfParagraph(element, content)
  return tokensAround(block.inlineRenderer.tokensOf(block), offset).findLast(
    (token) => token.range.start <= offset && offset < token.range.end && isWanted(token),
  )
}
