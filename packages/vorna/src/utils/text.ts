/** Small functions on texts, numbers and values. No DOM. */
import { ID_PREFIX } from '../config'

let lastId = -1

/** Unique within the page. */
export function getUniqueId(): string {
  lastId += 1
  return `${ID_PREFIX}${lastId}`
}

/** Unique across pages too, as far as the clock tells. */
export function getLongUniqueId(): string {
  return `${getUniqueId()}-${Date.now().toString(32)}`
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', "'": '&#39;', '"': '&quot;' }
const CHARACTERS: Record<string, string> = Object.fromEntries(
  Object.entries(ENTITIES).map(([char, ref]) => [ref, char]),
)

export function escapeHTML(text: string): string {
  return text.replace(/[&<>'"]/g, (char) => ENTITIES[char] ?? char)
}

/** Undoes `escapeHTML` and nothing else: other references stay. */
export function unescapeHTML(text: string): string {
  return text.replace(/&(?:amp|lt|gt|#39|quot);/g, (reference) => CHARACTERS[reference] ?? reference)
}

export interface IWordCount {
  word: number
  paragraph: number
  character: number
  all: number
}

/** Each CJK character counts as a word; white space is no character. Lengths are UTF-16 units. */
export function wordCount(markdown: string): IWordCount {
  const paragraph = markdown.split(/\n{2,}/).filter((piece) => piece !== '').length
  const rest = markdown.replace(/[\u4e00-\u9fa5]/g, '')
  const cjk = markdown.length - rest.length
  const words = rest.split(/\s+/).filter((piece) => piece !== '')
  return {
    word: cjk + words.length,
    paragraph,
    character: words.reduce((length, piece) => length + piece.length, cjk),
    all: markdown.length,
  }
}

/** The language of a code block: the first word of its info string. */
export function firstWordOfInfo(info: string): string {
  return /^\S*/.exec(info)?.[0] ?? ''
}

export function snakeToCamel(name: string): string {
  return name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())
}

export function isEven(value: number): boolean {
  return Math.abs(value) % 2 === 0
}

export function isLengthEven(text = ''): boolean {
  return isEven(text.length)
}

export function noop(): void {}

export function identity<T>(value: T): T {
  return value
}

export function deepClone<T>(value: T): T {
  return structuredClone(value)
}
