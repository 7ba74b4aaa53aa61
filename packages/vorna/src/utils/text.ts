/** Small functions on texts, numbers and values. No DOM. */
import { ID_PREFIX } from '../config'

let lastId = -1

/** Unique within the page. */
export function getUniqueId(): string {
  lastId += 1
  return `${ID_PREFIX}${lastId}`
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', "'": '&#39;', '"': '&quot;' }

export function escapeHTML(text: string): string {
  return text.replace(/[&<>'"]/g, (char) => ENTITIES[char] ?? char)
}

/** The second half of a character that takes two UTF-16 units, and what only changes the one before it. */
const isPartOfCharacter = (code: number): boolean =>
  (code >= 0xdc00 && code <= 0xdfff) || (code >= 0x300 && code <= 0x36f) || code === 0x200d || code === 0xfe0f
const isWhiteSpace = (code: number): boolean =>
  code <= 32 ? code === 32 || (code >= 9 && code <= 13) : code >= 160 && /\s/.test(String.fromCharCode(code))

/** What makes one sign of several: a family, the tone of a skin, a flag. */
const JOINED = /\u200d\p{ExtPict}|\p{EMod}|\p{RI}\p{RI}/gu

/** Each CJK character counts as a word; white space is no character. One pass, because hosts count whole books. */
export function wordCount(markdown: string): { word: number; character: number } {
  let word = 0
  let character = 0
  let isInWord = false
  for (let i = 0; i < markdown.length; i++) {
    const code = markdown.charCodeAt(i)
    if (code >= 0x4e00 && code <= 0x9fa5) {
      word += 1
      character += 1
    } else if (isWhiteSpace(code)) isInWord = false
    else {
      if (!isPartOfCharacter(code)) character += 1
      if (!isInWord) word += 1
      isInWord = true
    }
  }
  return { word, character: character - (markdown.match(JOINED)?.length ?? 0) }
}

/** The language of a code block: the first word of its info string. */
export function firstWordOfInfo(info: string): string {
  return /^\S*/.exec(info)?.[0] ?? ''
}

function isEven(value: number): boolean {
  return Math.abs(value) % 2 === 0
}

export function isLengthEven(text = ''): boolean {
  return isEven(text.length)
}

/** Whether the backslashes before a place, none of them before `from`, take its character for themselves. */
export function isEscaped(text: string, index: number, from = 0): boolean {
  let start = index
  while (start > from && text.charAt(start - 1) === '\\') start--
  return !isEven(index - start)
}

/** Whether each square bracket has its partner. */
export function isBalanced(text: string): boolean {
  let depth = 0
  for (const character of text.replace(/\\[\s\S]/g, '')) {
    if (character === '[') depth++
    else if (character === ']' && --depth < 0) return false
  }
  return depth === 0
}
