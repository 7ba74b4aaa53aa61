/*
 * Copies or cuts a selection and pastes the same data into the same editor, at another place or
 * back where it came from. `copy` gives the data that `paste` hands over, and the signs in the
 * texts mark the selection before and the caret after. Moved blocks have to keep their kind, their
 * boxes and their sub-items, while parts of a line go along as words. Pasted back at once or after
 * further typing, a cut must restore the document exactly, and the undo steps of both must stay
 * apart.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/** What is selected, the letter before or behind which it is pasted, and the document then. */
test.each([
  ['a‸\n\nb‸\n\nc', 'c‸', 'a\n\nc\n\nb‸'],
  ['‸a\n\n‸b\n\nc', '‸c', 'b\n\na\n\n‸c'],
  ['> ‸a\n>\n> b‸\n>\n> c\n>\n> d', 'c‸', '> \n>\n> ca\n>\n> b‸\n>\n> d'],
  ['- x\n- a‸b\n- c‸d\n- e', 'e‸', '- x\n- ad\n- eb\n- c‸'],
  ['- [ ] ‸a\n- [ ] b‸\n- [x] c', 'c‸', '- [x] c\n- [ ] a\n- [ ] b‸'],
  ['a‸b\n\n- c\n\n‸---\n\nd', 'd‸', 'a\n\n---\n\ndb\n\n- c‸'],
  // Whole items stay items, each with its own box and its own sub-items.
  ['- a\n  - b\n- ‸c\n- ‸d', '‸a', '- c‸\n- a\n  - b\n- d'],
  ['- [ ] a\n- [x] ‸c\n- [ ] ‸d', '‸a', '- [x] c‸\n- [ ] a\n- [ ] d'],
  ['- a\n- b\n\n# x\n\n1. ‸c\n2. d‸\n3. e', 'a‸', '- a\n- c\n- d‸\n- b\n\n# x\n\n1. e'],
  ['1. a\n2. b\n\n# x\n\n- [x] ‸c\n- [ ] d‸\n- e', 'a‸', '1. a\n- [x] c\n- [ ] d‸\n2. b\n\n# x\n\n- e'],
  ['- [x] ab\n  - c\n\n# x\n\n- [ ] ‸d\n- [ ] ‸e', 'a‸b', '- [x] a\n- [ ] d‸\n- [x] b\n  - c\n\n# x\n\n- [ ] e'],
])('%j is moved to %s', async (text, place, expected) => {
  const editor = mount(text, { caret: '‸' })
  const { vorna } = editor
  // In the first row the selection runs from behind `a` to behind `b`, so the break between the
  // paragraphs is cut too. That is why `b` comes out behind `c` as a paragraph of its own.
  const cut = copy(editor, 'cut')
  // The place is looked up after the cut, when the offsets are final. The loop does not stop at a
  // hit, so the last text that holds the letters gets the caret. For `a‸b` it finds `ab` and adds
  // 1, the index of the sign.
  for (let content = vorna.editor.scrollPage?.firstContentInDescendant(); content; ) {
    const start = content.text.indexOf(place.replace('‸', ''))
    if (start >= 0) content.setCursor(start + place.indexOf('‸'), start + place.indexOf('‸'), true)
    content = content.nextContentInContext()
  }
  // Read between cut and paste, so the single undo below has to take back the paste and nothing of
  // the cut.
  const before = editor.markdown
  await paste(editor, cut)
  expect(editor.marked()).toBe(expected)
  vorna.undo()
  expect(editor.markdown).toBe(before)
})

test('items in the place of another one share a list with those below it', async () => {
  const editor = mount('- ‸a\n  - b\n- ‸c\n  - d', { caret: '‸' })
  const data = copy(editor)
  // Selects the `c`: columns count from the start of the Markdown line, and `- ` takes the first
  // two.
  editor.vorna.setCursorByOffset({ anchor: { line: 2, ch: 2 }, focus: { line: 2, ch: 3 } })
  await paste(editor, data)
  expect(editor.marked()).toBe('- a\n  - b\n- a\n  - b‸\n  - d')
  expect(editor.disagreement()).toBeNull()
})

test.each(['- b', '* b', '1. b', '# b', '> b', '[x] b'])('%s, copied out of a line, is text', async (words) => {
  const editor = mount(`a ‸${words}‸\n\n- c`, { caret: '‸' })
  const data = copy(editor)
  // The front of the item's text is where such signs would mean a block if they were read as
  // Markdown.
  editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(0, 0, true)
  await paste(editor, data)
  // The key shows that the words remain text after an edit as well.
  await editor.press('x')
  // The backslash goes before the first character that is no digit: `- b` becomes `\- b`, and `1.
  // b` becomes `1\. b`.
  expect(editor.marked()).toBe(`a ${words}\n\n- ${words.replace(/(?=[^\d])/, '\\')}x‸c`)
})

test.each([
  ['copy', 'a[^1]\n\n[^1]: b\n\nca[^1-2]\n\n[^1-2]: b'],
  ['cut', 'ca[^1]\n\n[^1]: b'],
] as const)('notes never share a name after a %s', async (kind, expected) => {
  const editor = mount('‸a[^1]\n\n[^1]: b‸\n\nc', { caret: '‸', footnote: true })
  // After a copy the name `1` is still taken and the pasted note gets `1-2`. After a cut it is
  // free, and the note keeps it.
  const data = copy(editor, kind)
  const content = editor.vorna.editor.scrollPage?.lastContentInDescendant()
  content?.setCursor(1, 1, true)
  await paste(editor, data)
  expect(editor.markdown.trim()).toBe(expected)
  expect(editor.disagreement()).toBeNull()
})

test('a list is as loose as the items that come into it', async () => {
  const editor = mount('- a|')
  // The first item holds two paragraphs and makes its list loose, while `a` and `d` come from
  // tight ones.
  await paste(editor, { html: '<ul><li><p>b</p><p>c</p></li><li>d</li></ul><ol><li>e</li></ol>' })
  expect(editor.disagreement()).toBeNull()
})

test('words of a note go into the text as words', async () => {
  const editor = mount('a[^1]\n\n[^1]: b ‸c\n\n    d‸\n\ne', { caret: '‸', footnote: true })
  const data = copy(editor)
  editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(1, 1, true)
  await paste(editor, data)
  // The selection lies within the note, so neither its mark nor its indent comes along: `c` joins
  // the `e`, and `d` is a paragraph.
  expect(editor.marked()).toBe('a[^1]\n\n[^1]: b c\n\n    d\n\nec\n\nd‸')
})

describe('back in its place, it is as it was', () => {
  test.each([
    '- a\n  - b‸c\n  - d\n- e‸f\n  - g\n1. h',
    '> a\n>\n> ## b‸\n\n```js\nc‸\n\nd\n```',
    '‸---\n\n‸<div>a</div>',
    'a‸b\n\n| c   | d‸   |\n| --- | --- |\n| e   | f   |',
    '#‸# a‸',
  ])('%j', async (text) => {
    const editor = mount(text, { caret: '‸' })
    const { markdown } = editor
    // `replace` takes out only the first sign. The second stays as the caret that is expected
    // behind the pasted text.
    const end = text.replace('‸', '').trimEnd()
    await paste(editor, copy(editor))
    expect(editor.marked()).toBe(end)
    // The cut gets an editor of its own, since the first one has already had a paste.
    const again = mount(text, { caret: '‸' })
    await paste(again, copy(again, 'cut'))
    expect(again.marked()).toBe(end)
    expect(again.disagreement()).toBeNull()
    again.vorna.undo()
    again.vorna.undo()
    expect(again.markdown).toBe(markdown)
    expect(again.disagreement()).toBeNull()
  })
})

test.each([
  'a ‸b\nc\n‸d',
  '- a:‸ b\n- ‸c',
  '- a‸b\n  - c\n- d‸\n  - e',
  'a‸b\n\n‸```js\nc\n```',
  '```js\na‸b\nc‸d\n```',
])('%j is as it was also if something was typed meanwhile', async (text) => {
  const editor = mount(text, { caret: '‸' })
  const { markdown } = editor
  const cut = copy(editor, 'cut')
  // The text is the same again afterwards, but two edits now lie between the cut and the paste.
  await editor.press('x')
  await editor.press('{Backspace}')
  await paste(editor, cut)
  expect(editor.markdown).toBe(markdown)
  expect(editor.disagreement()).toBeNull()
})

test('a cut of nothing leaves nothing to put back', async () => {
  const editor = mount('a|')
  await editor.press('b')
  // Nothing is selected, so the empty paste that follows must not bring back or take back
  // anything, least of all the typed `b`.
  copy(editor, 'cut')
  await paste(editor, { text: '' })
  expect(editor.marked()).toBe('ab|')
})

test('a cut that removes nothing puts nothing back, and takes back no earlier edit', async () => {
  const editor = mount('a‸\n\n---\n\nb', { caret: '‸' })
  await editor.press('x')
  // From behind the rule to the front of `b`: two blocks are touched, yet there is nothing between
  // the ends to remove. The `x` typed before must survive.
  editor.vorna.setCursorByOffset({ anchor: { line: 2, ch: 3 }, focus: { line: 4, ch: 0 } })
  await paste(editor, copy(editor, 'cut'))
  expect(editor.markdown).toBe('ax\n\n---\n\nb\n')
})

test('formatted words replace the same plain ones', async () => {
  const editor = mount('a |b| c')
  // The plain text equals what is selected, but the paste must still count, because the HTML makes
  // it bold.
  await paste(editor, { text: 'b', html: '<b>b</b>' })
  expect(editor.marked()).toBe('a **b**| c')
})
