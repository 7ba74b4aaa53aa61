/*
 * Checks that a page can learn the path of a file that was dropped on it or chosen in a field, and
 * that a drop elsewhere leads nowhere. The tests share one window, and handlers added to the page
 * stay there, so results are left on `window` and read from the test. The paths cover a space,
 * letters beyond ASCII and a folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Win } from '../src'
import { asPage, dropFiles, evaluate, waitFor } from '../src/testing'
import { makeFolder, type Started, start } from './harness'

let started: Started
let win: Win
const folder = makeFolder()
const paths = ['ein Bild.png', 'notes äö.md', 'folder'].map((name) => join(folder, name))

beforeAll(async () => {
  writeFileSync(paths[0]!, 'png')
  writeFileSync(paths[1]!, 'text')
  mkdirSync(paths[2]!)
  started = await start()
  win = await started.open()
})

afterAll(() => started.end())

test('the page knows the paths of dropped files in its own handler', async () => {
  // A browser fires `drop` only where `dragover` was prevented, hence the two handlers.
  await evaluate(
    win,
    `(() => {
      const text = document.querySelector('#text')
      text.addEventListener('dragover', (event) => event.preventDefault())
      text.addEventListener('drop', (event) => {
        event.preventDefault()
        const files = [...event.dataTransfer.files]
        window.dropped = [files.map(runtime.pathForFile), files.map(({ name }) => name), event.clientX]
      })
    })()`,
  )
  await dropFiles(win, '#text', paths)
  // 400 is half of the 800 that the harness gives as the window's width.
  expect(await waitFor(() => evaluate<unknown>(win, 'window.dropped'))).toEqual([
    paths,
    ['ein Bild.png', 'notes äö.md', 'folder'],
    400,
  ])
})

test('a file dropped beside its target is not loaded as a page', async () => {
  // The handler of the test before is still in place, so its result is cleared.
  await evaluate(win, 'window.dropped = null')
  await dropFiles(win, { x: 400, y: 500 }, paths.slice(1, 2))
  // A page that is not loaded sends no event to wait for, so the test gives it time.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(await evaluate(win, 'document.title')).toBe('Fixture')
  expect(started.runtime.windows).toEqual([win])
})

test('a file chosen in a field has its path when the page hears of it', async () => {
  await evaluate(
    win,
    `void document.querySelector('#file').addEventListener('change', (event) => {
      window.chosen = [event.target.files.length, runtime.pathForFile(event.target.files[0])]
    })`,
  )
  // Page scripts may not put a path into a file field, so this goes through the DevTools protocol,
  // which needs the document's root to find the node.
  const { session } = asPage(win)
  const { root } = await session.send('DOM.getDocument')
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: '#file' })
  await session.send('DOM.setFileInputFiles', { files: [paths[1]!], nodeId })
  expect(await waitFor(() => evaluate<unknown>(win, 'window.chosen'))).toEqual([1, paths[1]])
  expect(await evaluate(win, `runtime.pathForFile(new File([], 'made.txt'))`)).toBe('')
})
