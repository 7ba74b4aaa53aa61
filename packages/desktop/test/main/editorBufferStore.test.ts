/*
 * Plays whole runs of the application against an EditorBufferStore on a temporary folder. A fake
 * window gets a restore id, sends its state through the 'update-buffer-state' channel, and the
 * tests look at what then lies on disk or what a newly constructed store reads from it. The id has
 * to be set before a state is sent, because a state from a window without one is refused. Folder,
 * console spies and the texts remembered by the renderer's knownTexts are shared within the file.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { BufferedState } from '../../src/common/records'
import { EditorBufferStore } from '../../src/main/editorBufferStore'
import { setRestoreBufferId } from '../../src/main/windows/restoreBufferId'
import { forgetKnownTexts, withoutKnownTexts } from '../../src/renderer/src/store/knownTexts'
import { openWindow, receive } from './fakeDesktop'

// Vitest lifts this call above the imports, so the factory has to import the fake itself and
// cannot use the names imported above.
vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))

let folder: string
/**
 * Silenced and counted. The clearAllMocks in afterEach resets the counts but leaves the empty
 * implementations in place.
 */
const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {})
beforeEach(() => {
  // The inner folder is not created here, so a store has to cope with its absence; cleaning up
  // removes the parent.
  folder = join(mkdtempSync(join(tmpdir(), 'states-')), 'editorStates')
})
afterEach(() => {
  rmSync(join(folder, '..'), { recursive: true })
  vi.clearAllMocks()
})

/**
 * A second store on the same folder stands for the next run: what it knows comes from the disk.
 */
const start = () => new EditorBufferStore(folder)
const state = (...saved: boolean[]) => ({ version: 1, tabs: saved.map((isSaved) => ({ isSaved })) }) as BufferedState
const file = (id: string) => join(folder, `${id}_editor_buffer_store.json`)
const files = () => readdirSync(folder).sort()

async function openStored(id: string, ...saved: boolean[]) {
  const win = openWindow()
  setRestoreBufferId(win, id)
  expect(await receive(win, 'update-buffer-state', state(...saved))).toBe(true)
  return win
}

it('keeps the last state of each window, whole', async () => {
  start()
  await openStored('a', true)
  await openStored('a', false)
  await openStored('b', true)
  expect(files()).toEqual(['a_editor_buffer_store.json', 'b_editor_buffer_store.json'])
  expect(readFileSync(file('a'), 'utf8')).toBe('{"version":1,"tabs":[{"isSaved":false}]}')
  expect(start().list().sort()).toEqual(['a', 'b'])

  // This window never got a restore id, so its state is answered with false and one warning.
  expect(await receive(openWindow(), 'update-buffer-state', state())).toBe(false)
  expect(warnings).toHaveBeenCalledOnce()
})

it('puts long texts together again from what has changed in them', async () => {
  const store = start()
  const win = openWindow()
  setRestoreBufferId(win, 'a')
  const tab = (id: string, markdown: string) => ({ id, filename: id, markdown })
  const documents = ['1', '2', '3'].map((id) => ({ id }))
  const send = async (...tabs: ReturnType<typeof tab>[]) => {
    const sent = withoutKnownTexts({ version: 1, tabs } as BufferedState, documents)
    expect(await receive(win, 'update-buffer-state', sent)).toBe(true)
    expect(store.read('a').tabs).toEqual(tabs)
    return JSON.stringify(sent).length
  }
  const book = 'A long line of text.\n'.repeat(5000)
  // Ten characters in the middle give way to eight UTF-16 units, so only a small piece of the
  // 105,000 characters differs.
  const edited = `${book.slice(0, 40_000)}👩 typed${book.slice(40_010)}`
  expect(await send(tab('1', book), tab('2', 'short'))).toBeGreaterThan(book.length)
  expect(await send(tab('1', edited), tab('2', 'shorter'))).toBeLessThan(500)
  // Both emoji begin with the same surrogate, so the first differing unit lies inside a character.
  // The tabs also change places, which shows that texts are matched by id and not by position.
  await send(tab('2', 'short'), tab('1', edited.replace('👩', '👨')), tab('3', book))
  await send(tab('1', 'cut'), tab('3', `${book}!`))
  await send(tab('1', book), tab('3', ''))

  // Whatever went wrong on the way, nothing is made up, and the next state is whole.
  const lost = withoutKnownTexts({ version: 1, tabs: [tab('1', edited)] } as BufferedState, documents)
  // The text was left out because the renderer counts it as known, but this window never sent it.
  // Forgetting the known texts makes the next state carry everything again.
  await expect(receive(openWindow(), 'update-buffer-state', lost)).rejects.toThrow('not known')
  forgetKnownTexts(documents)
  await send(tab('1', edited))
})

it('writes a picture once, for as long as a state has it', async () => {
  const picture = (letter: string) => `![ä](data:image/png;base64,${letter.repeat(50_000)})`
  const pictures = () => readdirSync(join(folder, 'pictures')).length
  const tab = (id: string, markdown: string, isSaved = false) => ({ id, filename: id, markdown, isSaved })
  const send = async (id: string, ...tabs: ReturnType<typeof tab>[]) => {
    const win = openWindow()
    setRestoreBufferId(win, id)
    expect(await receive(win, 'update-buffer-state', { version: 1, tabs } as BufferedState)).toBe(true)
    expect(start().read(id)).toEqual({ version: 1, tabs })
    expect(readFileSync(file(id)).length).toBeLessThan(1000)
  }
  const store = start()
  // The first picture occurs twice but makes one file. The lone surrogate has to survive too,
  // although UTF-8 cannot hold it unescaped.
  await send('a', tab('1', `One\n\n${picture('a')} \ud835 ${picture('b')}${picture('a')}`), tab('2', 'none'))
  expect(pictures()).toBe(2)
  const first = join(folder, 'pictures', readdirSync(join(folder, 'pictures'))[0] ?? '')
  const { ino } = statSync(first)
  await send('a', tab('1', `Two\n\n${picture('a')}${picture('b')}${picture('c')}`))
  await send('b', tab('3', picture('c')), tab('4', picture('d'), true))
  // An unchanged inode shows that the picture was not replaced by a new file. Four remain because
  // both states share the third.
  expect(statSync(first).ino).toBe(ino)
  expect(pictures()).toBe(4)

  // One that could not be read may be mended by hand.
  writeFileSync(`${file('b')}.unreadable`, readFileSync(file('b')))
  // Only the first two pictures go: the other two are still named by the state of b and by its
  // unreadable copy.
  store.discard('a')
  expect(pictures()).toBe(2)
  await send('a', tab('1', picture('a')))
  rmSync(`${file('b')}.unreadable`)
  start().discard('b')
  expect(pictures()).toBe(1)

  // Without its picture the text must not come back as if it were whole.
  rmSync(join(folder, 'pictures'), { recursive: true })
  expect(() => start().read('a')).toThrow()
  start().restore('a')
  expect(files()).toEqual(['a_editor_buffer_store.json.unreadable'])
})

it('keeps the texts of the last run while their window is still being restored', async () => {
  start()
  await openStored('a', false)
  start()
  const win = openWindow()
  setRestoreBufferId(win, 'a')
  // After a start, an empty state must not replace the stored tabs. Once a state with tabs has
  // arrived, an empty one is accepted.
  expect(await receive(win, 'update-buffer-state', state())).toBe(false)
  expect(await receive(win, 'update-buffer-state', state(true))).toBe(true)
  expect(await receive(win, 'update-buffer-state', state())).toBe(true)
})

// The columns are the saved flags, whether other windows are open, whether the application quits,
// and whether the file goes. It goes only if every tab is saved, another window stays and nothing
// quits; no tabs count as all saved.
it.each([
  ['all tabs saved, another window open', [true, true], true, false, true],
  ['no tabs, another window open', [], true, false, true],
  ['an unsaved tab', [true, false], true, false, false],
  ['the last window', [true], false, false, false],
  ['the application quits', [true], true, true, false],
] as const)('a window closes: %s', async (_, saved, hasOthers, isQuitting, isDeleted) => {
  const store = start()
  await openStored('a', ...saved)
  store.isQuitting = isQuitting
  store.handleClose('a', hasOthers)
  expect(files()).toEqual(isDeleted ? [] : ['a_editor_buffer_store.json'])
})

it('never deletes or writes over what it cannot read', async () => {
  mkdirSync(join(folder, 'x_editor_buffer_store.json'), { recursive: true })
  for (const [id, text] of Object.entries({ blank: ' \n', cut: '{"tabs":[{"markdown":"lost te', other: '{}' }))
    writeFileSync(file(id), text)
  writeFileSync(join(folder, 'notes.json'), '{"tabs":[]}')
  writeFileSync(file('saved'), JSON.stringify(state(true)))
  writeFileSync(file('unsaved'), JSON.stringify(state(false)))
  const store = start()
  expect(store.list().sort()).toEqual(['blank', 'cut', 'other', 'saved', 'unsaved'])
  store.clearBufferStoresWithAllSaved()
  for (const id of ['blank', 'cut', 'other']) store.handleClose(id, true)
  // Three unreadable files, each met once while clearing and once while closing, make six errors.
  expect(errors).toHaveBeenCalledTimes(6)
  expect(files()).not.toContain('saved_editor_buffer_store.json')
  // Left are the directory named like a state, the three unreadable files, notes.json and the
  // unsaved state.
  expect(files()).toHaveLength(6)

  // A new state for the same id moves the unreadable text aside before taking its name.
  await openStored('cut', true)
  expect(readFileSync(`${file('cut')}.unreadable`, 'utf8')).toContain('lost te')
})

it('says once that texts cannot be kept any more, and once that they can again', async () => {
  start()
  const win = await openStored('a', false)
  rmSync(folder, { recursive: true })
  // A plain file in place of the folder makes each write fail until it is removed.
  writeFileSync(folder, 'no folder')
  for (let attempt = 0; attempt < 3; attempt++)
    await expect(receive(win, 'update-buffer-state', state(false))).rejects.toThrow()
  rmSync(folder)
  for (let attempt = 0; attempt < 3; attempt++) await openStoredIn(win)
  const titles = win.sent.map(([, notice]) => (notice as { type: string }).type)
  expect(titles).toEqual(['error', 'primary'])
})

// JSON.stringify throws on a BigInt, which makes the state unwritable. With unsaved text the older
// file stays as the best copy there is; with all saved it would only bring back outdated text.
it('a state that cannot be written takes an older one along only when every text is saved', async () => {
  start()
  const win = await openStored('a', false)
  // As on a full disk.
  const unwritable = (isSaved: boolean) => ({ ...state(isSaved), layout: 1n }) as unknown as BufferedState
  await expect(receive(win, 'update-buffer-state', unwritable(false))).rejects.toThrow()
  expect(files()).toEqual(['a_editor_buffer_store.json'])
  await expect(receive(win, 'update-buffer-state', unwritable(true))).rejects.toThrow()
  expect(files()).toEqual([])
})

const openStoredIn = async (win: ReturnType<typeof openWindow>) =>
  expect(await receive(win, 'update-buffer-state', state(false))).toBe(true)
