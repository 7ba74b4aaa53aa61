import { afterEach, describe, expect, test, vi } from 'vitest'
import { testKeys } from '../../../test/support/cases'
import { mount, pageOf, type TestEditor, unmountAll } from '../../../test/support/editor'
import { loadLanguage } from '../../code/languages'

// The page has a single selection, which the code content reads from the document, so no editor
// may outlive its test.
afterEach(unmountAll)

/**
 * One argument is one line: code('a', '|b') gives the opening fence, "a", "|b" and the closing
 * fence. An empty string is thus an empty line of code.
 */
const code = (...lines: string[]) => ['```js', ...lines, '```'].join('\n')
/**
 * The closing tag has a line of its own, the same that a row below types by hand to leave the
 * block.
 */
const html = (text: string) => `<div>\n${text}\n</div>`

// A row holds the text before, the keys and the text after. One bar is the caret, two bars are the
// ends of a selection. In the keys "{{" types a single brace, so "a {{{Enter}" is "a {" and then
// Enter.
describe('keys in code', () => {
  // With tabSize 2, Enter in "  f(|)" keeps the two blanks for the bracket that moves down and
  // gives the caret's line four. Rows with a tab in the code, or with make as language, expect
  // tabs instead. A typed closing line ends the code only where it fits the fence and no written
  // line follows: three backticks stay text within a fence of four, and also above a "}" that was
  // there before.
  testKeys(
    [
      [code('  a|b'), '{Enter}', code('  a', '  |b')],
      [code('  |ab'), '{Enter}', code('  ', '  |ab')],
      [`a\n\n${code('|  ab')}`, '{Enter}', `a\n\n${code('', '|  ab')}`],
      [code('|ab'), '{Enter}{ArrowLeft}xy', code('xy|', 'ab')],
      [code('  f(|)'), '{Enter}', code('  f(', '    |', '  )')],
      [code('a', '|b'), '{Backspace}', code('a|b')],
      [code('a|', 'b'), '{Delete}', code('a|b')],
      [code('a|b', 'cd|e', 'f'), 'y', code('ay|e', 'f')],
      [code('a|b', 'cd|e', 'f'), '{Delete}', code('a|e', 'f')],
      [code('a|b', 'cd|e', 'f'), '{Enter}', code('a', '|e', 'f')],
      [code('f(|a', 'b|)'), '{Enter}', code('f(', '  |', ')')],
      [`${code('a|b')}\n\nc|d`, '{Enter}', code('a', '|d')],
      [code('a', '  b|'), '{Control>}{Backspace}{Backspace}{/Control}', code('a|')],
      [code('a|b'), '{Tab}', code('a  |b')],
      [code('  a|b', 'c'), '{Shift>}{Tab}{/Shift}', code('a|b', 'c')],
      [code('a|', 'b|', 'c'), '{Tab}', code('  a|', '  b|', 'c')],
      [code('  a', '    |b', ' c|'), '{Shift>}{Tab}{/Shift}', code('  a', '  |b', 'c|')],
      [code('f|'), '({Enter}[[1,', code('f(', '  [1,|]', ')')],
      // Typed in full, also what was put in and moved down.
      [code('|'), 'a {{{Enter}b {{{Enter}c{Enter}}{Enter}}', code('a {', '  b {', '    c', '  }', '}|')],
      [code('f|'), '({Enter}a, b);', code('f(', '  a, b);|')],
      [code('f() {', '  |', '}'), '}', code('f() {', '  }|', '}')],
      [code('f|'), '({Backspace}', code('f|')],
      [code('a |* b'), '*', code('a *|* b')],
      [code('"a|😀"'), '{ArrowRight}{Backspace}', code('"a|"')],
      [code('a|'), '{Enter}{Enter}b', code('a', '', 'b|')],
      [code('|a'), '{ArrowLeft}{Tab}b', code('b|a')],
      [`${code('a|')}\n\nb`, '{Shift>}{Enter}{/Shift}', `${code('a')}\n\n|b`],
      [code('f|'), '(a)', code('f(a)|')],
      [code('f(g(a|)'), ')', code('f(g(a)|)')],
      [code('f|'), "('(a b{Enter}c", code("f('(a b", 'c|)')],
      [code('/|*/'), '* ', code('/* |*/')],
      // Blank first lines.
      [`a\n\n${code('|', '    b')}`, '{Enter}c', `a\n\n${code('', 'c|', '    b')}`],
      [`a\n\n${code('|', '  b|', 'c')}`, '{Shift>}{Tab}{/Shift}', `a\n\n${code('|', 'b|', 'c')}`],
      [code('\tf(|)'), '{Enter}', code('\tf(', '\t\t|', '\t)')],
      [code('\ta|', 'b|'), '{Tab}', code('\t\ta|', '\tb|')],
      ['```make\nall:|\n```', '{Enter}{Tab}cc', '```make\nall:\n\tcc|\n```'],
      // Who only moves up passes by the language.
      [`a\n\n${code('|b')}`, '{ArrowUp}c', `c|a\n\n${code('b')}`],
      [code('f() {|', '}'), 'a', code('f() {a|', '}')],
      [code('|'), 'let', code('let|')],
      [code('a|b'), '{Backspace}{Delete}', code('|')],
      // The browser has ideas of its own about tabs.
      [code('|\ta', '\tb'), 'xyz', code('xyz|\ta', '\tb')],
      [code('/*', '\ta |b', '*/'), 'xyz', code('/*', '\ta xyz|b', '*/')],
      // A closing line that is typed by habit.
      [code('a|'), '{Enter}```{Enter}b', `${code('a')}\n\nb|`],
      [`${code('a|')}\n\nb`, '{Enter}```{ArrowDown}c', `${code('a')}\n\nc|b`],
      ['````md\na\n```|\n````\n\nb', '{ArrowDown}c', '````md\na\n```\n````\n\nc|b'],
      // What was put in keeps no code open.
      [code('|'), 'a {{{Enter}b {{{Enter}c{Enter}```{Enter}d', `${code('a {', '  b {', '    c', '  }', '}')}\n\nd|`],
      ['````js\na {\n|\n}\n````', '```{Enter}b', '````js\na {\n```\nb|\n}\n````'],
      ['~~~|', '{Enter}a{Enter}~~~{Enter}b', '```\na\n```\n\nb|'],
      ['````md\n```\na|\n````', '{Enter}```{Enter}b', '````md\n```\na\n```\nb|\n````'],
      // Indented code has none.
      ['    a|', '{Enter}```{Enter}b', '    a\n    ```\n    b|'],
      ['$$|', '{Enter}a{Enter}$${Enter}b', '$$\na\n$$\n\nb|'],
      [html('a|'), '{Enter}</div>{Enter}b', `${html('a')}\n\nb|`],
      [html('div#a.b|'), '{Tab}', html('<div id="a" class="b">|</div>')],
      [html('img|'), '{Tab}', html('<img alt="" src="|">')],
      [html('DIV|'), '{Tab}', html('DIV  |')],
    ],
    { tabSize: 2 },
  )

  // The content remembers the text with the typed fence and the source without it. Settling writes
  // the shorter one and remembers it as already closed, which is why the next Enter leaves the
  // block and adds no line.
  test('a closing line that was typed last is none of the code that is saved, and Enter still leaves that', async () => {
    const editor = mount(code('a|'))
    await editor.press('{Enter}```')
    editor.vorna.settle()
    expect(editor.marked()).toBe(code('a|'))
    // This works only with the caret at the very end of the text that settling left, here offset 1
    // behind "a".
    await editor.press('{Enter}b')
    expect(editor.marked()).toBe(`${code('a')}\n\nb|`)
    expect(editor.disagreement()).toBeNull()
  })

  // The text is read as Markdown again, without its fence, so "a = 1" comes out as a paragraph.
  // One undo has to bring back the fence together with its language.
  test('at its start the block becomes a paragraph', async () => {
    const editor = mount('```js\n|a = 1\n```')
    await editor.press('{Backspace}')
    expect(editor.marked()).toBe('|a = 1')
    editor.vorna.undo()
    expect(editor.markdown).toBe('```js\na = 1\n```\n')
  })

  // A comment that is never closed runs to the end of the document, so the empty line and the
  // quote belong to the same HTML block at first.
  test('at its start HTML becomes the blocks that its text says', async () => {
    const editor = mount('<!--a\n\n> b')
    // At offset 0 the four deletions take "<!--" and leave the caret at the start, where Backspace
    // turns the block into others. What stands before the first empty line, "a", becomes a
    // paragraph; the rest is read as Markdown and gives the quote.
    pageOf(editor).firstContentInDescendant()?.setCursor(0, 0, true)
    await editor.press('{Delete}{Delete}{Delete}{Delete}{Backspace}')
    expect(editor.marked()).toBe('|a\n\n> b')
    expect(editor.disagreement()).toBeNull()
  })

  // Backspace does nothing as long as the text has more than blanks. "a: b" has four characters,
  // so after four deletions the source is empty and the same key replaces the block by an empty
  // paragraph.
  test('at its start front matter stays together while it holds text', async () => {
    const editor = mount('---\n|a: b\n---\n\nc', { frontMatter: true })
    await editor.press('{Backspace}')
    expect(editor.markdown).toBe('---\na: b\n---\n\nc\n')
    await editor.press('{Delete}{Delete}{Delete}{Delete}{Backspace}')
    expect(editor.markdown).toBe('\n\nc\n')
  })
})

test('a language makes indented code a fenced block, until that is taken back', async () => {
  const editor = mount('a\n\n    |b')
  // Looked up at each call, since the change of kind may leave another element in the page.
  const classes = () => editor.vorna.domNode.querySelector('.vn-code-block')?.classList
  await editor.press('{ArrowLeft}js')
  expect(editor.marked()).toBe('a\n\n```js|\nb\n```')
  expect(classes()).toContain('vn-fenced-code')
  // How many steps the typing makes is left open, so undo runs until the word is gone. One more
  // step then brings back the indented form.
  while (editor.markdown.includes('js')) editor.vorna.undo()
  editor.vorna.undo()
  expect(editor.markdown).toBe('a\n\n    b\n')
  expect(classes()).toContain('vn-indented-code')
  expect(classes()).not.toContain('vn-fenced-code')
})

/**
 * Pairs of token kind and text, in page order, as they are at the moment of the call. Code without
 * colours gives an empty list, so poll where a grammar or long code may still be on its way.
 */
const kinds = (editor: TestEditor) =>
  [...editor.vorna.domNode.querySelectorAll('.vn-codeblock-content .token')].map((token) => [
    token.className.replace('token ', ''),
    token.textContent,
  ])

test('the copy button needs no focus and leaves the caret', async () => {
  // The spy sits on the prototype because the test has no hold of the object that the copy uses.
  // It must be restored at the end, or later tests would share it.
  const written = vi.spyOn(DataTransfer.prototype, 'setData')
  const editor = mount('a|b\n\n```js\nlet a\n```')
  const press = () => editor.vorna.domNode.querySelector<HTMLElement>('.vn-code-copy')?.click()
  press()
  expect(written).toHaveBeenLastCalledWith('text/plain', 'let a')
  expect(editor.marked()).toContain('a|b')
  editor.vorna.blur(true)
  // Without this the second expectation would be met by the first press.
  written.mockClear()
  press()
  expect(written).toHaveBeenLastCalledWith('text/plain', 'let a')
  written.mockRestore()
})

describe('colours', () => {
  test('follow each key, and a language that is typed or taken back', async () => {
    // Loaded beforehand, so that the empty list after "css" is typed comes from the CSS grammar
    // and not from one that is still missing.
    await loadLanguage('css')
    const editor = mount('```js\nlet|\n```')
    await expect.poll(() => kinds(editor)).toEqual([['keyword', 'let']])
    // Code this short is coloured within the key's own update, so no polling is needed: "lets" is
    // no keyword and loses its colour at once.
    await editor.press('s')
    expect(kinds(editor)).toEqual([])
    await editor.press('{Backspace} a=1')
    expect(kinds(editor)).toContainEqual(['number', '1'])
    // Home and then one step left lead from the code into its language, where two deletions take
    // "js" away.
    await editor.press('{Home}{ArrowLeft}{Backspace}{Backspace}css')
    expect(kinds(editor)).toEqual([])
    // A slow machine types it in several steps.
    while (!editor.markdown.includes('js')) editor.vorna.undo()
    await expect.poll(() => kinds(editor)).toContainEqual(['keyword', 'let'])
    expect(editor.disagreement()).toBeNull()
  })
})

describe('long code', () => {
  // Every sixth line is a comment, the others are indented by two blanks. Together they pass 4000
  // characters, so the colours are read in slices after the frame and the lines are spread over
  // several elements.
  const lines = Array.from({ length: 300 }, (_, index) =>
    index % 6 ? `  const v${index} = "${index}"` : `/* ${index} */`,
  )
  const long = (at: number, column = 3) => {
    const marked = lines.map((line, index) => (index === at ? `${line.slice(0, column)}^${line.slice(column)}` : line))
    return ['```js', ...marked, '```'].join('\n')
  }
  /** The number of lines in the first element, which ends there. */
  const firstBorder = ({ vorna }: TestEditor) =>
    (vorna.domNode.querySelector('.vn-code-lines')?.textContent?.split('\n').length ?? 1) - 1

  test('colours that come late leave the caret, and the letters that are typed meanwhile', async () => {
    const editor = mount(long(150), { caret: '^' })
    // Single presses leave room between them for the reading of colours, which must neither drop
    // letters nor move the caret.
    for (const key of 'let a = "b') await editor.press(key)
    await expect.poll(() => kinds(editor)).toContainEqual(['comment', '/* let a = "b150 */'])
    await editor.press('c')
    expect(editor.marked()).toContain('/* let a = "bc^150 */')
    expect(editor.disagreement()).toBeNull()
  })

  test('is one text to the keys', async () => {
    const editor = mount(long(0), { caret: '^' })
    // The count also names the lines at the seam: lines[border - 1] is the last one of the first
    // element, lines[border] the first one of the second.
    const border = firstBorder(editor)
    expect(border).toBeGreaterThan(20)
    // The line counts from 0 within the code, and each caret starts right at the seam, so that its
    // key has to cross from one element to the other.
    const cases: Array<[keys: string, line: number, column: number]> = [
      ['{ArrowUp}', border, 2],
      ['{ArrowDown}', border - 1, 2],
      ['{ArrowLeft}', border, 0],
      ['{ArrowRight}', border - 1, (lines[border - 1] ?? '').length],
      ['{Shift>}{ArrowLeft}{/Shift}{Backspace}', border, 0],
      ['{Backspace}', border, 0],
      ['{Delete}', border - 1, (lines[border - 1] ?? '').length],
    ]
    for (const [keys, line, ch] of cases) {
      const position = { line: line + 1, ch }
      editor.vorna.setCursorByOffset({ anchor: position, focus: position })
      await editor.press(`${keys}x`)
      expect(editor.disagreement()).toBeNull()
      const [before = '', after = ''] = editor.marked().split('^')
      expect(before.at(-1)).toBe('x')
      // A caret on code line n has n + 1 line feeds before it, one of them the fence's, so the
      // split has n + 2 pieces. Up and left end on the line above the seam, the others below it.
      const crossed = keys.includes('Up') || keys.includes('Left}') ? border - 1 : border
      if (!/Backspace|Delete/.test(keys)) expect(before.split('\n').length - 2).toBe(crossed)
      else expect((before + after).split('\n').length).toBe(lines.length + 1)
      editor.vorna.undo()
      // Rows that join two lines may need more than one undo. The whole text has 300 lines, two
      // fences and the empty piece behind the last line feed, 303 in all. The undo before the loop
      // is for the rows that only typed "x" and never changed that count.
      while (editor.markdown.split('\n').length !== lines.length + 3) editor.vorna.undo()
    }
  })

  test.each(['', 'js'])(
    'letters stand in the order in which they were typed, wherever a line is (%j)',
    async (language) => {
      const tabbed = Array.from({ length: 120 }, (_, index) => `\t\tv(${index})`)
      const editor = mount([`\`\`\`${language}`, ...tabbed, '```'].join('\n'), { caret: '^' })
      const border = firstBorder(editor)
      // These are Markdown lines, so 1 is the first line of code and border + 1 the first one of
      // the second element. That line is used twice: the second time it already begins with "abc",
      // and column 1 lies behind its "a".
      for (const [line, ch] of [
        [1, 0],
        [border, 4],
        [border + 1, 0],
        [border + 1, 1],
        [border + 2, 7],
      ] as const) {
        // Read anew in each round, because an earlier round may have written in the same line.
        const before = editor.markdown.split('\n')[line] ?? ''
        editor.vorna.setCursorByOffset({ anchor: { line, ch }, focus: { line, ch } })
        for (const key of 'abc') await editor.press(key)
        expect(editor.markdown.split('\n')[line]).toBe(`${before.slice(0, ch)}abc${before.slice(ch)}`)
        expect(editor.disagreement()).toBeNull()
      }
    },
  )

  test('every empty line keeps its line break when somebody writes there', async () => {
    const count = 60
    const editor = mount(['```js', ...Array.from({ length: count }, (_, index) => `a${index}\n`), '```'].join('\n'))
    // Each entry ends in a line feed of its own, so the even lines from 2 to 120 are the empty
    // ones.
    for (let line = 2; line <= 2 * count; line += 2) {
      editor.vorna.setCursorByOffset({ anchor: { line, ch: 0 }, focus: { line, ch: 0 } })
      await editor.press('b')
    }
    // The slice takes off the opening fence, the closing one and the empty piece behind the last
    // line feed.
    expect(editor.markdown.split('\n').slice(1, -2)).toEqual(
      Array.from({ length: 2 * count }, (_, index) => (index % 2 ? 'b' : `a${index / 2}`)),
    )
    expect(editor.disagreement()).toBeNull()
  })

  test('a new line between two elements keeps its own line break', async () => {
    const editor = mount(long(0), { caret: '^' })
    const border = firstBorder(editor)
    const position = { line: border, ch: (lines[border - 1] ?? '').length }
    editor.vorna.setCursorByOffset({ anchor: position, focus: position })
    await editor.press('{Enter}new')
    // The two blanks before "new" come from the line above. They hold only while lines[border - 1]
    // is no comment line, that is, while border - 1 is not a multiple of six.
    expect(editor.markdown.split('\n').slice(border, border + 3)).toEqual([lines[border - 1], '  new', lines[border]])
    expect(editor.disagreement()).toBeNull()
  })

  test('a caret that is out of sight moves one line at a time', async () => {
    const editor = mount(long(0), { caret: '^' })
    // Far enough down that scrolling to the top takes the caret's line out of the window.
    const border = 5 * firstBorder(editor)
    const lineAfter = async (line: number, key: string) => {
      editor.vorna.setCursorByOffset({ anchor: { line, ch: 2 }, focus: { line, ch: 2 } })
      // Has to follow the setting of the caret; the pause lets the page catch up with the
      // scrolling before the key arrives.
      editor.vorna.domNode.scrollTop = 0
      await new Promise((resolve) => setTimeout(resolve, 200))
      await editor.press(key)
      return editor.vorna.getCursorOffset()?.anchor.line
    }
    expect(await lineAfter(border + 1, '{ArrowUp}')).toBe(border)
    expect(await lineAfter(border, '{ArrowDown}')).toBe(border + 1)
  })

  test('takes what an input method writes over several lines', async () => {
    const editor = mount(long(10), { caret: '^' })
    const border = firstBorder(editor)
    // The selection goes from one element into the next. It is taken out when the composition
    // starts, so the input method writes in a single line: three characters of the first line
    // stay, and the last line from its fifth on.
    editor.vorna.setCursorByOffset({ anchor: { line: border, ch: 3 }, focus: { line: border + 3, ch: 4 } })
    await editor.compose(['ni', '你'])
    expect(editor.marked()).toContain(`${lines[border - 1]?.slice(0, 3)}你^${lines[border + 2]?.slice(4)}`)
    expect(editor.disagreement()).toBeNull()
  })
})

test('a caret that is set in a long line comes into view', async () => {
  const long = 'a + '.repeat(100)
  const editor = mount(`x|\n\n<div>${long}</div>\n\ny`)
  const source = () => editor.vorna.domNode.querySelector<HTMLElement>('.vn-codeblock-content') ?? document.body
  const last = editor.vorna.editor.scrollPage?.children.find(1)?.lastContentInDescendant()
  // The line has 400 characters between its tags, so offset 400 is close to its end and far
  // outside the width that is shown.
  last?.setCursor(400, 400)
  await expect.poll(() => source().scrollLeft).toBeGreaterThan(1000)
  await editor.press('{Enter}')
  // The line breaks at the caret, which then stands at the start of a new line, and a place within
  // the first width scrolls all the way back.
  expect(source().scrollLeft).toBe(0)
})

test('a language that is drawn makes a drawing of the block once it is typed', async () => {
  const editor = mount('```\na|\n```')
  await editor.press('{Home}{ArrowLeft}mermaid{Enter}')
  await expect.poll(() => editor.vorna.getState()[0]?.name).toBe('diagram')
  // Typed without setting a caret, this shows that the new block received it, at the start of its
  // code.
  await editor.press('b')
  expect(editor.marked()).toBe('```mermaid\nb|a\n```')
  expect(editor.disagreement()).toBeNull()
})

test('a caret at the end of long code stays there while the lines around it take their colours', async () => {
  await loadLanguage('javascript')
  // Builds both the text to mount and the one to expect. 440 lines of eleven characters and a line
  // feed make 5280, more than is coloured at once.
  const source = (end: string) =>
    `A\n\n${code(...Array.from({ length: 440 }, () => 'const a = 1'), `const b = 1${end}`)}`
  const editor = mount(source(''))
  // All colours are known by then, those far from the window are not shown yet.
  await new Promise((resolve) => setTimeout(resolve, 300))
  await editor.press('{Control>}{End}{/Control}')
  await new Promise((resolve) => setTimeout(resolve, 100))
  // Lands behind "const b = 1" only if the late colours above have not moved the caret.
  await editor.press('0')
  expect(editor.markdown.trim()).toBe(source('0'))
})
