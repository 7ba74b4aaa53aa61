/*
 * Drives image drops with synthetic drag events on a mounted editor, then compares the markdown,
 * the caret and the line that marks the drop place. A helper builds the data, another aims the
 * event at a block by index and height, and the handlers have run by the time it returns. Files
 * with a known path are inserted at once, while stored files and pictures from web pages arrive
 * later and have to be polled for.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

/**
 * The space in the default name shows the encoding: the address gets "%20" while the alt text
 * keeps the space.
 */
const picture = (name = 'a b.png') => new File(['x'], name, { type: 'image/png' })
const ghost = () => document.querySelector<HTMLElement>('#vn-dragover-ghost')

/** Over the upper or the lower half of a top-level block. */
function drag(editor: TestEditor, type: string, dataTransfer: DataTransfer, block = 0, share = 0.9): DragEvent {
  const content = editor.vorna.editor.scrollPage?.find(block)?.firstContentInDescendant()?.domNode
  const { left, top, height } = content?.closest('.vn-group > *')?.getBoundingClientRect() ?? new DOMRect()
  // The share of the height picks the side: 0.1 lies in the upper half and puts the picture above
  // the block, 0.9 puts it below.
  const at = { clientX: left + 5, clientY: top + height * share }
  const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true, ...at })
  content?.dispatchEvent(event)
  // Handed back so that a test can read defaultPrevented, which tells whether the editor took the
  // drag.
  return event
}
function transfer(files: File[], texts: Record<string, string> = {}): DataTransfer {
  const data = new DataTransfer()
  for (const file of files) data.items.add(file)
  for (const [type, text] of Object.entries(texts)) data.items.add(text, type)
  return data
}
const getPathForFile = (file: File) => `/pictures/${file.name}`

test('a line shows where a picture goes, and it becomes a paragraph there', () => {
  const editor = mount('one\n\ntwo', { getPathForFile })
  const data = transfer([picture()])
  expect(drag(editor, 'dragover', data, 1, 0.1).defaultPrevented).toBe(true)
  const above = Number.parseFloat(ghost()?.style.top ?? '')
  drag(editor, 'dragover', data, 1, 0.9)
  expect(Number.parseFloat(ghost()?.style.top ?? '')).toBeGreaterThan(above + 10)
  // The editor listens for this on the document, not on its own element.
  document.dispatchEvent(new DragEvent('dragleave'))
  expect(ghost()).toBeNull()

  expect(drag(editor, 'drop', data, 1, 0.1).defaultPrevented).toBe(true)
  expect(editor.marked()).toBe('one\n\n|![a b.png](/pictures/a%20b.png)\n\ntwo')
  // The insertion is a single step, so one undo brings the old text back.
  editor.vorna.undo()
  expect(editor.markdown).toBe('one\n\ntwo\n')
})

test('the host stores the file meanwhile', async () => {
  const imageAction = vi.fn(async () => 'stored.png')
  const editor = mount('one', { getPathForFile, imageAction })
  drag(editor, 'drop', transfer([picture('[1].png')]))
  // The host's answer comes as a promise, so the stored address replaces the local path only after
  // the drop has returned.
  await expect.poll(() => editor.markdown).toContain('stored')
  expect(editor.marked()).toBe('one\n\n|![\\[1\\].png](stored.png)')
  expect(imageAction).toHaveBeenCalledWith({ src: '/pictures/[1].png', alt: '[1].png', title: '' })
})

test('several at once come in their order, and below the text at its end', () => {
  const editor = mount('one\n\ntwo', { getPathForFile })
  const files = transfer(['a.png', 'b.png', 'c.png'].map(picture))
  const { bottom, left } = editor.vorna.domNode.getBoundingClientRect()
  // Nine pixels above the editor's lower edge there is no text, so the place is found by height
  // and falls back to the last block.
  const at = { clientX: left + 9, clientY: bottom - 9 }
  const event = (type: string) => new DragEvent(type, { dataTransfer: files, bubbles: true, cancelable: true, ...at })
  editor.vorna.domNode.dispatchEvent(event('dragover'))
  editor.vorna.domNode.dispatchEvent(event('drop'))
  const pictures = ['a', 'b', 'c'].map((name) => `![${name}.png](/pictures/${name}.png)\n`).join('\n')
  expect(editor.markdown).toBe(`one\n\ntwo\n\n${pictures}`)
  // All three pictures form one step in the history.
  editor.vorna.undo()
  expect(editor.markdown).toBe('one\n\ntwo\n')
  // Above a block they are inserted in order. Below one they go in as c, b, a, each directly after
  // the block, which again reads a, b, c.
  drag(editor, 'drop', files, 1, 0.1)
  expect(editor.markdown).toBe(`one\n\n${pictures}\ntwo\n`)
})

test('those that were dropped beside the text stand below the caret', () => {
  const editor = mount('o|ne\n\ntwo', { getPathForFile })
  // Called without an event, so the block at the caret decides: the pictures land between "one"
  // and "two".
  editor.vorna.insertImageFiles(['a.png', 'b.png'].map(picture))
  expect(editor.markdown).toBe('one\n\n![a.png](/pictures/a.png)\n\n![b.png](/pictures/b.png)\n\ntwo\n')
  editor.vorna.undo()
  expect(editor.markdown).toBe('one\n\ntwo\n')
})

test('nothing stands above front matter', () => {
  const editor = mount('---\na: b\n---\n\none', { getPathForFile })
  // A share of 0 is the very top of the block, which would otherwise mean above it.
  drag(editor, 'drop', transfer([picture()]), 0, 0)
  expect(editor.vorna.getState().map(({ name }) => name)).toEqual(['frontmatter', 'paragraph', 'paragraph'])
})

// Each row gives the dragged data and the address expected, or null when the text must stay as it
// is. An image's own source wins over the link list, lines of the list that begin with "#" are
// skipped, and an address without an image element can still count by its extension. Plain text
// among the data means that it is no picture drag.
test.each([
  [{ 'text/uri-list': '# from\n\nhttps://example.org/a?b', 'text/html': '<IMG src="x">' }, 'https://example.org/a?b'],
  [{ 'text/uri-list': 'https://example.org/a.png', 'text/html': '<a>x</a>' }, 'https://example.org/a.png'],
  [{ 'text/uri-list': 'https://example.org/a', 'text/html': '<a>x</a>' }, null],
  [
    { 'text/uri-list': 'https://a.bc/page', 'text/html': '<a><img src="https://a.bc/d.png"></a>' },
    'https://a.bc/d.png',
  ],
  [
    {
      'text/uri-list': 'https://a.bc/page',
      'text/html': '<img src="data:image/gif;base64,R0lGOD" data-src="https://a.bc/d.png?a=1&amp;b=2">',
    },
    'https://a.bc/d.png?a=1&b=2',
  ],
  [{ 'text/uri-list': 'javascript:alert(1)//a.png', 'text/html': '<img>' }, null],
  [{ 'text/uri-list': 'https://example.org/a.png', 'text/html': '<img>', 'text/plain': 'a' }, null],
])('%j from a web page', async (texts, address) => {
  const editor = mount('one')
  drag(editor, 'drop', transfer([], texts))
  // Rows that expect null would pass the poll at once on the untouched text, so a late insertion
  // gets time to show itself first.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await expect.poll(() => editor.markdown).toBe(address ? `one\n\n![](${address})\n` : 'one\n')
})

test('other drags are left to the page, and pictures of the text stay in it', () => {
  const editor = mount('one', { getPathForFile })
  // One file of another type is enough to turn the whole drag down.
  const mixed = transfer([picture(), new File(['x'], 'a.txt', { type: 'text/plain' })])
  expect(drag(editor, 'dragover', mixed).defaultPrevented).toBe(false)
  expect(drag(editor, 'drop', transfer([new File(['x'], 'a.txt', { type: 'text/plain' })])).defaultPrevented).toBe(
    false,
  )
  const image = document.createElement('img')
  editor.vorna.domNode.append(image)
  const event = new DragEvent('dragstart', { bubbles: true, cancelable: true })
  image.dispatchEvent(event)
  expect(event.defaultPrevented).toBe(true)
  image.remove()
})

test('a drop is refused in suggest mode', () => {
  const editor = mount('one', { getPathForFile })
  const refused = vi.fn()
  editor.vorna.on('suggest-blocked', refused)
  editor.vorna.setSuggestMode('AB')
  // Draws the line first, so that the check for its absence shows that a refused drop removes it
  // too.
  drag(editor, 'dragover', transfer([picture()]))
  expect(drag(editor, 'drop', transfer([picture()])).defaultPrevented).toBe(true)
  expect(refused).toHaveBeenCalledWith('drop')
  expect(ghost()).toBeNull()
  expect(editor.markdown).toBe('one\n')
})
