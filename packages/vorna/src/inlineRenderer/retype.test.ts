/*
 * Checks the shortcut for typing against a full reading. Random texts get a small random change;
 * where retype accepts it, the tokens it has moved in place must equal those that tokenizer makes
 * of the new text. Changes that it refuses are passed over, and a difference is thrown with its
 * seed.
 */
import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { HTML_PIECES, random, randomInlineText } from '../../test/support/random'
import type { IInlineToken } from '../types'
import { changeBetween } from '../utils/ranges'
import { retype } from './retype'
import { tokenizer } from './tokenizer'

const WORDS = ['a', 'word', 'www', 'http', 'b', 'amp', 'br', 'smile', 'X', 'href']
const BEFORE = [' ', '{++a++}', '*', '**', '_', '\n', '~~', '', '$x$', '`a`', '[a](b)']
const BEHIND = [' ', '*', '**', '_', '~~', '', '$x$', '`a`', '[a](b)', '![a](b)', '\\*', '&amp;', '<b>', '  ']
const LABELS = new Map([['a', null]])

/** Without the lists that hold them, which must be the right ones. */
function plain(tokens: readonly IInlineToken[]): string {
  // A token points back to the list it is in, a circle on which JSON.stringify would throw. So the
  // link is compared by identity and left out of the JSON.
  const isHeld = tokens.every(({ parent }) => parent === tokens)
  return `${isHeld}${JSON.stringify(tokens, (key, value) => (key === 'parent' ? undefined : value))}`
}

test('letters typed in a word leave the tokens that reading all of the text gives', () => {
  let count = 0
  for (let seed = 0; seed < 10_000; seed++) {
    const { below, pick } = choices(seed)
    const pieces = Array.from({ length: 1 + below(4) }, () => {
      const text = randomInlineText(random(below(1e9)), ...(below(2) ? [HTML_PIECES] : []))
      return [text, pick(BEFORE), pick(WORDS), pick(BEHIND)]
    })
    const text = pick(['', '', '# ', '[a]: b ', '* * ']) + pieces.flat().join('')
    // Besides letters this finds blanks before a blank or the end, where a word may begin or go.
    // Every piece holds one of WORDS, so there is a match to pick.
    const letters = [...text.matchAll(/[a-z]| (?= |$)/gi)]
    const at = pick(letters).index + below(2)
    const next = text.slice(0, at) + pick([...WORDS, '']) + text.slice(at + below(3))
    const settings = {
      options: { superSubScript: below(2) === 0, footnote: true },
      hasBeginRules: below(2) === 0,
      labels: below(2) ? LABELS : undefined,
    }
    // A word in brackets may name a label, and retype is given no labels.
    if (settings.labels && text.includes('[')) continue
    const known = tokenizer(text, settings)
    if (!retype(text, known, next, changeBetween(text, next))) continue
    count++
    if (plain(known) !== plain(tokenizer(next, settings)))
      throw new Error(`seed ${seed}: ${JSON.stringify({ text, next })}`)
  }
  // A retype that refused everything would compare nothing and pass without this.
  expect(count).toBeGreaterThan(800)
})
