/*
 * Checks the keyboard's way out of the text: Escape, then Tab from stop to stop behind the caret,
 * and at last to a button that each test puts behind the editor where it needs one. The focus
 * moves while the selection stays, so many tests end by typing a letter and looking where it was
 * written. The last two tests put the stops so far away that they have no elements yet when the
 * search begins.
 */
import { afterEach, expect, test } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

test('after Escape Tab leads through the boxes and buttons behind the caret and out of the text', async () => {
  const editor = mount('- a\n- b|\n\n# c\n\n- [ ] d')
  const outside = document.createElement('button')
  document.body.append(outside)
  const focused = () => document.activeElement

  editor.vorna.focus()
  await editor.press('{Escape}{Tab}')
  expect(focused()?.getAttribute('role')).toBe('button')
  await editor.press('{Tab}')
  expect(focused()?.matches('[type=checkbox]')).toBe(true)
  // A blank is not taken for writing here, so it reaches the box and ticks it.
  await editor.press(' ')
  expect(editor.markdown).toContain('- [x] d')
  await editor.press('{Tab}')
  expect(focused()).toBe(outside)
  outside.remove()

  editor.vorna.focus()
  // The x between the two keys ends what Escape began, so this Tab writes again: it indents the
  // item, and "- b" becomes "  - bx".
  await editor.press('{Escape}x{Tab}')
  expect(editor.markdown).toMatch(/^- a\n {2}- bx\n/)
  expect(editor.disagreement()).toBeNull()
})

test('a command after Escape ends it: Tab leads on in what it has made', async () => {
  const editor = mount('|a|')
  await editor.press('{Escape}')
  // The command changes the selection, which ends the way out. Tab then steps behind the new
  // link's closing parenthesis, where the b lands, and does not look for the next stop.
  editor.vorna.format('link')
  await editor.press('{Tab}b')
  expect(editor.marked()).toBe('[a]()b|')
})

test('who writes on at a box writes at the caret', async () => {
  const editor = mount('a|\n\n- [ ] b')
  await editor.press('{Escape}{Tab}')
  expect(document.activeElement?.matches('[type=checkbox]')).toBe(true)
  // The x moves the focus from the box back to the text before it is written, so the y follows it
  // there.
  await editor.press('xy')
  expect(editor.marked()).toBe('axy|\n\n- [ ] b')
})

test.each([
  ['code', `\`\`\`js\n${'wide '.repeat(99)}\n\`\`\``],
  ['table', `| ${'wide | '.repeat(99)}\n|${' --- |'.repeat(99)}`],
  ['formula', `$$\n${'w + '.repeat(99)}x\n$$`],
])('wide %s does not hold the keys, whichever way they come', async (_kind, block) => {
  const editor = mount(`a‸ [b](c.md)\n\n${block}`, { caret: '‸' })
  // An empty preview would not be wide yet. For code and table there is none, and this passes at
  // once.
  await expect.poll(() => editor.vorna.domNode.querySelector('.vn-math-preview:empty')).toBeNull()
  const outside = document.createElement('button')
  document.body.append(outside)
  // The first Tab stops at the link, the second has to pass the wide block, which the browser
  // would otherwise focus because it scrolls.
  await editor.press('{Escape}{Tab}{Tab}')
  expect(document.activeElement).toBe(outside)
  await editor.press('{Shift>}{Tab}{/Shift}x')
  expect(editor.markdown).toMatch(/^ax /)
  outside.remove()
})

test('links are stops too: Enter opens one, and the text stays as it was', async () => {
  const editor = mount('- [ ] a\n\nb| [c](d.md) <https://e.f>')
  const opened: string[] = []
  editor.vorna.on('format-click', ({ data }) => opened.push(typeof data === 'string' ? data : (data.href ?? '')))
  const outside = document.createElement('button')
  document.body.append(outside)
  // The box lies before the caret, so the first Tab goes to "c". The way back from the second link
  // ends there too.
  await editor.press('{Escape}{Tab}{Enter}{Tab}{Enter}{Shift>}{Tab}{/Shift}')
  expect(opened).toEqual(['d.md', 'https://e.f'])
  expect(document.activeElement?.textContent).toBe('c')
  await editor.press('x')
  expect(editor.marked()).toBe('- [ ] a\n\nbx| [c](d.md) <https://e.f>')

  await editor.press('{Control>}{End}{/Control}{Escape}{Tab}')
  expect(document.activeElement).toBe(outside)
  outside.remove()
})

test('addresses with blanks open when they are enclosed, as the notice about the others says', async () => {
  const editor = mount('a|\n\n[b](<my c.md>) [d](my e.md) [f][g]\n\n[g]: <my h.md>')
  const opened: string[] = []
  editor.vorna.on('format-click', ({ data }) => opened.push(typeof data === 'string' ? data : (data.href ?? '')))
  await editor.press('{Escape}{Tab}{Enter}{Tab}{Enter}{Tab}{Enter}')
  // Enclosed addresses arrive with the blank as %20, also by way of a definition; the bare one
  // arrives as it was written.
  expect(opened).toEqual(['my%20c.md', 'my e.md', 'my%20h.md'])
})

test('the next link or box can be far beyond the window', async () => {
  const plain = 'Words without a link.\n\n'.repeat(600)
  const editor = mount(`a|\n\n${plain}- [ ] b\n\n${plain}[c](d.md)\n\n${plain}`)
  await expect.poll(() => editor.vorna.getMarkdown()).toContain('[c](d.md)')
  // Makes sure that the box really has no element yet; otherwise the search would not have to
  // reveal anything.
  expect(editor.vorna.domNode.querySelector('[type=checkbox]')).toBeNull()
  await editor.press('{Escape}{Tab}')
  expect(document.activeElement?.matches('[type=checkbox]')).toBe(true)
  await editor.press('{Tab}')
  expect(document.activeElement?.textContent).toBe('c')
  await editor.press('{Shift>}{Tab}{/Shift}')
  expect(document.activeElement?.matches('[type=checkbox]')).toBe(true)
})

test('the next link or box can be far down in a long list or table, and before the end of the document', async () => {
  const items = (count: number) => '- item\n'.repeat(count)
  const rows = `| a |\n|---|\n${'| b |\n'.repeat(500)}`
  const editor = mount(
    `a‸\n\n${items(400)}- [one](d.md)\n${items(400)}\n${rows}| [two](e.md) |\n${'| b |\n'.repeat(500)}\n[last](f.md)`,
    { caret: '‸' },
  )
  await editor.press('{Escape}')
  const reached: Array<string | null | undefined> = []
  // Three steps on and two back: the link in the list, the one in the table, the last one, and the
  // first two again in reverse.
  for (const key of ['{Tab}', '{Tab}', '{Tab}', '{Shift>}{Tab}{/Shift}', '{Shift>}{Tab}{/Shift}']) {
    await editor.press(key)
    reached.push(document.activeElement?.textContent)
  }
  expect(reached).toEqual(['one', 'two', 'last', 'two', 'one'])
})
