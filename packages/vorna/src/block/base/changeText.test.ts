/*
 * Pins down, case by case, the exact source that changeText leaves and the exact source of what is
 * taken out. In the tables a bar marks each end of the range, and in a result it marks the place
 * where the text was joined. Reviews marks, escapes, anchors and bracketed addresses have rows of
 * their own, because a cut through their syntax must not leave half of it behind.
 */
import { expect, test } from 'vitest'
import { tagsInNode } from '../../../test/support/tagsInNode'
import { tokenizer } from '../../inlineRenderer/tokenizer'
import { changeText, copyOf } from './changeText'
import { piecesOf } from './textPieces'
import { writePieces } from './writePieces'

tagsInNode()

const read = (text: string) => tokenizer(text)

/** The text with what is marked in it; what is taken; what is left, with the place where it was. */
test.each([
  ['some **bol|d words** he|re', '**d words** he', 'some **bol|**re'],
  ['a **b |c** d *e| f* g', '**c** d *e*', 'a **b** | *f* g'],
  ['one **two**| x |**three** four', ' x ', 'one **two|three** four'],
  ['**a *b| c* d|** e', ' ***c* d**', '**a *b|*** e'],
  ['a [li|nk](b) c|', '[nk](b) c', 'a [li|](b)'],
  ['a `co|de` b|', '`de` b', 'a `co|`'],
  ['a `|co|de` b', '`co`', 'a `|de` b'],
  ['a |_bc|d_', '_bc_', 'a |_d_'],
  ['a|b _c|d_', 'b _c_', 'a|*d*'],
  ['a \\|* b|', '\\* b', 'a |'],
  ['**|a|** b', '**a**', '| b'],
  ['<u>a</u>| |<u>b</u>', ' ', '<u>a|b</u>'],
  ['<a href="x">a</a>| |<a href="y">b</a>', ' ', '<a href="x">a</a>|<a href="y">b</a>'],
  ['*a*| x |**b**', ' x ', '*a*|**b**'],
  ['https://a.b/c| x |[d](e)', ' x ', 'https://a.b/c| [d](e)'],
  ['***a***| x |*b*', ' x ', '***a***|*b*'],
  ['**a**| x |*b*', ' x ', '**a**|*b*'],
  ['**a *b*| x** |*c*', ' **x** ', '**a *b*|***c*'],
  ['***a***| x |b', ' x ', '***a***|b'],
  ['x|y **a,| b** c', 'y **a,**', 'x| **b** c'],
  // Nobody sees the braces and who has signed them
  ['a {--b|--}{>>AB<<}| c', '', 'a {--b|--}{>>AB<<} c'],
  ['a |*{--|b--}{>>AB<<}*', '', 'a |*{--b--}{>>AB<<}*'],
  ['a {~~b~>c~~}{>>AB: |x|<<}', 'x', 'a {~~b~>c~~}{>>AB: |<<}'],
  ['a {~~b|c~>d~~} e|', '{--c--}{++d++} e', 'a {--b|--}'],
  ['a| b {~~c~>d|e~~}', ' b {--c--}{++d++}', 'a|{++e++}'],
  ['a {~~b|c~>d|e~~}', '{--c--}{++d++}', 'a {--b|--}{++e++}'],
  ['a {++bcd|e f++}{>>AB: x<<} g| h', '{++e f++}{>>AB: x<<} g', 'a {++bcd|++}{>>AB: x<<} h'],
  ['a {++b|c|d++}{>>AB<<}', '{++c++}{>>AB<<}', 'a {++b|d++}{>>AB<<}'],
  ['a {++b|cd|++}{>>AB<<}', '{++cd++}{>>AB<<}', 'a {++b|++}{>>AB<<}'],
  ['a {~~b|c~>de~~}{>>AB<<}| f', '{--c--}{>>AB<<}{++de++}{>>AB<<}', 'a {--b|--}{>>AB<<} f'],
])('%j', (marked, taken, left) => {
  // The bars are no part of the text, so a row needs exactly two of them and cannot test a literal
  // one.
  const [before = '', inside = '', after = ''] = marked.split('|')
  const text = before + inside + after
  const range = { start: before.length, end: before.length + inside.length }
  // The taken part is written on its own, apart from the change below, and a format cut by the
  // range is closed at both ends: "bol|d words** he|" gives "**d words** he".
  expect(writePieces(piecesOf({ text, read }, range), read)).toBe(taken)
  // With no pieces to insert, this is a plain deletion.
  const joined = changeText({ text, read }, range)
  expect(`${joined.text.slice(0, joined.start)}|${joined.text.slice(joined.start)}`).toBe(left)
})

test.each([
  ['a {--b|--}{>>CD<<}| c', ''],
  ['a {==b|c==}{>>CD: w|hy<<} d', '{==c==}{>>CD<<}'],
  ['a {==bc==}{>>CD: w|hy<<} d| e', ' d'],
  ['a {==bc==}{>>CD: |why|<<} d', 'why'],
  ['a |**|b** c', '**'],
])('a copy of %j holds no half of a review mark', (marked, copy) => {
  const [before = '', inside = '', after = ''] = marked.split('|')
  const range = { start: before.length, end: before.length + inside.length }
  // Unlike the taken parts above, a copy drops formats that hold both of its ends, so "why" comes
  // out of its note bare. A range that ends inside a note stops before it, and one that begins
  // there starts behind it. Two stars alone show nothing and are copied as they stand.
  expect(copyOf({ text: before + inside + after, read }, range)).toBe(copy)
})

test('what is left of an address keeps neither of its brackets', () => {
  const text = 'see <https://a.bc/d> there'
  // The address takes up 4 to 20, and the range reaches over its opening bracket. Both brackets go
  // first, which moves the range from 2–13 to 2–12 in the bare text.
  expect(changeText({ text, read }, { start: 2, end: 13 }).text).toBe('sea.bc/d there')
  // Here the end lies behind both brackets and moves by two, the start by one: 17–24 becomes
  // 16–22.
  expect(changeText({ text, read }, { start: 17, end: 24 }).text).toBe('see https://a.bcre')
  expect(changeText({ text, read }, { start: 5, end: 10 }).text).toBe('see ://a.bc/d there')
  // All between the brackets is taken but neither bracket, and still no empty pair stays.
  expect(changeText({ text, read }, { start: 5, end: 19 }).text).toBe('see  there')
})

test('a word that comes between one like it and a picture goes on with the first', () => {
  const text = 'an *it*![](a.png)'
  // Offset 7 is both the end of the emphasis and the start of the picture. The new word brings
  // emphasis of its own, which must join that of "it" instead of standing beside it as a second
  // pair of stars.
  const place = { start: 7, end: 7 }
  expect(changeText({ text, read }, place, piecesOf({ text: '*em*', read })).text).toBe('an *item*![](a.png)')
})
