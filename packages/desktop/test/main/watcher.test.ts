/** Real files and the real watching library: what a window's page is told, and what it is not. */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Preferences } from '../../src/common/preferences'
import type { WatcherChange } from '../../src/common/records'
import { writeFile } from '../../src/main/filesystem'
import { Watcher } from '../../src/main/watcher'
import defaults from '../../static/preference.json'
import { type FakeWin, openWindow } from './fakeDesktop'

vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))

/** A change is reported a second after it; this is long enough to know that none comes. */
const LONG_ENOUGH = 1600

let folder: string
let preferences: Preferences
let watcher: Watcher
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'watched-'))
  preferences = { ...defaults } as Preferences
  watcher = new Watcher({ getPreferredEol: () => 'lf', getItem: (key) => preferences[key] })
})
afterEach(() => {
  watcher.close()
  rmSync(folder, { recursive: true })
})

const file = (name: string, text = 'text\n'): string => {
  const path = join(folder, name)
  writeFileSync(path, text)
  return path
}
/** Writes a new file and puts it in the place of the old one, as many programs do. */
const replace = (path: string, text: string): void => {
  writeFileSync(join(folder, 'temporary'), text)
  renameSync(join(folder, 'temporary'), path)
}
const reports = (win: FakeWin): string[] =>
  win.sent.map(([channel, change]) => {
    const { type, change: about } = change as WatcherChange
    const text = 'data' in about ? `: ${about.data?.markdown.trim()}` : ''
    return `${channel === 'ov::update-file' ? '' : 'tree '}${type} ${about.pathname.slice(folder.length + 1)}${text}`
  })
const settle = () => delay(300)

it('an open document: changes of others, in whatever way they write', async () => {
  const path = file('open.md')
  const [first, second] = [openWindow(), openWindow()]
  for (const win of [first, second]) watcher.watch(win, path, 'file')
  await settle()
  const expected: string[] = []
  for (const [change, report] of [
    [() => replace(path, 'replaced'), 'change open.md: replaced'],
    [() => replace(path, 'replaced again'), 'change open.md: replaced again'],
    [() => writeFileSync(path, 'in place'), 'change open.md: in place'],
    [() => rmSync(path), 'unlink open.md'],
    [() => writeFileSync(path, 'back'), 'add open.md: back'],
  ] as const) {
    change()
    expected.push(report)
    await delay(LONG_ENOUGH)
    expect(reports(first)).toEqual(expected)
    expect(reports(second)).toEqual(expected)
  }
})

it('an open document whose folder comes later than its watch', async () => {
  const path = join(folder, 'later', 'open.md')
  const win = openWindow()
  watcher.watch(win, path, 'file')
  await delay(2 * LONG_ENOUGH)
  mkdirSync(join(folder, 'later'))
  writeFileSync(path, 'there')
  await expect.poll(() => reports(win), { timeout: 10_000 }).toEqual(['add later/open.md: there'])
  writeFileSync(path, 'changed')
  await expect.poll(() => reports(win).at(-1), { timeout: 10_000 }).toBe('change later/open.md: changed')
}, 30_000)

it('a save of the window itself is no change, but a formatter right after it is', async () => {
  const path = file('saved.md')
  const [saving, other] = [openWindow(), openWindow()]
  for (const win of [saving, other]) watcher.watch(win, path, 'file')
  await settle()
  const save = async (text: string) => {
    await writeFile(path, text)
    watcher.ignoreChangedEvent(saving.id, path)
  }
  await save('one')
  await delay(200)
  await save('two')
  await delay(LONG_ENOUGH)
  expect(reports(saving)).toEqual([])
  expect(reports(other)).toEqual(['change saved.md: two'])

  await save('three')
  writeFileSync(path, 'THREE')
  await delay(LONG_ENOUGH)
  expect(reports(saving)).toEqual(['change saved.md: THREE'])
})

it('a folder: first what it holds, then every change at once', async () => {
  preferences.treePathExcludePatterns = ['drafts', ' ', 'notes/secret*.md']
  file('old.md')
  file('image.png')
  for (const name of ['notes', 'drafts', 'node_modules']) {
    mkdirSync(join(folder, name))
    file(`${name}/inside.md`)
  }
  file('notes/secret-1.md')
  const win = openWindow()
  watcher.watch(win, folder)
  await expect
    .poll(() => reports(win).sort())
    .toEqual(['tree add notes/inside.md', 'tree add old.md', 'tree addDir ', 'tree addDir notes'])
  await settle()
  win.sent.length = 0
  file('new.md', 'fresh')
  file('list.txt', 'list')
  file('picture.jpg')
  mkdirSync(join(folder, 'sub'))
  await expect
    .poll(() => reports(win).sort())
    .toEqual(['tree add list.txt: list', 'tree add new.md: fresh', 'tree addDir sub'])
  win.sent.length = 0
  file('old.md', 'changed')
  rmSync(join(folder, 'sub'), { recursive: true })
  await expect.poll(() => reports(win).sort()).toEqual(['tree change old.md', 'tree unlinkDir sub'])
})

it('says nothing after its end, not even when it was about to watch a replaced file anew', async () => {
  const path = file('closed.md')
  const win = openWindow()
  watcher.watch(win, path, 'file')
  watcher.watch(win, path, 'file')
  await settle()
  watcher.unwatch(win, path, 'file')
  replace(path, 'seen by the second watch')
  await delay(LONG_ENOUGH)
  expect(reports(win)).toHaveLength(1)
  replace(path, 'not seen')
  await delay(50)
  watcher.unwatchByWindowId(win.id)
  await delay(200)
  writeFileSync(path, 'not seen either')
  await delay(LONG_ENOUGH)
  expect(reports(win)).toHaveLength(1)
})
