import type { WordCount } from '../../../common/records'
import { locale, t } from '../i18n'

/** Of Markdown, for a language model: a rule of thumb. */
export const CHARS_PER_TOKEN = 4
export const WORDS_PER_MINUTE = 200

export function estimateTokens(markdown: string): number {
  return /\S/.test(markdown) ? Math.max(1, Math.round(markdown.length / CHARS_PER_TOKEN)) : 0
}

/** One space between two words, whatever stands there, and none where they are written without. */
export function charactersWithSpaces({
  character,
  word,
  pieces = word,
}: Pick<WordCount, 'character' | 'word' | 'pieces'>): number {
  return character + Math.max(0, pieces - 1)
}

/**
 * "12", "1,234". Short numbers have nothing to group, and asking how would keep a new window waiting. In English the
 * system decides, as there are many kinds of it.
 */
export function numberText(count: number): string {
  if (count < 1000) return `${count}`
  return count.toLocaleString(locale.value === 'en' ? undefined : locale.value)
}

/** "1 word", "1,234 words". */
export function countOf(count: number, noun: 'word' | 'character' | 'token'): string {
  // In French nothing is singular too.
  const isOne = count === 1 || (count === 0 && locale.value === 'fr')
  return t(`statusBar.${noun}${isOne ? '' : 's'}`, { count: numberText(count) })
}
