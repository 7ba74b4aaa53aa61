import type { Content, IRenderCursor } from '../block/base/content'
import { CLASS_NAMES } from '../config'
import type { IHtmlTagToken, IImageToken, IInlineToken } from '../types'
import { conflict, union } from '../utils'
import type { Vorna } from '../vorna'
import type { InlineRenderer } from '.'
import { h, type Piece } from './elements'
import { type IImageLoad, type ILoadedImage, image, withDefinition } from './images'
import { critic } from './renderers/critic'
import { codeSpan, emoji, emphasis, footnoteIdentifier, htmlEscape, superSubScript } from './renderers/format'
import { htmlTag } from './renderers/htmlTag'
import { inlineMath } from './renderers/inlineMath'
import { autoLink, autoLinkExtension, link, referenceDefinition, referenceLink } from './renderers/links'
import { codeFence, hardLineBreak, header, softLineBreak, tailHeader } from './renderers/text'

/** How the syntax of a token shows: dimmed beside the caret, else at zero size. Never left out. */
type SyntaxState = typeof CLASS_NAMES.VN_GRAY | typeof CLASS_NAMES.VN_HIDE

/** Syntax at zero size. The other hidden elements show something in place of their source. */
const UNSEEN = [
  '.vn-hide:not(.vn-math, .vn-ruby, .vn-emoji-marked-text, .vn-html-escape)',
  '.vn-header-tight-space',
  '.vn-html-escape.vn-hide > *',
  '.vn-ruby.vn-hide > .vn-ruby-text',
  '.vn-ruby:not(.vn-hide) > .vn-ruby-render',
].join()

export interface IRenderContext {
  renderer: Renderer
  block: Content
  cursor: IRenderCursor
}

function hasEndWhere({ block, cursor }: IRenderContext, isThere: (offset: number) => boolean): boolean {
  const anchor = cursor.anchor ?? cursor.start
  const focus = cursor.focus ?? cursor.end
  const isHere = anchor && focus && (!cursor.block || cursor.block === block)
  return Boolean(isHere && (isThere(anchor.offset) || isThere(focus.offset)))
}

/**
 * Turns the tokens of one text leaf into its elements. Read back, they give the leaf's text character for
 * character: markers are hidden by class, and what is no source text stands in previews that the reader skips.
 */
export class Renderer {
  /** Typeset formulas by their source. */
  loadMathMap = new Map<string, DocumentFragment>()
  /** The last load of each image address. */
  loadImageMap = new Map<string, IImageLoad>()
  /** Those under way. */
  loads = new Map<string, Promise<ILoadedImage>>()
  /** Image source → the address to show until the source itself has loaded. */
  urlMap = new Map<string, string>()

  constructor(
    public vorna: Vorna,
    public parent: InlineRenderer,
  ) {}

  output(tokens: readonly IInlineToken[], block: Content, cursor: IRenderCursor): DocumentFragment {
    const fragment = document.createDocumentFragment()
    // One by one: a text can have more pieces than a call takes arguments.
    for (const piece of this.dispatchAll(tokens, { renderer: this, block, cursor })) fragment.append(piece)
    // What nobody sees, nobody hears.
    for (const unseen of fragment.querySelectorAll(UNSEEN)) unseen.setAttribute('aria-hidden', 'true')
    return fragment
  }

  dispatchAll(tokens: readonly IInlineToken[], context: IRenderContext): Piece[] {
    return tokens.flatMap((token) => this.dispatch(token, context))
  }

  dispatch(token: IInlineToken, context: IRenderContext): Piece[] {
    switch (token.type) {
      case 'text':
        return [h('span', ['vn-plain-text'], this.highlight(context, token))]
      case 'header':
        return header(token, context)
      case 'hr':
      case 'multiple_math':
        return [h('span', [CLASS_NAMES.VN_GRAY, CLASS_NAMES.VN_REMOVE], this.highlight(context, token))]
      case 'code_fence':
        return codeFence(token, context)
      case 'reference_definition':
        return referenceDefinition(token, context)
      case 'backlash':
        return [this.marker(context, token, token.range.start, token.range.end)]
      case 'critic':
        return critic(token, context)
      case 'strong':
      case 'em':
      case 'del':
        return emphasis(token, context)
      case 'inline_code':
        return codeSpan(token, context)
      case 'emoji':
        return emoji(token, context)
      case 'inline_math':
        return inlineMath(token, context)
      case 'super_sub_script':
        return superSubScript(token, context)
      case 'footnote_identifier':
        return footnoteIdentifier(token, context)
      case 'image':
        return image(token, context)
      case 'link':
        return link(token, context)
      case 'reference_link':
        return referenceLink(token, context)
      case 'reference_image':
        return image(withDefinition(token, this.parent.labels), context)
      case 'html_escape':
        return htmlEscape(token, context)
      case 'auto_link_extension':
        return autoLinkExtension(token, context)
      case 'auto_link':
        return autoLink(token, context)
      case 'html_tag':
        return htmlTag(token, context)
      case 'soft_line_break':
        return softLineBreak(token, context)
      case 'hard_line_break':
        return hardLineBreak(token, context)
      case 'tail_header':
        return tailHeader(token, context)
    }
  }

  /** Only the two ends of a selection count: a token that it covers from outside keeps its syntax hidden. */
  getClassName(context: IRenderContext, { range }: Pick<IInlineToken, 'range'>): SyntaxState {
    const touches = (offset: number) => conflict([range.start, range.end], [offset, offset])
    return hasEndWhere(context, touches) ? CLASS_NAMES.VN_GRAY : CLASS_NAMES.VN_HIDE
  }

  /** Whether the address of an image is being written. One without any asks for a picture. */
  isBeingAddressed(context: IRenderContext, token: IImageToken | IHtmlTagToken): boolean {
    if (token.type !== 'image' || !token.src) return false
    const { start, end } = token.range
    const address = start + token.raw.indexOf('](') + 2
    return hasEndWhere(context, (offset) => address <= offset && offset < end)
  }

  getHighlightClassName(active: boolean): string {
    return active ? CLASS_NAMES.VN_HIGHLIGHT : CLASS_NAMES.VN_SELECTION
  }

  /** The block's text between two offsets, the token's whole text by default, with the search matches in it marked. */
  highlight(
    { block }: Pick<IRenderContext, 'block'>,
    token: IInlineToken,
    start = token.range.start,
    end = token.range.end,
  ): Piece[] {
    const pieces: Piece[] = []
    let index = start
    for (const highlight of token.highlights ?? []) {
      const part = union({ start, end }, highlight)
      if (!part) continue
      if (part.start > index) pieces.push(block.text.slice(index, part.start))
      const marked = block.text.slice(part.start, part.end)
      pieces.push(h('span', [this.getHighlightClassName(part.active)], [marked]))
      index = part.end
    }
    if (index < end) pieces.push(block.text.slice(index, end))
    return pieces
  }

  /** A piece of a token's syntax; by default in the state that the caret gives it. */
  marker(
    context: IRenderContext,
    token: IInlineToken,
    start: number,
    end: number,
    state: string = this.getClassName(context, token),
  ): HTMLElement {
    return h('span', [state, CLASS_NAMES.VN_REMOVE], this.highlight(context, token, start, end))
  }

  /** The backslashes that end a content: every other one is an escape, the rest are characters. */
  backlashInToken(backslashes: string, state: SyntaxState, start: number, token: IInlineToken): Piece[] {
    return Array.from(backslashes, (char, index) => {
      const at = { start: start + index, end: start + index + 1 }
      const match = token.highlights?.find((highlight) => union(at, highlight))
      const highlight = match && this.getHighlightClassName(match.active)
      return h('span', [index % 2 === 0 ? state : CLASS_NAMES.VN_BACKLASH, highlight], [char])
    })
  }
}
