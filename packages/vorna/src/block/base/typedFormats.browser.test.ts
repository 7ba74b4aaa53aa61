/*
 * Drives a mounted editor in a real page with format commands and key presses, then compares the
 * Markdown it holds. Marks in the text given to mount set the caret or the selection, and the
 * marked text read back shows where the caret ended up. The cases follow formats that a command
 * begins with nothing in them: how typing fills them, the command ends them and leaving them empty
 * removes them. Most cases also step through the history, since markers that vanish must not cost
 * a step.
 */
import { afterEach, expect, test } from 'vitest'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

/** "<strong>" stands for the command. */
test.each([
  ['a <strong>b<strong> c', 'a **b** c|'],
  ['a <strong>b <strong>c', 'a **b** c|'],
  ['a<strong> b<strong>c', 'a **b**c|'],
  ['a <strong><strong>c', 'a c|'],
  ['a <strong>{Backspace}c', 'a c|'],
  ['a <u>{Backspace}c', 'a c|'],
  ['a <em>{Shift>}{Enter}{/Shift}c', 'a \nc|'],
  ['a <strong>bd{Backspace}<strong>c', 'a **b**c|'],
  ['a <strong><em>b<em>c<strong>d', 'a ***b*c**d|'],
  ['a <strong><em>b<strong>c', 'a ***b***c|'],
  ['a <em><strong>b<strong> c<em> d', 'a ***b** c* d|'],
  ['ab<strong><del>c<del> d<strong> e', 'ab<strong>~~c~~ d</strong> e|'],
  ['a <strong><em> b<strong>c', 'a  ***b***c|'],
  ['a <u>b {Enter}c', 'a <u>b</u> \n\nc|'],
  ['- a <inline_code>b <inline_code>c', '- a `b` c|'],
  ['a <strong>b <em>c<em> d<strong>e', 'a **b *c* d**e|'],
  // Stars among the words are none of the markers, unless these are typed as well.
  ['<strong>5 * 3 = 15<strong> a', '**5 * 3 = 15** a|'],
  ['<strong>2*3<strong> a', '**2\\*3** a|'],
  ['<strong>a* b<strong> c', '**a\\* b** c|'],
  ['<em>2*{Backspace}3<em> a', '*23* a|'],
  ['<strong>a *b* c<strong> d', '**a *b* c** d|'],
  ['<strong>a** b', '**a** b|'],
  // Beside a letter, stars do not hold signs.
  ['file<strong>(s)<strong> x', 'file<strong>(s)</strong> x|'],
  ['a<strong><em>!<em>b<strong>c', 'a<strong><em>!</em>b</strong>c|'],
  // The caret has been elsewhere: the format goes, and empty ones go by themselves.
  ['a <strong>b{ArrowLeft}{ArrowRight}<strong>c', 'a bc|'],
  ['ab<del><em>{ArrowLeft}c', 'abc|'],
  ['a{Enter}<del>{ArrowUp}b', 'ab|\n\n'],
])('%s is typed as %s', async (keys, expected) => {
  const editor = mount('|')
  for (const part of keys.split(/(<\w+>)/).filter(Boolean)) {
    // The capturing group keeps the commands among the parts, and the filter drops the empty
    // strings between neighbors: "a <strong><strong>c" gives "a ", "<strong>", "<strong>", "c".
    if (part.startsWith('<')) editor.vorna.format(part.slice(1, -1))
    else await editor.press(part)
  }
  expect(editor.marked()).toBe(expected)
  expect(editor.disagreement()).toBeNull()
  // No row has as many as twenty keys and commands, so undoing beyond the first step has to leave
  // the empty text alone.
  for (let count = 0; count < 20; count++) editor.vorna.undo()
  expect(editor.markdown.trim()).toBe('')
})

test.each<[string, (editor: TestEditor) => void | Promise<void>]>([
  ['Backspace', (editor) => editor.press('{Backspace}')],
  ['an arrow', (editor) => editor.press('{ArrowLeft}')],
  ['a dialog', ({ vorna }) => vorna.blur()],
  [
    'a command',
    ({ vorna: { editor } }) =>
      editor.history.asOneStep(() => {
        const last = editor.scrollPage?.lastContentInDescendant()
        last?.setCursor(0, 0, true)
        // The paragraph holds "d" already, so this command moves the caret but changes no words.
        if (last) last.text = 'd'
      }),
  ],
])('formats that %s leaves empty are nothing to undo', async (_name, leave) => {
  const editor = mount('a|\n\nd')
  await editor.press('bc')
  for (const type of ['strong', 'em']) {
    editor.vorna.format(type)
    await nextFrame()
    await nextFrame()
  }
  await leave(editor)
  expect(editor.markdown).toBe('abc\n\nd\n')
  // One undo must take back "bc". Had the empty formats left a step of their own, "abc" would
  // still stand here.
  editor.vorna.undo()
  expect(editor.markdown).toBe('a\n\nd\n')
  expect(editor.disagreement()).toBeNull()
})

test.each([
  ['a command for bold', 'a|', ['<strong>', 'b c'], '{ArrowLeft}', 'a**b c**'],
  ['a step down from the last line', 'a|', ['b'], '{ArrowDown}', 'ab'],
  ['a step up from the first one', '```\na|\n```', ['b'], '{ArrowUp}', '```\nab\n```'],
])('what was undone is still there after %s', async (_name, before, typed, move, after) => {
  const editor = mount(before)
  for (const part of typed) {
    if (part.startsWith('<')) editor.vorna.format(part.slice(1, -1))
    else await editor.press(part)
    await nextFrame()
  }
  editor.vorna.undo()
  await editor.press(move)
  // Only one step was undone, so the redos after the first must do nothing.
  for (let count = 0; count < 3; count++) editor.vorna.redo()
  expect(editor.markdown.trim()).toBe(after)
  expect(editor.disagreement()).toBeNull()
})

test('a saved text has no markers for words that did not come, and whoever saves amid words writes on', async () => {
  const editor = mount('ab|cd')
  editor.vorna.format('del')
  await editor.press('{Control>}{Home}{/Control}')
  editor.vorna.format('em')
  editor.vorna.settle()
  expect(editor.marked()).toBe('|abcd')
  await editor.press('{ArrowRight}{ArrowRight}')
  editor.vorna.format('strong')
  await editor.press('x')
  // The caret is behind the "x" within the markers, so the format must stay open. Otherwise the
  // next command would begin another one, and "y" would be bold too.
  editor.vorna.settle()
  editor.vorna.format('strong')
  await editor.press('y')
  expect(editor.marked()).toBe('ab**x**y|cd')
})

test('after a dialog one writes on where an empty format was', async () => {
  const editor = mount('ab|cdefgh')
  editor.vorna.format('strong')
  await nextFrame()
  editor.vorna.blur()
  editor.vorna.focus()
  // The markers are gone by now, but the caret must be back between "b" and "c", so "x" lands
  // there as plain text.
  await editor.press('x')
  expect(editor.marked()).toBe('abx|cdefgh')
})

test.each([
  ['a **‸b‸** c', 'a ‸ c'],
  ['a ~~**`‸b‸`**~~ c', 'a ‸ c'],
  ['a **‸b‸ c**', 'a ‸ **c**'],
  ['a *‸b* c‸', 'a ‸'],
])('what is selected in %j is deleted or cut with what made it look so', async (text, expected) => {
  for (const keys of ['{Backspace}', '{Delete}', '{Control>}x{/Control}']) {
    // Each key gets its own editor, so that the single undo below meets just that one deletion.
    const editor = mount(text, { caret: '‸' })
    const { markdown } = editor
    await editor.press(keys)
    expect(editor.marked()).toBe(expected)
    editor.vorna.undo()
    expect(editor.markdown).toBe(markdown)
    expect(editor.disagreement()).toBeNull()
  }
})
