import type { IInlineToken, IRange } from '../../types'
import { hasOpen } from './autoPair'
import { syntaxOf } from './formatText'
import { newFormat } from './textPieces'
import type { ICaretInText } from './typedText'
import { isFlanking } from './writePieces'

interface ITypedFormat {
  type: string
  opening: string
  closing: string
  /** Where the formatted text begins. */
  start: number
  /** The length of the text from there on, as long as nothing is typed: the next star may begin another format. */
  rest: number
}

/** The caret behind a marker that a typed sign has taken it past, and the text in which the sign is one of the words. */
interface IPassed extends ICaretInText {
  words: ICaretInText
  closing: string
  isBegun: boolean
}

/**
 * Formats that a command has begun at the caret for what is typed next. The same command again, or Enter, ends them
 * behind it, as in any word processor. A caret that goes elsewhere leaves them as they are, or takes them along when
 * nothing was typed: "~~~~" at the start of a line would turn the rest of the file into code.
 */
export class TypedFormats {
  private _open: ITypedFormat[] = []
  private _passed: IPassed | null = null

  /** A command has turned the first text into the second one. */
  begin(type: string, { text: old, offset }: ICaretInText, { text, offset: start }: ICaretInText) {
    const end = start + text.length - old.length - (start - offset)
    if (start <= offset || text.slice(0, offset) + text.slice(end) !== old) return
    const [opening, closing] = [text.slice(offset, start), text.slice(start, end)]
    this._open.push({ type, start, rest: text.length - start, opening, closing })
  }

  /** Whether nothing was typed yet since the last command. */
  isUntouched(offset: number): boolean {
    return this._open.at(-1)?.start === offset
  }

  /** Whether nothing stands between the markers of the innermost format, wherever the caret is. */
  isEmpty(text: string): boolean {
    return emptyMarkers(text, this._open.at(-1)) !== null
  }

  /** Whether a sign that was just typed is one of the words, such as the star of "5 * 3", and neither begins nor ends a format. */
  holdsSign({ text, offset }: ICaretInText, sign: string): boolean {
    const last = this._open.at(-1)
    if (!last || !/^[*_~]$/.test(sign) || !isAround(last, { text, offset })) return false
    const typed = text.slice(last.start, offset - 1)
    return !last.closing.startsWith(sign) || !/\S$/.test(typed) || hasOpen(typed, sign)
  }

  /** A sign has taken the caret past one of the closing markers: as its writer wants it, or instead of the star of "2*3". */
  passMarker(old: ICaretInText, offset: number) {
    const last = this._open.at(-1)
    const isBegun = last !== undefined && isAround(last, old)
    // One of three ends a format of its own.
    const [run = ''] = /^([*_~])\1(?!\1)/.exec(old.text.slice(old.offset, old.offset + 3)) ?? []
    const before = this._passed?.text === old.text && this._passed.offset === old.offset ? this._passed : null
    const { words, closing } = before ?? { words: old, closing: isBegun ? last.closing : run }
    const sign = `\\${old.text.charAt(old.offset)}`
    this._passed = {
      text: old.text,
      offset,
      closing,
      isBegun: before?.isBegun ?? isBegun,
      words: {
        text: words.text.slice(0, words.offset) + sign + words.text.slice(words.offset),
        offset: words.offset + sign.length,
      },
    }
  }

  /** The text in which those signs are words, if what comes next says so. */
  wordsAt({ text, offset }: ICaretInText, next: string): ICaretInText | null {
    const passed = this._passed
    if (passed?.text !== text || passed.offset !== offset || passed.closing.startsWith(next)) return null
    const { closing, isBegun, words } = passed
    const isHalf = closing !== '' && text.charAt(offset) === closing.charAt(0) && !text.startsWith(closing, offset)
    return isHalf || (isBegun && /^[\p{L}\p{N}]/u.test(next)) ? words : null
  }

  /**
   * Where empty markers hold what is typed first: among the words that go on there, and as tags if others would not be
   * read. Of "file**(s)**" other programs show the stars.
   */
  makeRoom(text: string, typed: string, goOn: (place: ICaretInText) => ICaretInText | null): ICaretInText | null {
    const last = this._open.at(-1)
    if (!last || !emptyMarkers(text, last)) return null
    const { start } = last
    let [before, after] = [text.slice(0, start), text.slice(start)]
    const next = before + typed + after
    const unread = new Set<ITypedFormat>()
    const begun = this._open.slice(
      this._open.findLastIndex((format) => {
        const { opening, closing } = format
        if (!before.endsWith(opening) || !after.startsWith(closing)) return true
        const end = next.length - after.length
        const marks = [
          { start: before.length - opening.length, end: before.length, isClosing: false },
          { start: end, end: end + closing.length, isClosing: true },
        ]
        if (!marks.every((mark) => isFlanking(next, mark))) unread.add(format)
        before = before.slice(0, before.length - opening.length)
        after = after.slice(closing.length)
        return false
      }) + 1,
    )
    const outer = goOn({ text: before + after, offset: before.length })
    if (unread.size === 0 && !outer) return null
    if (outer) [before, after] = [outer.text.slice(0, outer.offset), outer.text.slice(outer.offset)]
    for (const format of begun) {
      const tags = newFormat(format.type, format.opening, format.closing).forms.find(([open]) => open.startsWith('<'))
      if (tags && unread.has(format)) [format.opening, format.closing] = tags
      before += format.opening
      after = format.closing + after
      format.start = before.length
      format.rest = after.length
    }
    return { text: before + after, offset: before.length }
  }

  get hasAddress(): boolean {
    return this._open.some(({ opening }) => /^(?:\[|<a\s)/i.test(opening))
  }

  /** Forgets the innermost format. Gives the place of its markers when nothing stands between them. */
  abandon(text: string): IRange | null {
    return emptyMarkers(text, this._open.pop())
  }

  /** The text with the caret behind the format, and behind those that began in it; all of them without a type. */
  end(place: ICaretInText, type?: string): ICaretInText | null {
    const index = type === undefined ? 0 : this._open.findLastIndex((format) => format.type === type)
    const ended = index < 0 ? [] : this._open.splice(index)
    return ended.reduceRight<ICaretInText | null>(
      (at, format) => at && leave(at, format),
      ended.length > 0 ? place : null,
    )
  }

  /** Markers do not hold beside white space: a space that is typed first goes before them. */
  typeSpace({ text, offset }: ICaretInText): ICaretInText | null {
    const last = this._open.at(-1)
    if (offset - 1 !== last?.start) return null
    let { start } = last
    for (const format of this._open.toReversed()) if (format.start === start) start -= format.opening.length
    for (const format of this._open) if (format.start > start) format.start++
    return { text: `${text.slice(0, start)} ${text.slice(start, offset - 1)}${text.slice(offset)}`, offset }
  }
}

/** A text without formats that have lost their last letter, and with ever more of them, the outermost first. */
export function emptied(text: string, formats: readonly IInlineToken[]): ICaretInText[] {
  const { start = 0, end = 0 } = formats[0]?.range ?? {}
  let [before, after] = [text.slice(0, start), text.slice(end)]
  const steps = formats.map((format) => {
    const [opening = '', end = ''] = syntaxOf(format).map((part) => text.slice(part.start, part.end))
    before += opening
    after = (format.type === 'reference_link' ? `][${format.label}]` : end) + after
    return { text: before + after, offset: before.length }
  })
  return [{ text: text.slice(0, start) + text.slice(end), offset: start }, ...steps]
}

/** Whether the caret stands behind what was typed in a format. */
const isAround = ({ start, opening, closing }: ITypedFormat, { text, offset }: ICaretInText) =>
  start <= offset && text.slice(0, start).endsWith(opening) && text.startsWith(closing, offset)

function emptyMarkers(text: string, format: ITypedFormat | undefined): IRange | null {
  if (!format || text.length - format.start !== format.rest || !isAround(format, { text, offset: format.start }))
    return null
  return { start: format.start - format.opening.length, end: format.start + format.closing.length }
}

function leave({ text, offset }: ICaretInText, { start, opening, closing }: ITypedFormat): ICaretInText | null {
  const before = text.slice(0, start)
  const after = text.slice(offset)
  if (offset < start || !before.endsWith(opening) || !after.startsWith(closing)) return null
  const typed = text.slice(start, offset)
  const words = typed.trimEnd()
  const head = words ? before + words + closing : before.slice(0, -opening.length)
  const space = typed.slice(words.length)
  return { text: head + space + after.slice(closing.length), offset: head.length + space.length }
}
