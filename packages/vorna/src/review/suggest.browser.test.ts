import { afterEach, expect, test } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

function suggesting(text: string) {
  const editor = mount(text)
  const refusals: string[] = []
  editor.vorna.on('suggest-blocked', (reason) => refusals.push(reason))
  editor.vorna.setSuggestMode('ab')
  return { editor, refusals }
}

test.each([
  [
    'The court held| that notice was defective.',
    ' firmly',
    'The court held{++ firmly|++}{>>AB<<} that notice was defective.',
  ],
  ['The court held |that| notice', '{Backspace}', 'The court held |{--that--}{>>AB<<} notice'],
  ['notice was |defective|.', 'damaged', 'notice was {~~defective~>damaged|~~}{>>AB<<}.'],
  // Pairs are not completed while suggesting.
  ['a | b', '(', 'a{~~ ~> (|~~}{>>AB<<} b'],
  ['ab|', '{Backspace}{Backspace}', '|{--ab--}{>>AB<<}'],
  ['a|', ' b{Enter}c', 'a{++ b++}{>>AB<<}\n\n{++c|++}{>>AB<<}'],
  // No mark could tell that it has become a formula of its own.
  ['$$a+b$$|', '{Enter}c', '$$a+b$$\n\n{++c|++}{>>AB<<}'],
  ['a **b|**', '{Enter}c', 'a **b**\n\n{++c|++}{>>AB<<}'],
  ['a |b|', 'c{Enter}d', 'a {~~b~>c~~}{>>AB<<}\n\n{++d|++}{>>AB<<}'],
  ['## |\n\na', 'bc', '## {++bc|++}{>>AB<<}\n\na'],
])('%s, typing %s', async (before, keys, after) => {
  const { editor, refusals } = suggesting(before)
  await editor.press(keys)
  expect(editor.marked()).toBe(after)
  expect(refusals).toEqual([])
  expect(editor.disagreement()).toBeNull()
})

test.each([
  ['a {++b|c++}{>>XY<<}', 'x', 'locked-mark'],
  ['## a|\n\nb', '{Home}{Home}{ArrowRight}x', 'structure'],
  ['a|b', '{Enter}', 'split-paragraph'],
  ['```\na|\n```', 'x', 'not-text'],
  ['a|b\n\nc|d', 'x', 'cross-paragraph'],
])('%j refuses %s', async (before, keys, reason) => {
  const { editor, refusals } = suggesting(before)
  const { markdown } = editor
  await editor.press(keys)
  expect(refusals).toEqual([reason])
  expect(editor.markdown).toBe(markdown)
  expect(editor.disagreement()).toBeNull()
})

test('a corrected word is one step of its own', () => {
  const { editor } = suggesting('a wrnog| word')
  const content = editor.vorna.editor.activeContentBlock
  expect(content?.suggestReplace(2, 7, 'wrong')).toBe(true)
  expect(editor.marked()).toBe('a {~~wrnog~>wrong|~~}{>>AB<<} word')
  editor.vorna.undo()
  expect(editor.markdown).toBe('a wrnog word\n')
})

test.each(['```js\nco|de\n```', '$$\nx|y\n$$', '---\na: |b\n---\n\nc'])(
  'what is composed into %j is refused, and not shown either',
  async (before) => {
    const { editor, refusals } = suggesting(before)
    await editor.compose(['に', '日'])
    expect(new Set(refusals)).toEqual(new Set(['not-text']))
    expect(editor.disagreement()).toBeNull()
    expect(editor.marked()).toBe(before)
  },
)
