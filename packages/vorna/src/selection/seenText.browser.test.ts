/*
 * Mounts an editor, presses word keys and compares the Markdown, in which a bar marks each end of
 * the selection. The cases pin down which source goes when the reader deletes what is seen, how
 * escaped backslashes are read, and what undo does to caret and selection.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { mount, pageOf, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

const DELETE = '{Control>}{Delete}{/Control}'
const BACKSPACE = '{Control>}{Backspace}{/Control}'

describe('a word key takes what is seen', () => {
  // In the formula row the caret stands inside the source, so the formula is not covered as one
  // thing and only "yz" goes.
  it.each([
    ['one two $x^2$| three', BACKSPACE, 'one two | three'],
    ['one $x^2$ | two', BACKSPACE, 'one | two'],
    ['one| $x^2$ two', DELETE, 'one| two'],
    ['one| <br/> two', DELETE, 'one|<br/> two'],
    ['a :smile:| b', BACKSPACE, 'a | b'],
    ['a b[^1]| c', BACKSPACE, 'a b| c'],
    ['a te**xt**| b', BACKSPACE, 'a | b'],
    ['a [b c](https://a.b/c)| d', BACKSPACE, 'a [b |](https://a.b/c) d'],
    ['a [b](https://a.b/cd|) e', BACKSPACE, 'a [b](https://a.b/|) e'],
    ['one\n   |two', BACKSPACE, 'one|two'],
    ['　全|角', BACKSPACE, '　|角'],
    ['全|　角', DELETE, '全|角'],
    ['a $x + yz|$ b', BACKSPACE, 'a $x + |$ b'],
  ])('%s with %s', async (before, key, after) => {
    // Without a note to point to, [^1] would be read as plain letters and not as one thing.
    const note = '\n\n[^1]: Note.'
    const editor = mount(before + note, { footnote: true })
    await editor.press(key)
    expect(editor.marked()).toBe(after + note)
    expect(editor.disagreement()).toBeNull()
  })
})

it.each([
  ['a [C:\\dir\\\\](u) b', 'a C:\\dir\\ b'],
  ['a [C:\\\\\\\\][u] b\n\n[u]: /x', 'a C:\\\\ b'],
  ['a **C:\\\\** b', 'a C:\\ b'],
])('an escaped backslash at the end of a link or a format is read as one: %s', (markdown, seen) => {
  const content = pageOf(mount(markdown)).firstContentInDescendant()!
  const pieces = content.seenBetween(0, content.text.length)
  expect(pieces.map(({ text }) => text).join('')).toBe(seen)
})

it('a word that comes back is not selected: the next letter stands where the caret was', async () => {
  const editor = mount('The **old**| ferry')
  await editor.press(BACKSPACE)
  editor.vorna.undo()
  // Were "old" still selected after the undo, this letter would replace it.
  await editor.press('x')
  expect(editor.marked()).toBe('The **old**x| ferry')
})

it('a selection that undo brings back goes on at the end that was moved', async () => {
  const editor = mount('one two| three')
  await editor.press('{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}x')
  editor.vorna.undo()
  // The focus comes back at 5 and moves to 4, which marks 4 to 7. Had it come back at 7, the
  // selection would shrink instead.
  await editor.press('{Shift>}{ArrowLeft}{/Shift}')
  expect(editor.marked()).toBe('one |two| three')
})
