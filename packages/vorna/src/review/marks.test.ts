/*
 * Runs marked texts through the tokenizer and checks what is read from the tokens: who signed a
 * mark, which marks are listed, and which one an offset or a decision belongs to.
 */
import { expect, test } from 'vitest'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { authorColor, criticTarget, findCriticAt, normalizeInitials, parseCriticNote, summarizeCritics } from './marks'

const summarize = (text: string) => summarizeCritics(tokenizer(text))

test('a comment directly after a mark signs it', () => {
  const signed = { initials: 'AB', note: '', newContent: null }
  // The span takes in the tag: 9 characters of addition and 8 of comment end at 17.
  expect(summarize('{++big++}{>>AB<<}')).toEqual([{ kind: 'addition', content: 'big', start: 0, end: 17, ...signed }])
  // With a blank between them the comment no longer follows the mark directly, so it is listed by
  // itself.
  expect(summarize('{++big++} {>>AB<<}')).toMatchObject([
    { kind: 'addition', initials: null },
    { kind: 'comment', initials: 'AB', content: '' },
  ])
  expect(summarize('{==Held X.==}{>>XY: cite?<<}')).toMatchObject([{ initials: 'XY', note: 'cite?' }])
})

test('nested marks are listed, but not those in new text', () => {
  expect(summarize('**{++a {==b==}++}**').map(({ kind }) => kind)).toEqual(['addition', 'highlight'])
  expect(summarize('{~~a~>{==b==}~~}')).toMatchObject([{ kind: 'substitution', newContent: '{==b==}' }])
})

test.each([
  ['AB', 'AB', ''],
  ['AB:see below', 'AB', 'see below'],
  ['ab: x', null, 'ab: x'],
  ['ABCDE', null, 'ABCDE'],
  ['AB x', null, 'AB x'],
])('the comment «%s»', (comment, initials, note) => expect(parseCriticNote(comment)).toEqual({ initials, note }))

test('where two marks meet, the one that ends there wins', () => {
  const tokens = tokenizer('{++a++}{>>AB<<}{--b--}{>>AB<<}')
  // The comment fills 7 to 15 and the deletion starts at 15, so both touch this offset; 16 lies
  // inside the deletion alone.
  const tag = findCriticAt(tokens, 15)
  expect(tag).toMatchObject({ kind: 'comment', range: { start: 7 } })
  expect(tag && criticTarget(tag)).toMatchObject({ kind: 'addition' })
  expect(findCriticAt(tokens, 16)).toMatchObject({ kind: 'deletion' })
})

test('initials and their colours', () => {
  // Different initials can share a colour, as B and ABCD do: the hash only picks an index in the
  // palette.
  expect(['A', 'B', 'ABCD', 'ZZZZ'].map(authorColor)).toEqual(['#8a4fd8', '#0f8f84', '#0f8f84', '#2f6fdb'])
  expect([' ab ', 'A1', 'ABCDE', ''].map(normalizeInitials)).toEqual(['AB', null, null, null])
})
