/*
 * Checks what a query finds by compiling it and running it over a short text, comparing just the
 * matched strings and not their positions. The table covers patterns, among them one that does not
 * compile and so finds nothing; the last test covers plain text.
 */
import { expect, test } from 'vitest'
import { compileSearch, type IPatternOptions, matchString } from './match'

const found = (value: string, text: string, options: Partial<IPatternOptions> = {}) =>
  matchString(
    text,
    compileSearch(value, { isCaseSensitive: false, isWholeWord: false, isRegexp: true, ...options }),
  ).map(({ match }) => match)

test.each([
  ['.', 'a👍🏽👩‍💻🇩🇪é', ['a', '👍🏽', '👩‍💻', '🇩🇪', 'é']],
  ['\\p{L}', 'Ä1é', ['Ä', 'é']],
  ['[^a]', 'a👍', ['👍']],
  ['\\b\\w+\\b', 'über Köln, né', ['über', 'Köln', 'né']],
  ['\\bber', 'über ber', ['ber']],
  ['\\s+', 'a  \nb c', ['  ', ' ']],
  ['\\s+b', 'a \nb', []],
  ['\\w\\s*\\n\\s*\\w', 'a \n b', ['a \n b']],
  ['[\\s\\S]+', 'a\nb', ['a\nb']],
  ['[\\w-.]+@\\w+', 'jo.doe-x@ab', ['jo.doe-x@ab']],
  ['\\-\\_\\"x{y}]', '-_"x{y}]', ['-_"x{y}]']],
  ['a{2}', 'aaa', ['aa']],
  ['^\\w+$', 'a b\nc', ['c']],
  ['(?<q>["\'])x\\k<q>', '"x" \'x"', ['"x"']],
  ['(', 'a ( b', []],
])('%s in %s', (value, text, matches) => {
  expect(found(value, text)).toEqual(matches)
})

// The second thumb carries a skin tone, which the lookahead behind a plain query refuses, so one
// match remains.
test('a plain text is no half of a character', () => {
  expect(found('👍', '👍 👍🏽', { isRegexp: false })).toEqual(['👍'])
  expect(found('é', 'é', { isRegexp: false })).toEqual(['é'])
})
