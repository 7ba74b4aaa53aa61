import { changeBetween, wordCount } from 'vorna/utils'
import type { WordCount } from '../../../common/records'

const LINE_FEED = '\n'

const withPieces = (count: WordCount, pieces: number): WordCount =>
  pieces === count.word ? count : { ...count, pieces }

export function countText(text: string): WordCount {
  const count = wordCount(text)
  return /[\u4e00-\u9fa5]/.test(text) ? withPieces(count, text.match(/\S+/g)?.length ?? 0) : count
}

/** Where the paragraph before the one at this place begins. */
function startOfParagraphBefore(text: string, place: number): number {
  let at = place
  for (let paragraph = 0; paragraph < 2 && at > 0; paragraph++) {
    at = text.lastIndexOf('\n\n', at - 1)
    while (at > 0 && text[at - 1] === LINE_FEED) at--
  }
  if (at <= 0) return 0
  while (text[at] === LINE_FEED) at++
  return at
}

/** Where the paragraph after the one at this place ends. */
function endOfParagraphAfter(text: string, place: number): number {
  let at = place
  for (let paragraph = 0; paragraph < 2 && at < text.length; paragraph++) {
    while (text[at] === LINE_FEED) at++
    const end = text.indexOf('\n\n', at)
    at = end < 0 ? text.length : end
  }
  return at
}

/** Counts one text after another: only what lies around the difference is counted anew. */
export class WordCounter {
  #text = ''
  #count: WordCount = countText('')

  count(text: string): WordCount {
    const previous = this.#text
    if (text === previous) return this.#count
    const change = changeBetween(previous, text)
    // Whole paragraphs that both texts have enclose the difference, so that no word or paragraph is cut.
    const start = startOfParagraphBefore(text, change.start)
    const rest = text.length - endOfParagraphAfter(text, change.end + change.growth)
    const before = countText(previous.slice(start, previous.length - rest))
    const after = countText(text.slice(start, text.length - rest))
    const { paragraph, word, character, pieces = word } = this.#count
    this.#text = text
    const count = {
      paragraph: paragraph - before.paragraph + after.paragraph,
      word: word - before.word + after.word,
      character: character - before.character + after.character,
      all: text.length,
    }
    this.#count = withPieces(count, pieces - (before.pieces ?? before.word) + (after.pieces ?? after.word))
    return this.#count
  }
}
