/**
 * Where a caret may stand. A formatted text is seen as letters, and as things that stand for a source: a formula, a
 * picture, a note's number, a tag. A thing is passed, marked and deleted whole, and what is hidden beside the letters
 * (markers, addresses) is no place of its own. All keys and clicks ask here, and so does whoever wants to know what can be
 * read between two places.
 */
import { deletedLength } from '../block/base/breakText'

import type { Content } from '../block/base/content'
import { isBreakTag, isEmptyAnchor, isImage, syntaxOf, tokensAround } from '../block/base/formatText'
import { characterOf } from '../inlineRenderer/rules'
import { validEmoji } from '../inlineRenderer/validEmoji'
import { body, criticTarget, isAuthorTag, isCritic, isCriticComment, newSide } from '../review/marks'
import type { ICriticToken, IInlineToken, IRange } from '../types'

/** Letters that stand together in the source, or one thing. */
export interface ISeen extends IRange {
  /** As it is read. */
  text: string
  /** A source that stands open at the caret, with its picture below it. */
  isOpen?: boolean
}

export const isThing = ({ start, end, text }: ISeen) => text.length !== end - start

/**
 * Keys that go by words take a format or a thing beside the caret as it is read, those that go by letters as it stands
 * there: open. To arrows a comment is something to pass, while no letter of it is deleted from outside.
 */
export type SeenBy = 'words' | 'letters' | 'arrows'

export type ISeenText = Pick<Content, 'text' | 'seenBetween'>

/** What is read in place of a thing. */
export const THING = '\ufffc'

/** A part of the source with what is seen in its place. */
const coverAll = ({ range }: IInlineToken, text: string): ISeen[] => [{ ...range, text }]
const hide = (ranges: readonly IRange[]): ISeen[] => ranges.map((range) => ({ ...range, text: '' }))

/** Two of them at the end of a link's words are one that is escaped. */
const backslashesIn = (start: number, { length }: string): ISeen[] =>
  Array.from({ length: length / 2 }, (_, at) => ({ start: start + 2 * at, end: start + 2 * at + 2, text: '\\' }))

/** What is seen of a token while the caret is elsewhere. */
function coveredBy(token: IInlineToken, text: string, by: SeenBy): ISeen[] {
  const { start, end } = token.range
  switch (token.type) {
    case 'inline_math':
    case 'image':
    case 'reference_image':
      return coverAll(token, THING)
    case 'footnote_identifier':
      return token.hasNote ? coverAll(token, THING) : []
    case 'emoji':
      return validEmoji(token.content) ? coverAll(token, THING) : []
    case 'html_escape':
      return coverAll(token, characterOf(token.escapeCharacter) ?? THING)
    case 'html_tag':
      if (token.tag.toLowerCase() === 'br') return coverAll(token, '\n')
      if (by === 'words' && isEmptyAnchor(token)) return coverAll(token, '')
      return token.tag.toLowerCase() === 'ruby' || !token.children?.length
        ? coverAll(token, THING)
        : hide(syntaxOf(token))
    case 'hard_line_break':
      return coverAll(token, '\n')
    case 'header': {
      // It opens for whoever comes back to it.
      const blank = end - token.content.length
      return [...hide([{ start, end: blank }]), { start: blank, end, text: by === 'arrows' ? THING : '' }]
    }
    case 'backlash':
      // Together with the sign that it escapes.
      return [{ start, end: end + 1, text: text.charAt(end) }]
    case 'auto_link':
      return hide([
        { start, end: start + 1 },
        { start: end - 1, end },
      ])
    case 'link':
    case 'reference_link':
      return [...hide(syntaxOf(token)), ...backslashesIn(start + 1 + token.anchor.length, token.backlash.first)]
    default:
      return hide(syntaxOf(token))
  }
}

/** The braces of a review mark are never shown. */
function coveredByMark(mark: ICriticToken, caret: number, by: SeenBy): ISeen[] {
  const { start, end } = mark.range
  const inner = body(mark)
  if (isCriticComment(mark)) {
    const isSignature = isAuthorTag(mark)
    const isWrittenIn = start < caret && caret < end
    const isClosed = by === 'words' || isSignature ? !isWrittenIn : caret < start || end < caret
    if (isClosed && by !== 'arrows') return coverAll(mark, '')
    // Behind a signature one writes beside the mark, and before it in the mark: nothing may come between the two.
    if (isClosed && isSignature) return [{ start: start - criticTarget(mark).closeMarker.length, end, text: THING }]
    // It opens for whoever comes to it.
    if (isClosed) return [{ start, end: inner.start, text: THING }, ...hide([{ start: inner.start, end }])]
  }
  const last = mark.separator === undefined ? inner : newSide(mark)
  return hide([
    { start, end: inner.start },
    { start: inner.end, end: last.start },
    { start: last.end, end },
  ])
}

/** Pictures and breaks stay what they are beside the caret. The "#" of a heading is not at the caret behind its blank. */
function opensAt(token: IInlineToken, caret: number): boolean {
  const { start, end } = token.range
  if (isImage(token) || isBreakTag(token) || /^(?:reference_image|hard_line_break)$/.test(token.type)) return false
  return start <= caret && caret <= (token.type === 'header' ? end - token.content.length : end)
}

const hasPictureBelow = (token: IInlineToken) =>
  token.type === 'inline_math' || (token.type === 'html_tag' && token.tag.toLowerCase() === 'ruby')

/** What can be seen of a part of a text, in order, with the caret at a place. */
export function seenIn(
  text: string,
  tokens: readonly IInlineToken[],
  { start, end }: IRange,
  caret = -1,
  by: SeenBy = 'words',
): ISeen[] {
  const covers = tokensAround(tokens, start, end)
    .flatMap((token) => {
      if (isCritic(token)) return coveredByMark(token, caret, by)
      if (by === 'words' || !opensAt(token, caret))
        return coveredBy(token, text, by).filter((cover) => caret <= cover.start || cover.end <= caret)
      if (hasPictureBelow(token)) return [{ ...token.range, text: token.raw, isOpen: true }]
      // Between two stars nothing can be written but what ends the format.
      const isPassed = by === 'arrows' && /^(?:strong|del)$/.test(token.type)
      return isPassed ? syntaxOf(token).map((marker) => ({ ...marker, text: THING })) : []
    })
    .filter((cover) => cover.start < cover.end && cover.start < end)
    .sort((a, b) => a.start - b.start || b.end - a.end)
  const seen: ISeen[] = []
  const add = (piece: ISeen) => piece.text && seen.push(piece)
  let place = start
  for (const cover of covers) {
    if (cover.end <= place) continue
    add({ start: place, end: cover.start, text: text.slice(place, cover.start) })
    add(cover)
    place = cover.end
  }
  add({ start: place, end, text: text.slice(place, end) })
  return seen
}

/** A letter or a thing beside a place. */
export interface ILetter extends ISeen {
  isThing: boolean
  /** It stands among others: there the page knows the way. */
  isAmongLetters: boolean
}

/** What a key passes or deletes, without what is hidden before it. Null where nothing is seen on its way. */
export function letterBeside(
  content: ISeenText,
  offset: number,
  isForward: boolean,
  by: SeenBy = 'arrows',
): ILetter | null {
  const { length } = content.text
  for (let reach = REACH; ; reach *= 8) {
    const start = Math.max(offset - (isForward ? 1 : reach), 0)
    const end = Math.min(offset + (isForward ? reach : 1), length)
    const seen = content.seenBetween(start, end, offset, by)
    const piece = isForward ? seen.find((each) => each.end > offset) : seen.findLast((each) => each.start < offset)
    if (piece) return letterOf(piece, offset, isForward, by)
    if (isForward ? end === length : start === 0) return null
  }
}

function letterOf(piece: ISeen, offset: number, isForward: boolean, by: SeenBy): ILetter {
  const { start, end, text } = piece
  if (isThing(piece)) return { ...piece, isThing: true, isAmongLetters: false }
  const from = isForward ? Math.max(start, offset) : Math.min(end, offset)
  const [before, after] = [text.slice(0, from - start), text.slice(from - start)]
  const letter = isForward
    ? firstLetter(after)
    : by === 'letters'
      ? before.slice(-deletedLength(before))
      : lastLetter(before)
  return {
    start: isForward ? from : from - letter.length,
    end: isForward ? from + letter.length : from,
    text: letter,
    isThing: false,
    isAmongLetters: start < offset && offset < end && !piece.isOpen && letter !== '\n',
  }
}

export const LETTERS = new Intl.Segmenter()

const lettersOf = (text: string) => Array.from(LETTERS.segment(text), ({ segment }) => segment)
const firstLetter = (text: string) => lettersOf(text.slice(0, LONGEST_LETTER))[0] ?? ''
const lastLetter = (text: string) => lettersOf(text.slice(-LONGEST_LETTER)).at(-1) ?? ''

/** An emoji can have dozens of parts. */
const LONGEST_LETTER = 64

/** So much of a long text is looked at first. */
export const REACH = 200
