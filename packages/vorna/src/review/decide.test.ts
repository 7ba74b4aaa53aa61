/*
 * Checks how deciding review marks changes a text and where the caret lands, and how a new comment
 * is put in. Each row is plain Markdown that the real tokenizer reads, so a change in tokenizing
 * can break these expectations as well as one in the cuts. One table decides a single mark both
 * ways, the next decides whole scopes at once, and the last one inserts notes. Expected texts show
 * the caret as "|", which is therefore not usable as an ordinary sign in the rows that track it.
 */
import { describe, expect, test } from 'vitest'
import { tokenizer } from '../inlineRenderer/tokenizer'
import { insertCriticComment, resolveAllCritics, resolveCritic } from './decide'
import { criticStartingAt } from './marks'

const decideFirst = (text: string, decision: 'accept' | 'reject') => {
  const tokens = tokenizer(text)
  // Only the mark at the first brace is decided, so later marks in a row have to come through
  // untouched.
  const mark = criticStartingAt(tokens, text.indexOf('{'))
  if (!mark) throw new Error(`No mark in ${text}`)
  const { text: result, caret } = resolveCritic(text, mark, decision)
  return `${result.slice(0, caret)}|${result.slice(caret)}`
}

// Columns are the text, the result of accepting and the result of rejecting. In the first row the
// addition and its author tag cover 4 to 21. Rejecting cuts both, and the cut grows back to 3
// because a blank stands on either side, which leaves "The dog" with the caret at 3.
test.each([
  ['The {++big++}{>>AB<<} dog', 'The big| dog', 'The| dog'],
  ['word {--x--}{>>AB<<}.', 'word|.', 'word x|.'],
  ['{--x--}{>>AB<<} rest', '|rest', 'x| rest'],
  ['a {~~b~>c~~}{>>AB<<} d', 'a c| d', 'a b| d'],
  ['{==Held X.==}{>>XY: cite?<<}', 'Held X.|', 'Held X.|'],
  ['a{>>AB: why?<<} b', 'a| b', 'a| b'],
  ['{++a++} b', 'a| b', '|b'],
  // Nothing is left of a format.
  ['a **{--b--}{>>AB<<}** c', 'a| c', 'a **b|** c'],
  ['a ~~*{--b--}*~~.', 'a|.', 'a ~~*b|*~~.'],
  ['a **{--b--} c**', 'a **|c**', 'a **b| c**'],
  ['a **b {--c--}** d', 'a **b|** d', 'a **b c|** d'],
  ['a {--b--}**c**', 'a |**c**', 'a b|**c**'],
  ['a {--**b**--}{>>AB<<} c', 'a| c', 'a **b**| c'],
  // Beside a format whose edge holds a mark
  [
    'The {--really --}{>>AB<<}**{~~old~>new~~}{>>AB<<} ferry** left',
    'The |**{~~old~>new~~}{>>AB<<} ferry** left',
    'The really |**{~~old~>new~~}{>>AB<<} ferry** left',
  ],
  ['One **bold {--word--}{>>AB<<}** more', 'One **bold|** more', 'One **bold word|** more'],
  // Equal formats that come to touch
  ['**a**{-- b --}**c**', '**a|c**', '**a** b |**c**'],
  ['*a*{++, ++}{>>AB<<}*c*', '*a*, |*c*', '*a|c*'],
  ['`a`{--b--}`c` **d**', '`a|c` **d**', '`a`b|`c` **d**'],
  ['**a**{--b--}*c*', '**a**|*c*', '**a**b|*c*'],
  ['***a***{--b--}***c***', '***a|c***', '***a***b|***c***'],
  ['**a**{~~ b ~>**c**~~}**d**', '**ac|d**', '**a** b |**d**'],
  ['**a**{++**b**++}{>>AB<<} c', '**ab**| c', '**a**| c'],
  ['a\\*{--x--}*b', 'a\\*|*b', 'a\\*x|*b'],
  ['a*{-- x --}*b', 'a*|*b', 'a* x |*b'],
  ['## {--0.6--}{>>AB<<}.3', '## |.3', '## 0.6|.3'],
])('%s', (text, accepted, rejected) => {
  expect(decideFirst(text, 'accept')).toBe(accepted)
  expect(decideFirst(text, 'reject')).toBe(rejected)
})

describe('all marks', () => {
  // The tokens must come from this very text, since the cuts are offsets into it.
  const decideAll = (text: string, decision: 'accept' | 'reject', scope: 'all' | 'changes' | 'comments') =>
    resolveAllCritics(text, decision, scope, tokenizer(text))

  // The literal types that "as const" keeps are needed for the decision and scope parameters. A
  // rejected addition takes the marks inside it along, while an accepted one still has its inner
  // marks decided.
  test.each([
    ['The {++big++}{>>AB<<} dog {--very--}{>>XY<<} slowly ran.', 'accept', 'all', 'The big dog slowly ran.'],
    ['{++a++}{>>AB: no<<} {==b==}{>>CD<<} {>>c<<}', 'accept', 'changes', 'a {==b==}{>>CD<<} {>>c<<}'],
    ['{++a++}{>>AB: no<<} {==b==}{>>CD<<} {>>c<<}', 'accept', 'comments', '{++a++}{>>AB: no<<} b'],
    // Marks inside others.
    ['x {++a {--b--} c++} y', 'accept', 'all', 'x a c y'],
    ['x {++a {--b --}++}y', 'accept', 'all', 'x a y'],
    ['x {++a {--b--} c++} y', 'reject', 'all', 'x y'],
    ['{==a {++b++}==}{>>AB<<}', 'reject', 'changes', '{==a ==}{>>AB<<}'],
    ['a **{--b--}{>>AB<<}{--c--}{>>XY<<}** d', 'accept', 'all', 'a d'],
    ['a [{--b--}{>>AB<<}](c)', 'reject', 'all', 'a [b](c)'],
    ['{~~old~>a {++b++}~~}', 'accept', 'all', 'a b'],
    ['{--`a`--}{>>AB<<}{~~ (`b`~>`b`~~}{>>AB<<})', 'accept', 'all', '`b`)'],
    ['**{++a++}** `{++b++}`', 'accept', 'all', '**a** `{++b++}`'],
  ] as const)('%s, %s %s', (text, decision, scope, result) => {
    expect(decideAll(text, decision, scope)).toBe(result)
  })
})

test.each([
  ['held [court] that', 'held {==court==}{>>AB: |<<} that'],
  ['held[ court ]that', 'held {==court==}{>>AB: |<<} that'],
  ['held[  ]that', 'held  {>>AB: |<<}that'],
  ['{++b[]ig++}{>>AB<<} dog', '{++big++}{>>AB<<}{>>AB: |<<} dog'],
  ['{++big++}[]{>>AB<<} dog', '{++big++}{>>AB<<}{>>AB: |<<} dog'],
  ['a [b {++c++} d] e', 'a b {++c++}{>>AB: |<<} d e'],
  // A mark is text in code, and breaks an address.
  ['a `co[de]` b', 'a {==`code`==}{>>AB: |<<} b'],
  ['a `co[]de` b', 'a `code`{>>AB: |<<} b'],
  // It takes in the whole of a format that it would tear.
  ['a ~~b [c~~ d] e', 'a {==~~b c~~ d==}{>>AB: |<<} e'],
  ['a [b **c] *d*** e', 'a {==b **c *d***==}{>>AB: |<<} e'],
  // What has been commented on comes back with all its blanks.
  ['https://a.bc/d[] e', 'https://a.bc/d{>>AB: |<<} e'],
  ['Bonjour []!', 'Bonjour{>>AB: |<<} !'],
  ['C:\\[temp] x', 'C:{==\\temp==}{>>AB: |<<} x'],
  ['C:\\[]temp', 'C:{>>AB: |<<}\\temp'],
  ['**b[ol]d** [a](http://xy)', '**b{==ol==}{>>AB: |<<}d** [a](http://xy)'],
])('a comment on %s', (marked, result) => {
  const start = marked.indexOf('[')
  // The opening bracket is removed too, which moves the end back by one: in "held [court] that"
  // the brackets are at 5 and 11, and the selection is 5 to 10.
  const end = marked.indexOf(']') - 1
  // Replacing a string touches its first occurrence only, so the brackets of a link further on
  // survive.
  const text = marked.replace('[', '').replace(']', '')
  const { text: commented, caret } = insertCriticComment(text, start, end, 'AB', tokenizer(text))
  expect(`${commented.slice(0, caret)}|${commented.slice(caret)}`).toBe(result)
})

test('words struck over the edge of a format leave it around the others', () => {
  const text = 'at {--dawn, --}{>>AB<<}**{--nobody--}{>>AB<<} but he** saw'
  // The opening "**" stands between the two cuts and keeps them apart. The inner one takes the
  // blank before "but", as bold cannot begin with a blank.
  expect(resolveAllCritics(text, 'accept', 'all', tokenizer(text))).toBe('at **but he** saw')
})
