/** The word boundaries of the spell checker. */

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
