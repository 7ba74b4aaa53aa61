/** Typing while suggest mode is on: each edit is recorded as a review mark, and what no mark can tell is refused. */
import { isAuthorTag, isCriticComment } from '../../review/marks'
import { Reviewed } from '../../review/reviewed'
import { type IEditRegion, suggestEdit } from '../../review/suggest'
import type { IInlineToken, IRange, SuggestBlockedReason } from '../../types'
import type { Content } from './content'
import type { Format } from './format'
import { closingOf, isFormat, tokensAround } from './formatText'

function refuse({ vorna }: Content, event: Event, reason: SuggestBlockedReason): true {
  event.preventDefault()
  event.stopPropagation()
  vorna.eventCenter.emit('suggest-blocked', reason)
  return true
}

/** True for the keys that go no further: refused, or left to the page and its input event. */
export function suggestKeydown(content: Content, event: KeyboardEvent): boolean {
  if (!content.vorna.suggestInitials || content.isComposed) return false
  const { length } = content.text
  const cursor = content.getCursor()
  const isCollapsed = cursor?.start.offset === cursor?.end.offset
  const offset = cursor?.start.offset ?? 0
  const isAtEnd = isCollapsed && offset === length
  switch (event.key) {
    case 'Enter': {
      const isEnd = isFormat(content) && content.acceptsSuggestions && isCollapsed && endsAt(content, offset)
      if (event.shiftKey || !isEnd) return refuse(content, event, 'split-paragraph')
      if (!isAtEnd) content.setCursor(length, length, true)
      return false
    }
    case 'Backspace':
      return !(isCollapsed && offset === 0) || refuse(content, event, 'join-paragraph')
    case 'Delete':
      return !isAtEnd || refuse(content, event, 'join-paragraph')
    case 'Tab':
      return refuse(content, event, 'structure')
    default:
      return false
  }
}

/**
 * Whether a writer with the caret there has the whole text before it: what is struck, what closes formats and review
 * marks, and who signed them, is none of his words.
 */
function endsAt(content: Format, offset: number): boolean {
  const tokens = tokensAround(content.inlineRenderer.tokensOf(content), offset, content.text.length)
  const isStruck = (token: IInlineToken) => token.type === 'critic' && token.kind === 'deletion'
  const end = tokens
    .map((token) => (isStruck(token) ? token.range : closingOf(token)))
    .toSorted((a, b) => a.start - b.start)
    .reduce((reached, range) => (range.start <= reached ? Math.max(reached, range.end) : reached), offset)
  return end === content.text.length
}

/** The text with the edit as a review mark. A refused edit leaves the old text, and the caret where the key was pressed. */
export function suggest(content: Format, region: IEditRegion, inputType: string): { text: string; caret: number } {
  const { text, typing, vorna } = content
  const direction = inputType.endsWith('Forward') ? 'forward' : 'backward'
  const reviewer = { initials: vorna.suggestInitials ?? '', direction } as const
  const result =
    region.at < content.wordsOffset
      ? ({ blocked: true, reason: 'structure' } as const)
      : suggestEdit(text, region, reviewer, content.source().read, typing)
  if (result.blocked) {
    vorna.eventCenter.emit('suggest-blocked', result.reason)
    return { text, caret: region.at + (direction === 'forward' ? 0 : region.removed.length) }
  }
  if (result.atEdge !== undefined) typing.atEdge = result.atEdge
  return result
}

/** Others in the place of what was selected, or of a word. False if nothing has changed. */
export function suggestOver(
  content: Format,
  { start, end }: IRange,
  inserted: string,
  inputType: string,
  by: 'selection' | 'word' = 'selection',
): boolean {
  const old = content.text
  const { text, caret } = suggest(content, { at: start, removed: old.slice(start, end), inserted, by }, inputType)
  // What was selected stays so.
  if (text === old && by === 'selection') return false
  content.write(text, caret)
  return text !== old
}

/**
 * Puts others in the place of single letters. A suggestion over the border of a format would tear it: there is one for each
 * side, the last one made first. Its mark may begin before it, and the letters of the others are found again behind that.
 */
export function suggestLetters(content: Content, wrong: readonly number[], start: number, insert: string): boolean {
  if (!isFormat(content)) return content.suggestReplace(start, start, insert)
  const reviewed = () => new Reviewed(content.text, content.source().read)
  const given = reviewed()
  const borders = wrong.flatMap((offset, index) => (index > 0 && offset !== wrong[index - 1]! + 1 ? index : []))
  const ends = [...borders, wrong.length]
  return [0, ...borders]
    .map((from, index) => {
      const to = ends[index] ?? from
      const text = insert.slice(from, to === wrong.length ? undefined : to)
      const range = {
        start: given.toAccepted(wrong[from] ?? start),
        end: given.toAccepted((wrong[to - 1] ?? start - 1) + 1),
      }
      return { range, text }
    })
    .toReversed()
    .map(({ range, text }) => {
      const { start, end } = reviewed().toMarked(range)
      return content.suggestReplace(start, end, text)
    })
    .some(Boolean)
}

/** The note of a comment is written: the caret goes on behind it. False when it is in none. */
export function leaveNote(content: Format): boolean {
  const cursor = content.getCursor()
  const offset = cursor?.isCollapsed ? cursor.start.offset : 0
  const note = tokensAround(content.inlineRenderer.tokensOf(content), offset).find(
    (mark) => isCriticComment(mark) && !isAuthorTag(mark) && mark.range.start < offset && offset < mark.range.end,
  )
  if (note) content.setCursor(note.range.end, note.range.end, true)
  return note !== undefined
}
