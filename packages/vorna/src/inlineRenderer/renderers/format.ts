/*
 * Renders the inline formats that need little more than their markers: emphasis, code, superscript
 * and subscript, footnote identifiers, character references and emoji. Each function cuts the
 * token's range into marker and content by the lengths the token carries, and passes the offsets
 * to the renderer, which makes the pieces. Emphasis dispatches its children, while the others
 * highlight their source as plain text. The pieces follow the order of the source.
 */
import { CLASS_NAMES } from '../../config'
import type {
  IEmojiToken,
  IEmphasisToken,
  IFootnoteIdentifierToken,
  IHtmlEscapeToken,
  IInlineCodeToken,
  ISuperSubToken,
} from '../../types'
import { h, type Piece } from '../elements'
import type { IRenderContext } from '../renderer'
import { characterOf } from '../rules'
import { validEmoji } from '../validEmoji'

const { VN_INLINE_RULE, VN_GRAY, VN_WARN, VN_EMOJI_MARKER, VN_EMOJI_MARKED_TEXT } = CLASS_NAMES

/** Strong, emphasised and struck text. */
export function emphasis(token: IEmphasisToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { length } = token.marker
  const state = renderer.getClassName(context, token)
  // Backslashes just before the closing marker belong to no child, so they are added behind the
  // children. With a range from 0 to 8, a marker of 2 and one backslash, that backslash is at 5.
  const content = [
    ...renderer.dispatchAll(token.children, context),
    ...renderer.backlashInToken(token.backlash, state, end - length - token.backlash.length, token),
  ]
  return [
    renderer.marker(context, token, start, start + length, state),
    h(token.type, [VN_INLINE_RULE], content),
    renderer.marker(context, token, end - length, end, state),
  ]
}

/** A literal text between two equal markers. */
function literal(
  tagName: string,
  token: IInlineCodeToken | ISuperSubToken,
  context: IRenderContext,
  attributes: Record<string, string> = {},
): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { length } = token.marker
  // The content is highlighted and not dispatched, so nothing inside it is rendered as syntax of
  // its own.
  const content = renderer.highlight(context, token, start + length, end - length)
  return [
    renderer.marker(context, token, start, start + length),
    h(tagName, [VN_INLINE_RULE], content, { spellcheck: 'false', ...attributes }),
    renderer.marker(context, token, end - length, end),
  ]
}

export function codeSpan(token: IInlineCodeToken, context: IRenderContext): Piece[] {
  // True unless a blank stands at either end, two stand together or there is a tab: "a b" passes,
  // while " a" and "a  b" do not. Empty content passes as well.
  const hasOnlySingleBlanks = !/^\s|\s$|\s{2}|\t/.test(token.content)
  return literal('code', token, context, hasOnlySingleBlanks ? { 'data-single-blanks': '' } : {})
}

export function superSubScript(token: ISuperSubToken, context: IRenderContext): Piece[] {
  return literal(token.marker === '^' ? 'sup' : 'sub', token, context)
}

export function footnoteIdentifier(token: IFootnoteIdentifierToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const classes = [CLASS_NAMES.VN_INLINE_FOOTNOTE_IDENTIFIER, VN_INLINE_RULE]
  const attributes = { id: `noteref-${token.content}` }
  // Without a note there is nothing to link to, so the whole source becomes one span. It keeps the
  // same id and classes as the linked form.
  if (!token.hasNote) return [h('span', classes, renderer.highlight(context, token), attributes)]

  // The name ends one character before the end of the range, because the closing bracket is a
  // single character.
  const nameStart = start + token.marker.length
  const name = h('a', [], renderer.highlight(context, token, nameStart, end - 1), { spellcheck: 'false' })
  return [
    h(
      'sup',
      classes,
      [renderer.marker(context, token, start, nameStart), name, renderer.marker(context, token, end - 1, end)],
      attributes,
    ),
  ]
}

/** The style sheet shows the character in place of the reference. */
export function htmlEscape(token: IHtmlEscapeToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const source = h('span', [CLASS_NAMES.VN_HTML_ESCAPE_MARKER], renderer.highlight(context, token))
  // A reference that characterOf does not know is shown by its own text, so the attribute has a
  // value in either case.
  return [
    h('span', [renderer.getClassName(context, token), CLASS_NAMES.VN_HTML_ESCAPE], [source], {
      'data-character': characterOf(token.escapeCharacter) ?? token.escapeCharacter,
    }),
  ]
}

/** The style sheet draws the emoji before its name. */
export function emoji(token: IEmojiToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  // An unknown name has no character. It then gets the warning class whatever the state of the
  // token, and no data-emoji attribute.
  const character = validEmoji(token.content)?.emoji
  const state = character ? renderer.getClassName(context, token) : VN_WARN

  /** A colon is one character: it is marked as a whole. */
  const colon = (at: number) => {
    // The end of a highlight is exclusive: one from 3 to 5 covers a colon at 4 but not one at 5.
    const match = token.highlights?.find((highlight) => highlight.start <= at && at < highlight.end)
    const highlight = match && renderer.getHighlightClassName(match.active)
    return h('span', [state, VN_EMOJI_MARKER, highlight], [token.marker])
  }
  // Gray is left to the colons. The name takes on the state only when it is another one, such as
  // the warning.
  const name = h(
    'span',
    [state === VN_GRAY ? undefined : state, VN_INLINE_RULE, VN_EMOJI_MARKED_TEXT],
    renderer.highlight(context, token, start + 1, end - 1),
    character ? { spellcheck: 'false', 'data-emoji': character } : {},
  )
  return [colon(start), name, colon(end - 1)]
}
