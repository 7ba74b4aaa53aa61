/*
 * Clicks task boxes in a mounted editor and compares the Markdown, the boxes on the page and the
 * steps of undo with what is expected. A click goes through the box to its item, and from there,
 * by option, to nested and outer items or to the order of the list.
 */
import { afterEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, unmountAll } from '../../../test/support/editor'
import type { IVornaOptions } from '../../types'

afterEach(unmountAll)

const NESTED = `- [ ] parent
  - [ ] one
  - [ ] two`
const LIST = `- [ ] A
- [ ] B
- [ ] C`

// The numbers say which boxes are clicked, in turn. In "a nested one again", box 0 checks three
// items; box 1 then clears "one", and with it the parent, while "two" stays checked.
it.each<[string, Partial<IVornaOptions>, string, number[], string]>([
  ['a box alone', {}, NESTED, [0], '- [x] parent\n  - [ ] one\n  - [ ] two'],
  ['a box with its nested ones', { autoCheck: true }, NESTED, [0], '- [x] parent\n  - [x] one\n  - [x] two'],
  ['all nested ones', { autoCheck: true }, NESTED, [1, 2], '- [x] parent\n  - [x] one\n  - [x] two'],
  ['a nested one again', { autoCheck: true }, NESTED, [0, 1], '- [ ] parent\n  - [ ] one\n  - [x] two'],
  ['the first of a list that orders itself', { autoMoveCheckedToEnd: true }, LIST, [0], '- [ ] B\n- [ ] C\n- [x] A'],
  ['two of them', { autoMoveCheckedToEnd: true }, LIST, [1, 0], '- [ ] C\n- [x] A\n- [x] B'],
])('clicking %s', async (_, options, markdown, clicks, expected) => {
  const editor = mount(markdown, options)
  const before = editor.markdown
  // Boxes are looked up anew for each click, since the list may have moved them. With clicks 1 and
  // 0, B goes to the end first, and box 0 of A, C, B is then A.
  for (const index of clicks) {
    const box = editor.vorna.domNode.querySelectorAll('input')[index]
    if (box) await userEvent.click(box)
  }
  expect(editor.markdown.trimEnd()).toBe(expected)
  expect(editor.disagreement()).toBeNull()
  const checked = [...editor.vorna.domNode.querySelectorAll('input')].map((box) => box.checked)
  expect(checked).toEqual([...expected.matchAll(/\[([x ])\]/g)].map(([, mark]) => mark === 'x'))

  // Taking it back moves nothing by itself.
  while (editor.vorna.editor.history.canUndo) editor.vorna.undo()
  expect(editor.markdown).toBe(before)
  expect(editor.disagreement()).toBeNull()
  // Class and property are set separately, so both are looked for.
  expect(editor.vorna.domNode.querySelectorAll('.vn-checkbox-checked, input:checked')).toHaveLength(0)
})

it('keeps the caret on its letter when its task moves', async () => {
  const editor = mount('- [ ] A\n- [ ] B|b', { autoMoveCheckedToEnd: true })
  const [box] = editor.vorna.domNode.querySelectorAll('input')
  if (box) await userEvent.click(box)
  // The letter shows where the caret really is after B was moved before A.
  await editor.press('x')
  expect(editor.marked()).toBe('- [ ] Bx|b\n- [x] A')
})

it('each click is taken back by itself, and without the words typed before it', async () => {
  const editor = mount('- [ ] A|')
  await editor.press('b')
  const [box] = editor.vorna.domNode.querySelectorAll('input')
  const seen = [editor.marked()]
  for (let clicks = 0; clicks < 2 && box; clicks++) {
    await userEvent.click(box)
    // Newest first, which is the order in which undo comes back to them.
    seen.unshift(editor.marked())
  }
  for (const before of seen.slice(1)) {
    editor.vorna.undo()
    expect(editor.marked()).toBe(before)
  }
  expect(seen).toEqual(['- [ ] Ab|', '- [x] Ab|', '- [ ] Ab|'])
})
