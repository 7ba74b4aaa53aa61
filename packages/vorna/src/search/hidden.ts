/**
 * What a formatted text does not show: whoever replaces a word everywhere means the words, not the addresses of links
 * or the source of formulas, where a change would go unseen.
 */
import type { Content } from '../block/base/content'
import { Format } from '../block/base/format'
import { flattenTokens, syntaxOf } from '../block/base/formatText'
import { heldIn } from '../state/heldData'
import type { IImageToken, IInlineToken, ILinkToken, IRange, IReferenceImageToken } from '../types'

/** "fixed" parts go only as a whole: changed, they would make a link lead nowhere, or one line of two. */
export type HiddenKind = 'address' | 'source' | 'markup' | 'marker' | 'fixed'

interface IHiddenPart extends IRange {
  kind: HiddenKind
  /** What a fixed part belongs to. */
  whole?: IRange
}

const SOURCES: Partial<Record<string, HiddenKind>> = { 'math-block': 'source', diagram: 'source' }
const MARKUP = /<!--[\s\S]*?(?:-->|$)|<[^<>]*>|&#?\w+;/g

/** Reading a text takes its time in a whole book, and most have no syntax. */
const SYNTAX = /[[<$&`\\*_~^=@]|:\S+:|:\/\/|www\.| {2}\n/

/** Those in others too. */
export function tokensIn(content: Content): IInlineToken[] {
  const mayHaveSyntax = content instanceof Format && SYNTAX.test(content.text)
  return mayHaveSyntax ? flattenTokens(content.inlineRenderer.tokensOf(content)) : []
}

export function hiddenParts(content: Content, tokens: readonly IInlineToken[]): IHiddenPart[] {
  const { text } = content
  // A heading without its marker would be none.
  if (content instanceof Format) {
    const held = heldIn(text).map((whole): IHiddenPart => ({ ...whole, kind: 'fixed', whole }))
    return [{ start: 0, end: content.wordsOffset, kind: 'fixed' }, ...held, ...tokens.flatMap(hiddenIn)]
  }
  if (content.is('language-input')) return [{ start: 0, end: text.length, kind: 'source' }]
  const block = content.getAnchor()?.blockName ?? ''
  const kind = SOURCES[block]
  if (kind) return [{ start: 0, end: text.length, kind }]
  if (block !== 'html-block') return []
  return Array.from(text.matchAll(MARKUP), ({ 0: { length }, index: start }) => ({
    start,
    end: start + length,
    kind: 'markup',
  }))
}

function hiddenIn(token: IInlineToken): IHiddenPart[] {
  const { start, end } = token.range
  const syntax = (kind: HiddenKind) => syntaxOf(token).map((range) => ({ ...range, kind }))
  switch (token.type) {
    case 'auto_link':
      return [...ends(token), { start, end, kind: 'address' }]
    case 'auto_link_extension':
      return [{ start, end, kind: 'address' }]
    case 'image':
    case 'reference_image':
      return [...bracketsOf(token), { start, end, kind: 'address' }]
    case 'reference_definition': {
      const label = token.leftBracket + token.label + token.backlash + token.rightBracket
      return [
        { start, end: start + label.length, kind: 'fixed', whole: token.range },
        { start: start + label.length, end, kind: 'address' },
      ]
    }
    case 'inline_math':
    case 'emoji':
      return [{ start, end, kind: 'source' }]
    case 'html_escape':
      return [{ start, end, kind: 'markup' }]
    case 'hard_line_break':
      return [{ start, end, kind: 'fixed', whole: token.range }]
    case 'html_tag':
      return syntax('markup')
    case 'link':
      return [...bracketsOf(token), ...syntax('address')]
    case 'reference_link':
      return syntax('fixed').map((part) => ({ ...part, whole: token.range }))
    default:
      return syntax('marker')
  }
}

const ends = ({ range }: IInlineToken): IHiddenPart[] => [
  { start: range.start, end: range.start + 1, kind: 'fixed', whole: range },
  { start: range.end - 1, end: range.end, kind: 'fixed', whole: range },
]

/** Without its brackets, or the quotes of its title, a link is none. */
function bracketsOf(token: ILinkToken | IImageToken | IReferenceImageToken): IHiddenPart[] {
  if (token.type === 'reference_image') return ends(token)
  const target = token.type === 'link' ? token.hrefAndTitle : token.srcAndTitle
  const { range, raw, title } = token
  const start = raw.lastIndexOf(target)
  const fixed = [{ start: start - 2, end: start }]
  if (title) {
    const place = start + target.lastIndexOf(title)
    fixed.push({ start: place - 1, end: place }, { start: place + title.length, end: place + title.length + 1 })
  }
  const own = fixed.map((part): IHiddenPart => {
    return { start: range.start + part.start, end: range.start + part.end, kind: 'fixed', whole: range }
  })
  return [...ends(token), ...own]
}

const touches = (one: IRange, other: IRange) => one.start < other.end && other.start < one.end

/**
 * What a match would change unseen; null when all of it shows. Fixed parts may be in it when they are in the new text
 * too: `changed` is the range that differs.
 */
export function hiddenKind(parts: readonly IHiddenPart[], match: IRange, changed: IRange): HiddenKind | null {
  const { start, end } = match
  const touched = parts
    .filter((part) => touches(part, match) && (part.kind !== 'fixed' || touches(part, changed)))
    .map(({ kind, whole }) => (whole && start <= whole.start && whole.end <= end ? 'marker' : kind))
  return touched.includes('fixed') ? 'fixed' : (touched[0] ?? null)
}
