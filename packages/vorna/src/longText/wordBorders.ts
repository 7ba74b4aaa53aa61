import { firstIndex } from '../utils/firstIndex'
import { changeBetween } from '../utils/ranges'
import { MARKS, ONE_LETTER, RUN_LENGTH } from './runs'

/**
 * Where the plain words of a very long text are divided. Places behind what somebody types move along, so that all
 * pieces but one stay as they are.
 */
export class WordBorders {
  #text = ''
  #places: readonly number[] = []

  follow(text: string) {
    const { start, end, growth } = changeBetween(this.#text, text)
    const moved = this.#places.flatMap((place) => {
      // What is typed at a border belongs to the piece before it.
      if (place >= end) return place + growth
      return place <= start ? place : []
    })
    this.#places = [...new Set(moved)]
    this.#text = text
  }

  between(start: number, end: number): readonly number[] {
    const from = firstIndex(this.#places, (place) => place > start)
    const to = firstIndex(this.#places, (place) => place >= end)
    const places: number[] = []
    let last = start
    for (const known of [...this.#places.slice(from, to), end]) {
      while (last < known) {
        last = nextBorder(this.#text, last, known)
        places.push(last)
      }
    }
    places.pop()
    this.#places = [...this.#places.slice(0, from), ...places, ...this.#places.slice(to)]
    return places
  }
}

/** A mark behind a blank stands on it. */
const LAST_WORD = /(?<=\s)[^\s\p{M}]\S*\s*$/u
const words = new Intl.Segmenter(undefined, { granularity: 'word' })
const characters = new Intl.Segmenter()

/** Behind a blank if there is one, else between two words, else between two characters: there nobody sees it. */
function nextBorder(text: string, start: number, end: number): number {
  const { letters } = RUN_LENGTH
  if (ONE_LETTER.test(text.slice(start, start + MARKS))) return Math.min(wholeAt(text, start + MARKS), end)
  if (end - start <= 2 * letters) return end
  // What follows tells where a word of many languages ends.
  const piece = text.slice(start, start + 1.1 * letters)
  const startAt = (segmenter: Intl.Segmenter) => segmenter.segment(piece).containing(letters)?.index
  const border = Math.max(piece.search(LAST_WORD), 0) || startAt(words) || startAt(characters)
  return border ? start + border : wholeAt(text, start + letters)
}

/** Not between the halves of a character. */
const wholeAt = (text: string, place: number) => ((text.codePointAt(place - 1) ?? 0) > 0xffff ? place - 1 : place)
