/*
 * Sends the request for image paths through a fake window to the registered handler and checks the
 * names that come back from a real temporary folder. The path of a note in that folder goes along
 * with the request, and `assets/` is found beside that note. The steps of the test build on one
 * another: a picture is added and the folder renamed between requests.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { ImagePathItem } from '../../src/common/records'
import { log } from '../../src/main/logger'
import { registerImagePathHandlers } from '../../src/main/services/imagePaths'
import { openWindow, receive } from './fakeDesktop'

vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))
registerImagePathHandlers()

const folder = mkdtempSync(join(tmpdir(), 'images-'))
const errors = vi.spyOn(log, 'error').mockImplementation(() => {})
afterAll(() => rmSync(folder, { recursive: true }))

async function complete(src: string): Promise<string[]> {
  const items = await receive(openWindow(), 'ov::ask-for-image-auto-path', join(folder, 'notes.md'), src)
  return (items as ImagePathItem[]).map(({ file, type }) => (type === 'directory' ? `${file}/` : file))
}

it('offers folders and images of the folder typed so far, and keeps up with it', async () => {
  const assets = join(folder, 'assets')
  for (const name of ['assets', 'assets/cats', 'assets/$RECYCLE.BIN']) mkdirSync(join(folder, name))
  for (const name of ['car.PNG', 'scan.jpg', 'dog.svg', 'cat.txt']) writeFileSync(join(assets, name), '')
  // The link points to a picture, yet `link.png` is missing from the expected list, like `cat.txt`
  // and `$RECYCLE.BIN`.
  symlinkSync('car.PNG', join(assets, 'link.png'))

  expect((await complete('assets/')).sort()).toEqual(['car.PNG', 'cats/', 'dog.svg', 'scan.jpg'])
  // `car.PNG` and `cats/` begin with `ca` and may come in either order; `scan.jpg` merely contains
  // it and comes last.
  expect(await complete(join(assets, 'ca'))).toEqual([
    expect.stringMatching('^ca'),
    expect.stringMatching('^ca'),
    'scan.jpg',
  ])
  expect(await complete('')).toEqual([])

  // The folder has been listed before, so an answer from an outdated listing would miss this
  // picture.
  writeFileSync(join(assets, 'new.gif'), '')
  expect(await complete('assets/new')).toEqual(['new.gif'])

  // A folder that has gone gives an empty list and a logged error, not a rejected request.
  renameSync(assets, join(folder, 'pictures'))
  expect(await complete('assets/')).toEqual([])
  expect(errors).toHaveBeenCalled()
})
