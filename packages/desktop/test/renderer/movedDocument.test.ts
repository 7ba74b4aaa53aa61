/*
 * Moves documents, folders and pictures about and checks that the relative addresses in the texts
 * still lead to the same files. Open tabs are corrected in the window and written through
 * main.write(), while closed documents are read and changed through handlers on main.invoke. The
 * pathExists list describes the disk as it is after the move, and decides which addresses lead
 * anywhere. The last test moves a document while a question about foreign changes is still open.
 */
import './fakeBridge'
import { expect, test, vi } from 'vitest'
import { bus } from '../../src/renderer/src/bus'
import { fileUtils } from '../../src/renderer/src/services/bridge'
import { useProjectStore } from '../../src/renderer/src/store/project'
import { main } from './fakeBridge'
import { openWindow } from './window'

test('a document that is saved in another folder leads to the same pictures and files', async () => {
  const files = ['/a/b c/owl 1.png', '/a/note.md', '/a/100%.png']
  Object.assign(fileUtils, { pathExists: async (path: string) => files.includes(path) })
  const { open, store } = openWindow()
  // Only the addresses that take the start may change. The one inside backticks is code, and
  // gone.png does not exist, so both stay.
  const text = (start: string) =>
    `![](${start}b%20c/owl%201.png "t") [n](${start}note.md#part) ![](<${start}100%.png>)\n\n*   \`![](note.md)\` ![](gone.png)\n`
  const tab = open('/a/one.md', text(''))
  store.FILE_SAVE_AS()
  // Answers the request to save with the new path; the text is corrected for its new folder
  // afterwards.
  main.write('/x y/two.md')
  // The second answer is for the text with other addresses.
  await vi.waitFor(() => main.write())
  // From '/x y' the files are reached through ../a/, while the old file keeps its text.
  expect(main.files.get('/x y/two.md')?.markdown).toBe(text('../a/'))
  expect(main.files.get('/a/one.md')?.markdown).toBe(text(''))
  expect(tab.isSaved).toBe(true)

  main.rename(tab.id, '/x y/two.md', '/a/b c/three.md')
  await vi.waitFor(() => main.write())
  // Now the picture lies in the document's own folder and needs no '../', but note.md is one
  // folder up.
  expect(tab.markdown).toContain('![](owl%201.png "t") [n](../note.md#part)')
})

test('so do the documents in a folder that the side bar moves, with a tab and without one', async () => {
  // As they are after the move.
  const there = ['/pictures/owl.png', '/old/notes/deep/b.md', '/old/notes/own.png']
  Object.assign(fileUtils, { pathExists: async (path: string) => there.includes(path) })
  const { open } = openWindow()
  // Only the first address leaves the moved folder and changes. deep/b.md and own.png moved along,
  // so the way to them is the same, and ../gone.png leads nowhere.
  const text = (way: string) => `![](${way}pictures/owl.png) [](deep/b.md) ![](own.png) ![](../gone.png)\n`
  const tab = open('/notes/open.md', text('../'))
  // Keyed by the paths after the move. ../notes/own.png still leads from /old/notes to its own
  // folder, so it must stay as well.
  const closed = new Map([
    ['/old/notes/open.md', text('../')],
    ['/old/notes/closed.md', `${text('../')}![](../notes/own.png)\n`],
  ])
  Object.assign(main.invoke, {
    'ov::list-documents': () => [...closed.keys()],
    'ov::read-document': (path: string) => closed.get(path),
    'ov::change-document': (path: string, _before: string, after: string) => closed.set(path, after) && undefined,
  })
  bus.emit('project:renamed', { src: '/notes', dest: '/old/notes' })
  // waitFor repeats the call until it stops throwing, since the correction is made asynchronously.
  await vi.waitFor(() => main.write())
  expect(tab.markdown).toBe(text('../../'))
  await vi.waitFor(() => expect(closed.get('/old/notes/closed.md')).toContain('../../'))
  expect(closed.get('/old/notes/closed.md')).toBe(`${text('../../')}![](../notes/own.png)\n`)
  // Its tab has written it.
  expect(closed.get('/old/notes/open.md')).toBe(text('../'))
})

test('what stays where it is leads to what was moved or renamed', async () => {
  const there = ['/b/owl two.png', '/new/c.md', '/d.png']
  Object.assign(fileUtils, { pathExists: async (path: string) => there.includes(path) })
  const { open } = openWindow()
  // The same picture appears twice, once with a title. Both addresses must change, with the title
  // kept and the space in the new name written as %20.
  const tab = open('/open.md', '![](a/owl.png "t") ![](a/owl.png) ![](d.png)\n')
  const closed = new Map([['/notes/closed.md', '[](../old/c.md#part) ![](../d.png) [](../gone/c.md)\n']])
  Object.assign(main.invoke, {
    'ov::list-documents': () => [...closed.keys()],
    'ov::read-document': (path: string) => closed.get(path),
    'ov::change-document': (path: string, _before: string, after: string) => closed.set(path, after) && undefined,
  })
  bus.emit('project:renamed', { src: '/a/owl.png', dest: '/b/owl two.png' })
  await vi.waitFor(() => main.write())
  expect(tab.markdown).toBe('![](b/owl%20two.png "t") ![](b/owl%20two.png) ![](d.png)\n')
  // Here a folder is renamed, so the address of a file inside it must follow. The #part is kept,
  // and ../gone/c.md stays since nothing lies there.
  bus.emit('project:renamed', { src: '/old', dest: '/new' })
  await vi.waitFor(() => expect(closed.get('/notes/closed.md')).toContain('new'))
  expect(closed.get('/notes/closed.md')).toBe('[](../new/c.md#part) ![](../d.png) [](../gone/c.md)\n')
})

test('after an end in the middle, only what was not corrected yet is read as it stood before', async () => {
  // '../x.png' leads to a picture from the old folder and from the new one. The file alone
  // therefore cannot tell whether a document was corrected already.
  const there = ['/a/x.png', '/b/x.png', '/b/c/left.md']
  Object.assign(fileUtils, { pathExists: async (path: string) => there.includes(path) })
  const { open } = openWindow()
  const tab = open('/b/c/corrected.md', '![](../x.png)\n')
  const closed = new Map([
    ['/b/c/left.md', '![](../x.png)\n'],
    ['/naming.md', '[](a/c/left.md)\n'],
  ])
  // The list for /b/c names left.md alone, so the open corrected.md must keep its text.
  Object.assign(main.invoke, {
    'ov::list-documents': (path: string) => [path === '/b/c' ? '/b/c/left.md' : '/naming.md'],
    'ov::read-document': (path: string) => closed.get(path),
    'ov::change-document': (path: string, _before: string, after: string) => closed.set(path, after) && undefined,
  })
  useProjectStore().RESTORE_BUFFERED_STATE({ rootDirectory: '/' })
  const move = { src: '/a/c', dest: '/b/c', since: 1 }
  main.push('ov::follow-move', move)
  await vi.waitFor(() => expect(main.sent).toContainEqual(['ov::move-followed', move]))
  // left.md is read as if it still stood in /a/c, where ../x.png was /a/x.png; from /b/c that is
  // ../../a/x.png.
  expect([...closed.values(), tab.markdown]).toEqual(['![](../../a/x.png)\n', '[](b/c/left.md)\n', '![](../x.png)\n'])
})

test('a text that others have written still takes the place of the own one after a move', async () => {
  Object.assign(main.invoke, { 'ov::list-documents': () => [] })
  const { open, store } = openWindow()
  const tab = open('/a/one.md', 'text\n')
  // Gives the tab an unsaved text of its own, so the change from outside has to ask first.
  store.LISTEN_FOR_CONTENT_CHANGE({ id: tab.id, markdown: 'mine\n' })
  const data = main.document('/a/one.md', 'theirs\n')
  main.push('ov::update-file', { type: 'change', change: { pathname: '/a/one.md', data } })
  // The path changes between the question and its answer, so the answer must apply to the tab
  // under its new path.
  bus.emit('project:renamed', { src: '/a', dest: '/b' })
  tab.notifications[0]?.action?.(true)
  expect([tab.pathname, tab.markdown, tab.isSaved]).toEqual(['/b/one.md', 'theirs\n', true])
})
