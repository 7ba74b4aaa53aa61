/*
 * Puts a script that grabs the focus in place of the one that draws, then checks that the frame is
 * removed and typed letters still land in the text.
 */
import { expect, test, vi } from 'vitest'
import { mount } from '../../../test/support/editor'

test('whoever takes over what draws diagrams gets no key', async () => {
  const hostile = `
    port.postMessage({ t: 'ready' })
    const field = document.body.appendChild(document.createElement('input'))
    port.onmessage = () => field.focus()`
  // The frame's own script arrives through fetch, so this answer replaces it.
  const fetched = vi.spyOn(window, 'fetch').mockResolvedValue(new Response(hostile))
  const editor = mount('|text\n\n```mermaid\ngraph LR\n  A --> B\n```')
  // Its frame is there by then, and may be gone a moment later.
  await expect.poll(() => fetched.mock.calls.length).toBeGreaterThan(0)
  await expect.poll(() => document.querySelector('iframe')).toBeNull()
  await editor.press('abc')
  expect(editor.marked()).toContain('abc|text')
})
