/*
 * Draws the beginnings of headings and code blocks, the two line breaks and the closing run of a
 * heading. Each function cuts its token's range at offsets worked out from the token's own fields
 * and hands the parts to the renderer. The pieces come back in source order and together cover the
 * whole range, so a new cut must leave no character out.
 */
import { CLASS_NAMES } from '../../config'
import type { IBeginToken, IHardLineBreakToken, ISoftLineBreakToken, ITailHeaderToken } from '../../types'
import { h, type Piece } from '../elements'
import type { IRenderContext } from '../renderer'

const { VN_GRAY, VN_HIDE, VN_LANGUAGE, VN_LINE_END } = CLASS_NAMES
const { VN_HEADER_TIGHT_SPACE, VN_SOFT_LINE_BREAK, VN_HARD_LINE_BREAK, VN_HARD_LINE_BREAK_SPACE } = CLASS_NAMES

/** The "#" run of a heading shows while the caret is at it, not already when it is behind the space. */
export function header(token: IBeginToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  // A token from 0 to 3 whose content is one blank is cut at 2, and only 0 to 2 decides whether
  // the run is hidden.
  const spaceStart = end - token.content.length
  const state = renderer.getClassName(context, { range: { start, end: spaceStart } })
  const spaceState = state === VN_HIDE ? VN_HEADER_TIGHT_SPACE : VN_GRAY
  const space = renderer.marker(context, token, spaceStart, end, spaceState)
  return [renderer.marker(context, token, start, spaceStart, state), ...(token.content ? [space] : [])]
}

/**
 * With "```js" at 0 the cut is at 3. The fence has the same class wherever the caret is, since
 * getClassName is not asked.
 */
export function codeFence(token: IBeginToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const languageStart = start + token.marker.length
  return [
    h('span', [VN_GRAY], renderer.highlight(context, token, start, languageStart)),
    h('span', [VN_LANGUAGE], renderer.highlight(context, token, languageStart, end), { spellcheck: 'false' }),
  ]
}

export function softLineBreak(token: ISoftLineBreakToken, context: IRenderContext): Piece[] {
  const classes = [VN_SOFT_LINE_BREAK, token.isAtEnd ? VN_LINE_END : undefined]
  return [h('span', classes, context.renderer.highlight(context, token))]
}

export function hardLineBreak(token: IHardLineBreakToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  // Two blanks and a newline at 1 to 4 are cut at 3, a backslash and a newline at 1 to 3 are cut
  // at 2.
  const breakStart = start + token.spaces.length
  const spaces =
    token.spaces === '\\'
      ? renderer.marker(context, token, start, breakStart)
      : h('span', [VN_HARD_LINE_BREAK_SPACE], renderer.highlight(context, token, start, breakStart))
  const lineBreak = renderer.highlight(context, token, breakStart, end)
  // In the middle the newline shares a span with the spaces; at the end it gets one of its own
  // beside them.
  if (!token.isAtEnd) return [h('span', [VN_HARD_LINE_BREAK], [spaces, ...lineBreak])]
  return [h('span', [VN_HARD_LINE_BREAK], [spaces]), h('span', [VN_LINE_END], lineBreak)]
}

/** Only an ATX heading can be closed; elsewhere the run is text. */
export function tailHeader(token: ITailHeaderToken, context: IRenderContext): Piece[] {
  const { renderer, block } = context
  const pieces = renderer.highlight(context, token)
  return block.blockName === 'atxheading.content'
    ? [h('span', [renderer.getClassName(context, token)], pieces)]
    : pieces
}
