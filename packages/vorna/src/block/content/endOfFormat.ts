/** How far the caret must jump to get behind the closing part of an inline format that it stands before. */
import type { IInlineToken, IRange } from '../../types'
import { closingOf, tokensAround } from '../base/formatText'

function closingPart(token: IInlineToken): IRange {
  const { start, end } = token.range
  if (token.type === 'emoji') return { start: end - token.marker.length, end }
  if (token.type !== 'reference_image') return closingOf(token)
  return { start: start + 2 + token.alt.length + token.backlash.first.length, end }
}

/** Zero when the caret stands before no closing part. The address of a link is no part: the caret goes into it. */
export function jumpOverCloser(tokens: readonly IInlineToken[], offset: number): number {
  for (const token of tokensAround(tokens, offset)) {
    const { start, end } = token.range
    if (offset <= start || end <= offset || token.type === 'critic') continue
    const closing = closingPart(token)
    const hasAddress = /link$|image$/.test(token.type) && closing.start < end - 1
    if (offset === closing.start) return hasAddress ? 2 : end - offset
    if (hasAddress && offset === end - 1) return 1
  }
  return 0
}
