/*
 * Checks the pure part of suggest mode on bare strings, with no editor mounted. The helper turns a
 * text with bars into an edit region, hands it to `suggestEdit` as reviewer AB, and writes the
 * outcome back in the same notation, so a row reads as before, key, after. A refused edit yields
 * its reason in place of a text. The last test covers `editRegion`, which finds such a region by
 * comparing two texts.
 */
import { expect, test } from 'vitest'
import { editRegion, suggestEdit } from './suggest'

/** Edits by AB: the text with the caret or the selection as "|", what is typed ("" deletes), and the result. */
function suggest(marked: string, typed: string, direction: 'forward' | 'backward' = 'backward'): string {
  // One bar leaves `after` undefined and means a caret; two bars enclose a selection. Every bar is
  // taken out of the text, so no row can hold a literal one, as a table would need.
  const [before = '', inside = '', after] = marked.split('|')
  const text = marked.replaceAll('|', '')
  let from = before.length
  let to = after === undefined ? from : from + inside.length
  // A deleting key takes one UTF-16 unit of the marked text, even if that is part of a mark. In
  // "ab{--c--}{>>AB<<}|" it is the last brace, and `suggestEdit` has to work out that "b" is
  // meant.
  if (from === to && typed === '') direction === 'backward' ? from-- : to++
  // `by` stays unset, so a single selected letter is handled as if a key had taken it.
  const region = { at: from, removed: text.slice(from, to), inserted: typed }
  const result = suggestEdit(text, region, { initials: 'AB', direction })
  return result.blocked ? result.reason : `${result.text.slice(0, result.caret)}|${result.text.slice(result.caret)}`
}

/**
 * To AB this addition is somebody else's. The rows put their bars in with `replace`, which changes
 * the first match only.
 */
const BY_XY = 'a {++bc++}{>>XY<<} d'

test.each([
  // Plain text
  ['held| that', ' f', 'held{++ f|++}{>>AB<<} that'],
  ['a |that| b', '', 'a |{--that--}{>>AB<<} b'],
  ['https://a.bc/d|', ' e', 'https://a.bc/d{++ e|++}{>>AB<<}'],
  ['a |that| b', 'this', 'a {~~that~>this|~~}{>>AB<<} b'],
  // Over the edge of a format, which the other words keep
  ['a |b **c| d** e', '', 'a |{--b--}{>>AB<<} **{--c --}{>>AB<<}d** e'],
  ['a |b **c d|** e', '', 'a |{--b **c d**--}{>>AB<<} e'],
  ['a **b |c** d| e', 'x', 'a **b {~~c~>x|~~}{>>AB<<}**{-- d--}{>>AB<<} e'],
  ['a |b [c| d](e.f)', '', 'a |{--b --}{>>AB<<}[{--c--}{>>AB<<} d](e.f)'],
  // As without suggesting, a key beside a marker takes of that
  ['a **bc**| d', '', 'a {~~**bc**~>**bc*|~~}{>>AB<<} d'],
  ['a **bc**|{-- --}{>>AB<<}d', '', 'a {~~**bc** ~>**bc*|~~}{>>AB<<}d'],
  ['a **{--b--}{>>AB<<}| c** d', '', 'a {~~**b c**~>*|c**~~}{>>AB<<} d'],
  // No mark stands in code or a formula: all of it is replaced
  ['run| `build it` now', '', 'ru|{--n--}{>>AB<<} `build it` now'],
  ['run `build |it|` now', '', 'run {~~`build it`~>`build |`~~}{>>AB<<} now'],
  ['run| `build| it` now', '', 'run{~~ `build it`~>|` it`~~}{>>AB<<} now'],
  ['run `build |it` |{--now--}{>>AB<<}', '', 'run {~~`build it` ~>`build |`~~}{>>AB<<}{--now--}{>>AB<<}'],
  ['is ~~a |word| b~~', 'x', 'is ~~a {--word--}{>>AB<<}{++x|++}{>>AB<<} b~~'],
  // One's own marks
  ['a{++b|++}{>>AB<<}', 'c', 'a{++bc|++}{>>AB<<}'],
  ['a{++b++}|{>>AB<<}', 'c', 'a{++bc|++}{>>AB<<}'],
  ['a{++b++}{>>AB<<}|', 'c', 'a{++bc|++}{>>AB<<}'],
  ['a|{++b++}{>>AB<<}', 'c', 'a{++c|b++}{>>AB<<}'],
  ['a{++|b|++}{>>AB<<}', '', 'a|'],
  ['a{++b++}{>>AB<<}|', '', 'a|'],
  ['ab{--c--}{>>AB<<}|', '', 'a|{--bc--}{>>AB<<}'],
  ['a|b{--c--}{>>AB<<}', '', '|{--a--}{>>AB<<}b{--c--}{>>AB<<}'],
  ['😀{--c--}{>>AB<<}|', '', '|{--😀c--}{>>AB<<}'],
  ['{==a==}{>>AB: no|te<<}', 'x', '{==a==}{>>AB: nox|te<<}'],
  // What is struck already stays so, and words can be written beside it
  ['a {--b|c--}{>>AB<<} d', '', 'a {--|bc--}{>>AB<<} d'],
  ['a {--|bc--}{>>AB<<} d', 'x', 'a {++x|++}{>>AB<<}{--bc--}{>>AB<<} d'],
  ['a {--bc|--}{>>AB<<} d', 'x', 'a {--bc--}{>>AB<<}{++x|++}{>>AB<<} d'],
  ['a {~~bc|~>d~~}{>>AB<<}', 'x', 'a {~~bc~>x|d~~}{>>AB<<}'],
  // Somebody else's
  [BY_XY.replace('bc', 'bc|'), 'x', 'a {++bc++}{>>XY<<}{++x|++}{>>AB<<} d'],
  ['a {==|b==}{>>XY: no<<}', 'x', 'a {++x|++}{>>AB<<}{==b==}{>>XY: no<<}'],
  ['a {==b==}{>>XY: no|<<}', 'x', 'locked-mark'],
  [BY_XY.replace('b', 'b|'), 'x', 'locked-mark'],
  [BY_XY.replace('a ', '|a ').replace('b', 'b|'), 'x', 'crosses-mark'],
  [BY_XY.replace('<<}', '<<}|'), '', `${BY_XY.slice(0, 2)}|${BY_XY.slice(2)}`],
  [BY_XY.replace('++}', '++}|'), 'x', 'a {++bc++}{>>XY<<}{++x|++}{>>AB<<} d'],
  ['|{++a++} {--b--}|', '', 'crosses-mark'],
])('%s and «%s»', (marked, typed, expected) => expect(suggest(marked, typed)).toBe(expected))

test('deleting forwards', () => {
  expect(suggest('a|bc', '', 'forward')).toBe('a{--b--}{>>AB<<}|c')
  // The key takes the "{" here; the letter meant is "c", which joins the "b" already struck in one
  // mark.
  expect(suggest('a|{--b--}{>>AB<<}c', '', 'forward')).toBe('a{--bc--}{>>AB<<}|')
  // One's own added letter simply goes, with nothing struck for it.
  expect(suggest('a|{++bc++}{>>AB<<}d', '', 'forward')).toBe('a{++|c++}{>>AB<<}d')
})

test('deleting out of what one has just added takes what is beyond it', () => {
  expect(suggest('a{++bc|++}{>>AB<<}de', '', 'forward')).toBe('a{++bc++}{>>AB<<}{--d--}{>>AB<<}|e')
  expect(suggest('ab{++|cd++}{>>AB<<}', '')).toBe('a|{--b--}{>>AB<<}{++cd++}{>>AB<<}')
  // The accepted text "ab" has no letter after the caret, so only the next paragraph could be
  // taken.
  expect(suggest('a{++b|++}{>>AB<<}', '', 'forward')).toBe('join-paragraph')
})

test('the caret tells where one of several equal characters was typed', () => {
  // What follows the caret counts as unchanged: with the caret at 2 that is one "a", which leaves
  // "a" against "aa" and an insertion at 1.
  expect(editRegion('aa', 'aaa', 2)).toEqual({ at: 1, removed: '', inserted: 'a' })
  expect(editRegion('aa', 'aaa', 3)).toEqual({ at: 2, removed: '', inserted: 'a' })
  // Both emoji begin with the same UTF-16 half, so comparing unit by unit would place the change
  // at 2, inside the pair. The region has to start at 1 and hold whole characters.
  expect(editRegion('a😀b', 'a😁b', 3)).toEqual({ at: 1, removed: '😀', inserted: '😁' })
})
