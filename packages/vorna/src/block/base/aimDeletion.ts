/** Before Backspace and Delete: what they take where the browser would take syntax, or leave some behind. */
import { isOsx } from '../../config'
import { authorOf, body, collectCritics, newSide, span, within } from '../../review/marks'
import { passMarks } from '../../review/passMarks'
import { wordBeside } from '../../selection/seenText'
import type { IInlineToken, IRange } from '../../types'
import { deletedLength, isBreakTag, isImage } from './breakText'
import type { Format } from './format'
import { tokensAround } from './formatText'

/** Answers whether that was all that the key does. */
export function aimDeletion(content: Format, event: KeyboardEvent): boolean {
  const isForward = event.key === 'Delete'
  const isByWord = isOsx ? event.altKey : event.ctrlKey
  // They would take one of the two markers between which nothing was typed yet.
  if (isForward || isByWord) content.settle()
  const cursor = content.getCursor()
  if (!cursor?.isCollapsed) return false
  const tokens = content.inlineRenderer.tokensOf(content)
  const from = cursor.start.offset
  // Suggesting has its own way with them.
  const isSuggesting = content.vorna.suggestInitials !== null
  const offset = isSuggesting ? from : passMarks(tokens, from, { isForward, isDeletion: true }).offset
  if (offset !== from) content.setCursor(offset, offset)
  const edge = isForward ? content.text.length : 0
  if (offset === edge) return false

  const wordsFrom = isByWord && isSuggesting ? beyondStruck(content, offset, isForward) : offset
  const word = isByWord ? wordBeside(content, wordsFrom, isForward) : null
  if (isByWord && isSuggesting && !word) {
    // The page would take the signature of a mark for a word.
    event.preventDefault()
    content.vorna.eventCenter.emit('suggest-blocked', 'join-paragraph')
    return true
  }
  if (isByWord && !word) {
    // Only what is hidden lies between the caret and the edge, where the next text joins this one.
    content.setCursor(edge, edge)
    return false
  }
  const thing = word ?? wholeBeside(tokens, offset, isForward)
  const range = thing ?? letterBeside(content.text, offset, isForward)
  const whole = isSuggesting ? range : withEmptiedMark(tokens, range)
  if (!thing && whole === range) return false
  event.preventDefault()
  content.deleteRange(whole, isForward)
  return true
}

/** A break as a tag, or the picture before which the page would take what stands behind it. */
function wholeBeside(tokens: readonly IInlineToken[], offset: number, isForward: boolean): IRange | undefined {
  const isBeside = ({ range }: IInlineToken) => offset === (isForward ? range.start : range.end)
  return tokensAround(tokens, offset).find(
    (token) => isBeside(token) && (isBreakTag(token) || (isForward && isImage(token))),
  )?.range
}

/** Past the words beside the caret that one has struck already. */
function beyondStruck(content: Format, offset: number, isForward: boolean): number {
  const { suggestInitials } = content.vorna
  const struck = collectCritics(content.inlineRenderer.tokensOf(content))
    .filter(({ kind }) => kind === 'deletion' || kind === 'substitution')
    .filter((mark) => authorOf(mark) === suggestInitials)
    .map((mark) => (mark.kind === 'deletion' ? span(mark) : { start: span(mark).start, end: newSide(mark).start }))
  let place = offset
  for (const { start, end } of isForward ? struck : struck.toReversed()) {
    const isPassed = isForward ? end <= place : place <= start
    const [from, to] = isForward ? [place, start] : [end, place]
    if (isPassed) continue
    if (from < to && content.seenBetween(from, to, offset).length > 0) break
    place = isForward ? end : start
  }
  return place
}

function letterBeside(text: string, offset: number, isForward: boolean): IRange {
  if (!isForward) return { start: offset - deletedLength(text.slice(0, offset)), end: offset }
  const letter = new Intl.Segmenter().segment(text.slice(offset, offset + 64)).containing(0)
  return { start: offset, end: offset + (letter?.segment.length ?? 0) }
}

/** A mark of which nothing is left goes with its braces and its signature. */
export function withEmptiedMark(tokens: readonly IInlineToken[], range: IRange): IRange {
  const emptied = collectCritics(tokensAround(tokens, range.start, range.end)).find((mark) => {
    const { start, end } = body(mark)
    return mark.separator === undefined && start < end && within(start, end, range)
  })
  if (!emptied) return range
  const { start, end } = span(emptied)
  return { start: Math.min(start, range.start), end: Math.max(end, range.end) }
}
