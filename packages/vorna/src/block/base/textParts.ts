/**
 * A part of a formatted text: what is seen between two places, with the syntax that makes it look so. A format that
 * reaches beyond an end is closed there, and two equal formats that meet become one.
 */
import { tokenizer } from '../../inlineRenderer/tokenizer'
import { authorOf, body, criticTarget, isAuthorTag, isCriticComment } from '../../review/marks'
import type { ICriticToken, IInlineToken, IRange } from '../../types'
import { firstIndex } from '../../utils/firstIndex'
import { type ISelectedText, syntaxOf } from './formatText'

/** Source, or a format around other parts. */
type Part = string | IFormatPart
export type TextPart = readonly Part[]

interface IFormatPart {
  open: string
  close: string
  /** Emphasis: neither begins nor ends with white space. */
  isEmphasis: boolean
  inside: TextPart
  /** The part ends inside the format, and so does what is typed there. */
  isOpenEnded: boolean
  /** The author tag of a review mark. */
  signature: string
  /** No other tag signs the mark. */
  isSigned: boolean
}

/** Where two parts meet. No document holds this character: it is replaced when a text is read. */
const SEAM = '\0'

export function partOf(text: string, tokens: readonly IInlineToken[], { start, end }: IRange): TextPart {
  const range = { start: beforeEscape(tokens, start), end: beforeEscape(tokens, end) }
  return partsIn(text, tokens, range)
}

const isAround = ({ inner }: IFormat, range: IRange) => inner.start <= range.start && range.end <= inner.end

/** The same without the formats that reach beyond both ends. */
export function innerPartOf(text: string, tokens: readonly IInlineToken[], range: IRange): TextPart {
  const around = tokens.flatMap(formatsOf).find((format) => isAround(format, range))
  if (!around) return partOf(text, tokens, range)
  const { children } = around
  return children.length > 0 ? innerPartOf(text, children, range) : [text.slice(range.start, range.end)]
}

/** Whether all of the range is old, or all of it new, in one replaced text: that stays a replacement without it. */
export function isInSubstitution(tokens: readonly IInlineToken[], range: IRange): boolean {
  return tokens.some((token) => {
    const formats = formatsOf(token)
    const around = formats.find((format) => isAround(format, range))
    return around !== undefined && (formats.length > 1 || isInSubstitution(around.children, range))
  })
}

/** Whether an end lies in a format that the other one is outside of. */
export function cutsFormat(tokens: readonly IInlineToken[], range: IRange): boolean {
  return tokens.some((token) => {
    const { start, end } = token.range
    if (range.end <= start || end <= range.start || (range.start <= start && end <= range.end)) return false
    const formats = formatsOf(token)
    const around = formats.find((format) => isAround(format, range))
    return around ? cutsFormat(around.children, range) : formats.length > 0
  })
}

/** A format that an end of the selection cuts in two ends there and begins anew. */
export function partAtSelection(
  { text, start, end }: ISelectedText,
  read: (text: string) => readonly IInlineToken[],
): ISelectedText {
  const tokens = read(text)
  if (!cutsFormat(tokens, { start, end })) return { text, start, end }
  const write = (from: number, to: number) => writePart(partOf(text, tokens, { start: from, end: to }))
  const [before, selected, after] = [write(0, start), write(start, end), write(end, text.length)]
  return { text: before + selected + after, start: before.length, end: before.length + selected.length }
}

function partsIn(text: string, tokens: readonly IInlineToken[], range: IRange): TextPart {
  const start = firstIndex(tokens, (token) => token.range.end > range.start)
  const end = firstIndex(tokens, (token) => token.range.start >= range.end)
  const [first, last] = [tokens[start], tokens[end - 1]]
  if (!first || !last || end <= start) return []
  const signed = last.range.end <= range.end ? signedBy(last) : null
  if (signed && range.start < body(signed).end) {
    const parts = partsIn(text, tokens, { start: range.start, end: signed.range.end })
    return parts.map((part, index) =>
      typeof part === 'object' && index === parts.length - 1 ? { ...part, isSigned: true } : part,
    )
  }
  if (first === last) return partsOf(text, first, range)
  // Only at its ends can a part meet another one.
  const between = text.slice(first.range.end, last.range.start)
  return [...partsOf(text, first, range), ...(between ? [between] : []), ...partsOf(text, last, range)]
}

/** What a token has in a range that begins or ends in it. */
function partsOf(text: string, token: IInlineToken, range: IRange): TextPart {
  const start = Math.max(range.start, token.range.start)
  const end = Math.min(range.end, token.range.end)
  if (start >= end) return []
  const formats = formatsOf(token)
  const isWhole = range.start <= token.range.start && token.range.end <= range.end
  if (formats.length === 0 || (formats.length > 1 && isWhole)) return [text.slice(start, end)]
  return formats.flatMap((format) => {
    const inner = { start: Math.max(start, format.inner.start), end: Math.min(end, format.inner.end) }
    if (inner.start > inner.end || (inner.start === inner.end && format.inner.start < format.inner.end)) return []
    const { open, isEmphasis } = format
    const hasAllWords = inner.start === format.inner.start && inner.end === format.inner.end
    const close = hasAllWords ? format.close : format.closeOfPart
    const inside = partsInside(text, format, inner)
    const isOpenEnded = range.end < format.range.end
    const isSigned = isOpenEnded || format.range.end < token.range.end
    return [{ open, close, isEmphasis, inside, isOpenEnded, signature: signatureOf(token), isSigned }]
  })
}

/** The mark that a tag only signs: it can go on in a text that follows. */
function signedBy(tag: IInlineToken): ICriticToken | null {
  const mark = isCriticComment(tag) && isAuthorTag(tag) ? criticTarget(tag) : null
  return mark?.content && mark.separator === undefined ? mark : null
}

function signatureOf(token: IInlineToken): string {
  const author = token.type === 'critic' && token.kind !== 'comment' ? authorOf(token) : null
  return author ? `{>>${author}<<}` : ''
}

/** Children leave out a backslash that ends the text of their token. */
function partsInside(text: string, { children, inner }: IFormat, range: IRange): TextPart {
  const last = children.at(-1)?.range.end ?? inner.start
  const rest = text.slice(Math.max(range.start, last), range.end)
  const parts = partsIn(text, children, { start: range.start, end: Math.min(range.end, last) })
  return rest ? [...parts, rest] : parts
}

interface IFormat extends Pick<IFormatPart, 'open' | 'close' | 'isEmphasis'> {
  /** A part of the words that name a definition no longer does. */
  closeOfPart: string
  range: IRange
  /** Without its syntax. */
  inner: IRange
  children: readonly IInlineToken[]
}

function formatsOf(token: IInlineToken): IFormat[] {
  if (token.type === 'critic' && token.separator !== undefined) return sidesOf(token, token.separator)
  const [opening, closing] = syntaxOf(token)
  if (!opening || !closing || token.type === 'image' || closing.start === closing.end) return []
  const { raw, range } = token
  const open = raw.slice(0, opening.end - range.start)
  const close = raw.slice(closing.start - range.start)
  const closeOfPart = token.type === 'reference_link' && !token.isFullLink ? `][${token.label}]` : close
  const isEmphasis = token.type === 'strong' || token.type === 'em' || token.type === 'del'
  const children = 'children' in token ? (token.children ?? []) : []
  return [{ open, close, closeOfPart, isEmphasis, range, inner: { start: opening.end, end: closing.start }, children }]
}

/** Of a replaced text, the old words alone are a deletion, and the new ones an addition. */
function sidesOf(token: ICriticToken, separator: string): IFormat[] {
  const { range, openMarker, closeMarker, content, children, newChildren = [] } = token
  const start = range.start + openMarker.length
  const middle = start + content.length
  const old = { range: { start: range.start, end: middle }, inner: { start, end: middle }, children }
  const behind = { start: middle + separator.length, end: range.end - closeMarker.length }
  const now = { range: { start: middle, end: range.end }, inner: behind, children: newChildren }
  return [
    { open: '{--', close: '--}', closeOfPart: '--}', isEmphasis: false, ...old },
    { open: '{++', close: '++}', closeOfPart: '++}', isEmphasis: false, ...now },
  ]
}

/** A backslash belongs to the character behind it. */
function beforeEscape(tokens: readonly IInlineToken[], offset: number): number {
  const first = firstIndex(tokens, ({ range }) => range.end >= offset)
  const next = firstIndex(tokens, ({ range }) => range.start >= offset)
  for (const token of tokens.slice(first, next)) {
    if (token.type === 'backlash' && token.range.end === offset) return token.range.start
    if (token.range.start < offset && offset < token.range.end && 'children' in token)
      return beforeEscape(token.children ?? [], offset)
  }
  return offset
}

/** The two parts as one text, and the offset where they meet. */
export function joinParts(left: TextPart, right: TextPart): { text: string; offset: number } {
  const parts = meet(left, right)
  const text = writePart(parts)
  const readable = isRead(text, parts) ? text : withOtherMarkers(parts).find((other) => isRead(other, parts))
  return { text: (readable ?? text).replaceAll(SEAM, ''), offset: Math.max(0, (readable ?? text).indexOf(SEAM)) }
}

const isEmphasis = (part: Part | undefined): part is IFormatPart => typeof part === 'object' && part.isEmphasis
/** The words with the kinds of their formats. */
const lookOf = (tokens: readonly IInlineToken[]): string =>
  tokens
    .map((token) => ('children' in token && token.children ? `<${token.type} ${lookOf(token.children)}>` : token.raw))
    .join('')
const lookOfText = (text: string) => lookOf(tokenizer(text.replaceAll(SEAM, ''), { hasBeginRules: false }))

/** Of "*a***b**" nobody knows which stars belong together. */
function isRead(text: string, parts: TextPart): boolean {
  const emphases = parts.filter((part) => part !== SEAM)
  if (!emphases.some((part, index) => isEmphasis(part) && isEmphasis(emphases[index + 1]))) return true
  return lookOfText(text) === parts.map((part) => lookOfText(writePart([part]))).join('')
}

/** With underscores in place of the stars around one of the parts. */
function withOtherMarkers(parts: TextPart): string[] {
  return parts.flatMap((part, index) => {
    if (!isEmphasis(part)) return []
    const [open, close] = [part.open.replaceAll('*', '_'), part.close.replaceAll('*', '_')]
    return [writePart(parts.with(index, { ...part, open, close }))]
  })
}

const lookOfFormat = ({ open, close, signature }: IFormatPart) => open + close + signature

function meet(left: TextPart, right: TextPart): TextPart {
  const last = left.at(-1)
  const first = right[0]
  if (typeof last !== 'object') return [...left, SEAM, ...right]
  const isSame = typeof first === 'object' && lookOfFormat(first) === lookOfFormat(last)
  if (!isSame && !last.isOpenEnded) return [...left, SEAM, ...right]
  const inside = meet(last.inside, isSame ? first.inside : [])
  const isSigned = isSame ? first.isSigned : !(typeof first === 'object' ? first.open : first)?.startsWith('{>>')
  return [...left.slice(0, -1), { ...last, inside, isSigned }, ...right.slice(isSame ? 1 : 0)]
}

export function writePart(part: TextPart): string {
  return part.reduce<string>((before, piece, index) => {
    if (typeof piece === 'string') return before + piece
    const next = part[index + 1]
    return before + writeFormat(piece, before, typeof next === 'object' ? next.open : (next ?? ''))
  }, '')
}

/** White space, and what keeps emphasis beside a letter from being any. */
const EDGES = {
  start: [/^(?:\0?\s)*/u, /^(?:\0?[\s\p{P}\p{S}])*/u],
  end: [/(?:\s\0?)*$/u, /(?:[\s\p{P}\p{S}]\0?)*$/u],
} as const
const LETTER = /[\p{L}\p{N}]/u

function writeFormat(
  { open, close, isEmphasis, inside, signature, isSigned }: IFormatPart,
  before: string,
  after: string,
): string {
  const text = writePart(inside)
  if (!text.replaceAll(SEAM, '')) return text
  if (!isEmphasis) return open + text + close + (isSigned ? signature : '')
  const words = inside.filter((part) => part !== SEAM)
  const isBehindLetter = LETTER.test(before.replace(SEAM, '').slice(-1))
  const isBeforeLetter = LETTER.test(after.replace(SEAM, '').charAt(0))
  const [lead = ''] = EDGES.start[isBehindLetter && typeof words[0] === 'string' ? 1 : 0].exec(text) ?? []
  const rest = text.slice(lead.length)
  const [trail = ''] = EDGES.end[isBeforeLetter && typeof words.at(-1) === 'string' ? 1 : 0].exec(rest) ?? []
  const core = rest.slice(0, rest.length - trail.length)
  if (!core.replaceAll(SEAM, '')) return text
  const marker = isBehindLetter || isBeforeLetter ? open.replaceAll('_', '*') : open
  return lead + marker + core + marker + trail
}
