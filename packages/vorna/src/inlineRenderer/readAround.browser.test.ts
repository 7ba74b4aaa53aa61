/*
 * Checks that changing the tokens of a text around an edit gives what the tokenizer gives for all
 * of the new text. Both retype and readAround change the given array in place, so each step must
 * pass the text that the array belongs to and then move on to the next. A null from readAround
 * means that the whole text has to be read. The first test makes random edits in great number; the
 * others fix single cases, and some also check that tokens away from the edit stay the same
 * objects.
 */
import { expect, test } from 'vitest'
import { choices } from '../../test/support/choices'
import { HTML_PIECES, random, randomInlineText } from '../../test/support/random'
import type { IInlineToken } from '../types'
import { changeBetween } from '../utils/ranges'
import { shiftedEscapes } from './escapes'
import { readAround } from './readAround'
import { retype } from './retype'
import { tokenizer } from './tokenizer'

const slashes = (count: number) => '\\'.repeat(count)
/** What most texts are made of: only few of them hold what is broken. */
const WRITTEN = [
  ...['Lorem', 'ipsum,', '**a**', '*b c*', '_a_', '`a`', '``a``', '$x$', ':smile:', '[a](b)', '![a](b.png)'],
  ...['<b>a</b>', '<br>', '\\*', '&amp;', '{++a++}', 'https://a.bc', '[^1]', '~~b~~', '~a~', '^b^', '#', '-', 'x_y'],
  ...['é中', '"a"', '(a)', '[a]', 'a:', '5 * 3', '**a `b` c**', '*a **b** c*', '**a *b* `c` *d* e**', '😀.'],
  ...['<u><b>a</b></u>', 'a<br>a<br>b', '<i>a', 'b</i>', 'a<b', '**a <br> <i>b</i>**'],
  ...['**Lorem ipsum `a` dolor, sit**', '*Lorem [ipsum](a) **dolor** sit, amet*', '\n', ' \n'],
  ...[slashes(8), `a${slashes(7)}b`, `${slashes(6)}*a*${slashes(9)}*b*`, `*\\*${slashes(8)}*x*`, '\\a', '#m@a.bc'],
  ...[':a::b_c::smile:', ':a::b:c:d::e:', '{++*a*b *c* `d` _e_ *f*++}'],
  ...['{++Lorem *ipsum* dolor, `a` sit++}', '{==a [b](c) d==}{>>a<<}', '{~~a *b* c~>d `e` f~~}', 'x^2^', 'H~2~O'],
  ...[
    '[Lorem *ipsum* dolor `a` sit](b)',
    '<u>Lorem *ipsum* dolor `a` sit</u>',
    '[a][a]',
    '[a]',
    '<u><b>a</b></u><i>b c</i><u><b>a</b></u>',
  ],
]
const TYPED = [
  ...[' ', '*', '**', '_', '`', '$', ':', '[', ']', '(', ')', '<', '>', 'a', '1', '.', '\n', '  \n', '~', '\\', '{++'],
  ...['++}', '#', '!', '&', ';', '^', 'www.a.bc', '](b)', '</b>', '<b>', '😀', '-', '/', '"', '', '', '', '', ''],
]
const LABELS = new Map([['a', null]])

/** Without the lists that hold them, which must be the right ones. */
function plain(tokens: readonly IInlineToken[]): string {
  const isHeld = tokens.every(({ parent }) => parent === tokens)
  // A parent is the list that holds the token, a circle on which JSON.stringify would throw.
  return `${isHeld}${JSON.stringify(tokens, (key, value) => (key === 'parent' ? undefined : value))}`
}

test('whatever is typed, deleted or pasted, reading around it gives the tokens that reading all of the text gives', () => {
  let count = 0
  for (let seed = 0; seed < 20_000; seed++) {
    const { below, pick } = choices(seed)
    // Chosen once for each seed: the tokens are carried from step to step, so the settings they
    // were read with have to stay.
    const settings = {
      options: { superSubScript: below(4) > 0, footnote: below(4) > 0 },
      hasBeginRules: below(2) === 0,
      labels: below(4) ? undefined : LABELS,
    }
    const broken = () => randomInlineText(random(below(1e9)), ...(below(2) ? [HTML_PIECES] : []))
    let text = Array.from({ length: 2 + below(10) }, () => (below(12) ? `${pick(WRITTEN)} ` : broken())).join('')
    let tokens = tokenizer(text, settings)
    const texts = [text]
    for (let step = 0; step < 5; step++) {
      const at = below(text.length + 1)
      const typed = below(8) ? pick(TYPED) : pick(WRITTEN)
      const edited = text.slice(0, at) + typed + text.slice(at + (below(2) ? 0 : below(4)))
      // Some steps go back to an earlier text, as undo does, so the change can be larger than what
      // was typed.
      const next = below(6) ? edited : pick(texts)
      const change = changeBetween(text, next)
      const all = tokenizer(next, settings)
      // No settings are passed to retype, so it is left out when there are labels. Where it does
      // not succeed, readAround is asked.
      const isRetyped = !settings.labels && retype(text, tokens, next, change)
      if (isRetyped || readAround(text, tokens, next, change, settings) !== null) {
        count++
        if (plain(tokens) !== plain(all)) throw new Error(`seed ${seed}: ${JSON.stringify({ text, next })}`)
      } else tokens = all
      text = next
      texts.push(text)
    }
  }
  // 20,000 seeds of 5 steps are 100,000 edits. Without this count the test would pass even if
  // readAround gave up each time and nothing was compared.
  expect(count).toBeGreaterThan(30_000)
})

test.each([
  ['behind', 0],
  ['in the middle of', 10],
])('a word %s a run of backslashes is read without the others', (_, behind) => {
  let text = `a ${slashes(20)}`
  const tokens = tokenizer(text)
  const [, , escaped] = tokens
  for (const word of ['x', 'xy', 'x']) {
    // With 10 the word has ten backslashes on either side, an even number, so the pairs stay as
    // they were.
    const next = `a ${slashes(20 - behind)}${word}${slashes(behind)}`
    const change = changeBetween(text, next)
    expect(retype(text, tokens, next, change) || readAround(text, tokens, next, change, {})).not.toBeNull()
    expect(plain(tokens)).toBe(plain(tokenizer(next)))
    text = next
  }
  // This compares identity: an equal token that was read anew would fail.
  expect(tokens[2]).toBe(escaped)
})

/** The first of them. */
function innermost([token]: readonly IInlineToken[]): IInlineToken | undefined {
  return token && 'children' in token && token.children?.length ? innermost(token.children) : token
}

test.each([
  ['inserted words', '{++*a* `b` words| and *c*++}'],
  ['inserted words, right behind emphasis,', '{++*a* `b` *c*| and *d*++}'],
  ['emoji codes side by side', ':a::a::a:-|- :a::a:'],
  ['the words of a link', '[*a* `b` words| and *c*](d)'],
  ['a tag', '<u>*a* `b` words| and *c*</u>'],
  ['tags side by side', '<u><b>a</b></u><u><b>x|y</b></u><u><b>a</b></u>'],
  ['superscripts', 'x^2^ x^2^ y| x^2^'],
  ['links that name a definition', '[a] [a] words| and [a][a]'],
])('what is typed in or beside %s is read alone', (_, marked) => {
  // The bar marks where the 1 is typed: "words|" is "words" before and "words1" after.
  const [text, next] = [marked.replace('|', ''), marked.replace('|', '1')]
  const settings = { labels: LABELS }
  const tokens = tokenizer(text, settings)
  const first = innermost(tokens)
  expect(readAround(text, tokens, next, changeBetween(text, next), settings)).toBe(true)
  expect(plain(tokens)).toBe(plain(tokenizer(next, settings)))
  // This token stands before the edit, so it must be the very object of the first reading.
  expect(innermost(tokens)).toBe(first)
})

test('what shifts the pairs in a run of backslashes leaves the tokens behind it', () => {
  const read = (split: number, word: string) => `a ${slashes(split)}${word}${slashes(400 - split)} b`
  let text = read(200, '')
  const tokens = tokenizer(text)
  const behind = tokens[300]!
  // At first there are 100 pairs on either side. In the first of these, 201 backslashes are 100
  // pairs and one that escapes the x; the 199 behind it pair one place later, and one is left
  // over.
  for (const next of [read(201, 'x'), read(201, 'xy'), read(201, ''), read(199, '*'), read(199, '')]) {
    // The texts in between are read one after another, each from the tokens of the one before,
    // until the last step arrives at the wanted text.
    for (const step of [...shiftedEscapes(text, next), next]) {
      const change = changeBetween(text, step)
      expect(retype(text, tokens, step, change) || readAround(text, tokens, step, change, {})).not.toBeNull()
      text = step
    }
    expect(plain(tokens)).toBe(plain(tokenizer(next)))
    expect(tokens).toContain(behind)
  }
})

test('an escaped bracket can end what a bracket far before it begins', () => {
  const text = '*a *[a]b*www.a.bc* c* \\* '
  const next = `${text}\\](b)`
  const tokens = tokenizer(text)
  const isRead = readAround(text, tokens, next, changeBetween(text, next), {}) !== null
  // Giving up is a valid answer here, and then the whole text is read; what fails is a reading
  // that succeeds with other tokens.
  expect(plain(isRead ? tokens : tokenizer(next))).toBe(plain(tokenizer(next)))
})

// In the third text </b> becomes </ba>, so the <b> inside the emphasis no longer finds its end.
test.each([
  ['marks that pair otherwise than the formats show', '< _*_', '*a**<*< _*_'],
  ['a bracket in emphasis that ends behind it', '_[]()_]()', '_[],()_]()'],
  ['a tag in emphasis that loses its end', '*<b>** </b>>*', '*<b>** </ba>>*'],
  ['emoji codes at the end of emphasis', '_a:a:_:', '_a:.a:_:'],
])('%s: the tokens are those of all of the text', (_, text, next) => {
  const tokens = tokenizer(text)
  const isRead = readAround(text, tokens, next, changeBetween(text, next), {}) !== null
  expect(plain(isRead ? tokens : tokenizer(next))).toBe(plain(tokenizer(next)))
})
