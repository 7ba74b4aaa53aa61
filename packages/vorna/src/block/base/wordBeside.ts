/** The next word that is seen: to the browser the syntax beside it is a word too. */
import type { IRange } from '../../types'
import { isImage } from './breakText'
import type { Format } from './format'
import { syntaxOf, tokensAround } from './formatText'

/** From the end of the selection. Null where the browser's own word will do. */
export function wordBeside(content: Format, offset: number, isForward: boolean): IRange | null {
  const tokens = content.inlineRenderer.tokensOf(content)
  const around = tokensAround(tokens, offset)
  if (tokens.every(({ type }) => type === 'text') || around.some(isImage)) return null
  // Whoever edits an address or a tag means the words in there.
  const open = around.flatMap(syntaxOf).find(({ start, end }) => start < offset && offset < end)
  const ahead = open && (isForward ? content.text.slice(offset, open.end) : content.text.slice(open.start, offset))
  if (ahead && /[\p{L}\p{N}]/u.test(ahead)) return null
  const selection = document.getSelection()
  const anchor = content.getCursor()?.anchor.offset ?? offset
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
  content.setCursor(anchor, offset)
  return null
}
