/*
 * Checks which word extractWord finds at an offset, if any.
 */
import { expect, it } from 'vitest'
import { extractWord } from './words'

// Offset 9 is the blank right behind "hello"; 99 and -1 are clamped to the last and first letter.
it.each([
  ['say hello now', 4, 'hello'],
  ['say hello now', 6, 'hello'],
  ['say hello now', 9, undefined],
  ['say hello', 99, 'hello'],
  ['say hello', -1, 'say'],
  ["it's", 0, 'it'],
  ['größer, naïve', 10, 'naïve'],
  ['', 0, undefined],
])('the word in %o at %i is %o', (text, offset, word) => expect(extractWord(text, offset)?.word).toBe(word))
