import { afterEach, expect, test } from 'vitest'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

const links = ({ vorna }: TestEditor) =>
  [...vorna.domNode.querySelectorAll('a.vn-reference-link')].map((link) => link.getAttribute('href'))

test('the last definition of a label wins, wherever it stands', () => {
  expect(links(mount('[a] [A]\n\n[a]: /1\n\n> - [a]: /2\n\n## [b]: /3\n\n[b]'))).toEqual(['/2', '/2'])
})

test('a definition shows in its links as it is typed, taken back and removed', async () => {
  const editor = mount('[Foo] and ![foo]\n\n[foo]: /bar|')
  await editor.press('x')
  await nextFrame()
  expect(links(editor)).toEqual(['/barx'])
  editor.vorna.undo()
  expect(links(editor)).toEqual(['/bar'])
  await editor.press('{Control>}{Home}{/Control}')
  const definition = editor.vorna.editor.scrollPage?.lastChild
  definition?.remove()
  editor.vorna.flush()
  expect(links(editor)).toEqual([])
  expect(editor.disagreement()).toBeNull()
})

test('definitions that name each other come to rest', async () => {
  const editor = mount('[a]: x[a]\n\n[b]: y[c]\n\n[c]: z[b]|')
  await editor.press('d')
  expect(editor.disagreement()).toBeNull()
})

test('a label may be as long as a book', async () => {
  const label = 'a'.repeat(50_000)
  const editor = mount(`[${label}]\n\n[${label}]: /b|`)
  await editor.press('x')
  await nextFrame()
  // Drawn in several parts.
  expect(new Set(links(editor))).toEqual(new Set(['/bx']))
})
