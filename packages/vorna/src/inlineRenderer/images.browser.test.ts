/*
 * Mounts an editor in a real browser and follows the wrapper of an inline image by its classes:
 * loading, then success or fail, or empty at once when there is no source. Loads finish later, so
 * their outcome is polled, while what a redraw gives from the cache is read directly. The `|` in a
 * mounted text is the caret.
 */
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, nextFrame, type TestEditor, unmountAll } from '../../test/support/editor'
import imageUrl from './icons/image.png?inline'

afterEach(unmountAll)

const wrapper = ({ vorna }: TestEditor) => vorna.domNode.querySelector<HTMLElement>('.vn-inline-image')

test('a picture loads once, and is there at once the next time', async () => {
  const editor = mount(`a| ![*b*](${imageUrl} "title")`)
  expect(wrapper(editor)?.matches('.vn-image-loading')).toBe(true)
  await expect.poll(() => wrapper(editor)?.matches('.vn-image-success.vn-small-image')).toBe(true)
  // `picture` strips Markdown signs from the alternative text, so `*b*` arrives as `b`.
  expect(wrapper(editor)?.querySelector('img')).toMatchObject({ alt: 'b', title: 'title' })

  await editor.press(' **b**')
  expect(wrapper(editor)?.matches('.vn-image-success.vn-small-image')).toBe(true)
  // Once loaded, the id ends in the token's start: 2 at first, and 8 behind the six typed
  // characters.
  expect(wrapper(editor)?.id).toMatch(/^vn-\d+_8$/)
  editor.vorna.invalidateImageCache()
  expect(wrapper(editor)?.matches('.vn-image-loading')).toBe(true)
})

test('loading all pictures again leaves the caret in its place', () => {
  const editor = mount('a **b|** c')
  editor.vorna.invalidateImageCache()
  expect(editor.marked()).toBe('a **b|** c')
})

test('a picture that is missing says so, and is tried again', async () => {
  const editor = mount('a| ![b](/missing.png)')
  await expect.poll(() => wrapper(editor)?.matches('.vn-image-fail')).toBe(true)
  const { id } = wrapper(editor) ?? {}
  editor.vorna.editor.activeContentBlock?.update()
  // Only successful loads are reused, so drawing after a failure starts a new load under a new id.
  expect(wrapper(editor)?.id).not.toBe(id)
})

test('an image without a source, and a tag with an alignment and a size', () => {
  expect(wrapper(mount('![]()'))?.matches('.vn-empty-image')).toBe(true)
  const aligned = wrapper(mount('a <img src="/a.png" data-align="center" width="0300" height="50%">'))
  expect(aligned?.matches('.center')).toBe(true)
})

test('a selected picture stays marked when its paragraph is drawn again', async () => {
  const editor = mount(`a| **b** ![](${imageUrl}) ![](${imageUrl})`)
  const { selection } = editor.vorna.editor
  const wrappers = () => [...editor.vorna.domNode.querySelectorAll('.vn-inline-image')]
  await expect.poll(() => wrappers().every((image) => image.matches('.vn-image-success'))).toBe(true)
  await userEvent.click(wrappers()[0]?.querySelector('img') ?? document.body)
  await nextFrame()
  selection.image?.block.update()
  // Both pictures share source and raw text; only their start in the block tells them apart.
  expect(wrappers().map((image) => image.matches('.vn-inline-image-selected'))).toEqual([true, false])
  // The redraw gives the wrapper another id, which the selection has to take over.
  expect(selection.image?.imageId).toBe(wrappers()[0]?.id)
})

test('a drawing without a size can be seen', async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 20 10"><rect width="20" height="10"/></svg>'
  const editor = mount(`a| ![](data:image/svg+xml;base64,${btoa(svg)})`)
  // The place is as wide as its picture, so `withSize` must write a width, 300 if none is known.
  await expect.poll(() => wrapper(editor)?.querySelector('img')?.clientWidth).toBeGreaterThan(100)
})
