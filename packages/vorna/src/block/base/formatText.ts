/** Toggling inline formats in a text. Pure: the content puts the result into the document. */
import { FORMAT_MARKER_MAP, FORMAT_TAG_MAP, FORMAT_TYPES } from '../../config'
import { isCriticComment } from '../../review/marks'
import type { IInlineToken, IRange } from '../../types'
import { firstIndex } from '../../utils/firstIndex'
import { partAtSelection } from './textParts'

export interface IFormatsInRange {
  /** The inline formats that hold the whole selection. */
  formats: IInlineToken[]
  /** The text's own list: each key asks for it, and a copy of a very long one takes its time. */
  tokens: readonly IInlineToken[]
  /** The inline formats that touch the selection. */
  neighbors: IInlineToken[]
}

/** A text with a selection in it. */
export interface ISelectedText extends IRange {
  text: string
}

function isInlineFormat(token: IInlineToken): boolean {
  return token.type === 'html_tag' ? token.tag.toLowerCase() in FORMAT_TAG_MAP : FORMAT_TYPES.includes(token.type)
}

/** Every token at every depth, outer ones first. */
export function flattenTokens(tokens: readonly IInlineToken[]): IInlineToken[] {
  return tokens.flatMap((token) => {
    const children = 'children' in token ? flattenTokens(token.children ?? []) : []
    const newChildren = token.type === 'critic' ? flattenTokens(token.newChildren ?? []) : []
    return [token, ...children, ...newChildren]
  })
}

/** Those of a list that touch a part of the text. They stand in order, and a long text has very many. */
export function touching(tokens: readonly IInlineToken[], start: number, end = start): IInlineToken[] {
  return tokens.slice(
    firstIndex(tokens, ({ range }) => range.end >= start),
    firstIndex(tokens, ({ range }) => range.start > end),
  )
}

/** The same at every depth, outer ones first. */
export function tokensAround(tokens: readonly IInlineToken[], start: number, end = start): IInlineToken[] {
  return touching(tokens, start, end).flatMap((token) => {
    const children = 'children' in token ? tokensAround(token.children ?? [], start, end) : []
    const newChildren = token.type === 'critic' ? tokensAround(token.newChildren ?? [], start, end) : []
    return [token, ...children, ...newChildren]
  })
}

/** A token that the selection only touches overlaps it too. */
export function formatsInRange(tokens: readonly IInlineToken[], { start, end }: IRange): IFormatsInRange {
  const neighbors = tokensAround(tokens, start, end).filter(isInlineFormat)
  const formats = neighbors.filter(({ range }) => range.start <= start && end <= range.end)
  return { formats, tokens, neighbors }
}

/** What leaves the text when a format goes and its visible text stays. */
export function syntaxOf(token: IInlineToken): IRange[] {
  const { start, end } = token.range
  const around = (open: number, close: number) => [
    { start, end: start + open },
    { start: end - close, end },
  ]
  switch (token.type) {
    case 'strong':
    case 'em':
    case 'del':
    case 'inline_code':
    case 'inline_math':
    case 'super_sub_script':
      return around(token.marker.length, token.marker.length)
    case 'html_tag':
      return around(token.openTag.length, (token.closeTag ?? '').length)
    case 'link':
    case 'reference_link':
      return around(1, token.raw.length - 1 - token.anchor.length - token.backlash.first.length)
    case 'critic':
      return token.separator === undefined ? around(token.openMarker.length, token.closeMarker.length) : []
    case 'image':
      return around(2, token.raw.length - 2 - token.alt.length - token.backlash.first.length)
    default:
      return []
  }
}

/** What follows the words of a token and is not shown among them; empty where nothing does. */
export function closingOf(token: IInlineToken): IRange {
  const { start, end } = token.range
  if (isCriticComment(token)) return { start, end }
  if (token.type === 'critic') return { start: end - token.closeMarker.length, end }
  return syntaxOf(token).at(-1) ?? { start: end, end }
}

/** Without the ranges. An offset inside one of them moves to where it stood. */
function cut({ text, start, end }: ISelectedText, ranges: readonly IRange[]): ISelectedText {
  const sorted = ranges.toSorted((a, b) => a.start - b.start)
  const map = (offset: number) =>
    sorted.reduce((mapped, range) => mapped - Math.max(0, Math.min(offset, range.end) - range.start), offset)
  const kept = sorted.map((range, index) => text.slice(sorted[index - 1]?.end ?? 0, range.start))
  return { text: kept.join('') + text.slice(sorted.at(-1)?.end ?? 0), start: map(start), end: map(end) }
}

function withoutOuterSpace({ text, start, end }: ISelectedText): ISelectedText {
  const selected = text.slice(start, end)
  if (selected.trim() === '') return { text, start, end }
  return {
    text,
    start: start + selected.length - selected.trimStart().length,
    end: end - selected.length + selected.trimEnd().length,
  }
}

function insertAround({ text, start, end }: ISelectedText, open: string, close: string): ISelectedText {
  return {
    text: text.slice(0, start) + open + text.slice(start, end) + close + text.slice(end),
    start: start + open.length,
    end: end + open.length,
  }
}

function addFormat(selected: ISelectedText, type: string): ISelectedText {
  if (type === 'link' || type === 'image') {
    const inserted = insertAround(selected, type === 'link' ? '[' : '![', ']()')
    const destination = inserted.end + 2
    return { text: inserted.text, start: destination, end: destination }
  }
  const markers: Record<string, string> = FORMAT_MARKER_MAP
  const tags: Record<string, { open: string; close: string }> = FORMAT_TAG_MAP
  const marker = markers[type]
  const { open, close } = tags[type] ?? { open: marker, close: marker }
  return open && close ? insertAround(selected, open, close) : selected
}

const isSource = (type: string) => type === 'inline_code' || type === 'inline_math'

/** In code, a formula or an address no format can begin. */
function isPlainAt(token: IInlineToken, { start, end }: IRange): boolean {
  const plain = isSource(token.type) ? [token.range] : syntaxOf(token)
  return plain.some((range) => range.start < start && end < range.end)
}

/** The selection lies where no format can begin, so the whole gets it. */
function addAround(selected: ISelectedText, token: IInlineToken, type: string): ISelectedText {
  const { text } = selected
  const { end } = token.range
  if (type === 'image') return addFormat({ text, start: end, end }, type)
  if (isSource(type) && !isSource(token.type)) return selected
  // Code becomes a formula, and the other way round.
  const old = isSource(type) ? syntaxOf(token) : []
  const [inside, whole] = [cut(selected, old), cut({ text, ...token.range }, old)]
  const formatted = addFormat(whole, type)
  if (type === 'link') return formatted
  const moved = formatted.start - whole.start
  return { text: formatted.text, start: inside.start + moved, end: inside.end + moved }
}

/**
 * Takes a format off when the selection lies inside it, else puts it around the selection, taking apart what
 * overlaps or touches it. "clear" takes every format off that it meets.
 */
export function toggleFormat(
  selected: ISelectedText,
  { formats, neighbors }: IFormatsInRange,
  type: string,
  read: (text: string) => readonly IInlineToken[],
): ISelectedText {
  const isOfType = (token: IInlineToken) => (token.type === 'html_tag' ? token.tag === type : token.type === type)
  const around = type === 'clear' ? neighbors : formats.filter(isOfType)
  const plainAround = formats.find((token) => isPlainAt(token, selected))
  if (plainAround && around.length === 0 && type !== 'clear') return addAround(selected, plainAround, type)
  // Code shows the marks in it as they stand: half a format is none.
  const isCut = ({ range }: IInlineToken) =>
    (range.start < selected.start && selected.start < range.end && range.end < selected.end) ||
    (selected.start < range.start && range.start < selected.end && selected.end < range.end)
  const removed =
    around.length > 0 ? around : neighbors.filter((token) => isOfType(token) || (isSource(type) && isCut(token)))
  const plain = cut(selected, removed.flatMap(syntaxOf))
  if (type === 'clear' || around.length > 0) return plain
  return addFormat(partAtSelection(withoutOuterSpace(plain), read), type)
}
