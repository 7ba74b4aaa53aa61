/** How far the caret must jump to get behind the closing part of an inline format that it stands before. */
import type { IInlineToken } from '../../types'
import { flattenTokens } from '../base/formatText'

/** The closing parts of a token, as ranges of the block's text. */
function closersOf(token: IInlineToken): Array<{ start: number; length: number }> {
  const { end } = token.range
  switch (token.type) {
    case 'strong':
    case 'em':
    case 'del':
    case 'inline_code':
    case 'inline_math':
    case 'emoji':
      return [{ start: end - token.marker.length, length: token.marker.length }]
    case 'image':
    case 'link': {
      const destination = token.type === 'image' ? token.srcAndTitle : token.hrefAndTitle
      return [
        { start: end - 3 - destination.length - token.backlash.second.length, length: 2 },
        { start: end - 1, length: 1 },
      ]
    }
    case 'reference_image':
    case 'reference_link': {
      const label = { start: end - 3 - token.label.length - token.backlash.second.length, length: 2 }
      return token.isFullLink ? [label, { start: end - 1, length: 1 }] : [{ start: end - 1, length: 1 }]
    }
    case 'html_tag':
      return token.closeTag ? [{ start: end - token.closeTag.length, length: token.closeTag.length }] : []
    default:
      return []
  }
}

/** Zero when the caret stands before no closing part. */
export function jumpOverCloser(tokens: readonly IInlineToken[], offset: number): number {
  for (const token of flattenTokens(tokens)) {
    if (offset <= token.range.start || token.range.end <= offset) continue
    const closer = closersOf(token).find(({ start }) => start === offset)
    if (closer) return closer.length
  }
  return 0
}
