/*
 * Reads the addresses of the drawn reference links to see that they follow the definitions in the
 * document, while these are typed, undone or removed.
 */
import { afterEach, expect, test } from 'vitest'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

const links = ({ vorna }: TestEditor) =>
  [...vorna.domNode.querySelectorAll('a.vn-reference-link')].map((link) => link.getAttribute('href'))

test('the first definition of a label wins, wherever it stands and its names wrap', () => {
  // The quoted list comes first, so `/1` beats `/2`. A heading defines nothing, which leaves `[b]`
  // as text.
  const text = '[a c] [A\nc]\n\n> - [a\n>   c]: /1?b&amp;c\\_d\n\n[a c]: /2\n\n## [b]: /3\n\n[b]'
  expect(links(mount(text))).toEqual(['/1?b&c_d', '/1?b&c_d'])
})

test('a definition shows in its links as it is typed, taken back and removed', async () => {
  const editor = mount('[Foo] and ![foo]\n\n[foo]: /bar|')
  await editor.press('x')
  await nextFrame()
  // One address only: `![foo]` is drawn as an image, not as a link.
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
  // Each definition also uses a label, but a redraw changes no text and so must not set off
  // another round.
  const editor = mount('[a]: x[a]\n\n[b]: y[c]\n\n[c]: z[b]|')
  await editor.press('d')
  expect(editor.disagreement()).toBeNull()
})

test('a label may be as long as a book', async () => {
  const label = 'a'.repeat(50_000)
  const editor = mount(`[${label}]\n\n[${label}]: /b|`)
  await editor.press('x')
  await nextFrame()
  expect(links(editor)).toEqual(['/bx'])
})
