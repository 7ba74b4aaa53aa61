/** Writes pieces so that they read as what is then shown. */
import { partition, range } from 'es-toolkit'
import { lastCodePointChar } from '../../inlineRenderer/emphasisRuns'
import type { IRange } from '../../types'
import { type IBeside, type IReadText, type ITextFormat, type ITextPiece, Reading, sharedLength } from './textPieces'

/** `start` and `end` are the places between what was there and what is new: one place if nothing is. */
export interface IChangedText extends IRange {
  text: string
  /** The new words without the formats that they brought. */
  inner: IRange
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

export function writeChange(change: IChange, read: IReadText['read']): IChangedText {
  const { head, before, inserted, after, tail, around } = change
  const marked = inserted.map((piece): IPlacedPiece => ({ ...piece, isNew: true }))
  const end = { source: '', seen: '', formats: around, isEnd: true }
  const rest = meet(before.at(-1), [end, ...marked, end, ...after], marked.length + 2)
  const near = [...before.slice(-1), ...rest.slice(0, marked.length + 3)]
  const touched = new Set(near.flatMap(({ formats }) => formats))
  const given = new Set([before.at(-1), after[0]].flatMap((piece) => piece?.formats ?? []))
  for (const format of touched) format.form = 0
  let pieces = withoutOuterSpace([...before, ...rest], touched)
  // "^" and "~" hold no other formats, and tags do.
  for (const format of pieces.flatMap(({ formats }) => formats.slice(0, -1)))
    if (/^su[bp]$/.test(format.type)) format.form = format.forms.length - 1
  for (let tries = 0; ; tries++) {
    const written = write(pieces)
    // What is typed next parts them.
    const isOpen = (mark: IRange | undefined) =>
      inserted.length === 0 && mark !== undefined && mark.start <= written.end && written.start <= mark.end
    const idle = written.marks.filter((mark, index, marks) => {
      const other = marks[mark.isClosing ? index + 1 : index - 1]
      const isRead =
        isFlanking(written.text, mark) && (isOpen(mark) || isOpen(other) || isApart(written.text, mark, other))
      return touched.has(mark.format) && hasOtherForm(mark.format) && !isRead
    })
    if (idle.length > 0) {
      // What stands beside the change stays as its writer has it, if the new words can give way.
      const [own, others] = partition(idle, ({ format }) => !given.has(format))
      for (const format of apart(written.marks, [...own, ...others])) format.form++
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

/** Markers that touch are read together: once one of them is another, the others may do as they are. */
function apart(marks: readonly IWrittenMark[], idle: readonly IWrittenMark[]): ITextFormat[] {
  const rows = new Map<ITextFormat, number[]>()
  let row = 0
  for (const [index, { format, start }] of marks.entries()) {
    if (marks[index - 1]?.end !== start) row++
    rows.set(format, [...(rows.get(format) ?? []), row])
  }
  const changed = new Set<number>()
  return idle.flatMap(({ format }) => {
    const own = rows.get(format) ?? []
    if (own.some((each) => changed.has(each))) return []
    for (const each of own) changed.add(each)
    return [format]
  })
}

const moved = ({ start, end }: IRange, by: number): IRange => ({ start: start + by, end: end + by })

const isFormula = (format: ITextFormat | undefined) => format?.look === 'inline_math'

/** It would go on over the link behind it. */
const ADDRESS = /(?:https?:\/\/|www\.)\S+$/i

/** Formats that look alike go on, up to the piece at `end`. Two formulas would become another one. */
function meet(before: ITextPiece | undefined, pieces: readonly IPlacedPiece[], end: number): IPlacedPiece[] {
  const same = new Map<ITextFormat, ITextFormat>()
  let last = before?.formats ?? []
  let source = before?.source ?? ''
  return pieces.flatMap((piece, index): IPlacedPiece[] => {
    if (piece.source === '') return [piece]
    const own = piece.formats
    const shared = () => own.findIndex((format, depth) => (same.get(format) ?? format) !== last[depth])
    let depth = index > end ? -1 : shared()
    for (; depth >= 0 && own[depth]?.look === last[depth]?.look && !isFormula(own[depth]); depth = shared())
      same.set(own[depth]!, last[depth]!)
    const isParted =
      depth >= 0 &&
      ((isFormula(own[depth]) && isFormula(last[depth])) || (own[depth]?.type === 'link' && ADDRESS.test(source)))
    source = piece.source
    const formats = same.size > 0 ? own.map((format) => same.get(format) ?? format) : own
    last = formats
    const gap = { source: ' ', seen: ' ', formats: formats.slice(0, depth) }
    return [...(isParted ? [gap] : []), same.size > 0 ? { ...piece, formats } : piece]
  })
}

/** A backslash at the end of a line breaks it, as two blanks do. */
export const SPACE_BEHIND = /(?:(?<!\\)\\\n|\s)+$/

/** White space at an edge of emphasis moves out of it, in the formats that the change has touched. */
function withoutOuterSpace(pieces: readonly IPlacedPiece[], touched: ReadonlySet<ITextFormat>): IPlacedPiece[] {
  const trim = (list: readonly IPlacedPiece[], isBehind: boolean) => {
    let before: readonly ITextFormat[] = []
    return list.flatMap((piece): IPlacedPiece[] => {
      if (piece.source === '') return [piece]
      const { formats, source } = piece
      const solid = formats.findLastIndex((format) => !format.isTight || !touched.has(format)) + 1
      const outer = Math.max(solid, sharedLength(before, formats))
      const space = outer < formats.length ? ((isBehind ? SPACE_BEHIND : /^\s+/).exec(source)?.[0].length ?? 0) : 0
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
export function isFlanking(text: string, { start, end, isClosing }: Omit<IWrittenMark, 'format'>): boolean {
  const sign = text.charAt(start)
  if (!'*_~'.includes(sign)) return true
  let [from, to] = [start, end]
  while (text.charAt(from - 1) === sign) from--
  while (text.charAt(to) === sign) to++
  if (sign === '~' && to - from > 2) return false
  const before = lastCodePointChar(text.slice(0, from)) || ' '
  const after = String.fromCodePoint(text.codePointAt(to) ?? 32)
  const [inner, outer] = isClosing ? [before, after] : [after, before]
  // Whether an emoji is a sign or a letter is not the same everywhere.
  const isOuterLetter = !/[\s\p{P}$+<=>^`|~]/u.test(outer)
  return !/\s/.test(inner) && !(isOuterLetter && (sign === '_' || /[\p{P}\p{S}]/u.test(inner)))
}

/** Of the stars in "*a***b**" nobody knows which belong together. */
const isApart = (text: string, mark: IWrittenMark, other: IWrittenMark | undefined): boolean =>
  !other ||
  mark.isClosing === other.isClosing ||
  (mark.end !== other.start && other.end !== mark.start) ||
  !'*_~'.includes(text.charAt(mark.start)) ||
  text.charAt(mark.start) !== text.charAt(other.start)

export function write(pieces: readonly IPlacedPiece[]): IChangedText & { marks: IWrittenMark[] } {
  const marks: IWrittenMark[] = []
  const open: Array<{ format: ITextFormat; start: number }> = []
  let text = ''
  const places: number[] = []
  const words: number[] = []
  const closeTo = (depth: number, next = '') => {
    for (const { format, start } of open.splice(depth).reverse()) {
      const { forms, form, label, tag } = format
      const isNamed = label && text.slice(start).toLowerCase() !== label.words.toLowerCase()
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

const isEscape = (piece: IPlacedPiece | undefined) => piece?.source === '\\' && piece.seen === ''

/** A backslash that the markers behind it would not survive. */
const isBare = ({ seen, formats }: IPlacedPiece, index: number, pieces: readonly IPlacedPiece[]): boolean => {
  if (!seen.endsWith('\\') || isEscape(pieces[index - 1]) || formats.some(({ isSource }) => isSource)) return false
  const next = pieces.slice(index + 1).find(({ source }) => source !== '')?.formats ?? []
  return sharedLength(formats, next) < Math.max(formats.length, next.length)
}

/** Puts a backslash before a sign. Beside others it would only say that these are none: they all have one then. */
function escaped(pieces: readonly IPlacedPiece[], index: number, offset: number): IPlacedPiece[] {
  const piece = pieces[index]!
  const { source, seen } = piece
  const start = seen.slice(0, offset).search(/\\*$/)
  const length = Math.max(offset - start + 1, /^\\*/.exec(seen.slice(start))?.[0].length ?? 0)
  const places = range(start, start + length).filter((place) => place > 0 || !isEscape(pieces[index - 1]))
  const parts = [0, ...places].flatMap((from, order) => {
    const to = places[order] ?? seen.length
    const lead = order === 0 ? 0 : source.length - seen.length
    const part = {
      ...piece,
      source: source.slice(from + lead, to + source.length - seen.length),
      seen: seen.slice(from, to),
    }
    return order === 0 ? [part] : [{ ...piece, source: '\\', seen: '' }, part]
  })
  return pieces.toSpliced(index, 1, ...parts.filter(({ source }) => source !== ''))
}

/** Among new words: these are read before the formats around them, which would have no end. */
const STRONG_SIGN = /[`[\]]/

function strongSign(pieces: readonly IPlacedPiece[]): { index: number; offset: number } | undefined {
  return pieces
    .map(({ isNew, whole, formats, seen }, index) => {
      const from = Number(isEscape(pieces[index - 1]))
      const isText = isNew && !whole && !formats.some(({ isSource }) => isSource)
      const place = isText ? seen.slice(from).search(STRONG_SIGN) : -1
      return { index, offset: place < 0 ? -1 : from + place }
    })
    .find(({ offset }) => offset >= 0)
}

/** Another way to write a format that is not read there, or a backslash before a sign that is read as one. */
function mend(
  pieces: readonly IPlacedPiece[],
  { index, offset, shown }: IDifference,
  touched: ReadonlySet<ITextFormat>,
): IPlacedPiece[] | null {
  const bare = pieces.findIndex(isBare)
  if (bare >= 0) return escaped(pieces, bare, pieces[bare]!.seen.length - 1)
  const piece = pieces[index]
  const formats = piece?.formats ?? []
  const previous = pieces.slice(0, index).findLast(({ source }) => source !== '')?.formats ?? []
  const begins = (format: ITextFormat, sign: string) => sign !== '' && format.forms[format.form]?.[0].startsWith(sign)
  const isEdge = (format: ITextFormat) => offset === 0 && formats.includes(format) !== previous.includes(format)
  const unread = [...formats, ...previous].filter((format) => isEdge(format) && begins(format, shown))
  const strong = unread.length > 0 ? strongSign(pieces) : undefined
  if (strong) return escaped(pieces, strong.index, strong.offset)
  const letter = piece?.seen.charAt(offset) ?? ''
  // A star among stars: there are other ways to make a word bold.
  const rivals = [...touched].filter((format) => format.isTight && begins(format, letter))
  const other = [...unread, ...rivals].find(hasOtherForm)
  const isSign = /[!-/:-@[-`{-~]/.test(letter) && !piece?.whole && !formats.some(({ isSource }) => isSource)
  if (!other && unread.length === 0 && isSign) {
    if (offset > 0 || !isEscape(pieces[index - 1])) return escaped(pieces, index, offset)
    const { seen = '' } = pieces[index - 2] ?? {}
    if (seen.endsWith('\\')) return escaped(pieces, index - 2, seen.length - 1)
  }
  const next = other ?? [...formats, ...previous].find(hasOtherForm)
  if (!next) return null
  next.form++
  return [...pieces]
}
