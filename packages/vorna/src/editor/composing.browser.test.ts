/*
 * Drives the editor in a real browser through the DevTools protocol, with text that is composed or
 * inserted without key presses. Most tests mount a marked document, send input, and compare the
 * marked text or the Markdown with what is expected. One mark is the caret and two are the ends of
 * a selection; `^` or `¦` stands in where `|` already draws a table. Nearly all also expect
 * `disagreement()` to be null at the end.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { testKeys } from '../../test/support/cases'
import { mount, nextFrame, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/**
 * Leaves the composition open, with the caret at its end. Each call replaces what the one before
 * showed: `n` and then `ni` leave `ni`, not `nni`.
 */
const show = (text: string) =>
  cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })

const SYNTAX = '.vn-remove, .vn-output-remove, .vn-math-marker'

describe('while text is composed', () => {
  test('whoever saves the document gets what is shown, and the composition goes on', async () => {
    const editor = mount('a|b')
    await show('ni')
    editor.vorna.flush()
    expect(editor.vorna.getMarkdown()).toBe('anib\n')
    // Goes on with the open composition, so 你 takes the place of the `ni` that was already saved.
    await editor.compose(['ni', '你'])
    expect(editor.marked()).toBe('a你|b')
    expect(editor.disagreement()).toBeNull()
  })

  test('a save leaves the format that was begun for it', async () => {
    const editor = mount('a|b')
    editor.vorna.format('strong')
    await nextFrame()
    await show('ni')
    editor.vorna.settle()
    expect(editor.vorna.getMarkdown()).toBe('a**ni**b\n')
    await editor.compose(['ni', '你'])
    expect(editor.marked()).toBe('a**你|**b')
    expect(editor.disagreement()).toBeNull()
  })

  test('an empty cell holds nothing else, saved meanwhile or left', async () => {
    const editor = mount('|a|b|\n|-|-|\n|^|c|', { caret: '^' })
    await show('ni')
    expect(editor.markdown).toContain('| ni  | c   |')
    // Moves the caret to another cell while the composition is still open; `ni` must stay behind
    // in its own cell.
    editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(1, 1, true)
    await nextFrame()
    await editor.press('x')
    expect(editor.marked()).toContain('| ni  | cx^  |')
    expect(editor.disagreement()).toBeNull()
  })

  test.each(['one\n![p](a.png)|\ntwo', 'one\n![p](a.png)|', 'one\n|![p](a.png) two'])(
    'it stays beside the picture of %s',
    async (text) => {
      const editor = mount(text)
      await show('n')
      await show('ni')
      expect(editor.markdown).toBe(`${text.replace('|', 'ni')}\n`)
      await editor.compose(['你'])
      expect(editor.marked()).toBe(text.replace('|', '你|'))
      expect(editor.disagreement()).toBeNull()
    },
  )

  test('its end may come without a word', async () => {
    const editor = mount('a|b\n\nc')
    await show('ni')
    editor.vorna.editor.scrollPage?.lastContentInDescendant()?.setCursor(1, 1, true)
    await nextFrame()
    await editor.press('x')
    // Going back to the first paragraph shows that the abandoned `ni` became ordinary text: `y`
    // lands before `anib`.
    editor.vorna.editor.scrollPage?.firstContentInDescendant()?.setCursor(0, 0, true)
    await editor.press('y')
    expect(editor.marked()).toBe('y|anib\n\ncx')
    expect(editor.disagreement()).toBeNull()
  })

  test('what is composed takes the place of what is marked', async () => {
    // The selection starts inside the bold text and ends outside it, and what is composed takes
    // the format of its start.
    const editor = mount('a **b|c** d| e')
    await editor.compose(['n', '你'])
    expect(editor.marked()).toBe('a **b你|** e')
    expect(editor.disagreement()).toBeNull()
  })

  test.each(['one\n|[two](a.org)', 'one\n|<u>two</u>', '|a|b|\n|-|-|\n|one<br>^**two**|c|'])(
    'it stays in its line at the start of %s',
    async (text) => {
      const caret = text.includes('^') ? '^' : '|'
      const editor = mount(text, { caret })
      await editor.compose(['n', 'に', '日本'])
      // Seven characters after the caret are compared, just enough for `**two**`; the rest of a
      // table row may be padded differently.
      expect(editor.marked()).toContain(`日本${caret}${text.split(caret)[1]?.slice(0, 7)}`)
      expect(editor.markdown).toMatch(/one(?:\n|<br>)日本/)
      expect(editor.disagreement()).toBeNull()
    },
  )

  // A selection edge inside a link's hidden address doesn't split the link. Starting there, the
  // whole link stays and 你 follows it; ending there, the whole link goes.
  test.each([
    ['see `one`|, or `|two`', 'see `one`你|`two`'],
    ['see [one]|(a.org) or t|wo', 'see [one](a.org)你|wo'],
    ['see |it or [one](|a.org) now', 'see 你| now'],
  ])('over %s it takes what a letter would take', async (marked, expected) => {
    const editor = mount(marked)
    await editor.compose(['n', '你'])
    expect(editor.marked()).toBe(expected)
    expect(editor.disagreement()).toBeNull()
  })

  test.each(['# |one', '{++a++}| b', '{++|a++} b', '|{~~a~>b~~}', '**a**| b', 'a $x$| b', 'a <u>b</u>| c'])(
    'it is seen as text beside the syntax of %s',
    async (before) => {
      const editor = mount(before)
      const isInSyntax = () => Boolean(getSelection()?.anchorNode?.parentElement?.closest(SYNTAX))
      await show('n')
      await show('ni')
      // Checked while composing and again after the end, as the text could slip into the syntax at
      // either point.
      expect(isInSyntax()).toBe(false)
      await editor.compose([], '你好')
      expect(isInSyntax()).toBe(false)
      expect(editor.marked()).toBe(before.replace('|', '你好|'))
      expect(editor.disagreement()).toBeNull()
    },
  )

  test('undo leads back to where it began', async () => {
    const editor = mount('**bold|**')
    await editor.compose(['´', 'é'])
    expect(editor.marked()).toBe('**boldé|**')
    // A single undo takes back the whole composition, not just the step from ´ to é, and the `k`
    // typed next is still bold.
    editor.vorna.undo()
    expect(editor.marked()).toBe('**bold|**')
    await editor.press('k')
    expect(editor.marked()).toBe('**boldk|**')
  })
})

test('an emoji from a picker is seen as text beside syntax', async () => {
  const editor = mount('{++a++}| b')
  await editor.compose([], '👍')
  expect(getSelection()?.anchorNode?.parentElement?.closest(SYNTAX)).toBeNull()
  expect(editor.marked()).toBe('{++a++}👍| b')
})

test.each([
  ['a|b', 'ax\ny|b'],
  ['```\na|b\n```', '```\nax\ny|b\n```'],
  ['a|b\n\nc|d', 'ax\ny|d'],
])('lines that come without keys into %j', async (before, after) => {
  const editor = mount(before)
  await cdp().send('Input.insertText', { text: 'x\ny' })
  await nextFrame()
  await nextFrame()
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
})

test.each([
  ['a|', 'x.\n', 'ax.\nk|'],
  ['a|', '\n', 'a\nk|'],
  ['- a|\n- b', '\n', '- a\n  k|\n- b'],
  ['| a |\n| - |\n| b¦ |', 'x\n', '| a        |\n| -------- |\n| bx<br/>k¦ |'],
  ['```\na|\n```', '\n', '```\na\nk|\n```'],
])('what follows a line that was dictated into %j stands on the next one', async (before, text, after) => {
  const editor = mount(before, { caret: before.includes('¦') ? '¦' : '|' })
  // Read from the editor rather than taken from `before`, as the editor may write the same
  // document differently.
  const original = editor.markdown
  await cdp().send('Input.insertText', { text })
  await nextFrame()
  await nextFrame()
  await editor.press('k')
  expect(editor.marked()).toBe(after)
  expect(editor.disagreement()).toBeNull()
  // One undo for the typed `k` and one for the inserted text, line break included.
  editor.vorna.undo()
  editor.vorna.undo()
  expect(editor.markdown).toBe(original)
})

// Backspace removes a rule above, but a math block stays and only receives the caret at its end.
describe('a paragraph that joins what is above', () => {
  testKeys([
    ['a\n\n---\n\n|below', '{Backspace}', 'a\n\n|below'],
    ['$$\nx\n$$\n\n|below', '{Backspace}', '$$\nx|\n$$\n\nbelow'],
  ])
})

// The paragraph moves down and gains a word in front, so neither its index nor the old offset
// would find the place between `wo` and `rds`.
test('a caret stays with its words when the document is read again', () => {
  const editor = mount('one\n\ntwo wo|rds\n\nthree')
  editor.vorna.replaceContent('zero\n\none\n\nand two words\n\nthree')
  expect(editor.marked()).toBe('zero\n\none\n\nand two wo|rds\n\nthree')
})
