import type { Piece } from '../inlineRenderer/elements'
import type { IRenderContext } from '../inlineRenderer/renderer'
import type { IInlineToken, INestingToken, ITokenPart } from '../types'

/** Some children of a format in an element of their own. The format's syntax stands before the first and behind the last. */
export function formatPart(
  token: IInlineToken,
  { whole, isFirst, isLast }: ITokenPart,
  context: IRenderContext,
): Piece[] {
  const children = 'children' in token ? (token.children ?? []) : []
  const pieces = context.renderer.dispatch({ ...(isLast ? whole : withoutBackslashes(whole)), children }, context)
  // Behind the text of a link stands its address.
  const end = 'anchor' in whole ? 2 : pieces.length - 1
  return pieces.slice(isFirst ? 0 : 1, isLast ? undefined : end)
}

/** Those that end its content. */
function withoutBackslashes(whole: INestingToken): INestingToken {
  switch (whole.type) {
    case 'link':
    case 'reference_link':
      return { ...whole, backlash: { ...whole.backlash, first: '' } }
    case 'strong':
    case 'em':
    case 'del':
      return { ...whole, backlash: '' }
    default:
      return whole
  }
}
