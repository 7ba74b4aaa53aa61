/*
 * Keeps the word and character counts of a text that changes piece by piece. The counter remembers
 * the last text with its count, takes the old lines around a change out of it and adds the new
 * ones. Texts must therefore pass through one counter in order, each measured against the one
 * before.
 */
import { changeBetween, wordCount } from 'vorna/utils'
import type { WordCount } from '../../../common/records'

const withPieces = (count: WordCount, pieces: number): WordCount =>
  pieces === count.word ? count : { ...count, pieces }

export function countText(text: string): WordCount {
  const count = wordCount(text)
  return /[\u4e00-\u9fa5]/.test(text) ? withPieces(count, text.match(/\S+/g)?.length ?? 0) : count
}

/** Counts one text after another: only what lies around the difference is counted anew. */
export class WordCounter {
  #text = ''
  #count: WordCount = countText('')

  count(text: string): WordCount {
    const previous = this.#text
    if (text === previous) return this.#count
    const change = changeBetween(previous, text)
    // Whole lines enclose the difference, so that no word is cut.
    const start = text.slice(0, change.start).lastIndexOf('\n') + 1
    const end = text.indexOf('\n', change.end + change.growth)
    const rest = end < 0 ? 0 : text.length - end
    const before = countText(previous.slice(start, previous.length - rest))
    const after = countText(text.slice(start, text.length - rest))
    const { word, character, pieces = word } = this.#count
    this.#text = text
    // When "one two" and "three" are two lines and the second becomes "three four", this gives 3 -
    // 1 + 2 = 4 words.
    const count = { word: word - before.word + after.word, character: character - before.character + after.character }
    this.#count = withPieces(count, pieces - (before.pieces ?? before.word) + (after.pieces ?? after.word))
    return this.#count
  }
}
