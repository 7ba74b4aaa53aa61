import { expect, test } from 'vitest'
import type { IVornaOptions } from '../../src/types'
import { mount, nextFrame, type TestEditor } from './editor'

/** The Markdown before, with the caret as "|"; the keys; the Markdown after. */
export type KeyCase = [before: string, keys: string, after: string]

/**
 * Presses the keys of each case and compares. Then the editor must go on: one more letter leaves a document
 * that reads back as it is, undo gives the first one back, and redo the last.
 */
export function testKeys(cases: KeyCase[], options: Partial<IVornaOptions> & { caret?: string } = {}) {
  test.each(cases)('%j %s', async (before, keys, after) => {
    const editor = mount(before, options)
    const original = editor.markdown
    // Nobody types before the editor knows where the caret is.
    await nextFrame()
    await editor.press(keys)
    expect(editor.marked()).toBe(after)
    await editor.press('x')
    expect(editor.disagreement()).toBeNull()

    const last = editor.markdown
    repeat(editor, () => editor.vorna.undo())
    expect(editor.markdown).toBe(original)
    expect(editor.disagreement()).toBeNull()
    repeat(editor, () => editor.vorna.redo())
    expect(editor.markdown).toBe(last)
    expect(editor.disagreement()).toBeNull()
  })
}

/** Until it changes nothing more. Blanks at the beginning of a text are seen, but not written. */
function repeat({ vorna }: TestEditor, step: () => void) {
  const look = () => JSON.stringify(vorna.getState())
  for (let count = 0, before = ''; before !== look() && count < 50; count++) {
    before = look()
    step()
  }
}
