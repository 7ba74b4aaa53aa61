import { wordCount } from 'vorna/utils'
import type { WordCount } from '../../../common/records'
import { commonEnds } from '../util/commonEnds'

const LINE_FEED = '\n'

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
  #count: WordCount = wordCount('')

  count(text: string): WordCount {
    const previous = this.#text
    if (text === previous) return this.#count
    const { head, tail } = commonEnds(previous, text)
    // Whole paragraphs that both texts have enclose the difference, so that no word or paragraph is cut.
    const start = startOfParagraphBefore(text, head)
    const rest = text.length - endOfParagraphAfter(text, text.length - tail)
    const before = wordCount(previous.slice(start, previous.length - rest))
    const after = wordCount(text.slice(start, text.length - rest))
    const { paragraph, word, character } = this.#count
    this.#text = text
    this.#count = {
      paragraph: paragraph - before.paragraph + after.paragraph,
      word: word - before.word + after.word,
      character: character - before.character + after.character,
      all: text.length,
    }
    return this.#count
  }
}
