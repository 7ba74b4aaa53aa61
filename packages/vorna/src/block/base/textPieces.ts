/**
 * What is seen of a text, in pieces: how each is written, and the formats around it. Pieces can stand in another text, or
 * get other formats, and then be written anew (`writePieces.ts`).
 */

import { attributionOf, authorOf, criticTarget, isAuthorTag, isCriticComment } from '../../review/marks'
import type { ICriticToken, IInlineToken, IRange } from '../../types'
import { firstIndex } from '../../utils/firstIndex'
import { commandOf, syntaxOf } from './formatText'

/** A text with its reader, which knows the definitions and the switches of the document. */
export interface IReadText {
  text: string
  read: (text: string) => readonly IInlineToken[]
}

/** What is seen, how it is written, and the formats around it from the outermost on. */
export interface ITextPiece {
  source: string
  /** Without what escapes it. */
  seen: string
  formats: readonly ITextFormat[]
  /** The type of what is more than its characters: a picture, an emoji, a tag. */
  whole?: IInlineToken['type']
}

/** The same object goes on from piece to piece. */
export interface ITextFormat {
  /** The command that makes it: "strong" for "<b>" too. */
  type: string
  /** Where two that look alike meet, they become one. */
  look: string
  /** The ways to write it, the best one first. Some can't be read beside some characters. */
  forms: ReadonlyArray<readonly [open: string, close: string]>
  form: number
  /** Neither begins nor ends with white space. */
  isTight: boolean
  /** In code and formulas a backslash is one. */
  isSource: boolean
  /** Signs a review mark. */
  tag: string
  /** The words that name a definition. Once they change, it is named behind them. */
  label?: { words: string; close: string }
}

const FORMS: Partial<Record<string, ITextFormat['forms']>> = {
  strong: [
    ['**', '**'],
    ['__', '__'],
    ['<strong>', '</strong>'],
  ],
  em: [
    ['*', '*'],
    ['_', '_'],
    ['<em>', '</em>'],
  ],
  del: [
    ['~~', '~~'],
    ['<del>', '</del>'],
  ],
  inline_code: [
    ['`', '`'],
    ['``', '``'],
    ['`` ', ' ``'],
    ['``` ', ' ```'],
  ],
  sup: [['<sup>', '</sup>']],
  sub: [['<sub>', '</sub>']],
}

/** A format to be put around pieces. */
export function newFormat(type: string, open: string, close = open, look = type): ITextFormat {
  const forms = FORMS[type] ?? []
  const isLast = forms.at(-1)?.[0] === open
  return {
    type,
    look,
    // A tag is the last way. Where it is needed no more, it goes.
    forms: isLast ? forms : [[open, close], ...forms.filter(([other]) => other !== open)],
    form: isLast ? forms.length - 1 : 0,
    isTight: type === 'strong' || type === 'em' || type === 'del',
    isSource: type === 'inline_code' || type === 'inline_math',
    tag: '',
  }
}

/** A format, what it stands around, and how that was read. */
interface IOpened {
  format: ITextFormat
  inner: IRange
  children: readonly IInlineToken[]
}

export const isInside = (offset: number, { start, end }: IRange) => start < offset && offset < end
export const isWithin = (offset: number, { start, end }: IRange) => start <= offset && offset <= end
const isAround = ({ inner }: IOpened, { start, end }: IRange) => inner.start <= start && end <= inner.end

/** Texts with more formats than that are no texts of a writer, and take their time to be written anew. */
const REACH = 60

/** The pieces near a place, and the source beyond them. */
export interface IBeside {
  head: string
  before: readonly ITextPiece[]
  after: readonly ITextPiece[]
  tail: string
}

/** One reading of a text, in which each token has its one format. */
export class Reading {
  private readonly _opened = new Map<IInlineToken, readonly IOpened[]>()

  constructor(
    private readonly _text: string,
    readonly tokens: readonly IInlineToken[],
    /** A replaced text that none of them lies in stays as it is written. */
    private readonly _cuts: readonly number[] = [],
  ) {}

  openedBy(token: IInlineToken): readonly IOpened[] {
    let opened = this._opened.get(token)
    if (!opened) {
      opened = this._open(token).filter(({ inner }) => inner.start < inner.end)
      this._opened.set(token, opened)
    }
    return opened
  }

  private _open(token: IInlineToken): IOpened[] {
    if (token.type === 'text' || token.type === 'image' || isCriticComment(token)) return []
    const tag = token.type === 'critic' ? this._tagOf(token) : ''
    if (token.type === 'critic' && token.separator !== undefined) {
      return this._cuts.some((cut) => isInside(cut, token.range)) ? sidesOf(token, token.separator, tag) : []
    }
    const [opening, closing] = syntaxOf(token).map((range) => ({ ...range }))
    if (!opening || !closing || closing.start === closing.end) return []
    if (token.type === 'inline_code' && /^ .*\S.* $/s.test(token.content)) {
      // These spaces only part the code from its markers.
      opening.end += 1
      closing.start -= 1
    }
    const open = this._text.slice(opening.start, opening.end)
    const close = this._text.slice(closing.start, closing.end)
    const type = commandOf(token)
    // Of links, marks and the like no two are equal unless they are written alike.
    // What a tag says besides its name makes it another one.
    const hasOwnLook = !isNamed(token) || /^<\w+\s/.test(open)
    const inner = { start: opening.end, end: closing.start }
    const label =
      token.type === 'reference_link' && !token.isFullLink
        ? { words: this._text.slice(inner.start, inner.end), close: `][${token.label}]` }
        : undefined
    // A link is the same one when its label is written behind other words.
    const format = newFormat(type, open, close, hasOwnLook ? open + (label?.close ?? close) + tag : type)
    format.tag = tag
    if (label) format.label = label
    return [{ format, inner, children: ('children' in token && token.children) || [] }]
  }

  /** Each part of a mark is signed as the whole was. If the rest goes with its note, the note stays with this one. */
  private _tagOf(mark: ICriticToken): string {
    const comment = attributionOf(mark)
    const author = authorOf(mark)
    const [start = 0, end = 0] = this._cuts
    const isCut = comment && isInside(start, mark.range) && comment.range.end <= end
    return comment && (isCut || isAuthorTag(comment)) ? comment.raw : author ? `{>>${author}<<}` : ''
  }

  /** What is seen between two places. */
  pieces(range: IRange, tokens = this.tokens, formats: readonly ITextFormat[] = []): ITextPiece[] {
    const first = firstIndex(tokens, (token) => token.range.end > range.start)
    const next = firstIndex(tokens, (token) => token.range.start >= range.end)
    return tokens.slice(first, next).flatMap((token) => this._piecesOf(token, range, formats))
  }

  private _piecesOf(token: IInlineToken, range: IRange, formats: readonly ITextFormat[]): ITextPiece[] {
    const start = Math.max(range.start, token.range.start)
    const end = Math.min(range.end, token.range.end)
    const source = this._text.slice(start, end)
    if (token.type === 'backlash') return [{ source, seen: '', formats }]
    // It is written with its mark.
    if (isCriticComment(token) && isAuthorTag(token) && this.openedBy(criticTarget(token)).length > 0) return []
    const opened = this.openedBy(token)
    if (opened.length === 0) {
      const isCut = source.length < token.raw.length
      const seen = token.type === 'hard_line_break' && !isCut ? token.lineBreak : source
      return [{ source, seen, formats, ...(!isCut && isWhole(token) && { whole: token.type }) }]
    }
    return opened.flatMap(({ format, inner, children }) => {
      const part = { start: Math.max(start, inner.start), end: Math.min(end, inner.end) }
      if (part.start >= part.end) return []
      const around = [...formats, format]
      // Children leave out a backslash that ends the text of their token.
      const last = children.at(-1)?.range.end ?? inner.start
      const rest = this._text.slice(Math.max(part.start, last), part.end)
      const pieces = this.pieces(part, children, around)
      return rest ? [...pieces, { source: rest, seen: rest, formats: around }] : pieces
    })
  }

  /** What stands around a range, as far as a change there can reach. */
  beside({ start, end }: IRange): IBeside {
    const first = firstIndex(this.tokens, ({ range }) => range.end >= start)
    const last = firstIndex(this.tokens, ({ range }) => range.start > end)
    const from = this.tokens[first - REACH]?.range.start ?? 0
    const to = this.tokens[last + REACH]?.range.start ?? this._text.length
    return {
      head: this._text.slice(0, from),
      before: this.pieces({ start: from, end: start }),
      after: this.pieces({ start: end, end: to }),
      tail: this._text.slice(to),
    }
  }

  /** The formats that hold a place between their markers. */
  formatsAt(offset: number, tokens = this.tokens): readonly ITextFormat[] {
    const place = { start: offset, end: offset }
    for (let index = firstIndex(tokens, ({ range }) => range.end >= offset); index < tokens.length; index++) {
      const token = tokens[index]
      if (!token || token.range.start > offset) break
      const around = this.openedBy(token).find((opened) => isAround(opened, place))
      if (around) return [around.format, ...this.formatsAt(offset, around.children)]
    }
    return []
  }

  /** Whether a range lies in what is hidden, such as an address: who changes that edits the source. */
  isSource(range: IRange, tokens = this.tokens): boolean {
    const index = firstIndex(tokens, (token) => token.range.end >= range.end && token.range.end > range.start)
    const token = tokens[index]
    if (!token || token.type === 'text') return false
    const opened = this.openedBy(token)
    const isPart =
      token.range.start <= range.start && token.range.start < range.end && range.end - range.start < token.raw.length
    // A part of a thing is a part of its source, and the place before it is none.
    if (opened.length === 0 && isWhole(token)) return isPart
    if (!isInside(range.start, token.range) || !isInside(range.end, token.range)) return false
    const around = opened.find((format) => isAround(format, range))
    // Half of a replaced text stays half of it.
    if (opened.length > 1) return around !== undefined
    return !around || this.isSource(range, around.children)
  }
}

const isNamed = ({ type }: IInlineToken) =>
  /^(?:strong|em|del|inline_code|inline_math|super_sub_script|html_tag)$/.test(type)

const AS_TEXT: ReadonlyArray<IInlineToken['type']> = [
  'text',
  'auto_link_extension',
  'soft_line_break',
  'hard_line_break',
  'header',
  'tail_header',
]
/** Not a part of the plain text, as the end of a line is. */
export const isWhole = ({ type }: IInlineToken) => !AS_TEXT.includes(type)

/** Of a replaced text, the old words alone are a deletion, and the new ones an addition. */
function sidesOf(token: ICriticToken, separator: string, tag: string): IOpened[] {
  const start = token.range.start + token.openMarker.length
  const middle = start + token.content.length
  const newStart = middle + separator.length
  const side = (open: string, close: string) => ({ ...newFormat('critic', open, close, open + close + tag), tag })
  return [
    { format: side('{--', '--}'), inner: { start, end: middle }, children: token.children },
    {
      format: side('{++', '++}'),
      inner: { start: newStart, end: token.range.end - token.closeMarker.length },
      children: token.newChildren ?? [],
    },
  ]
}

/** All of a text, to be put into another one. */
export function piecesOf({ text, read }: IReadText, range: IRange = { start: 0, end: text.length }): ITextPiece[] {
  const tokens = read(text)
  return new Reading(text, tokens, [range.start, range.end]).pieces({
    start: beforeEscape(tokens, range.start),
    end: beforeEscape(tokens, range.end),
  })
}

/** A backslash belongs to the character behind it. */
export function beforeEscape(tokens: readonly IInlineToken[], offset: number): number {
  const first = firstIndex(tokens, ({ range }) => range.end >= offset)
  const next = firstIndex(tokens, ({ range }) => range.start >= offset)
  for (const token of tokens.slice(first, next)) {
    if (token.type === 'backlash' && token.range.end === offset) return token.range.start
    if (isInside(offset, token.range) && 'children' in token) return beforeEscape(token.children ?? [], offset)
  }
  return offset
}

export function sharedLength(a: readonly ITextFormat[], b: readonly ITextFormat[]): number {
  const differing = a.findIndex((format, index) => format !== b[index])
  return differing < 0 ? a.length : differing
}
