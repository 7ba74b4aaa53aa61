import type { WordCount } from '../../../common/records'

/** Of Markdown, for a language model: a rule of thumb. */
export const CHARS_PER_TOKEN = 4
export const WORDS_PER_MINUTE = 200

export function estimateTokens(markdown: string): number {
  return /\S/.test(markdown) ? Math.max(1, Math.round(markdown.length / CHARS_PER_TOKEN)) : 0
}

/** One space between two words, whatever stands there. */
export function charactersWithSpaces({ character, word }: Pick<WordCount, 'character' | 'word'>): number {
  return character + Math.max(0, word - 1)
}

/** "12", "1,234". Short numbers have nothing to group, and asking how would keep a new window waiting. */
export const numberText = (count: number): string => (count < 1000 ? `${count}` : count.toLocaleString())

/** "1 word", "1,234 words". */
export const countOf = (count: number, noun: string): string => `${numberText(count)} ${noun}${count === 1 ? '' : 's'}`
