/** Before Backspace and Delete: selects what they mean where the browser would take syntax, or leave some behind. */
import { isOsx } from '../../config'
import { body, collectCritics, span, within } from '../../review/marks'
import { passMarks } from '../../review/passMarks'
import type { IInlineToken, IRange } from '../../types'
import { isImage } from './breakText'
import type { Format } from './format'
import { syntaxOf, tokensAround } from './formatText'

export function aimDeletion(content: Format, event: KeyboardEvent) {
  const cursor = content.getCursor()
  if (!cursor?.isCollapsed) return
  const isForward = event.key === 'Delete'
  const tokens = content.inlineRenderer.tokensOf(content)
  const from = cursor.start.offset
  // Suggesting has its own way with them.
  const isSuggesting = content.vorna.suggestInitials !== null
  const offset = isSuggesting ? from : passMarks(tokens, from, { isForward, isDeletion: true }).offset
  if (offset !== from) content.setCursor(offset, offset)
  const edge = isForward ? content.text.length : 0
  if (offset === edge) return

  const word = (isOsx ? event.altKey : event.ctrlKey) ? wordBeside(content, offset, isForward) : null
  const range = word ?? letterBeside(content.text, offset, isForward)
  const whole = isSuggesting ? range : withEmptiedMark(tokens, range)
  if (word || whole !== range) content.setCursor(whole.start, whole.end)
}

/** Null where the browser's own word will do. */
function wordBeside(content: Format, offset: number, isForward: boolean): IRange | null {
  const tokens = content.inlineRenderer.tokensOf(content)
  const around = tokensAround(tokens, offset)
  if (tokens.every(({ type }) => type === 'text') || around.some(isImage)) return null
  // Whoever edits an address or a tag means the words in there.
  const open = around.flatMap(syntaxOf).find(({ start, end }) => start < offset && offset < end)
  const ahead = open && (isForward ? content.text.slice(offset, open.end) : content.text.slice(open.start, offset))
  if (ahead && /[\p{L}\p{N}]/u.test(ahead)) return null
  const selection = document.getSelection()
  const edge = isForward ? content.text.length : 0
  for (let end = offset; selection && end !== edge; ) {
    selection.modify('extend', isForward ? 'forward' : 'backward', 'word')
    // Syntax alone is a word to the browser. Beyond the edge there is another text.
    const next = content.getCursor()?.focus.offset ?? edge
    end = next === end ? edge : next
    const passed = { start: Math.min(offset, end), end: Math.max(offset, end) }
    const pictures = tokensAround(tokens, passed.start, passed.end).filter(isImage)
    const picture = isForward ? pictures[0]?.range.start : pictures.at(-1)?.range.end
    if (picture !== undefined) return { start: Math.min(offset, picture), end: Math.max(offset, picture) }
    const letters = content.lettersBetween(passed.start, passed.end)
    const [first] = letters
    const hasWord = end === edge || letters.some((letter) => content.text[letter]?.trim())
    if (first !== undefined && hasWord) return { start: first, end: (letters.at(-1) ?? first) + 1 }
  }
  content.setCursor(offset, offset)
  return null
}

function letterBeside(text: string, offset: number, isForward: boolean): IRange {
  const near = isForward ? text.slice(offset, offset + 64) : text.slice(Math.max(0, offset - 64), offset)
  const letters = [...new Intl.Segmenter().segment(near)]
  const { length } = (isForward ? letters[0] : letters.at(-1))?.segment ?? ''
  return isForward ? { start: offset, end: offset + length } : { start: offset - length, end: offset }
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
