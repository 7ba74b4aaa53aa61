/** Words as the spell checker knows them, and what it puts in their place. */
import { sameEnds } from '../../utils/ranges'
import type { Content } from './content'
import { suggestLetters } from './suggesting'

const WORD_SEPARATORS = /[`~!@#$%^&*()\-=+[{\]}\\|;:'",.<>/?\s]/
const WORD_DEFINITION = /-?\d*\.\d\w*|[^`~!@#$%^&*()\-=+[{\]}\\|;:'",.<>/?\s]+/g

interface IWord {
  left: number
  right: number
  word: string
}

/** The word around an offset. */
export function extractWord(text: string, offset: number): IWord | null {
  if (text === '') return null
  const at = Math.min(Math.max(offset, 0), text.length - 1)

  const from = text.lastIndexOf(' ', at - 1) + 1
  let left = -1
  for (const match of text.slice(from).matchAll(WORD_DEFINITION)) {
    const start = from + match.index
    if (start > at) break
    if (start + match[0].length > at) left = start
  }
  if (left < 0) return null

  const rest = text.slice(at).search(WORD_SEPARATORS)
  const right = rest < 0 ? text.length : at + rest
  return { left, right, word: text.slice(left, right) }
}

/** False when neither the selected text nor the word at the caret is exactly the expected one. */
export function replaceWord(content: Content, word: string, replacement: string): boolean {
  const cursor = content.getCursor()
  if (!cursor) return false
  const { text } = content
  const [start, end] = [cursor.start.offset, cursor.end.offset]
  const letters = content
    .seenBetween(start, end)
    .flatMap((piece) => Array.from({ length: piece.end - piece.start }, (_, index) => piece.start + index))
  // A selected word may hold what parts others, such as an apostrophe.
  const isSelected = letters.map((offset) => text.charAt(offset)).join('') === word
  const found = isSelected ? { left: start, right: end, word } : extractWord(text, start)
  if (found?.word !== word) return false
  const { left, right } = found
  if (word === replacement) content.setCursor(right, right)
  else if (isSelected && letters.length < end - start) return replaceLetters(content, letters, word, replacement)
  else if (content.vorna.suggestInitials) return content.suggestReplace(left, right, replacement)
  else content.replace({ start: left, end: right }, replacement)
  return true
}

/** Of a word that is partly bold only the wrong letters change, and each new one looks like that before it. */
function replaceLetters(content: Content, letters: readonly number[], word: string, replacement: string): boolean {
  const same = sameEnds(word.split(''), replacement.split(''))
  const insert = replacement.slice(same.start, replacement.length - same.end)
  const wrong = letters.slice(same.start, letters.length - same.end)
  const [first = 0] = letters
  const start = wrong[0] ?? (letters[same.start - 1] ?? first - 1) + 1
  if (content.vorna.suggestInitials) return suggestLetters(content, wrong, start, insert)

  const behind = content.text.length - (letters.at(-1) ?? 0) - 1
  const text = content.text.split('')
  const replaced = wrong.slice(0, insert.length)
  replaced.forEach((offset, index) => {
    text[offset] = insert.charAt(index)
  })
  text.splice((replaced.at(-1) ?? start - 1) + 1, 0, insert.slice(replaced.length))
  content.text = text.join('')
  const [surplus] = wrong.slice(insert.length)
  const rest = surplus === undefined ? null : content.changed({ start: surplus, end: (wrong.at(-1) ?? surplus) + 1 })
  if (rest) content.text = rest.text
  const caret = Math.max(rest?.start ?? 0, content.text.length - behind)
  content.setCursor(caret, caret, true)
  return true
}
