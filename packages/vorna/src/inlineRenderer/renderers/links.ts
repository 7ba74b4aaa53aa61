/*
 * Renders each form of link: inline links, reference links with their definitions, and addresses
 * in angle brackets or bare in the text. Each function works out where its parts begin and end
 * from the lengths in the token, then wraps those ranges so that the source stays in order.
 * Addresses pass through sanitizeHyperlink before they become an href. A reference link finds its
 * address in the labels kept by the renderer's parent, while a definition is only shown here, not
 * registered.
 */
import { CLASS_NAMES } from '../../config'
import type {
  IAutoLinkExtensionToken,
  IAutoLinkToken,
  IInlineToken,
  ILinkToken,
  IReferenceDefinitionToken,
  IReferenceLinkToken,
} from '../../types'
import { readAddress } from '../destinations'
import { h, type Piece } from '../elements'
import type { IRenderContext } from '../renderer'
import { sanitizeHyperlink } from '../sanitizeHyperlink'
import { labelKey } from '../tokenizer'

const { VN_GRAY, VN_HIDE, VN_REMOVE, VN_INLINE_RULE, VN_REFERENCE_LABEL, VN_REFERENCE_MARKER } = CLASS_NAMES

/** What the link handlers and tools read from a rendered link. */
export const linkData = ({ raw }: IInlineToken) => ({ 'data-raw': raw })

/** Between "<" and ">" an address may hold blanks. Elsewhere they are a mistake, of which who opens the link is told. */
const encodeBlanks = (href: string): string => href.replace(/\s/g, encodeURIComponent)

export function link(token: ILinkToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { first, second } = token.backlash
  // Only an address written in "<" has its blanks encoded here, so "a b" becomes "a%20b". In other
  // addresses they stay.
  const address = /^\s*</.test(token.hrefAndTitle) ? encodeBlanks(token.href) : token.href
  // Backslashes before the closing bracket are part of the address but not of token.href, so they
  // are added here, each encoded as "%5C".
  const href = sanitizeHyperlink(readAddress(address) + encodeURI(second))
  const title = token.title || undefined
  // Counted back from the end, past the closing bracket and any backslashes. For "[a](b)" from 0
  // to 6 that gives 6 - 1 - 0 - 1 = 4, the place of "b".
  const destinationStart = end - 1 - second.length - token.hrefAndTitle.length
  const slashes = (state: typeof VN_GRAY | typeof VN_HIDE) =>
    renderer.backlashInToken(second, state, end - 1 - second.length, token)
  const destination = renderer.highlight(context, token, destinationStart, end - 1 - second.length)

  // Backslashes alone count as text, so both must be empty. The state is fixed to gray here, since
  // hiding the syntax would leave less to see.
  if (token.children.length === 0 && first === '') {
    // There is no text to show, so the address stands for it.
    return [
      renderer.marker(context, token, start, destinationStart, VN_GRAY),
      h('a', [CLASS_NAMES.VN_NO_TEXT_LINK, VN_INLINE_RULE], [...destination, ...slashes(VN_GRAY)], {
        href,
        target: '_blank',
        title,
      }),
      renderer.marker(context, token, end - 1, end, VN_GRAY),
    ]
  }

  const state = renderer.getClassName(context, token)
  const anchorEnd = start + 1 + token.anchor.length
  const anchor = [
    ...renderer.dispatchAll(token.children, context),
    ...renderer.backlashInToken(first, state, anchorEnd, token),
  ]
  const destinationClass = state === VN_HIDE ? VN_HIDE : CLASS_NAMES.VN_LINK_IN_BRACKET
  // The text is a span with the role of a link, not an anchor, so the browser does not follow its
  // href by itself. The piece behind it runs from the end of the text to the destination: 2 to 4
  // in "[a](b)".
  return [
    renderer.marker(context, token, start, start + 1, state),
    h('span', [VN_INLINE_RULE, CLASS_NAMES.VN_LINK], anchor, { role: 'link', href, title, ...linkData(token) }),
    renderer.marker(context, token, anchorEnd + first.length, destinationStart, state),
    h('span', [destinationClass, VN_REMOVE], [...destination, ...slashes(state)], { spellcheck: 'false' }),
    renderer.marker(context, token, end - 1, end, state),
  ]
}

export function referenceLink(token: IReferenceLinkToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { first, second } = token.backlash
  const state = renderer.getClassName(context, token)
  const syntax = (from: number, to: number, className: string = state) =>
    h('span', [className], renderer.highlight(context, token, from, to))

  const anchorEnd = start + 1 + token.anchor.length
  const textEnd = anchorEnd + first.length
  // Backslashes at the end of the label are kept apart in the token but belong to the key, so they
  // are joined on before the lookup. If no definition is found, the text becomes a span without
  // href or title.
  const definition = renderer.parent.labels.get(labelKey(token.label + second))
  const anchor = h(
    definition ? 'a' : 'span',
    [VN_INLINE_RULE, CLASS_NAMES.VN_REFERENCE_LINK],
    [...renderer.dispatchAll(token.children, context), ...renderer.backlashInToken(first, state, anchorEnd, token)],
    {
      href: definition && sanitizeHyperlink(encodeBlanks(readAddress(definition.href))),
      title: definition?.title || undefined,
      spellcheck: 'false',
      ...linkData(token),
    },
  )
  // Without a label of its own, all that follows the text is one piece of syntax.
  if (!token.isFullLink) return [syntax(start, start + 1), anchor, syntax(textEnd, end)]

  // The 2 is for the "][" between text and label. In "[a][b]" the text ends at 2 and the label
  // runs from 4 to 5.
  const labelStart = textEnd + 2
  const labelEnd = labelStart + token.label.length
  return [
    syntax(start, start + 1),
    anchor,
    syntax(textEnd, labelStart),
    syntax(labelStart, labelEnd, state === VN_GRAY ? VN_REFERENCE_LABEL : state),
    ...renderer.backlashInToken(second, state, labelEnd, token),
    syntax(end - 1, end),
  ]
}

export function referenceDefinition(token: IReferenceDefinitionToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const labelStart = start + token.leftBracket.length
  const labelEnd = labelStart + token.label.length
  const addressStart = labelEnd + token.backlash.length
  // The label is measured from the start and the title from the end, so what lies between, address
  // and blanks included, needs no length of its own. In `[a]: b "c"`, 10 characters long, the
  // label is at 1 to 2 and the title at 8 to 9, as its closing quote takes one. Without a title
  // both title offsets are equal and its span is empty.
  const titleEnd = end - token.rightTitleSpace.length - (token.titleMarker ? 1 : 0)
  const titleStart = titleEnd - token.title.length
  const piece = (className: string, from: number, to: number) =>
    h('span', [className], renderer.highlight(context, token, from, to), { spellcheck: 'false' })
  return [
    h('span', [VN_REFERENCE_MARKER], renderer.highlight(context, token, start, labelStart)),
    piece(VN_REFERENCE_LABEL, labelStart, labelEnd),
    ...renderer.backlashInToken(token.backlash, VN_GRAY, labelEnd, token),
    piece(VN_REFERENCE_MARKER, addressStart, titleStart),
    h('span', [CLASS_NAMES.VN_REFERENCE_TITLE], renderer.highlight(context, token, titleStart, titleEnd)),
    piece(VN_REFERENCE_MARKER, titleEnd, end),
  ]
}

export function autoLink(token: IAutoLinkToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const state = renderer.getClassName(context, token)
  const bracket = (from: number, to: number) => h('span', [state], renderer.highlight(context, token, from, to))
  return [
    bracket(start, start + 1),
    h('a', [VN_INLINE_RULE, CLASS_NAMES.VN_AUTO_LINK], renderer.highlight(context, token, start + 1, end - 1), {
      href: sanitizeHyperlink(token.isLink ? (token.href ?? '') : `mailto:${token.email}`),
      target: '_blank',
      spellcheck: 'false',
      ...linkData(token),
    }),
    bracket(end - 1, end),
  ]
}

export function autoLinkExtension(token: IAutoLinkExtensionToken, context: IRenderContext): Piece[] {
  // The whole source is the text of the anchor. There are no brackets to hide, so no state is
  // asked for.
  return [
    h('a', [VN_INLINE_RULE, CLASS_NAMES.VN_AUTO_LINK_EXTENSION], context.renderer.highlight(context, token), {
      href: sanitizeHyperlink(bareAddress(token)),
      target: '_blank',
      spellcheck: 'false',
      ...linkData(token),
    }),
  ]
}

function bareAddress({ linkType, www = '', url = '', email = '' }: IAutoLinkExtensionToken): string {
  // An email returns before the encoding, so its text goes on unchanged.
  if (linkType === 'email') return `mailto:${email}`
  try {
    // A www address is written without a scheme, and without one the browser would read it as a
    // path relative to the page.
    return encodeURI(linkType === 'www' ? `http://${www}` : url)
  } catch {
    return '' // Half a surrogate pair has no encoding.
  }
}
