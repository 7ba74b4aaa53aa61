/*
 * Real key presses drive a mounted editor, and the Markdown that results is compared together with
 * its caret. A row gives the source, the keys and the expected source; `|` marks the caret, two of
 * them a selection, and `^` takes over where tables need the pipe for themselves. In the keys `[[`
 * types a single bracket, and `{Shift>}` holds the key until `{/Shift}`. Cases that need more than
 * keys and source mount an editor themselves.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { testKeys } from '../../../test/support/cases'
import { mount, unmountAll } from '../../../test/support/editor'
import { getCursorCoords } from '../../selection/dom'

// No editor may outlive its test, since some tests look at the focus and the layout of the whole
// page.
afterEach(unmountAll)

describe('paragraphs', () => {
  // Enter starts a new paragraph or list item, Shift+Enter only a new line. Backspace directly
  // after Enter must restore the source exactly, even between two lines of one paragraph. Where
  // blocks are joined, only the first line moves: `# a` takes `b` from `b\nc`, and `c` stays a
  // paragraph. Delete pulls up a paragraph or the first item of a list, whose nested items move
  // out one level, but leaves a heading alone.
  testKeys([
    ['a|b', '{Enter}', 'a\n\n|b'],
    ['a|', '{Enter}', 'a\n\n|'],
    ['a|bc|d', '{Enter}', 'a\n\n|d'],
    ['a|b', '{Shift>}{Enter}{/Shift}', 'a\n|b'],
    ['a **b|c** d *e| f*', '{Shift>}{Enter}{/Shift}', 'a **b**\n| *f*'],
    ['a **b|** c', '{Shift>}{Enter}{/Shift}', 'a **b**\n| c'],
    // The line that waits for words is no empty one between the items.
    ['- a|\n- b', '{Shift>}{Enter}{/Shift}', '- a|\n- b'],
    // For every reader the address of a link ends with its line.
    ['[l]: /a|b\n\n[l]', '{Shift>}{Enter}{/Shift}', '[l]: /a\n\n|b\n\n[l]'],
    ['[l]: /a|b\n\n[l]', '{Enter}', '[l]: /a\n\n|b\n\n[l]'],
    ['a|b', '{Tab}', 'a    |b'],
    ['```\n|a\n```', '{Tab}{Tab}{Tab}{Tab}', `\`\`\`\n${' '.repeat(16)}|a\n\`\`\``],
    ['**|a** b', '{Tab}', '**|a** b'],
    ['a\n\n|b', '{Backspace}', 'a|b'],
    ['|a', '{Backspace}', '|a'],
    ['# a\n\n|b', '{Backspace}', '# a|b'],
    ['# a\n\n|b\nc', '{Backspace}', '# a|b\n\nc'],
    ['---\n\n|b', '{Backspace}', '|b'],
    ['a\n\n---|', '{Enter}{Backspace}', 'a\n\n---|'],
    ['$$a$$|\nb', '{Enter}c', '$$\na\n$$\n\nc|\nb'],
    ['$$a$$\nb|', '{Enter}c', '$$a$$\nb\n\nc|'],
    ['a\n|b', '{Enter}', 'a\n\n|b'],
    // A line put in between two of a poem leaves both as they are.
    ['one|\ntwo\nthree', '{Enter}new', 'one\n\nnew|\ntwo\nthree'],
    ['one|\ntwo\nthree', '{Shift>}{Enter}{/Shift}new', 'one\nnew|\ntwo\nthree'],
    ['one|  \ntwo', '{Shift>}{Enter}{/Shift}new', 'one  \nnew|  \ntwo'],
    ['one|\ntwo', '{Enter}{Backspace}', 'one|\ntwo'],
    ['one\n|two', '{Enter}{Backspace}', 'one\n|two'],
    ['one\n|two', '{Enter}{Enter}{Backspace}{Backspace}', 'one\n|two'],
    ['one\\\n|two', '{Enter}', 'one\n\n|two'],
    ['- a\n- |b\n- c', '{Enter}{Backspace}', '- a\n- |b\n- c'],
    // A quotation mark that was there already is text.
    ['"I was born.|"', '{Enter}x', '"I was born.\n\nx|"'],
    ['- one|\n  two', '{Enter}new', '- one\n- new|\n  two'],
    ['a|', '{Shift>}{Enter}{Enter}{/Shift}', 'a\n\n|'],
    ['```js\na\n```\n\n|b', '{Backspace}', '```js\na|b\n```'],
    ['a|\n\nb', '{Delete}', 'a|b'],
    ['a|\n\n# b', '{Delete}', 'a|\n\n# b'],
    ['a|\n\n- b\n  - c\n\nd', '{Delete}', 'a|b\n\n- c\n\nd'],
    ['- a|\n- b\n\n  c\n- d', '{Delete}', '- a|b\n\n  c\n\n- d'],
    ['> a|\n\nb\n\nc', '{Delete}', '> a|b\n\nc'],
    ['- a|\n\nb\n\n- c', '{Delete}', '- a|b\n- c'],
    // A format ends with the paragraph, its markers included.
    ['|', '{Tab}a', 'a|'],
    ['***a|***', '{Enter}', '***a***\n\n|'],
    ['- a [b|](c) d', '{Enter}', '- a [b](c)\n- |d'],
    ['a **|b** c', '{Enter}', 'a \n\n|**b** c'],
  ])
})

/** An image is a picture, which has no place for a caret inside it. */
describe('images', () => {
  // Typing `![` before a `b](c.png)` that is already there completes the image, so the caret has
  // to leave it: the next `x` lands behind the closing parenthesis. Between two adjacent images
  // there must still be a place for text.
  testKeys([
    ['|', 'a ![[b](c.png) d', 'a ![b](c.png) d|'],
    ['|the (a) b', '![[b](c.png)', '![b](c.png)|the (a) b'],
    ['a |b](c.png) d', '![[x', 'a ![b](c.png)x| d'],
    ['![a](b.png)|![c](d.png)', 'x', '![a](b.png)x|![c](d.png)'],
    ['a\n|![b](c.png)', 'x', 'a\nx|![b](c.png)'],
    ['|![a](b.png)', '{Enter}x', '\n\nx|![a](b.png)'],
  ])

  test('what is typed after a new one stands behind it', async () => {
    const editor = mount('a | c')
    // The empty `alt` comes out as `b`, the file's name without its extension.
    editor.vorna.insertImage({ src: 'b.png', alt: '' })
    await editor.press('x')
    expect(editor.marked()).toBe('a ![b](b.png)x| c')
    // With nothing selected this writes `![]()`, and the `y` must land behind it rather than
    // between its brackets.
    editor.vorna.format('image')
    await editor.press('y')
    expect(editor.marked()).toBe('a ![b](b.png)x![]()y| c')
  })
})

/** For every other reader it ends there. */
describe('what is written behind the end of HTML is text once the caret has left', () => {
  // Backspace turns `<!--` into `<!-`, which opens no comment any more. In the second row the
  // empty line ends the HTML that `<p>` began, so `c` becomes a paragraph and `</p>` stands apart.
  // Control+End takes the caret out, which is when the blocks are read anew.
  testKeys([
    ['<!--|a -->\n\nb', '{Backspace}{Control>}{End}{/Control}', '<!-a -->\n\nb|'],
    ['<p>\na|\n</p>\n\nb', '{Enter}{Enter}c{Control>}{End}{/Control}', '<p>\na\n\nc\n\n</p>\n\nb|'],
  ])
})

describe('quotes', () => {
  // Enter in an empty paragraph leaves the quote, and in the middle of one it splits the quote in
  // two. Backspace frees only the first paragraph from the quote; a later one joins the paragraph
  // before it.
  testKeys([
    ['> a|b', '{Enter}', '> a\n>\n> |b'],
    ['> a|', '{Enter}{Enter}', '> a\n\n|'],
    ['> |', '{Enter}', '|'],
    ['> a|\n>\n> b', '{Enter}{Enter}', '> a\n\n|\n\n> b'],
    ['> |a', '{Backspace}', '|a'],
    ['> |a\n>\n> b', '{Backspace}', '|a\n\n> b'],
    ['> a\n>\n> |b', '{Backspace}', '> a|b'],
  ])
})

describe('headings', () => {
  // At the start of a heading Enter puts an empty paragraph above and the heading keeps its kind.
  // An underlined heading may span lines, so Shift+Enter inside it breaks the line while Enter
  // ends the heading: `b` then stands below the `---`.
  testKeys([
    ['## a|b', '{Enter}', '## a\n\n|b'],
    ['## |ab', '{Enter}', '\n\n## |ab'],
    ['a|', '{Enter}#{Enter}After', 'a\n\n# \n\nAfter|'],
    ['### |ab', '{Home}{Backspace}', '|ab'],
    ['# |', '{Backspace}{Backspace}', '|'],
    ['a|b\n---', '{Enter}', 'a\n---\n\n|b'],
    ['a|b\n---', '{Shift>}{Enter}{/Shift}', 'a\n|b\n---'],
    ['|ab\n---', '{Enter}', '\n\n|ab\n---'],
    ['|ab\n---', '{Shift>}{Enter}{/Shift}', '\n\n|ab\n---'],
    ['|ab\n---', '{Backspace}', '|ab'],
  ])
})

describe('notes', () => {
  // A second paragraph of a note is indented by four blanks; Enter in an empty one leaves the
  // note.
  testKeys(
    [
      ['[^1]: a|', '{Enter}b{Enter}{Enter}c', '[^1]: a\n\n    b\n\nc|'],
      ['a|', '{Enter}[[^1]: b', 'a\n\n[^1]: b|'],
    ],
    { footnote: true },
  )
})

test.each(['# a|', 'a|\n---', '---|'])('Tab does not lead out of "%s"', async (marked) => {
  const editor = mount(marked)
  // The button follows the editor in the page, so it is what the browser would focus next if Tab
  // were not held back.
  const button = document.createElement('button')
  document.body.append(button)
  await editor.press('{Tab}')
  expect(document.activeElement).not.toBe(button)
  button.remove()
})

test('the caret before a heading has a place in the source', async () => {
  const editor = mount('a\n\n## b|')
  await editor.press('{Home}')
  expect(editor.vorna.getCursorOffset()?.anchor.line).toBe(2)
})

describe('breaks', () => {
  // Enter within the dashes does not split them but goes on below; only at their very start does
  // the new paragraph come above.
  testKeys([
    ['-|--', '{Enter}', '---\n\n|'],
    ['a\n\n|---', '{Enter}', 'a\n\n\n\n|---'],
    ['a\n\n|---', '{Backspace}', 'a\n\n|'],
  ])
})

describe('openers', () => {
  // What stands behind the caret becomes the content of the new block, as `let a = 1` does, yet a
  // caret inside the language, as in `j|s`, does not cut it. A line with further backticks behind
  // the fence, such as the one with `b`, is inline code and opens nothing.
  testKeys([
    ['|', '```js{Enter}', '```js\n|\n```'],
    ['|', '``` js{Enter}', '```js\n|\n```'],
    ['|', '```mermaid{Enter}', '```mermaid\n|\n```'],
    ['- |', '```js{Enter}', '- ```js\n  |\n  ```'],
    ['a|', '{Shift>}{Enter}{/Shift}```js{Enter}', 'a\n\n```js\n|\n```'],
    ['|', '$$$$ x{Enter}', '$$\nx\n|\n$$'],
    ['$$ {#eq-a}|', '{Enter}x', '$$\nx|\n$$ {#eq-a}'],
    ['|', '$$x^2$${Enter}y', '$$\nx^2\n$$\n\ny|'],
    ['|let a = 1', '```js{Enter}', '```js\n|let a = 1\n```'],
    ['|', '```jss{ArrowLeft}{Backspace}{Enter}', '```js\n|\n```'],
    ['|x + y', '$${Enter}', '$$\n|x + y\n$$'],
    ['|', '<div class=a>{Enter}', '<div class=a>\n|\n</div>'],
    ['```a``` b|', '{Enter}', '```a``` b\n\n|'],
    ['a <br>|', '{Enter}', 'a <br>\n\n|'],
  ])
  // The row needs its closing pipe to become a table; without it Enter only starts a paragraph.
  // Columns are padded to at least three characters, the width of `---`.
  testKeys(
    [
      ['^', '|a|b| {Enter}', '| a   | b   |\n| --- | --- |\n| ^    |     |'],
      ['^', '|a|b{Enter}', '|a|b\n\n^'],
    ],
    { caret: '^' },
  )
})

/** Nothing else could be written there. */
describe('above a first block that takes no words', () => {
  // In code only the arrow opens a paragraph above, since Enter adds a line to the code itself.
  // Pressing the arrow more often than needed must not add a second paragraph.
  testKeys([
    ['```js\n|a\n```', '{ArrowUp}b', 'b|\n\n```js\na\n```'],
    ['```js\n|\n```', '{Enter}b', '```js\n\nb|\n```'],
    ['a\n\n```js\n|b\n```', '{Enter}', 'a\n\n```js\n\n|b\n```'],
    ['$$\n|a\n$$', '{ArrowUp}b', 'b|\n\n$$\na\n$$'],
    ['<div>\n|a\n</div>', '{ArrowUp}{ArrowUp}{ArrowUp}b', 'b|\n\n<div>\na\n</div>'],
  ])
  // Enter opens a paragraph above only from the start of the first cell; from the start of the
  // second one it goes down to the next row.
  testKeys(
    [
      ['| a^  |\n| --- |', '{ArrowUp}b', 'b^\n\n| a   |\n| --- |'],
      ['| ^a  |\n| --- |', '{Enter}b', 'b^\n\n| a   |\n| --- |'],
      // Tab leaves the caret at the start of a cell.
      ['| a^ | b |\n| --- | --- |\n| c | d |', '{Tab}{Enter}x', '| a   | b   |\n| --- | --- |\n| x^c  | d   |'],
      ['| ^a |\n| --- |', '{Control>}{Enter}{/Control}x', '| a   |\n| --- |\n| x^   |'],
    ],
    { caret: '^' },
  )
})

describe('tables', () => {
  // Expected cells are three characters wide without the caret, as the output is padded: `^b  `
  // rather than `^b`. Sources may be narrower.
  const table = (a: string, b: string) => `| ${a} | c   |\n| --- | --- |\n| ${b} | d   |`
  // Leaving the last row or the last cell goes on in a new paragraph below. Backspace at the start
  // of a cell only moves the caret, and it removes a table only when that is empty. A break inside
  // code or math closes the format and opens it again, but leaves no empty pair at its end. The
  // dashes grow with the tag: `a<br/>` makes six.
  testKeys(
    [
      [table('a^ ', 'b  '), '{Enter}', table('a  ', '^b  ')],
      [table('a^ ', 'b  '), '{Tab}{Tab}', table('a  ', '^b  ')],
      [table('a  ', '^b  '), '{Shift>}{Tab}{/Shift}', '| a   | ^c   |\n| --- | --- |\n| b   | d   |'],
      [table('a  ', 'b^ '), '{Enter}', `${table('a  ', 'b  ')}\n\n^`],
      [table('a  ', 'b^ '), '{ArrowDown}', `${table('a  ', 'b  ')}\n\n^`],
      [table('a  ', 'b^ '), '{ArrowUp}', table('a^  ', 'b  ')],
      [table('a  ', '^b  '), '{Backspace}', '| a   | c^   |\n| --- | --- |\n| b   | d   |'],
      [table('a^ ', 'b  '), '# ', '| a# ^ | c   |\n| --- | --- |\n| b   | d   |'],
      [table('a  ', 'b  ').replace('d ', 'd^'), '{Tab}', `${table('a  ', 'b  ')}\n\n^`],
      [`${table('a  ', 'b  ')}\n\n^x\ny`, '{Backspace}', `${table('a  ', 'b  ').replace('d ', 'd^ ')}\n\nx\ny`],
      ['| a^  |\n| --- |', '{Shift>}{Enter}{/Shift}', '| a<br/>^ |\n| ------ |'],
      ['| `a^b` |\n| --- |', '{Shift>}{Enter}{/Shift}', '| `a`<br/>^`b` |\n| ----------- |'],
      ['| `a^` |\n| --- |', '{Shift>}{Enter}{/Shift}', '| `a`<br/>^ |\n| -------- |'],
      ['| $a^b$ |\n| --- |', '{Shift>}{Enter}{/Shift}', '| $a$<br/>^$b$ |\n| ----------- |'],
      ['| ^   |\n| --- |\n|     |', '{Backspace}', '^'],
      ['| a^  |\n| --- |\n| b   |', '{Control>}{Enter}{/Control}', '| a   |\n| --- |\n| ^    |\n| b   |'],
    ],
    { caret: '^' },
  )

  test('the tag of a line break shows only in the cell of the caret, which stands on the line that it opens', async () => {
    const editor = mount('| a<br>b |\n| --- |\n| c^ |', { caret: '^' })
    await editor.press('{Shift>}{Enter}{/Shift}')
    // In document order the tag of the header comes first, then the one just typed in the cell of
    // the caret.
    const [there, here] = editor.vorna.domNode.querySelectorAll<HTMLElement>('.vn-html-tag')
    await vi.waitFor(() => expect(there && getComputedStyle(there).fontSize).toBe('0px'))
    expect(here && getComputedStyle(here).fontSize).not.toBe('0px')
    // The caret must be no higher than the lower edge of the tag. Should the tag be missing,
    // `Infinity` makes the comparison fail, which the check before it would not.
    expect(getCursorCoords()?.top).toBeGreaterThanOrEqual(here?.getClientRects()[0]?.bottom ?? Infinity)
  })
})
