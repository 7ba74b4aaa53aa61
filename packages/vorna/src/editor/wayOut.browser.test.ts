/*
 * Checks that Tab after Escape goes from the caret to the button and the box behind it and then
 * leaves the editor, and that typing at a box goes on at the caret. The selection stays in the
 * text all the while.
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
  await editor.press(' ')
  expect(editor.markdown).toContain('- [x] d')
  await editor.press('{Tab}')
  expect(focused()).toBe(outside)
  outside.remove()

  editor.vorna.focus()
  // Writing ends what Escape began, so Tab indents the item here.
  await editor.press('{Escape}x{Tab}')
  expect(editor.markdown).toMatch(/^- a\n {2}- bx\n/)
  expect(editor.disagreement()).toBeNull()
})

test('who writes on at a box writes at the caret', async () => {
  const editor = mount('a|\n\n- [ ] b')
  await editor.press('{Escape}{Tab}')
  expect(document.activeElement?.matches('[type=checkbox]')).toBe(true)
  await editor.press('xy')
  expect(editor.marked()).toBe('axy|\n\n- [ ] b')
})
