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
  ['a |b|', '{Backspace}{Enter}c', 'a {--b--}{>>AB<<}\n\n{++c|++}{>>AB<<}'],
  ['## |\n\na', 'bc', '## {++bc|++}{>>AB<<}\n\na'],
  // By words, past what has been struck
  ['one two three|', '{Control>}{Backspace}{Backspace}{/Control}', 'one |{--two three--}{>>AB<<}'],
  ['one `two` |three', '{Control>}{Backspace}{/Control}x', 'one {++x|++}{>>AB<<}{--`two` --}{>>AB<<}three'],
  ['a {~~b~>new|~~}{>>AB<<} c', '{Control>}{Backspace}{/Control}', 'a {~~b~>|~~}{>>AB<<} c'],
  [
    "a {~~`'b'`~>`'|'`~~}{>>AB<<} c",
    '{Control>}{Backspace}{/Control}{Control>}{Backspace}{/Control}',
    "|{--a --}{>>AB<<}{~~`'b'`~>`'`~~}{>>AB<<} c",
  ],
  [
    'a {~~[b](c.d/e)~>[b](c.d/e|f)~~}{>>AB<<}',
    '{Control>}{Backspace}{Backspace}{/Control}',
    'a {~~[b](c.d/e)~>[b](c.d|f)~~}{>>AB<<}',
  ],
  ['a `b.c|d`', '{Control>}{Backspace}{Backspace}{Backspace}{/Control}x', 'a {~~`b.cd`~>`x|d`~~}{>>AB<<}'],
  [
    'a `b` **c|d**',
    '{Control>}{Backspace}{Backspace}{/Control}x',
    'a {++x|++}{>>AB<<}{--`b` --}{>>AB<<}**{--c--}{>>AB<<}d**',
  ],
  ['|{--a --}{>>AB<<}**{--b--}{>>AB<<}c**', 'x', '{++x|++}{>>AB<<}{--a --}{>>AB<<}**{--b--}{>>AB<<}c**'],
  ['a `b.|`', '{Control>}{Backspace}{Backspace}{/Control}x', 'a {~~`b.`~>x|~~}{>>AB<<}'],
  ['**a b|** c', '{Control>}{Backspace}{/Control}x', '**a{-- b--}{>>AB<<}**{++ x|++}{>>AB<<} c'],
  // A link that is found by its words still leads there.
  ['[a |b]\n\n[a b]: /c', 'x ', '{~~[a b]~>[a x |b][a b]~~}{>>AB<<}\n\n[a b]: /c'],
  ['[a |b|]\n\n[a b]: /c', 'x', '{~~[a b]~>[a x|][a b]~~}{>>AB<<}\n\n[a b]: /c'],
  ['**a [b|c]** d\n\n[bc]: /e', '{Control>}{Delete}{/Control}x', '**a {~~[bc]~>[bx|][bc]~~}{>>AB<<}** d\n\n[bc]: /e'],
  // A blank ends bold words, and the next letter goes on in them.
  ['**one|** b', ' x ', '**one{++ x++}{>>AB<<}** {++| ++}{>>AB<<}b'],
  // The blank before the last bold word does not stay in them, until the next word comes.
  ['**a bc|** d', '{Backspace}{Backspace}', '**a{-- bc--}{>>AB<<}**{++ |++}{>>AB<<} d'],
  ['**a bc|** d', '{Backspace}{Backspace}{Backspace}', '**a{-- bc--}{>>AB<<}|** d'],
  ['**a bc|** d', '{Backspace}{Backspace}x', '**a {~~bc~>x|~~}{>>AB<<}** d'],
  // One stretch of typing is one mark.
  ['a **|b c|** d', 'x y z', 'a **{~~b c~>x y z|~~}{>>AB<<}** d'],
  ['a **b|** c', '{Backspace}x', 'a {++**x|**++}{>>AB<<}{--**b**--}{>>AB<<} c'],
  // Over words that are partly struck, and over nothing but a hidden marker
  ['a |{--b--}{>>AB<<}c| d', 'x', 'a {--b--}{>>AB<<}{~~c~>x|~~}{>>AB<<} d'],
  ['a `b|`| c', 'x', 'a {~~`b`~>`bx|`~~}{>>AB<<} c'],
  // Signs that a brace would make emphasis
  ['a _b_|c| d', 'x', 'a {~~_b_c~>*b*x|~~}{>>AB<<} d'],
  // In words that somebody has commented on
  ['a {==b |c| d==}{>>XY: why<<}', 'x', 'a {==b {~~c~>x|~~}{>>AB<<} d==}{>>XY: why<<}'],
  // What is written next stands where it would without the marks.
  ['a |b [c| d](e.f)', '{Delete}x', 'a {--b --}{>>AB<<}{++x|++}{>>AB<<}[{--c--}{>>AB<<} d](e.f)'],
])('%s, typing %s', async (before, keys, after) => {
  const { editor, refusals } = suggesting(before)
  await editor.press(keys)
  expect(editor.marked()).toBe(after)
  expect(refusals).toEqual([])
  expect(editor.disagreement()).toBeNull()
})

test.each([
  ['a {++b|c++}{>>XY<<}', 'x', 'locked-mark'],
  ['## a|\n\nb', '{Home}{ArrowLeft}x', 'structure'],
  ['a|b', '{Enter}', 'split-paragraph'],
  ['[a]: http://b.c/d|e', 'x', 'structure'],
  ['## {--a--}{>>AB<<}|b', '{Backspace}', 'join-paragraph'],
  ['a{++b|++}{>>AB<<}\n\nc', '{Delete}', 'join-paragraph'],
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

test('what is composed over several texts is refused, and not shown either', async () => {
  const { editor, refusals } = suggesting('ab|c\n\nd|ef')
  await editor.compose(['に', 'にほ', '日本'])
  expect(editor.marked()).toBe('ab|c\n\nd|ef')
  expect(refusals).toEqual(['cross-paragraph'])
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
