/** The formats of a text: where they are, and what of them is syntax. */
import { FORMAT_TAG_MAP, FORMAT_TYPES } from '../../config'
import { isCriticComment } from '../../review/marks'
import type { ILetter } from '../../selection/seenText'
import type { IInlineToken, IRange } from '../../types'
import { firstIndex } from '../../utils/firstIndex'
import type { Content } from './content'
import type { Format } from './format'

export interface IFormatsInRange {
  /** The inline formats that hold the whole selection. */
  formats: IInlineToken[]
  /** The text's own list: each key asks for it, and a copy of a very long one takes its time. */
  tokens: readonly IInlineToken[]
  /** The inline formats that touch the selection. */
  neighbors: IInlineToken[]
}

/** Whether a text is Markdown. Others show it as it is written. */
export const isFormat = (content: Content): content is Format => content.autoPairType === 'format'

export const isImage = (token: IInlineToken) =>
  token.type === 'image' || (token.type === 'html_tag' && token.tag.toLowerCase() === 'img')

export const isBreakTag = (token: IInlineToken) => token.type === 'html_tag' && token.tag.toLowerCase() === 'br'

const TAGS: Partial<Record<string, string>> = { b: 'strong', i: 'em', s: 'del', strike: 'del' }

/** The command that makes a format: "<strong>" is bold as "**" is. */
export function commandOf(token: IInlineToken): string {
  if (token.type === 'reference_link') return 'link'
  if (token.type === 'super_sub_script') return token.marker === '^' ? 'sup' : 'sub'
  if (token.type !== 'html_tag') return token.type
  const tag = token.tag.toLowerCase()
  return TAGS[tag] ?? tag
}

export const isCommand = (type: string) => type in FORMAT_TAG_MAP || FORMAT_TYPES.includes(type)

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
  const neighbors = tokensAround(tokens, start, end).filter((token) => isCommand(commandOf(token)))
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

/** Where words come that are written over what begins or ends formats, and nothing else: in those. Null over more. */
export function placeOverEdge(tokens: readonly IInlineToken[], { start, end }: IRange): number | null {
  const cut = tokensAround(tokens, start, end).filter(({ range }) => range.start < start || end < range.end)
  const marks = cut.flatMap(syntaxOf).filter((mark) => start <= mark.start && mark.end <= end)
  const isEdge = marks.reduce((length, mark) => length + mark.end - mark.start, 0) === end - start
  const isOpening = cut.some(
    (token) => token.range.start >= start && marks.some((mark) => mark.start === token.range.start),
  )
  return isEdge ? (isOpening ? end : start) : null
}

/** What follows the words of a token and is not shown among them; empty where nothing does. */
export function closingOf(token: IInlineToken): IRange {
  const { start, end } = token.range
  if (isCriticComment(token)) return { start, end }
  if (token.type === 'critic') return { start: end - token.closeMarker.length, end }
  return syntaxOf(token).at(-1) ?? { start: end, end }
}

/** Whether a tag names its place for links. */
export const isAnchor = (tag: string) => /^<\w+\s(?:.*\s)?(?:id|name)\s*=/is.test(tag)

/** Links lead to it, and nobody sees it. */
export const isEmptyAnchor = (token: IInlineToken) =>
  token.type === 'html_tag' && !token.children?.length && isAnchor(token.openTag)

/** Whether nothing else changes in a text that loses a letter beside the caret. */
export const isAmongLetters = (tokens: readonly IInlineToken[], letter: ILetter, caret: number): boolean =>
  !letter.isThing && (caret === letter.start || caret === letter.end) && !touchesBorder(tokens, letter)

/** Whether a letter stands right beside a format or a thing, or belongs to its syntax. */
const touchesBorder = (tokens: readonly IInlineToken[], { start, end }: IRange): boolean =>
  tokensAround(tokens, start, end).some(
    (token) =>
      token.type !== 'text' &&
      (token.range.end === start ||
        token.range.start === end ||
        syntaxOf(token).some((syntax) => syntax.start < end && start < syntax.end)),
  )

/** Those that hold nothing but that letter or picture, the outermost first. */
export function emptiedFormats(tokens: readonly IInlineToken[], letter: IRange): IInlineToken[] {
  let inner = letter
  const emptied = tokensAround(tokens, letter.start, letter.end).filter((token) => !hasOwnMeaning(token))
  return emptied
    .toReversed()
    .filter((token) => {
      const [opening, closing] = syntaxOf(token)
      const isEmptied = opening?.end === inner.start && closing?.start === inner.end
      if (isEmptied) inner = token.range
      return isEmptied
    })
    .toReversed()
}

/** Without words a review mark is still signed, and links may lead to an anchor. */
const hasOwnMeaning = (token: IInlineToken) =>
  token.type === 'critic' || (token.type === 'html_tag' && isAnchor(token.openTag))
