/** Real files: what a window's page is told of them, and what it is not. */
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Preferences } from '../../src/common/preferences'
import type { WatcherChange } from '../../src/common/records'
import { loadMarkdownFile, writeFile } from '../../src/main/filesystem'
import { getReadStamp } from '../../src/main/filesystem/markdown'
import { OpenFiles, openFilesOf, Watcher } from '../../src/main/watcher'
import { PACE } from '../../src/main/watcher/openFile'
import defaults from '../../static/preference.json'
import { application, type FakeWin, openWindow } from './fakeDesktop'

vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))

// Changed in place, so the watching code, which holds the same object, works with these shorter
// waits. LONG_ENOUGH is twice the new stable time and has to grow with it.
Object.assign(PACE, { idle: 30, look: 30, stable: 150 })
/** When no change has been reported by then, none will. */
const LONG_ENOUGH = 300

let folder: string
let preferences: Preferences
let watcher: Watcher
const windows: FakeWin[] = []
/**
 * Returns the same set of open files for a window at every call, which lets the tests write
 * filesOf(win) anew instead of keeping the object. The window is remembered for the clean-up.
 */
const filesOf = (win: FakeWin): OpenFiles => {
  windows.push(win)
  return openFilesOf(win) ?? new OpenFiles(win)
}
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'watched-'))
  preferences = { ...defaults } as Preferences
  // Reads the variable at each call, so a test can change a preference in the middle of its run.
  application.preferences.getItem = (key) => preferences[key as keyof Preferences]
  watcher = new Watcher()
})
// The watches end before the folder goes, so its removal is not one more change for them to look
// at.
afterEach(() => {
  watcher.close()
  for (const win of windows.splice(0)) openFilesOf(win)?.close()
  rmSync(folder, { recursive: true })
})

/** Comes with all its text at once: a reader that is quick would else find it empty. */
const file = (name: string, text = 'text\n'): string => {
  const path = join(folder, name)
  // Written beside the watched folder and not in it, so a watch on the folder never meets the
  // unfinished file.
  writeFileSync(`${folder}-new`, text)
  renameSync(`${folder}-new`, path)
  return path
}
/** Writes a new file and puts it in the place of the old one, as many programs do. */
const replace = (path: string, text: string): void => {
  writeFileSync(join(folder, 'temporary'), text)
  renameSync(join(folder, 'temporary'), path)
}
/**
 * Turns the messages into short lines. A change of an open document becomes "change open.md:
 * replaced", with its text trimmed; any other channel gets "tree " in front. The folder itself has
 * an empty name, hence the line "tree addDir " with a space at its end.
 */
const reports = (win: FakeWin): string[] =>
  win.sent.flatMap(([channel, ...changes]) =>
    (changes as WatcherChange[]).map(({ type, change: about }) => {
      const text = 'data' in about ? `: ${about.data?.markdown.trim()}` : ''
      return `${channel === 'ov::update-file' ? '' : 'tree '}${type} ${about.pathname.slice(folder.length + 1)}${text}`
    }),
  )
/** A document that is added without the state in which it was read is known by then. */
const settle = () => delay(100)
/** These, and no more. */
const expectReports = async (win: FakeWin, expected: string[]) => {
  // Waits first: polling alone would succeed at the first match and miss a surplus report that
  // comes later.
  await delay(LONG_ENOUGH)
  await expect.poll(() => reports(win)).toEqual(expected)
}

it('an open document: changes of others, in whatever way they write', async () => {
  const path = file('open.md')
  const [first, second] = [openWindow(), openWindow()]
  for (const win of [first, second]) filesOf(win).add(path)
  await settle()
  const expected: string[] = []
  // The messages are never cleared here, so each step compares the whole history, and a doubled
  // report in an earlier step would still show. A file that returns after its removal is an "add",
  // not a "change".
  for (const [change, report] of [
    [() => replace(path, 'replaced'), 'change open.md: replaced'],
    [() => replace(path, 'replaced again'), 'change open.md: replaced again'],
    [() => writeFileSync(path, 'in place'), 'change open.md: in place'],
    [() => rmSync(path), 'unlink open.md'],
    [() => writeFileSync(path, 'back'), 'add open.md: back'],
  ] as const) {
    change()
    expected.push(report)
    await expectReports(first, expected)
    await expect.poll(() => reports(second)).toEqual(expected)
  }
})

it('an open document whose folder comes later than its watch', async () => {
  const path = join(folder, 'later', 'open.md')
  const win = openWindow()
  filesOf(win).add(path)
  // Long enough for the watch to have found nothing several times over; it must go on looking
  // although even the folder is missing.
  await delay(2 * LONG_ENOUGH)
  mkdirSync(join(folder, 'later'))
  writeFileSync(path, 'there')
  await expect.poll(() => reports(win)).toEqual(['add later/open.md: there'])
  writeFileSync(path, 'changed')
  await expect.poll(() => reports(win).at(-1)).toBe('change later/open.md: changed')
})

it('a change that nobody was told of yet, when the document is about to be written', async () => {
  const path = file('typed.md')
  const win = openWindow()
  filesOf(win).add(path)
  await settle()
  replace(path, 'noticed')
  await expectReports(win, ['change typed.md: noticed'])
  await delay(1000)
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(false)

  // The same bytes are no change, however they came.
  utimesSync(path, 1, 1)
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(false)
  // Another file with the same bytes has taken the place. The expected list still has one entry,
  // so nothing was told a second time.
  replace(path, 'noticed')
  await expectReports(win, ['change typed.md: noticed'])

  // Taken from the monotonic clock, which the faked Date further down does not move. It marks a
  // moment before "theirs" was written.
  const before = performance.now()
  writeFileSync(path, 'theirs')
  // The report is read right after this without polling, so changedMeanwhile must itself have told
  // the window before it resolved.
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(true)
  expect(reports(win).at(-1)).toBe('change typed.md: theirs')
  // A save that was on its way decides nothing. Whoever saves after that has, and the own save is no news.
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(true)
  await delay(1000)
  // Nor does a clock that was set back meanwhile.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(false)
  vi.useRealTimers()
  // A text that waited for an answer all that time knows nothing of it either.
  expect(await filesOf(win).find(path)?.changedMeanwhile(false, before)).toBe(true)
  // The result of writeFile tells the watch which state of the file is the window's own. Without
  // it the next question would find a change.
  filesOf(win).saved(path, await writeFile(path, 'mine'))
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(false)
})

// Both texts have four bytes and both times are set to the same second, so length and modification
// time cannot reveal the change. The comparison with the stamp from reading has to rest on
// something more.
it('a change after which the file has its old length and time', async () => {
  const path = file('same.md', 'mine')
  utimesSync(path, 1, 1)
  const win = openWindow()
  filesOf(win).add(path, getReadStamp(await loadMarkdownFile(path, 'lf')))
  writeFileSync(path, 'ours')
  utimesSync(path, 1, 1)
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(true)
})

it('a change that nobody was told of yet, when the document gets another name', async () => {
  const [first, second] = [file('first.md'), file('second.md')]
  const win = openWindow()
  for (const path of [first, second]) {
    // The stamp belongs to the text as it was read, before the replacement. The rename follows at
    // once, so the watch has had no time to report under the old name.
    const opened = filesOf(win).add(path, getReadStamp(await loadMarkdownFile(path, 'lf')))
    replace(path, 'theirs')
    renameSync(path, `${path}.md`)
    opened.moved(`${path}.md`)
  }
  // The page has not heard of the new name yet.
  expect(await filesOf(win).find(first)?.changedMeanwhile()).toBe(true)
  // The reports carry the new names: "first.md" with ".md" appended is "first.md.md".
  await expect
    .poll(() => reports(win), { timeout: 10_000 })
    .toEqual(['change first.md.md: theirs', 'change second.md.md: theirs'])
})

it('a change between the reading of a document and its watch, or right after it began', async () => {
  const path = file('early.md', 'old')
  const win = openWindow()
  const doc = await loadMarkdownFile(path, 'lf')
  // Falls between reading and watching. A watch that took the file as it finds it for the known
  // state would never see this change; the stamp given to add shows that the window holds "old".
  replace(path, 'theirs')
  filesOf(win).add(path, getReadStamp(doc))
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(true)
  expect(reports(win)).toEqual(['change early.md: theirs'])
  // A second window with the same outdated stamp asks nothing, so here the watch has to find the
  // difference on its own.
  const other = openWindow()
  filesOf(other).add(path, getReadStamp(doc))
  // Nobody saves: it is told all the same.
  await expect.poll(() => reports(other)).toEqual(['change early.md: theirs'])
})

it('what cannot be read is kept from automatic saves, until it can be read again', async () => {
  const path = file('picture.md')
  const win = openWindow()
  filesOf(win).add(path, getReadStamp(await loadMarkdownFile(path, 'lf')))
  await settle()
  // In the first round the new content cannot be shown as text: the window gets a notification,
  // and an automatic save is held back. The second round brings readable text, after which the
  // same question is answered with false.
  for (const [text, told, isKept] of [
    ['\x01\x02\x03\x04', ['ov::show-notification', {}], true],
    ['text again', ['ov::update-file', { type: 'add' }], false],
  ] as const) {
    // Each round starts with a removal, so the last message is an "unlink" before the new content
    // arrives and cannot be mistaken for the result of the round before.
    rmSync(path)
    await expect.poll(() => win.sent.at(-1)).toMatchObject(['ov::update-file', { type: 'unlink' }])
    writeFileSync(path, text)
    await expect.poll(() => win.sent.at(-1)).toMatchObject(told)
    await delay(1000)
    expect(await filesOf(win).find(path)?.changedMeanwhile(true)).toBe(isKept)
  }
})

it('what can be read again is not written over, though the file looks the same', async () => {
  const path = file('locked.md')
  const win = openWindow()
  filesOf(win).add(path)
  await settle()
  // Both contents are four bytes long and get the same time, so the readable file looks just like
  // the one that failed.
  const writeAt = (text: string) => {
    writeFileSync(path, text)
    utimesSync(path, 1, 1)
  }
  writeAt('\x01\x02\x03\x04')
  await expect.poll(() => win.sent.at(-1), { timeout: 5000 }).toMatchObject(['ov::show-notification', {}])
  writeAt('read')
  // The window has never received this text, so even a save that somebody asked for must be
  // stopped once, and the text told.
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(true)
  expect(win.sent.at(-1)).toMatchObject(['ov::update-file', { type: 'change', change: { data: { markdown: 'read' } } }])
})

it('a file that has gone is written again only when somebody asks for it', async () => {
  const path = file('gone.md')
  const win = openWindow()
  filesOf(win).add(path, getReadStamp(await loadMarkdownFile(path, 'lf')))
  rmSync(path)
  // Passing true marks an automatic save. It is held back each time, but the removal is told only
  // once; the same question without the mark is answered with false, and the file may be written
  // anew.
  expect(await filesOf(win).find(path)?.changedMeanwhile(true)).toBe(true)
  expect(await filesOf(win).find(path)?.changedMeanwhile(true)).toBe(true)
  expect(reports(win)).toEqual(['unlink gone.md'])
  expect(await filesOf(win).find(path)?.changedMeanwhile()).toBe(false)
})

it.skipIf(process.platform === 'win32')(
  'a file that cannot be looked at has not gone, and is not written',
  async () => {
    const path = file('silent.md')
    const opened = filesOf(openWindow()).add(path)
    await settle()
    rmSync(path)
    // A link to itself exists but cannot be followed. The error differs from that of a missing
    // file, so the question is rejected instead of being answered, for both kinds of save.
    symlinkSync(path, path)
    for (const isAutomatic of [true, false]) await expect(opened.changedMeanwhile(isAutomatic)).rejects.toThrow('ELOOP')
  },
)

it('a save of the window itself is no change, but a formatter right after it is', async () => {
  const path = file('saved.md')
  const [saving, other] = [openWindow(), openWindow()]
  for (const win of [saving, other]) filesOf(win).add(path)
  await settle()
  const save = async (text: string) => {
    // Only the saving window learns that the write was its own; for the other one it is a change
    // like any other.
    filesOf(saving).saved(path, await writeFile(path, text))
  }
  await save('one')
  // Longer than the stable time of 150, so the first save can be looked at before the second one
  // comes.
  await delay(200)
  await save('two')
  await expect.poll(() => reports(other).at(-1)).toBe('change saved.md: two')
  await expectReports(saving, [])

  await save('three')
  // Same length as "three" and written directly after it. A watch that ignored everything for a
  // while after a save would swallow this.
  writeFileSync(path, 'THREE')
  await expectReports(saving, ['change saved.md: THREE'])
})

it('a file that comes back as it was, after its window has heard that it had gone', async () => {
  const path = file('back.md')
  const win = openWindow()
  filesOf(win).add(path)
  await settle()
  // The content is now known as the window's own save. It must be told all the same when it
  // returns, because the page has heard of the removal in between.
  filesOf(win).saved(path, await writeFile(path, 'saved'))
  renameSync(path, join(folder, 'away'))
  await expect.poll(() => reports(win)).toEqual(['unlink back.md'])
  renameSync(join(folder, 'away'), path)
  await expect.poll(() => reports(win)).toEqual(['unlink back.md', 'add back.md: saved'])

  // Only the tree notices that it was away for a moment.
  watcher.watch(win, folder)
  await expect.poll(() => reports(win)).toContain('tree add back.md')
  win.sent.length = 0
  rmSync(path)
  await expect.poll(() => reports(win)).toContain('tree unlink back.md')
  // Put back as soon as the tree has told of the removal. The text is the one the page had before,
  // and the document is still expected to report it, as a "change".
  file('back.md', 'saved')
  await expect.poll(() => reports(win)).toContain('change back.md: saved')
})

it('a folder: first what it holds, then every change at once', async () => {
  // A pattern without a slash hides a folder with all it holds, one with a slash is matched
  // against the path inside the opened folder, and a blank one must hide nothing. node_modules
  // stays hidden although no pattern here names it, and so do the pictures.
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
  win.sent.length = 0
  file('new.md', 'fresh')
  file('list.txt', 'list')
  file('picture.jpg')
  mkdirSync(join(folder, 'sub'))
  await expect.poll(() => reports(win).sort()).toEqual(['tree add list.txt', 'tree add new.md', 'tree addDir sub'])
  win.sent.length = 0
  file('old.md', 'changed')
  rmSync(join(folder, 'sub'), { recursive: true })
  await expect.poll(() => reports(win).sort()).toEqual(['tree change old.md', 'tree unlinkDir sub'])
})

it('a folder: other patterns hide and show what is there already', async () => {
  mkdirSync(join(folder, 'drafts'))
  for (const name of ['old.md', 'drafts/inside.md']) file(name)
  const win = openWindow()
  watcher.watch(win, folder)
  // The folder itself, "drafts" and the two files.
  await expect.poll(() => reports(win).length).toBe(4)
  // Hiding is told as a removal and showing as an addition, though nothing changes on the disk.
  // The second call swaps one pattern for another, so both kinds come from a single pass.
  const apply = async (patterns: string[], expected: string[]) => {
    win.sent.length = 0
    preferences.treePathExcludePatterns = patterns
    await watcher.applyExclusions()
    await expect.poll(() => reports(win).sort()).toEqual(expected)
  }
  await apply(['drafts'], ['tree unlink drafts/inside.md', 'tree unlinkDir drafts'])
  await apply(['old.md'], ['tree add drafts/inside.md', 'tree addDir drafts', 'tree unlink old.md'])
})

it('says nothing after its end, not even of a change that it has seen', async () => {
  const path = file('closed.md')
  const win = openWindow()
  filesOf(win).add(path)
  // Added twice and removed once below: the document stays watched until each add has had its
  // remove.
  filesOf(win).add(path)
  await settle()
  filesOf(win).remove(path)
  replace(path, 'seen by the second watch')
  const expected = ['change closed.md: seen by the second watch']
  await expectReports(win, expected)
  replace(path, 'not told')
  // Half of the stable time: the change may have been seen by now but is still waiting to be told.
  // Closing must drop it, so the expected list stays as it was.
  await delay(PACE.stable / 2)
  filesOf(win).close()
  await expectReports(win, expected)
})
