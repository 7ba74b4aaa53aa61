/*
 * Plays a whole text drag with synthetic events: dragstart fills the data, the drop fixes the
 * place, and dragend carries out the move. The selection comes from the marks in the mounted
 * markdown, and the target is named by a letter. Without a dragstart before it, the same drop
 * counts as text from elsewhere and is pasted.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/** At the left edge of a letter that stands only once in the document. */
function drop({ vorna }: TestEditor, letter: string, dataTransfer: DataTransfer, ctrlKey = false): DragEvent {
  const texts = document.createTreeWalker(vorna.domNode, NodeFilter.SHOW_TEXT)
  let node = texts.nextNode()
  while (node && !node.textContent?.includes(letter)) node = texts.nextNode()
  if (!node) throw new Error(`No "${letter}" is shown.`)
  const range = document.createRange()
  const offset = node.textContent?.indexOf(letter) ?? 0
  range.setStart(node, offset)
  range.setEnd(node, offset + 1)
  // A range around the one letter gives its box, and one pixel inside the left edge resolves to
  // the offset before it.
  const { left, top, height } = range.getBoundingClientRect()
  const at = { clientX: left + 1, clientY: top + height / 2 }
  const event = new DragEvent('drop', { dataTransfer, ctrlKey, bubbles: true, cancelable: true, ...at })
  node.parentElement?.dispatchEvent(event)
  // A drop of the editor's own text only remembers the move, so nothing would change without this
  // event.
  document.dispatchEvent(new DragEvent('dragend'))
  return event
}

function drag({ vorna }: TestEditor): DataTransfer {
  const dataTransfer = new DataTransfer()
  // Stands in for what the browser offers by itself; the editor has to clear it and leave plain
  // markdown only.
  dataTransfer.setData('text/html', '<b>shown</b>')
  vorna.domNode.dispatchEvent(new DragEvent('dragstart', { dataTransfer, bubbles: true }))
  return dataTransfer
}

// Where the cut joins two blocks, the place is counted from the end. In the row that ends in "d
// e", the "e" is one character from the end of "cd e", so it is found at offset 3 of the joined
// "ad e".
test.each([
  ['a ‸b ‸c d', 'd', 'a c b ‸d'],
  ['a ‸b ‸c d', 'a', 'b ‸a c d'],
  ['a ‸- b ‸c d', 'd', 'a c - b ‸d'],
  ['a ‸- b ‸c\n\nd', 'd', 'a c\n\n\\- b ‸d'],
  ['a **‸b‸** c d', 'd', 'a  c **b**‸d'],
  ['a ‸b‸ c\n\nd', 'd', 'a  c\n\nb‸d'],
  ['a‸b\n\nc‸d e', 'e', 'ad b\n\nc‸e'],
  ['x a‸b\n\nc‸d', 'a', 'x b\n\nc‸ad'],
  ['- ‸a\n- b‸\n- c\n\nd', 'd', '- c\n- a\n- b‸\n\nd'],
  ['‸## a\n\nb\n\n‸c\n\nd', 'd', 'c\n\n## a\n\nb\n\n‸d'],
  ['a **‸b‸** c `xd`', 'd', 'a  c `xb‸d`'],
  ['a ‸b‸ c\n\n```\nd\n```', 'd', 'a  c\n\n```\nb‸d\n```'],
])('%j is moved before "%s"', (text, letter, expected) => {
  const editor = mount(text, { caret: '‸' })
  const { markdown } = editor
  expect(drop(editor, letter, drag(editor)).defaultPrevented).toBe(true)
  expect(editor.marked()).toBe(expected)
  expect(editor.disagreement()).toBeNull()
  editor.vorna.undo()
  expect(editor.markdown).toBe(markdown)
})

test('with Ctrl it stays, and within itself nothing happens', () => {
  const editor = mount('a |**b** c| d')
  const data = drag(editor)
  expect([...data.types]).toEqual(['text/plain'])
  expect(data.getData('text/plain')).toBe('**b** c')
  drop(editor, 'b', data)
  expect(editor.marked()).toBe('a |**b** c| d')
  // A new dragstart is needed, because the dragend of the previous drop ended that drag.
  drop(editor, 'd', drag(editor), true)
  expect(editor.marked()).toBe('a **b** c **b** c|d')
})

test('a word that leaves its cell leaves the others there', () => {
  const editor = mount('| a ‸b‸ c |\n| --- |\n| d |', { caret: '‸' })
  const cell = editor.vorna.domNode.querySelector('td')
  cell?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  drop(editor, 'd', drag(editor))
  expect(editor.marked()).toBe('| a  c |\n| ---- |\n| b‸d   |')
})

test('text from elsewhere is pasted', async () => {
  const editor = mount('a|\n\nb')
  const data = new DataTransfer()
  data.setData('text/plain', 'x')
  data.setData('text/html', '<b>x</b>')
  drop(editor, 'b', data)
  // The paste is not awaited by the drop handler, hence the waiting; the bold text shows that the
  // HTML was used.
  await vi.waitFor(() => expect(editor.marked()).toBe('a\n\n**x**|b'))
})
