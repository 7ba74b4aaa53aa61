import { afterEach, expect, test, vi } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

afterEach(unmountAll)

test('a text of thousands of pieces is drawn where somebody looks, and written in like any other', async () => {
  const editor = mount(`**|one** two\n${'**a** b\n'.repeat(3000)}**last**`)
  const drawn = () => editor.vorna.domNode.querySelectorAll('strong').length
  expect(drawn()).toBeGreaterThan(50)
  expect(drawn()).toBeLessThan(2000)
  await editor.press('x')
  expect(editor.markdown).toMatch(/^\*\*xone\*\* two\n/)

  const runs = [...editor.vorna.domNode.querySelectorAll('.vn-run')]
  const middle = runs[runs.length >> 1]
  expect(middle?.querySelector('strong')).toBeNull()
  // Whoever hears of a caret shows it: the window would go back to the start.
  const setCaret = vi.fn()
  editor.vorna.on('selection-change', setCaret)
  middle?.scrollIntoView()
  await vi.waitFor(() => expect(middle?.querySelector('strong')).not.toBeNull())
  expect(setCaret).not.toHaveBeenCalled()
  expect(editor.disagreement()).toBeNull()
  expect(editor.marked()).toMatch(/^\*\*x\|one\*\* two\n/)

  await editor.press('{Control>}{End}{/Control}y')
  expect(editor.marked()).toMatch(/\*\*last\*\*y\|$|\*\*lasty\|\*\*$/)
  expect(editor.disagreement()).toBeNull()
})
