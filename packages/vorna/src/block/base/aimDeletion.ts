/** Before Backspace and Delete: what they take where the browser would take syntax, or leave some behind. */
import { getImageInfo } from '../../inlineRenderer/images'
import { body, collectCritics, span, within } from '../../review/marks'
import { Reviewed } from '../../review/reviewed'
import { isByWord } from '../../selection/arrowKeys'
import { findImageWrapper } from '../../selection/imageSelection'
import { letterBeside } from '../../selection/seenText'
import { wordBeside } from '../../selection/seenWords'
import type { IInlineToken, IRange } from '../../types'
import type { Format } from './format'
import { emptiedFormats, isAmongLetters, isEmptyAnchor, isImage, tokensAround } from './formatText'
import { suggestOver } from './suggesting'

/** Answers whether that was all that the key does. */
export function aimDeletion(content: Format, event: KeyboardEvent): boolean {
  const isForward = event.key === 'Delete'
  const isWord = isByWord(event)
  // They would take one of the two markers between which nothing was typed yet.
  if (isForward || isWord) content.typing.dropFormats()
  else if (content.typing.dropFormats()) {
    event.preventDefault()
    return true
  }
  const cursor = content.getCursor()
  if (!cursor?.isCollapsed) return false
  const { offset } = cursor.start
  const edge = isForward ? content.text.length : 0
  if (offset === edge) return false

  const isSuggesting = content.vorna.suggestInitials !== null
  const letter = isWord ? null : letterBeside(content, offset, isForward, 'letters')
  const range = letter ?? (isWord ? (isSuggesting ? wordPastMarks : wordBeside)(content, offset, isForward) : null)
  if (!range && isWord && isSuggesting) {
    // The page would take the signature of a mark for a word.
    event.preventDefault()
    content.vorna.eventCenter.emit('suggest-blocked', 'join-paragraph')
    return true
  }
  // Suggesting has its own way with letters in marks.
  if (isSuggesting && !isWord && !letter?.isThing) return false
  if (!range) {
    // Only what is hidden lies between the caret and the edge, where the next text joins this one.
    content.setCursor(edge, edge)
    return false
  }
  const tokens = content.inlineRenderer.tokensOf(content)
  const isPicture = (token: IInlineToken) => isImage(token) && token.range.start === letter?.start
  if (!isForward && !isSuggesting && tokensAround(tokens, range.start).some(isPicture)) {
    // The first press selects it.
    const image = findImageWrapper(content, range.start)
    if (!image) return false
    event.preventDefault()
    event.stopPropagation()
    content.selection.selectImage({ ...getImageInfo(image), block: content })
    content.update()
    return true
  }
  const emptied = letter && !isSuggesting ? emptiedFormats(tokens, letter) : []
  if (emptied.length > 0) {
    event.preventDefault()
    content.markInput(isForward ? 'deleteContentForward' : 'deleteContentBackward')
    content.typing.emptyFormats(emptied)
    return true
  }
  const whole = isSuggesting ? range : withEmptiedMark(tokens, range)
  // Among letters the page deletes, and the text follows. Emphasis that goes on is only read again without this one.
  const isPlain = letter !== null && !letter.isThing && content.typing.isGoingOn
  if (letter && whole === range && (isPlain || isAmongLetters(tokens, letter, offset))) return false
  event.preventDefault()
  deleteRange(content, isSuggesting ? whole : content.pairs.withPartner(whole), isForward)
  return true
}

/** What the page would not take alone. Links still lead to the anchors in it. */
function deleteRange(content: Format, range: IRange, isForward: boolean) {
  const inputType = isForward ? 'deleteContentForward' : 'deleteContentBackward'
  content.markInput(inputType)
  if (content.vorna.suggestInitials) return void suggestOver(content, range, '', inputType, 'word')
  const anchors = tokensAround(content.inlineRenderer.tokensOf(content), range.start, range.end).filter(
    (token) => isEmptyAnchor(token) && range.start <= token.range.start && token.range.end <= range.end,
  )
  content.replace(range, anchors.map(({ raw }) => raw).join(''))
}

/** Whoever suggests takes the word as it reads once all marks are accepted. */
function wordPastMarks(content: Format, offset: number, isForward: boolean): IRange | null {
  const reviewed = new Reviewed(content.text, content.source().read)
  const word = wordBeside(reviewed.seen, reviewed.toAccepted(offset), isForward)
  return word && reviewed.toMarked(word)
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
