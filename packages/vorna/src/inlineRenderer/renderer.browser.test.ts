import { afterEach, expect, test } from 'vitest'
import { mount, unmountAll } from '../../test/support/editor'

test('x', async () => {
  const editor = mount('some **bo|ld** text')
  console.log(editor.vorna.domNode.innerHTML)
  await editor.press('x')
  console.log(editor.marked(), editor.disagreement())
})
