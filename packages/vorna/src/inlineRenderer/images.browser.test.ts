import { afterEach, expect, test } from 'vitest'
import { mount, type TestEditor, unmountAll } from '../../test/support/editor'
import imageUrl from './icons/image.png?inline'

afterEach(unmountAll)

const wrapper = ({ vorna }: TestEditor) => vorna.domNode.querySelector<HTMLElement>('.vn-inline-image')

test('a picture loads once, and is there at once the next time', async () => {
  const editor = mount(`a| ![*b*](${imageUrl} "title")`)
  expect(wrapper(editor)?.matches('.vn-image-loading')).toBe(true)
  await expect.poll(() => wrapper(editor)?.matches('.vn-image-success.vn-small-image')).toBe(true)
  expect(wrapper(editor)?.querySelector('img')).toMatchObject({ alt: 'b', title: 'title' })

  await editor.press(' **b**')
  expect(wrapper(editor)?.matches('.vn-image-success.vn-small-image')).toBe(true)
  expect(wrapper(editor)?.id).toMatch(/^vn-\d+_8$/)
  editor.vorna.invalidateImageCache()
  expect(wrapper(editor)?.matches('.vn-image-loading')).toBe(true)
})

test('a picture that is missing says so, and is tried again', async () => {
  const editor = mount('a| ![b](/missing.png)')
  await expect.poll(() => wrapper(editor)?.matches('.vn-image-fail')).toBe(true)
  const { id } = wrapper(editor) ?? {}
  editor.vorna.editor.activeContentBlock?.update()
  expect(wrapper(editor)?.id).not.toBe(id)
})

test('an image without a source, and a tag with an alignment and a size', () => {
  expect(wrapper(mount('![]()'))?.matches('.vn-empty-image')).toBe(true)
  const aligned = wrapper(mount('a <img src="/a.png" data-align="center" width="0300" height="50%">'))
  expect(aligned?.matches('.center')).toBe(true)
})
