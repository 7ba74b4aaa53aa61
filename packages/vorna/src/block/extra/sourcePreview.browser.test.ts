import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { mount, unmountAll } from '../../../test/support/editor'

afterEach(unmountAll)

test('a right click on a formula leaves the caret where keys work', async () => {
  const { vorna } = mount('a\n\n$$\nx^2\n$$\n')
  const preview = vorna.domNode.querySelector<HTMLElement>('.vn-math-preview') ?? document.body
  await expect.poll(() => preview.querySelector('.katex')).not.toBeNull()
  await userEvent.click(preview, { button: 'right' })
  await userEvent.keyboard('y')
  expect(vorna.getMarkdown()).toBe('a\n\n$$\nyx^2\n$$\n')
})
