/*
 * Types and clicks in short texts drawn in runs, and checks that the caret passes hidden syntax
 * one mark at a time and lands behind it at a line's end.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { mount, setRunLength, unmountAll } from '../../test/support/editor'
import { mouse } from '../../test/support/mouse'

// With one piece to a run, even texts of a few pieces are cut into several.
beforeEach(() => setRunLength({ tokens: 1 }))
afterEach(unmountAll)

it.each([
  ['**a** [b](c)\nd|', '{ArrowUp}{End}x', '**a** [b](c)x|\nd'],
  ['**a** b\nc|', '{ArrowUp}{Home}x', 'x|**a** b\nc'],
  ['a $b$\nc|', '{ArrowUp}{End}{Backspace}x', 'a $bx|\nc'],
  ['a| `b` :smile:', '{End}{ArrowLeft}x', 'a `b` :smilex|:'],
])('in a text drawn in runs, too, keys lead over hidden syntax: %s %s', async (text, keys, expected) => {
  const editor = mount(text)
  await editor.press(keys)
  expect(editor.marked()).toBe(expected)
  expect(editor.disagreement()).toBeNull()
})

it('a click behind a line puts the caret behind the syntax that ends it', async () => {
  const editor = mount('a|\nb **c**\nd')
  const { right = 0, bottom = 0 } = editor.vorna.domNode.querySelector('strong')?.getBoundingClientRect() ?? {}
  // The point lies on the blank right of the bold word, yet within its line.
  await mouse('press', { x: right + 100, y: bottom - 5 })
  await mouse('release', { x: right + 100, y: bottom - 5 })
  await editor.press('x')
  expect(editor.marked()).toBe('a\nb **c**x|\nd')
})
