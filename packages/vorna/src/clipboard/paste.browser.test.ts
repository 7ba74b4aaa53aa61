/*
 * Pastes text at a marked caret or selection and compares the Markdown and the new caret with what
 * is expected, grouped by the kind of block that receives it. Most groups are tables of cases for
 * `testPastes`, which also undoes and redoes each paste and looks for disagreement after every
 * step. The other tests need a preparation of their own, such as copying from the same document or
 * beginning a format first. Together the cases fix where pasted blocks merge with the text around
 * the caret and where they stand apart.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/** The Markdown before, with the caret or the selection; what is pasted; the Markdown after. */
type PasteCase = [before: string, pasted: string, after: string]

/**
 * Makes one test of each case. The caret sign is not `|`, because tables are among the texts.
 */
function testPastes(cases: PasteCase[]) {
  test.each(cases)('%j + %j', async (before, text, after) => {
    const editor = mount(before, { caret: '‸' })
    // Taken from the editor and not from `before`, which still holds the caret sign and may be
    // spelled otherwise than the editor writes it.
    const original = editor.markdown
    await paste(editor, { text })
    expect(editor.marked()).toBe(after)
    expect(editor.disagreement()).toBeNull()
    // The whole paste is one step, however many blocks it made.
    editor.vorna.undo()
    expect(editor.markdown).toBe(original)
    expect(editor.disagreement()).toBeNull()
    editor.vorna.redo()
    // Compared without the carets, since redo is only held to the text.
    expect(editor.marked().replaceAll('‸', '')).toBe(after.replaceAll('‸', ''))
    expect(editor.disagreement()).toBeNull()
  })
}

// The first pasted paragraph joins the text before the caret, and the last block takes the text
// behind it if it can hold any: `- y` becomes `- yb`. A rule, a table or a formula cannot, so `b`
// becomes a paragraph after it. Numbers that do not count on, such as 5, 12 and 24, are kept as
// text with escaped dots.
describe('into a paragraph', () => {
  testPastes([
    ['a‸b', 'x', 'ax‸b'],
    ['a‸b‸c', 'x\ny', 'ax\ny‸c'],
    ['a‸b', 'x\r\ny\rz', 'ax\ny\nz‸b'],
    ['a‸b', 'x\n\ny', 'ax\n\ny‸b'],
    ['a‸b', '# x', 'ax‸b'],
    ['‸', '# x', '# x‸'],
    ['a‸b', 'x\n===', 'ax‸b'],
    ['a‸b', '- x\n- y', 'a\n\n- x\n- y‸b'],
    ['a\n‸b', '- x\n- y', 'a\n\n- x\n- y\n\n‸b'],
    ['a‸b', '```js\nx\n```', 'a\n\n```js\nx‸b\n```'],
    ['‸b', '```js\nx\n```', '```js\nx\n```\n\n‸b'],
    ['a‸b', '| x |\n| - |\n| y |', 'a\n\n| x   |\n| --- |\n| y   |\n\n‸b'],
    ['a‸b', '---', 'a\n\n---\n\n‸b'],
    ['a‸b', '$$\nx\n$$', 'a\n\n$$\nx\n$$\n\n‸b'],
    ['a‸b\nc', '# x\n\n## y', 'ax\n\n## y\n\n‸b\nc'],
    ['a‸b', '   ', 'a   ‸b'],
    ['a‸b', '\n\t\n', 'a‸b'],
    ['[t](‸)', '[a](http://b.c/d)', '[t](http://b.c/d‸)'],
    ['a‸b\n\nc\n\nd‸e', 'x', 'ax‸e'],
    ['‸', '    - x\n      - y\n    - z\n', '- x\n  - y\n- z‸'],
    ['‸', '5. x\n12. y\n24. z', '5\\. x\n12\\. y\n24\\. z‸'],
    ['‸', '2. x\n   1. y\n3. z', '2. x\n   1. y\n3. z‸'],
    ['‸', '1. x\n1. y\n1. z', '1. x\n1. y\n1. z‸'],
    ['‸a', '---\nx: y\n---', '---\nx: y\n---\n\n‸a'],
    ['a\n\n‸b', '---\nx: y\n---', 'a\n\n---\n\nx: y‸b\n---'],
    ['> a‸', 'x\n\ny', '> ax\n>\n> y‸'],
    // What stands whole behind the items is none of them.
    ['- a\n\n‸b', '- x\n- y', '- a\n- x\n- y\n\n‸b'],
    ['‸b\n\n- c', 'w\n\n- x\n- y', 'w\n\n- x\n- y\n\n‸b\n\n- c'],
  ])
})

// A format cannot reach over two blocks, so `**ab**` is closed before the paste and opened again
// behind it. Inside a formula the dollar signs around the pasted one are dropped, and code takes
// the signs of other formats as plain characters.
describe('into a format, a formula or an address', () => {
  testPastes([
    ['**a‸b**', 'x\n\ny', '**a**x\n\ny‸**b**'],
    ['**a‸b**', 'x\n\n**y**', '**a**x\n\n**y‸b**'],
    ['$a‸b$', '$x$', '$ax‸b$'],
    ['$a‸b$', '$$x$$', '$ax‸b$'],
    ['$$\na‸b\n$$', '$x$', '$$\nax‸b\n$$'],
    ['$$\na‸b\n$$', '$$\nx\n$$', '$$\nax‸b\n$$'],
    ['`a‸b`', '`x` *y*', '`ax *y*‸b`'],
    // Begun, and still empty.
    ['a `‸` b', '**x** y', 'a `**x** y‸` b'],
    ['a **‸** b', '**x** *y*', 'a **x *y*‸** b'],
    ['[a](b‸c) d', 'x\n\ny', '[a](bc)x\n\ny‸ d'],
    ['[a‸b](c)', '[x](y) **z**', '[ax **z**‸b](c)'],
  ])
})

test.each([
  ['a ‸**b** [c](d)‸ `e`', { line: 0, ch: 17 }, 'a **b** [c](d) `eb c‸`'],
  ['a ‸$b$‸ $c$', { line: 0, ch: 8 }, 'a $b$ $cb‸$'],
  ['a ‸$b$‸\n\n$$\nc\n$$', { line: 3, ch: 1 }, 'a $b$\n\n$$\ncb‸\n$$'],
])('code and formulas take the words of what was copied, and none of its syntax: %j', async (before, place, after) => {
  const editor = mount(before, { caret: '‸' })
  const copied = copy(editor)
  // The column counts characters of the Markdown without the selection signs. In the first case 17
  // is behind the `e` and still before the closing backtick.
  editor.vorna.setCursorByOffset({ anchor: place, focus: place })
  await paste(editor, copied)
  expect(editor.marked()).toBe(after)
})

test.each([
  ['a ‸b', 'x', 'a **x‸**b'],
  ['a ‸b', 'x\n\ny', 'a x\n\ny‸b'],
  ['‸', '- x\n- y', '- x\n- y‸'],
  ['# ‸b', '- x\n- y', '- x\n- y‸\n\n# b'],
])('bold that was just begun in %j takes words, and leaves nothing around blocks: %j', async (before, text, after) => {
  const editor = mount(before, { caret: '‸' })
  // Nothing is selected, so this only begins a bold text at the caret. One word fills it; with two
  // paragraphs or a list no empty `**` may be left over.
  editor.vorna.format('strong')
  await paste(editor, { text })
  expect(editor.marked()).toBe(after)
})

// A heading with `#` has one line, so a second pasted line becomes a paragraph, while one that is
// underlined can hold both. With the caret at its front, a list goes before it and the heading
// stays whole.
describe('into a heading', () => {
  testPastes([
    ['# a‸b', 'x', '# ax‸b'],
    ['# a‸b', 'x\ny', '# ax\n\ny‸b'],
    ['a‸b\n---', 'x\ny', 'ax\ny‸b\n---'],
    ['# a‸b', 'x\n\n- y', '# ax\n\n- y‸b'],
    ['# ‸a', '- x\n- y', '- x\n- y‸\n\n# a'],
    ['# ‸a', '# x', '# x‸a'],
  ])
})

// Items with the same marker join the list. Those with another one, as `*` or `1)`, form a list
// inside the item when it has text. A number continues the list only if it is the next one: `2. x`
// fits after `1. a`, but `12. x` becomes text.
describe('into a list', () => {
  testPastes([
    ['- a‸b', '- x\n- y', '- ax\n- y‸b'],
    ['- a‸b', '- x', '- ax‸b'],
    ['- a‸b\n  - c', '- x\n  - y\n- z', '- ax\n  - c\n  - y\n- z‸b'],
    ['- a‸b', '* x\n* y', '- a\n  * x\n  * y‸b'],
    ['1. a‸b', '1) x', '1. a\n   1) x‸b'],
    ['- a‸b\n- c', '- x\n\n- y', '- ax\n\n- y‸b\n\n- c'],
    ['- [ ] a‸b', '- [x] x\n- [ ] y', '- [ ] a\n- [x] x\n- [ ] y‸b'],
    ['- a‸b', '- x\n- y\n\nz', '- ax\n- y\n\nz‸b'],
    ['- ‸', '> x', '- > x‸'],
    // Dates keep their numbers.
    ['5. a\n6. ‸', '12. x', '5. a\n\n12\\. x‸'],
    ['5. a\n6. ‸', '1. x', '5. a\n\n1\\. x‸'],
    ['1. a\n2. ‸', '2. x', '1. a\n2. x‸'],
    ['- ‸a\n  - b', '- x\n- y', '- x\n- y‸\n- a\n  - b'],
    ['- a‸\n  - b', '* x', '- a\n  - b\n- x‸'],
    ['1. a\n2. ‸', '- [x] x', '1. a\n- [x] x‸'],
    ['- a‸b', 'x\n\ny', '- ax\n\n  y‸b'],
  ])
})

// Code takes the text as it is. A cell turns line breaks into `<br/>` and drops the outer spaces
// of several lines, yet keeps those of a single one.
describe('as characters', () => {
  testPastes([
    ['```js\na‸b\n```', 'x\n\n- y', '```js\nax\n\n- y‸b\n```'],
    // Whoever has just made the block means its code.
    ['```‸\n\n```', 'x = 1\ny = 2\n', '```\nx = 1\ny = 2\n‸\n```'],
    ['```‸\n\n```', 'js', '```js‸\n\n```'],
    ['| a‸   |\n| --- |', 'x\\|y', '| ax\\|y‸ |\n| ----- |'],
    ['| a‸   |\n| --- |', ' x\ny ', '| ax<br/>y‸ |\n| -------- |'],
    ['| a‸b  |\n| --- |', ' x ', '| a x ‸b |\n| ----- |'],
  ])
})

describe('cells into a table', () => {
  // The caret is in the last cell, so two by two pasted cells need one more column and one more
  // row, and `x` replaces the `d`. Rows of unequal length are no table: their text goes into the
  // cell behind the `d`.
  const before = '| a   | b   |\n| --- | --- |\n| c   | d‸   |'
  const after = '| a   | b   |     |\n| --- | --- | --- |\n| c   | x   | y   |\n|     | 1   | 2‸   |'
  testPastes([
    [before, '| x | y |\n| - | - |\n| 1 | 2 |\n', after],
    [before, 'x\ty\n1\t2\n', after],
    [before, 'x\ty\n1', '| a   | b          |\n| --- | ---------- |\n| c   | dx\ty<br/>1‸ |'],
  ])
})
