/*
 * Copies from mounted editors and compares the text and HTML that reach the clipboard. The table
 * of cases mounts a marked document, copies it, turns the selection round, copies again, and
 * pastes the result into an empty editor. The later tests set the clipboard's `copyType` by hand,
 * as it decides which field gets the Markdown and which the rendering. Editors are unmounted after
 * each test, but `DIRNAME` is global and has to be put back by the test that sets it.
 */
import { afterEach, expect, test } from 'vitest'
import { copy, paste } from '../../test/support/clipboard'
import { mount, unmountAll } from '../../test/support/editor'
import { CopyType } from '../types'

afterEach(unmountAll)

/** The document with its selection, and what is copied. Pasted into an empty document, it is the same again. */
test.each([
  ['a‸bc‸d', 'bc'],
  ['a‸bc\n\nde‸f', 'bc\n\nde\n'],
  ['a‸b\n\n> c\n>\n> d‸e\n>\n> f', 'b\n\n> c\n>\n> d\n'],
  ['# a‸b\n\nc‸d', 'b\n\nc\n'],
  ['‸# ab\n\nc‸d', '# ab\n\nc\n'],
  ['a‸b\n\n# c‸d', 'b\n\n# c\n'],
  ['> # a‸b\n>\n> c‸d', '> b\n>\n> c\n'],
  ['- a\n- b‸c\n- d‸e\n- f', '- c\n- d\n'],
  ['3. a‸b\n4. c‸', '3. b\n4. c\n'],
  ['- [x] a‸b\n- [ ] c‸', '- [x] b\n- [ ] c\n'],
  ['```js\na‸b\nc\n```\n\nd‸e', '```js\nb\nc\n```\n\nd\n'],
  ['a‸b\n\n| c   | d   |\n| --- | --- |\n| e‸   | f   |', 'b\n\n| c   | d   |\n| --- | --- |\n| e   | f   |\n'],
  ['| c‸   | d   |\n| --- | --- |\n| e‸   | f   |', '| c   | d   |\n| --- | --- |\n| e   | f   |\n'],
  ['[^1]: a‸b\n\n    c\n\nd‸e', '[^1]: b\n\n    c\n\nd\n'],
])('%j gives %j', async (text, copied) => {
  // Table rows are full of `|`, so these cases mark the ends of the selection with another sign.
  const editor = mount(text, { caret: '‸', footnote: true })
  const before = editor.markdown
  const contents = copy(editor)
  expect(contents).toEqual({ text: copied, html: '' })
  expect(editor.markdown).toBe(before)

  const { anchor, focus } = editor.vorna.getSelection() ?? {}
  // Anchor and focus change places: a selection made backwards must give the same copy.
  if (anchor && focus) editor.vorna.editor.selection.setSelection(focus, anchor)
  expect(copy(editor)).toEqual(contents)

  const other = mount('‸', { caret: '‸', footnote: true })
  await paste(other, contents)
  // Only the text before the final line breaks has to agree.
  expect(other.markdown.trimEnd()).toBe(copied.trimEnd())
})

test('a caret leaves the clipboard as it is', () => {
  expect(copy(mount('a|b'))).toEqual({ text: '', html: '' })
})

test('the kind of a copy decides what is written', () => {
  const editor = mount('a |**b**| c')
  const { clipboard } = editor.vorna.editor
  const copyAs = (type: CopyType) => {
    clipboard.copyType = type
    clipboard.copyInfo = 'let a < b'
    const copied = copy(editor)
    // Writing the clipboard leaves `copyType` as it was, so the next copy would still be of this
    // kind.
    clipboard.copyType = CopyType.NORMAL
    return copied
  }
  expect(copyAs(CopyType.COPY_AS_MARKDOWN)).toEqual({ text: '**b**', html: '' })
  expect(copyAs(CopyType.COPY_AS_HTML)).toEqual({ text: '<p><strong>b</strong></p>\n', html: '' })
  expect(copyAs(CopyType.COPY_AS_RICH)).toEqual({ text: '**b**', html: '<p><strong>b</strong></p>\n' })
  // The selected `**b**` plays no part here: the text comes from `copyInfo`.
  expect(copyAs(CopyType.COPY_CODE_CONTENT)).toEqual({ text: 'let a < b', html: '' })
})

test('other programs find the lines and the pictures of a rich text', () => {
  const markdown = '![a](b%20c.png) <img src="../d.png"> ![e](https://f.org/g.png) ![h](data:image/png;base64,AAAA)'
  const editor = mount(`|${markdown}|`)
  const { clipboard } = editor.vorna.editor
  clipboard.copyType = CopyType.COPY_AS_RICH
  const sources = () => Array.from(copy(editor).html.matchAll(/ src="(.*?)"/g), ([, source]) => source)
  const elsewhere = ['https://f.org/g.png', 'data:image/png;base64,AAAA']
  expect(sources()).toEqual(['b%20c.png', '../d.png', ...elsewhere])
  // The space and the `#` must come out as `%20` and `%23`, while the `%20` already in `b%20c.png`
  // is not encoded twice.
  globalThis.DIRNAME = '/home/ada #1'
  expect(sources()).toEqual(['file:///home/ada%20%231/b%20c.png', 'file:///home/d.png', ...elsewhere])
  globalThis.DIRNAME = ''
  const poem = mount('|a\nb\n\n- c\n  d\n  - e|')
  poem.vorna.editor.clipboard.copyType = CopyType.COPY_AS_RICH
  // The pattern wants a character on both sides, so a break next to a line end would be missed.
  expect(copy(poem).html.match(/.<br>./g)).toEqual(['a<br>b', 'c<br>d'])
})
