import { BLOCK_TYPE6, CLASS_NAMES, PREVIEW_PROFILE, VOID_HTML_TAGS } from '../../config'
import type { IHtmlTagToken } from '../../types'
import { dropWideShadows, loadsRefused, sanitize } from '../../utils'
import { h, type Piece, parseHtml } from '../elements'
import { image } from '../images'
import type { IRenderContext } from '../renderer'
import { SILENT_HTML_TAGS } from '../rules'
import { isSafeAttribute } from '../sanitizeHyperlink'
import { linkData } from './links'

const { VN_HIDE, VN_HTML_TAG, VN_INLINE_RULE, VN_OUTPUT_REMOVE, VN_RAW_HTML } = CLASS_NAMES

export function htmlTag(token: IHtmlTagToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const name = token.tag.toLowerCase()
  if (renderer.vorna.options.disableHtml) return htmlSource(token, context)
  if (name === 'img') return image(token, context)

  const source = renderer.highlight(context, token)
  if (name === 'br') return lineBreak(token, context, source)
  if (!token.closeTag) return [h('span', [isSilent(name) ? tagState(token, context) : VN_HTML_TAG], source)]
  if (name === 'ruby') return htmlRuby(token, context)
  return buildRawHtmlTag(token, context)
}

/** At the end of a cell, where its next line is written, only a second break makes that line. */
function lineBreak({ range }: IHtmlTagToken, { block }: IRenderContext, source: Piece[]): Piece[] {
  const tag = h('span', [VN_HTML_TAG], [...source, h('br', [], [])])
  const opensLine = block.blockName === 'table.cell.content' && range.end === block.text.length
  return opensLine ? [tag, h('br', ['vn-opened-line'], [])] : [tag]
}

/** Of other tags that nothing closes, such as "<T>" or "<your-name>", the name is mostly meant to be read. */
const isSilent = (name: string) => name === '<!---->' || SILENT_HTML_TAGS.has(name)
export const isShownTag = ({ tag, closeTag }: IHtmlTagToken): boolean =>
  !closeTag && !/^(?:br|img)$/i.test(tag) && !isSilent(tag.toLowerCase())
const tagState = (token: IHtmlTagToken, context: IRenderContext) =>
  context.renderer.getClassName(context, token) === VN_HIDE ? VN_HIDE : VN_HTML_TAG

/** The tags as they are written, around text that is read as any other. */
function htmlSource(token: IHtmlTagToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { openTag, closeTag = '', children = [] } = token
  const tag = (from: number, to: number) =>
    h('span', [VN_HTML_TAG], renderer.highlight(context, token, from, to), { spellcheck: 'false' })
  if (children.length === 0) return [tag(start, end)]
  return [
    tag(start, start + openTag.length),
    ...renderer.dispatchAll(children, context),
    tag(end - closeTag.length, end),
  ]
}

/** The element itself between its tags. */
function buildRawHtmlTag(token: IHtmlTagToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const { start, end } = token.range
  const { openTag, closeTag = '', children = [] } = token
  const { id, class: classes = '', ...attrs } = token.attrs
  const state = renderer.getClassName(context, token)
  const tag = (from: number, to: number) =>
    h(
      'span',
      [state === VN_HIDE ? VN_HIDE : VN_HTML_TAG, VN_OUTPUT_REMOVE],
      renderer.highlight(context, token, from, to),
      { spellcheck: 'false' },
    )

  const tagName = elementName(token.tag)
  const allowed = Object.entries(attrs).filter(
    ([name, value]) => value !== '' && isSafeAttribute(tagName, name, value) && !loadsRefused(tagName, name, value),
  )
  const content = renderer.dispatchAll(children, context)
  const name = token.tag.toLowerCase()
  const { text } = context.block
  const isLine = LINES.includes(name)
  const isBehindWords = isLine && /[^\s>]\s*(?:<[a-z][^<>]*>\s*)*$/i.test(text.slice(Math.max(0, start - NEAR), start))
  if (isLine && /^\s*(?:<[^<>]*>\s*)*[^\s<]/.test(text.slice(end, end + NEAR))) content.push(h('br', [], []))
  const element = h(
    tagName,
    [VN_INLINE_RULE, VN_RAW_HTML, name === 'li' ? 'vn-html-item' : undefined, ...classes.split(/\s+/)],
    content,
    {
      ...Object.fromEntries(allowed),
      id: id || undefined,
      spellcheck: tagName === 'code' || tagName === 'kbd' ? 'false' : undefined,
      ...linkData(token),
    },
  )
  keepInLine(element)
  const pieces = [tag(start, start + openTag.length), element, tag(end - closeTag.length, end)]
  return isBehindWords ? [h('br', [], []), ...pieces] : pieces
}

/** What begins a line on any page. It is mostly written in the cells of tables. */
const LINES = ['li', 'p', 'div']
/** How far is looked for words before it and behind it: a text can have thousands of these. */
const NEAR = 500

/** A style of the document may colour its text, but not lay it over other text. */
function keepInLine({ style }: HTMLElement) {
  if (/fixed|absolute|sticky/.test(style.position)) style.removeProperty('position')
  style.removeProperty('columns')
  dropWideShadows(style)
}

const elementNames = new Map<string, string>()
/** A span stands for what would break the line, could not show its text, or is not safe. */
function elementName(tag: string): string {
  const name = tag.toLowerCase()
  const known = elementNames.get(name)
  if (known) return known
  const isInline = !BLOCK_TYPE6.includes(name) && !VOID_HTML_TAGS.includes(name)
  const elementName = isInline && sanitize(`<${name}>`, PREVIEW_PROFILE) !== '' ? name : 'span'
  elementNames.set(name, elementName)
  return elementName
}

/** As nearly all ruby is written: words, and what stands above them. */
const PLAIN_RUBY = /^<ruby>((?:[^<&]|<(rt|rp)>[^<&]*<\/\2>)*)<\/ruby>$/i
const RUBY_PIECES = /<(rt|rp)>([^<]*)<\/\1>|[^<]+/gi

function annotatedText(raw: string): Node {
  const plain = PLAIN_RUBY.exec(raw)?.[1]
  // To parse and sanitise it takes longer than all else.
  if (plain !== undefined) {
    const pieces = [...plain.matchAll(RUBY_PIECES)]
    return h(
      'ruby',
      [],
      pieces.map(([text, tag, words = '']) => (tag ? h(tag.toLowerCase(), [], [words]) : text)),
    )
  }
  const annotated = parseHtml(sanitize(raw, PREVIEW_PROFILE))
  annotated.querySelectorAll<HTMLElement>('[style]').forEach(keepInLine)
  return annotated
}

/** The whole source, and the annotated text in its place while the caret is elsewhere. */
function htmlRuby(token: IHtmlTagToken, context: IRenderContext): Piece[] {
  const { renderer } = context
  const state = renderer.getClassName(context, token)
  const source = h('span', [VN_INLINE_RULE, CLASS_NAMES.VN_RUBY_TEXT], renderer.highlight(context, token))
  const preview = h('span', [CLASS_NAMES.VN_RUBY_RENDER], [annotatedText(token.raw)], {
    contenteditable: 'false',
    spellcheck: 'false',
  })
  const hasText = (token.children ?? []).length > 0
  return [h('span', [state, CLASS_NAMES.VN_RUBY], hasText ? [source, preview] : [source])]
}
