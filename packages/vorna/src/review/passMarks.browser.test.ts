/*
 * Presses real keys in a mounted editor to check that the caret and deletions pass the hidden
 * braces and author tags of review marks, and that the caret stays visible beside them.
 */
import { afterEach, expect, it } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

// Each row is the text before, the keys and the text after; one bar is the caret, two enclose a
// selection. In the third row the first ArrowLeft passes the tag and the closing braces at once,
// to stand behind "new", and the second passes the "w". Backspace from behind a tag takes the last
// letter of the mark instead of a brace, and when no letter is left, mark and tag go too.
it.each([
  ['a|{++new++}{>>AB<<} b', '{ArrowRight}', 'a{++n|ew++}{>>AB<<} b'],
  ['a{++ne|w++}{>>AB<<} b', '{ArrowRight}{ArrowRight}', 'a{++new++}{>>AB<<}| b'],
  ['a{++new++}{>>AB<<}| b', '{ArrowLeft}{ArrowLeft}', 'a{++ne|w++}{>>AB<<} b'],
  ['a{++|new++} b', '{ArrowLeft}', '|a{++new++} b'],
  ['a{~~ol|d~>new~~}', '{ArrowRight}{ArrowRight}', 'a{~~old~>n|ew~~}'],
  ['a{++ne|w++}\n\nb', '{ArrowRight}{ArrowRight}', 'a{++new++}\n\n|b'],
  ['{==a|==}{>>AB: why<<} b', '{ArrowRight}', '{==a==}{>>|AB: why<<} b'],
  ['{==a==}{>>AB: why|<<} b', '{ArrowRight}', '{==a==}{>>AB: why<<} |b'],
  ['a|{++new++}{>>AB<<}', '{Shift>}{ArrowRight}{/Shift}', 'a|{++n|ew++}{>>AB<<}'],

  ['a{++new++}{>>AB<<}|', '{Backspace}', 'a{++ne|++}{>>AB<<}'],
  ['a|{++new++}{>>AB<<}', '{Delete}', 'a{++|ew++}{>>AB<<}'],
  ['a{++new|++}{>>AB<<} b', '{Delete}', 'a{++new++}{>>AB<<}|b'],
  ['a{==b|==}{>>AB: why<<} c', '{Delete}', 'a{==b==}{>>AB: why<<}|c'],
  ['{==a==}{>>AB: why<<}|', '{Backspace}', '{==a==}{>>AB: wh|<<}'],
  ['{==a==}{>>AB: |<<}', '{Backspace}', '{==a==}{>>AB:|<<}'],
  ['a{++x++}{>>AB<<}|', '{Backspace}', 'a|'],
  ['a{++x|++}{>>AB<<} b', '{Backspace}', 'a| b'],
  ['a{++e\u0301|++}{>>AB<<} b', '{Backspace}', 'a{++e|++}{>>AB<<} b'],
  ['a{++|new|++}{>>AB<<} b', '{Delete}', 'a| b'],
  ['a {++new++}{>>AB<<}|', '{Control>}{Backspace}{/Control}', 'a |'],
  ['a\n\n{++|new++}{>>AB<<}', '{Backspace}', 'a|{++new++}{>>AB<<}'],
])('%s %s', async (before, keys, after) => {
  const editor = mount(before)
  await editor.press(keys)
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
})

it('the caret is seen at the ends of a text that is all marks, and the braces take no room', async () => {
  const editor = mount('|{--old--}{>>AB<<}{++new++}{>>AB<<}')
  // A caret for which the browser gives no rectangle has an undefined height, which fails the
  // comparison as well.
  const caretHeight = () => document.getSelection()?.getRangeAt(0).getClientRects()[0]?.height
  expect(caretHeight()).toBeGreaterThan(10)
  await editor.press('{End}')
  expect(caretHeight()).toBeGreaterThan(10)
  // The braces stay in the DOM, so their width is measured; a tenth of a pixel leaves room for
  // rounding.
  const widths = [...document.querySelectorAll('[data-braces]')].map((braces) => braces.getBoundingClientRect().width)
  expect(Math.max(...widths)).toBeLessThan(0.1)
})
