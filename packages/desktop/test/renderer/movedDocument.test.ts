import './fakeBridge'
import { expect, test, vi } from 'vitest'
import { main } from './fakeBridge'
import { openWindow } from './window'

test('a document that is saved in another folder leads to the same pictures and files', async () => {
  const files = ['/a/b c/owl 1.png', '/a/note.md', '/a/100%.png']
  Object.assign(fileUtils, { pathExists: async (path: string) => files.includes(path) })
  const { open, store } = openWindow()
  const text = (start: string) =>
    `![](${start}b%20c/owl%201.png "t") [n](${start}note.md#part) ![](<${start}100%.png>)\n\n*   \`![](note.md)\` ![](gone.png)\n`
  const tab = open('/a/one.md', text(''))
  store.FILE_SAVE_AS()
  main.write('/x y/two.md')
  // The second answer is for the text with other addresses.
  await vi.waitFor(() => main.write())
  expect(main.files.get('/x y/two.md')?.markdown).toBe(text('../a/'))
  expect(main.files.get('/a/one.md')?.markdown).toBe(text(''))
  expect(tab.isSaved).toBe(true)

  main.rename(tab.id, '/x y/two.md', '/a/b c/three.md')
  await vi.waitFor(() => main.write())
  expect(tab.markdown).toContain('![](owl%201.png "t") [n](../note.md#part)')
})
