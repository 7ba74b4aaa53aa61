import { afterEach, describe, expect, test } from 'vitest'
import { testKeys } from '../../../test/support/cases'
import { mount, type TestEditor, unmountAll } from '../../../test/support/editor'
import { loadLanguage } from '../../code/languages'

afterEach(unmountAll)

const code = (...lines: string[]) => ['```js', ...lines, '```'].join('\n')
const html = (text: string) => `<div>\n${text}\n</div>`

describe('keys in code', () => {
  testKeys(
    [
      [code('  a|b'), '{Enter}', code('  a', '  |b')],
      [code('  |ab'), '{Enter}', code('  ', '  |ab')],
      [code('|  ab'), '{Enter}', code('', '|  ab')],
      [code('  f(|)'), '{Enter}', code('  f(', '    |', '  )')],
      [code('a', '|b'), '{Backspace}', code('a|b')],
      [code('a|', 'b'), '{Delete}', code('a|b')],
      [code('a|b', 'cd|e', 'f'), 'y', code('ay|e', 'f')],
      [code('a|b', 'cd|e', 'f'), '{Delete}', code('a|e', 'f')],
      [code('a', '  b|'), '{Control>}{Backspace}{Backspace}{/Control}', code('a|')],
      [code('a|b'), '{Tab}', code('a  |b')],
      [code('  a|b', 'c'), '{Shift>}{Tab}{/Shift}', code('a|b', 'c')],
      [code('a|', 'b|', 'c'), '{Tab}', code('  a|', '  b|', 'c')],
      [code('  a', '    |b', ' c|'), '{Shift>}{Tab}{/Shift}', code('  a', '  |b', 'c|')],
      [code('f|'), '({Enter}[[1,', code('f(', '  [1,|]', ')')],
      [code('f(|)'), '{Backspace}', code('f|')],
      [code('a |* b'), '*', code('a *|* b')],
      [code('"a|😀"'), '{ArrowRight}{Backspace}', code('"a|"')],
      [code('a|'), '{Enter}{Enter}b', code('a', '', 'b|')],
      [`${code('a|')}\n\nb`, '{Shift>}{Enter}{/Shift}', `${code('a')}\n\n|b`],
      [code('f(a|)'), ')', code('f(a)|')],
      [code('f() {|', '}'), 'a', code('f() {a|', '}')],
      [code('|'), 'let', code('let|')],
      [code('a|b'), '{Backspace}{Delete}', code('|')],
      [html('div#a.b|'), '{Tab}', html('<div id="a" class="b">|</div>')],
      [html('img|'), '{Tab}', html('<img alt="" src="|">')],
      [html('DIV|'), '{Tab}', html('DIV  |')],
    ],
    { tabSize: 2 },
  )

  test('at its start the block becomes a paragraph', async () => {
    const editor = mount('```js\n|a = 1\n```')
    await editor.press('{Backspace}')
    expect(editor.marked()).toBe('|a = 1')
    editor.vorna.undo()
    expect(editor.markdown).toBe('```js\na = 1\n```\n')
  })
})

const kinds = (editor: TestEditor) =>
  [...editor.vorna.domNode.querySelectorAll('.vn-codeblock-content .token')].map((token) => [
    token.className.replace('token ', ''),
    token.textContent,
  ])

describe('colours', () => {
  test('follow each key, and a language that is typed or taken back', async () => {
    await loadLanguage('css')
    const editor = mount('```js\nlet|\n```')
    await expect.poll(() => kinds(editor)).toEqual([['keyword', 'let']])
    await editor.press('s')
    expect(kinds(editor)).toEqual([])
    await editor.press('{Backspace} a=1')
    expect(kinds(editor)).toContainEqual(['number', '1'])
    await editor.press('{ArrowUp}{Backspace}{Backspace}css')
    expect(kinds(editor)).toEqual([])
    editor.vorna.undo()
    await expect.poll(() => kinds(editor)).toContainEqual(['keyword', 'let'])
    expect(editor.disagreement()).toBeNull()
  })
})
