/** Which parts of a text are words that a dictionary of a language can know. */

export interface Word {
  start: number
  end: number
  text: string
}

/** Stands for what is no prose: a formula, code, a marker. A word that touches it on both sides is only a part. */
export const GAP = '\uE000'

/** Web and mail addresses, names of files and folders. */
const ADDRESS = /:\/\/|@|\\\w|[\p{L}\p{N}]\.[\p{Ll}\p{N}]|^\W*(?:~|\.{1,2})?\/\w|\/.*\//u
const TOKEN = /\S+/g
/** Joined by characters that may stand inside a word. */
const WORD = /[\p{L}\p{M}\p{N}_\u00AD\u200C\u200D]+(?:['’\-‐·][\p{L}\p{M}\p{N}_\u00AD\u200C\u200D]+)*/gu
const NO_WORD = /[\p{N}_]/u

/** Their words follow each other without blanks. */
const UNBROKEN = new Set(['Thai', 'Laoo', 'Khmr', 'Mymr'])
const SCRIPTS: Readonly<Record<string, string>> = { Kore: 'Hang', Jpan: 'Hira', Hans: 'Hani', Hant: 'Hani' }

export class WordFinder {
  /** Letters of other scripts are another language, which the dictionary cannot judge. */
  private readonly run: RegExp
  private readonly segmenter: Intl.Segmenter | undefined

  constructor(language: string) {
    const script = new Intl.Locale(language).maximize().script ?? 'Latn'
    const letter = `[\\p{Script=${SCRIPTS[script] ?? script}}\\p{M}\\u00AD\\u200C\\u200D]`
    this.run = new RegExp(`${letter}+(?:['’\\-‐·]${letter}+)*`, 'gu')
    if (UNBROKEN.has(script)) this.segmenter = new Intl.Segmenter(language, { granularity: 'word' })
  }

  /** The words of a text with gaps. */
  *find(text: string): Generator<Word> {
    for (const token of text.matchAll(TOKEN)) {
      if (ADDRESS.test(token[0])) continue
      for (const word of token[0].matchAll(WORD)) {
        const start = token.index + word.index
        if (!NO_WORD.test(word[0]) && !isPart(text, start, start + word[0].length)) yield* this.split(word[0], start)
      }
    }
  }

  private *split(text: string, offset: number): Generator<Word> {
    for (const { 0: run, index } of text.matchAll(this.run)) {
      const start = offset + index
      if (this.segmenter)
        for (const { segment, index: at, isWordLike } of this.segmenter.segment(run))
          if (isWordLike) yield { start: start + at, end: start + at + segment.length, text: segment }
      if (!this.segmenter && run.length > 1) yield { start, end: start + run.length, text: run }
    }
  }
}

/** A marker in the middle of a word parts it for the eye of the program only. */
function isPart(text: string, start: number, end: number): boolean {
  const isLetter = (at: number) => /[\p{L}\p{N}]/u.test(text.charAt(at))
  let before = start - 1
  while (text.charAt(before) === GAP) before--
  let after = end
  while (text.charAt(after) === GAP) after++
  return (before < start - 1 && isLetter(before)) || (after > end && isLetter(after))
}
