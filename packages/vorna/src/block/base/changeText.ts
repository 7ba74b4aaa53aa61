/**
 * The one way to change a formatted text other than by typing in it: pieces come in the place of a range, and the new
 * source reads as what is then shown. Equal formats that meet become one, a format that is cut ends there, and what
 * only came to look like syntax is escaped.
 *
 *     const { text, end } = changeText({ text, read }, range, piecesOf({ text: '**pasted**', read }))
 *
 * Pure, and quick enough for a key beside a format. A letter typed in plain words needs none of it.
 */

import { lastCodePointChar } from '../../inlineRenderer/emphasis'
import { attributionOf, authorOf, criticTarget, isAuthorTag, isCriticComment } from '../../review/marks'
import type { ICriticToken, IInlineToken, IRange } from '../../types'
import { firstIndex } from '../../utils/firstIndex'
import { commandOf, syntaxOf, tokensAround } from './formatText'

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
  isEmphasis: boolean
  /** In code and formulas a backslash is one. */
  isSource: boolean
  /** Signs a review mark. */
  tag: string
  /** The words that name a definition. Once they change, it is named behind them. */
  label?: { words: string; close: string }
}

/** `start` and `end` are the places between what was there and what is new: one place if nothing is. */
export interface IChangedText extends IRange {
  text: string
  /** The new words without the formats that they brought. */
  inner: IRange
}

export interface IChangeOptions {
  /** As if it were written there: in a bold word it is bold. Else it keeps its look. */
  isWritten?: boolean
}

// ---------------------------------------------------------------------------------------------
// Reading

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
    isEmphasis: type === 'strong' || type === 'em' || type === 'del',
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

const isInside = (offset: number, { start, end }: IRange) => start < offset && offset < end
const isWithin = (offset: number, { start, end }: IRange) => start <= offset && offset <= end
const isAround = ({ inner }: IOpened, { start, end }: IRange) => inner.start <= start && end <= inner.end

/** Texts with more formats than that are no texts of a writer, and take their time to be written anew. */
const REACH = 60

/** The pieces near a place, and the source beyond them. */
interface IBeside {
  head: string
  before: readonly ITextPiece[]
  after: readonly ITextPiece[]
  tail: string
}

/** One reading of a text, in which each token has its one format. */
class Reading {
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
      return [{ source, seen: source, formats, ...(!isCut && isWhole(token) && { whole: token.type }) }]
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
    const isPart = isWithin(range.start, token.range) && range.end - range.start < token.raw.length
    // A part of a thing is a part of its source.
    if (opened.length === 0 && isWhole(token)) return isPart
    if (!isInside(range.start, token.range) || !isInside(range.end, token.range)) return false
    const around = opened.find((format) => isAround(format, range))
    // Half of a replaced text stays half of it.
    if (opened.length > 1) return around !== undefined
    return !around || this.isSource(range, around.children)
  }
}

const isNamed = ({ type }: IInlineToken) => /^(?:strong|em|del|inline_code|inline_math|html_tag)$/.test(type)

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

/** The address in "<" and ">" that a range cuts in two: neither bracket makes sense alone. */
const cutAddress = (tokens: readonly IInlineToken[], { start, end }: IRange): IInlineToken | undefined =>
  tokensAround(tokens, start, end).find(
    ({ type, range }) => type === 'auto_link' && isInside(start, range) !== isInside(end, range) && start < end,
  )

/** Whether an end lies in a format that the other one is outside of. */
export function cutsFormat({ text, read }: IReadText, { start, end }: IRange): boolean {
  if (cutAddress(read(text), { start, end })) return true
  const reading = new Reading(text, read(text), [start, end])
  const [first, last] = [reading.formatsAt(start), reading.formatsAt(end)]
  return first.length !== last.length || sharedLength(first, last) < first.length
}

/** A part as a text of its own. A format that reaches beyond an end is closed there. */
export function partOf({ text, read }: IReadText, range: IRange): string {
  const tokens = read(text)
  const isCut = [range.start, range.end].some((offset) =>
    tokensAround(tokens, offset).some(
      (token) => token.type === 'critic' || (token.type !== 'text' && isInside(offset, token.range)),
    ),
  )
  const isPlain =
    !isCut && range.start === beforeEscape(tokens, range.start) && range.end === beforeEscape(tokens, range.end)
  return isPlain ? text.slice(range.start, range.end) : writePieces(piecesOf({ text, read }, range), read)
}

/** A part as a text of its own, without the formats that hold it and go on at both ends. */
export function copyOf({ text, read }: IReadText, range: IRange): string {
  const reading = new Reading(text, read(text), [range.start, range.end])
  const last = reading.formatsAt(range.end)
  const around = reading.formatsAt(range.start).filter((format) => last.includes(format))
  if (around.some(({ isSource }) => isSource)) return text.slice(range.start, range.end)
  const pieces = piecesOf({ text, read }, range)
  return writePieces(
    pieces.map((piece) => ({ ...piece, formats: piece.formats.slice(around.length) })),
    read,
  )
}

/** A backslash belongs to the character behind it. */
function beforeEscape(tokens: readonly IInlineToken[], offset: number): number {
  const first = firstIndex(tokens, ({ range }) => range.end >= offset)
  const next = firstIndex(tokens, ({ range }) => range.start >= offset)
  for (const token of tokens.slice(first, next)) {
    if (token.type === 'backlash' && token.range.end === offset) return token.range.start
    if (isInside(offset, token.range) && 'children' in token) return beforeEscape(token.children ?? [], offset)
  }
  return offset
}

/** Half of a note is none: what goes ends before it, or begins behind it. */
function besideNotes(tokens: readonly IInlineToken[], { start, end }: IRange): IRange {
  const noteAround = (offset: number, other: number) =>
    tokensAround(tokens, offset).find(
      (token) => isCriticComment(token) && isInside(offset, token.range) && !isWithin(other, token.range),
    )?.range
  return { start: noteAround(start, end)?.end ?? start, end: noteAround(end, start)?.start ?? end }
}

// ---------------------------------------------------------------------------------------------
// Changing

const WORDS = /^[\p{L}\p{M}\p{N} ]*$/u

export function changeText(
  { text, read }: IReadText,
  range: IRange,
  inserted: readonly ITextPiece[] = [],
  { isWritten = false }: IChangeOptions = {},
): IChangedText {
  const address = cutAddress(read(text), range)?.range
  if (address) {
    const bare = spliced(text, address, text.slice(address.start + 1, address.end - 1)).text
    const [start, end] = [range.start, range.end].map(
      (offset) => offset - Number(offset > address.start) - Number(offset >= address.end),
    ) as [number, number]
    return changeText({ text: bare, read }, { start, end }, inserted, { isWritten })
  }
  const source = write(inserted).text
  const typed = isWritten && range.start === range.end ? writtenBetween({ text, read }, range.start, inserted) : null
  if (typed) return typed
  const tokens = read(text)
  const { start, end } = besideNotes(tokens, {
    start: beforeEscape(tokens, range.start),
    end: beforeEscape(tokens, range.end),
  })
  const reading = new Reading(text, tokens, [start, end])
  const isAmongWords =
    inserted.every(({ formats }) => formats.length === 0) &&
    WORDS.test(text.slice(Math.max(start - 1, 0), end + 1) + source) &&
    touchesOnlyText(tokens, { start, end })
  const isAll = start === 0 && end === text.length
  const isHidden = start < end && reading.pieces({ start, end }).length === 0
  if (isAmongWords || isAll || isHidden || reading.isSource({ start, end })) {
    // What would end a note is no part of one.
    const isInNote =
      source.includes('<<}') &&
      tokensAround(tokens, start).some((token) => isCriticComment(token) && isInside(start, token.range))
    return spliced(text, { start, end }, isInNote ? source.replaceAll('<<}', '<< }') : source)
  }
  const around = reading.formatsAt(start)
  const beside = reading.beside({ start, end })
  // A format that has lost all its words is gone.
  const kept = new Set([...reading.formatsAt(end), ...(beside.before.at(-1)?.formats ?? [])])
  const outer = around.filter((format) => kept.has(format))
  const pieces = isWritten ? inserted.map((piece) => within(outer, piece)) : inserted
  return writeChange({ ...beside, inserted: pieces, around }, read)
}

export function spliced(text: string, { start, end }: IRange, source: string): IChangedText {
  const inner = { start, end: start + source.length }
  return { text: text.slice(0, start) + source + text.slice(end), ...inner, inner }
}

/**
 * What is typed over a range, or deleted if that is nothing. A word typed over a bold one is bold: the formats hold
 * beside a letter, which then gives way to it.
 */
export function typedOver(source: IReadText, range: IRange, typed: string): IChangedText {
  if (!typed) return changeText(source, range)
  if (range.start === range.end || !cutsFormat(source, range)) return spliced(source.text, range, typed)
  const { text, inner } = changeText(source, range, piecesOf({ text: 'x', read: source.read }), { isWritten: true })
  return spliced(text, inner, typed)
}

/** Whoever has typed "**" before the place, or a command for them, wants its words bold. */
function writtenBetween(
  { text, read }: IReadText,
  offset: number,
  inserted: readonly ITextPiece[],
): IChangedText | null {
  const range = { start: offset, end: offset }
  if (!touchesOnlyText(read(text), range)) return null
  const changed = spliced(text, range, write(inserted).text)
  const shown = new Reading(changed.text, read(changed.text)).pieces(changed.inner)
  const seen = (pieces: readonly ITextPiece[]) => pieces.map((piece) => piece.seen).join('')
  const looks = (pieces: readonly ITextPiece[]) =>
    new Set(pieces.flatMap(({ formats }) => formats.map(({ look }) => look)))
  return seen(shown) === seen(inserted) && [...looks(inserted)].every((look) => looks(shown).has(look)) ? changed : null
}

function touchesOnlyText(tokens: readonly IInlineToken[], { start, end }: IRange): boolean {
  const first = firstIndex(tokens, ({ range }) => range.end >= start)
  const next = firstIndex(tokens, ({ range }) => range.start > end)
  return tokens.slice(first, next).every(({ type }) => type === 'text')
}

/** A piece that comes to stand in other formats. In code it is characters. */
function within(around: readonly ITextFormat[], piece: ITextPiece): ITextPiece {
  if (around.some(({ isSource }) => isSource)) return { source: piece.source, seen: piece.source, formats: around }
  const own = piece.formats.filter(({ look }) => !around.some((format) => format.look === look))
  return { ...piece, formats: [...around, ...own] }
}

/** Puts what is seen in a range into other formats. `outer` are those that go on beyond it. */
export function reformat(
  { text, read }: IReadText,
  range: IRange,
  change: (pieces: readonly ITextPiece[], outer: ReadonlySet<ITextFormat>) => readonly ITextPiece[],
): IChangedText {
  const tokens = read(text)
  const [start, end] = [beforeEscape(tokens, range.start), beforeEscape(tokens, range.end)]
  const reading = new Reading(text, tokens, [start, end])
  const pieces = reading.pieces({ start, end })
  const common = pieces.reduce(
    (shared, { formats }) => shared.slice(0, sharedLength(shared, formats)),
    pieces[0]?.formats ?? [],
  )
  const beside = reading.beside({ start, end })
  const outer = new Set([beside.before.at(-1), beside.after[0]].flatMap((piece) => piece?.formats ?? []))
  return writeChange({ ...beside, inserted: change(pieces, outer), around: common }, read)
}

/** Pieces as a text of their own. */
export function writePieces(pieces: readonly ITextPiece[], read: IReadText['read']): string {
  return writeChange({ head: '', before: [], inserted: pieces, after: [], tail: '', around: [] }, read).text
}

interface IChange extends IBeside {
  inserted: readonly ITextPiece[]
  /** The formats that hold the place. */
  around: readonly ITextFormat[]
}

/** `isNew` are the inserted ones. Both ends of them have a piece without text. */
interface IPlacedPiece extends ITextPiece {
  isNew?: boolean
  isEnd?: boolean
}

/** Each try mends one thing. Nobody writes so much that could be misread in one place. */
const MAX_TRIES = 24

function writeChange(change: IChange, read: IReadText['read']): IChangedText {
  const { head, before, inserted, after, tail, around } = change
  const marked = inserted.map((piece): IPlacedPiece => ({ ...piece, isNew: true }))
  const end = { source: '', seen: '', formats: around, isEnd: true }
  const rest = meet(before.at(-1), [end, ...marked, end, ...after], marked.length + 2)
  const near = [...before.slice(-1), ...rest.slice(0, marked.length + 3)]
  const touched = new Set(near.flatMap(({ formats }) => formats))
  for (const format of touched) format.form = 0
  // What is typed next parts them.
  const isOpen = inserted.length === 0
  let pieces = withoutOuterSpace([...before, ...rest], touched)
  for (let tries = 0; ; tries++) {
    const written = write(pieces)
    const idle = written.marks.find(
      (mark, index, marks) =>
        touched.has(mark.format) &&
        hasOtherForm(mark.format) &&
        !(
          isFlanking(written.text, mark) &&
          (isOpen || isApart(written.text, mark, marks[mark.isClosing ? index + 1 : index - 1]))
        ),
    )
    if (idle) {
      idle.format.form++
      continue
    }
    const text = head + written.text + tail
    const shown = new Reading(text, read(text)).pieces({ start: head.length, end: text.length - tail.length })
    const difference = firstDifference(pieces, shown)
    const mended = difference && tries < MAX_TRIES ? mend(pieces, difference, touched) : null
    if (!mended) return { text, ...moved(written, head.length), inner: moved(written.inner, head.length) }
    pieces = mended
  }
}

const moved = ({ start, end }: IRange, by: number): IRange => ({ start: start + by, end: end + by })

const isFormula = (format: ITextFormat | undefined) => format?.look === 'inline_math'

/** Formats that look alike go on, up to the piece at `end`. Two formulas would become another one. */
function meet(before: ITextPiece | undefined, pieces: readonly IPlacedPiece[], end: number): IPlacedPiece[] {
  const same = new Map<ITextFormat, ITextFormat>()
  let last = before?.formats ?? []
  return pieces.flatMap((piece, index): IPlacedPiece[] => {
    if (piece.source === '') return [piece]
    const own = piece.formats
    const shared = () => own.findIndex((format, depth) => (same.get(format) ?? format) !== last[depth])
    let depth = index > end ? -1 : shared()
    for (; depth >= 0 && own[depth]?.look === last[depth]?.look && !isFormula(own[depth]); depth = shared())
      same.set(own[depth]!, last[depth]!)
    const isParted = depth >= 0 && isFormula(own[depth]) && isFormula(last[depth])
    const formats = same.size > 0 ? own.map((format) => same.get(format) ?? format) : own
    last = formats
    const gap = { source: ' ', seen: ' ', formats: formats.slice(0, depth) }
    return [...(isParted ? [gap] : []), same.size > 0 ? { ...piece, formats } : piece]
  })
}

/** White space at an edge of emphasis moves out of it, in the formats that the change has touched. */
function withoutOuterSpace(pieces: readonly IPlacedPiece[], touched: ReadonlySet<ITextFormat>): IPlacedPiece[] {
  const trim = (list: readonly IPlacedPiece[], isBehind: boolean) => {
    let before: readonly ITextFormat[] = []
    return list.flatMap((piece): IPlacedPiece[] => {
      if (piece.source === '') return [piece]
      const { formats, source } = piece
      const solid = formats.findLastIndex((format) => !format.isEmphasis || !touched.has(format)) + 1
      const outer = Math.max(solid, sharedLength(before, formats))
      const space = outer < formats.length ? ((isBehind ? /\s+$/ : /^\s+/).exec(source)?.[0].length ?? 0) : 0
      before = space === source.length ? formats.slice(0, outer) : formats
      if (space === 0) return [piece]
      const cut = isBehind ? source.length - space : space
      const parts = [source.slice(0, cut), source.slice(cut)].map((part, index) => ({
        ...piece,
        source: part,
        seen: part,
        formats: isBehind === (index === 1) ? formats.slice(0, outer) : formats,
      }))
      return (isBehind ? parts.toReversed() : parts).filter((part) => part.source !== '')
    })
  }
  return trim(trim(pieces, false).reverse(), true).reverse()
}

function sharedLength(a: readonly ITextFormat[], b: readonly ITextFormat[]): number {
  const differing = a.findIndex((format, index) => format !== b[index])
  return differing < 0 ? a.length : differing
}

const hasOtherForm = ({ forms, form }: ITextFormat) => form + 1 < forms.length

/** The syntax of a format in a text that was written. */
interface IWrittenMark extends IRange {
  format: ITextFormat
  isClosing: boolean
}

/**
 * Whether stars, underscores and tildes mean anything there, by the published rules. Our own reader is more generous with
 * texts without blanks than the next program.
 */
function isFlanking(text: string, { start, end, isClosing }: IWrittenMark): boolean {
  const sign = text.charAt(start)
  if (!'*_~'.includes(sign)) return true
  let [from, to] = [start, end]
  while (text.charAt(from - 1) === sign) from--
  while (text.charAt(to) === sign) to++
  const before = lastCodePointChar(text.slice(0, from)) || ' '
  const after = String.fromCodePoint(text.codePointAt(to) ?? 32)
  const [inner, outer] = isClosing ? [before, after] : [after, before]
  const isOuterLetter = !/[\s\p{P}\p{S}]/u.test(outer)
  return !/\s/.test(inner) && !(isOuterLetter && (sign === '_' || /[\p{P}\p{S}]/u.test(inner)))
}

/** Of the stars in "*a***b**" nobody knows which belong together. */
const isApart = (text: string, mark: IWrittenMark, other: IWrittenMark | undefined): boolean =>
  !other ||
  mark.isClosing === other.isClosing ||
  (mark.end !== other.start && other.end !== mark.start) ||
  !'*_~'.includes(text.charAt(mark.start)) ||
  text.charAt(mark.start) !== text.charAt(other.start)

function write(pieces: readonly IPlacedPiece[]): IChangedText & { marks: IWrittenMark[] } {
  const marks: IWrittenMark[] = []
  const open: Array<{ format: ITextFormat; start: number }> = []
  let text = ''
  const places: number[] = []
  const words: number[] = []
  const closeTo = (depth: number, next = '') => {
    for (const { format, start } of open.splice(depth).reverse()) {
      const { forms, form, label, tag } = format
      const isNamed = label && text.slice(start) !== label.words
      const close = (isNamed ? label.close : forms[form]?.[1]) ?? ''
      text += close
      marks.push({ format, isClosing: true, start: text.length - close.length, end: text.length })
      // A note says more than the signature, and says who wrote it.
      if (!next.startsWith('{>>')) text += tag
    }
  }
  const openAll = (formats: readonly ITextFormat[]) => {
    for (const format of formats) {
      const start = text.length
      text += format.forms[format.form]?.[0]
      marks.push({ format, isClosing: false, start, end: text.length })
      open.push({ format, start: text.length })
    }
  }
  const isDeletion = !pieces.some(({ isNew }) => isNew)
  pieces.forEach((piece, index) => {
    const stack = open.map(({ format }) => format)
    const shared = sharedLength(stack, piece.formats)
    if (piece.isEnd) {
      const next = pieces.slice(index + 1).find(({ source }) => source !== '')
      closeTo(Math.max(shared, next ? sharedLength(stack, next.formats) : 0), next?.source)
      // Whoever has deleted the first words of a format goes on in it.
      if (next && isDeletion) openAll(next.formats.slice(open.length, sharedLength(piece.formats, next.formats)))
      places.push(text.length)
      return
    }
    if (piece.source === '') return
    closeTo(shared, piece.source)
    openAll(piece.formats.slice(shared))
    if (piece.isNew) words.push(text.length, text.length + piece.source.length)
    text += piece.source
  })
  closeTo(0)
  const [start = 0, end = start] = places
  return { text, marks, start, end, inner: { start: words[0] ?? start, end: words.at(-1) ?? start } }
}

/** Where a text is read otherwise than it was meant, and what stands there instead. */
interface IDifference {
  index: number
  offset: number
  shown: string
}

const looksOf = ({ formats, whole }: ITextPiece) =>
  [...new Set([whole ?? '', ...formats.map(({ look }) => look)])].sort().join()

/** Mostly the formats stand in the same order. */
const looksAlike = (a: ITextPiece, b: ITextPiece): boolean =>
  (a.whole === b.whole &&
    a.formats.length === b.formats.length &&
    a.formats.every(({ look }, depth) => look === b.formats[depth]?.look)) ||
  looksOf(a) === looksOf(b)

function firstDifference(wanted: readonly ITextPiece[], shown: readonly ITextPiece[]): IDifference | null {
  let [other, at] = [0, 0]
  for (const [index, piece] of wanted.entries()) {
    for (let offset = 0; offset < piece.seen.length; ) {
      while (at === shown[other]?.seen.length) [other, at] = [other + 1, 0]
      const beside = shown[other]
      if (!beside) return { index, offset, shown: '' }
      const length = Math.min(piece.seen.length - offset, beside.seen.length - at)
      const [own, its] = [piece.seen.slice(offset, offset + length), beside.seen.slice(at, at + length)]
      const letter = own === its ? (looksAlike(piece, beside) ? -1 : own.search(/\S/)) : differsAt(own, its)
      if (letter >= 0) return { index, offset: offset + letter, shown: its.charAt(letter) }
      offset += length
      at += length
    }
  }
  const rest = shown.slice(other).some(({ seen }, index) => seen.length > (index === 0 ? at : 0))
  return rest ? { index: wanted.length, offset: 0, shown: '' } : null
}

function differsAt(a: string, b: string): number {
  let index = 0
  while (a[index] === b[index]) index++
  return index
}

/** Another way to write a format that is not read there, or a backslash before a sign that is read as one. */
function mend(
  pieces: readonly IPlacedPiece[],
  { index, offset, shown }: IDifference,
  touched: ReadonlySet<ITextFormat>,
): IPlacedPiece[] | null {
  const piece = pieces[index]
  const formats = piece?.formats ?? []
  const previous = pieces.slice(0, index).findLast(({ source }) => source !== '')?.formats ?? []
  const begins = (format: ITextFormat, sign: string) => sign !== '' && format.forms[format.form]?.[0].startsWith(sign)
  const isEdge = (format: ITextFormat) => offset === 0 && formats.includes(format) !== previous.includes(format)
  const unread = [...formats, ...previous].filter((format) => isEdge(format) && begins(format, shown))
  const letter = piece?.seen.charAt(offset) ?? ''
  // A star among stars: there are other ways to make a word bold.
  const rivals = [...touched].filter((format) => format.isEmphasis && begins(format, letter))
  const other = [...unread, ...rivals].find(hasOtherForm)
  const isSign = /[!-/:-@[-`{-~]/.test(letter) && !piece?.whole && !formats.some(({ isSource }) => isSource)
  if (!other && unread.length === 0 && piece && isSign && pieces[index - 1]?.source !== '\\') {
    const at = piece.source.length - piece.seen.length + offset
    const parts = [
      { ...piece, source: piece.source.slice(0, at), seen: piece.seen.slice(0, offset) },
      { ...piece, source: '\\', seen: '' },
      { ...piece, source: piece.source.slice(at), seen: piece.seen.slice(offset) },
    ]
    return [...pieces.slice(0, index), ...parts.filter(({ source }) => source !== ''), ...pieces.slice(index + 1)]
  }
  const next = other ?? [...formats, ...previous].find(hasOtherForm)
  if (!next) return null
  next.form++
  return [...pieces]
}
