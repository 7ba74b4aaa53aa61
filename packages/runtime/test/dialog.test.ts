/*
 * Checks the message, open and save dialogs by starting one, acting on what is drawn, and only
 * then awaiting the promise that the call gave. One runtime, one window and one temporary folder
 * serve all the tests, so a dialog has to be answered before the next test begins. The folder is
 * filled before the start, and the tests rely on which names are in it. The last test puts a
 * function in the place of the user.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { Win } from '../src'
import { asPage, clickDrawn, drawnField, drawnText, evaluate, press, type, waitFor } from '../src/testing'
import { loaded, makeFolder, type Started, start } from './harness'

let started: Started
let win: Win
const folder = makeFolder()

beforeAll(async () => {
  // The parent comes first, since `mkdirSync` without `recursive` fails where the folder above is
  // missing.
  for (const name of ['notes', 'notes/deep']) mkdirSync(join(folder, name))
  for (const name of ['a.md', 'b.txt', 'c.md', 'notes/new\nline.md']) writeFileSync(join(folder, name), name)
  started = await start()
  win = await started.open()
})
beforeEach(() => {
  // The runtime is shared, so a function left here would go on answering the dialogs of later
  // tests.
  started.runtime.dialog.answer = undefined
})

afterAll(() => started.end())

/** Keys go to a dialog as soon as it stands there. */
async function answer<T>(asked: Promise<T>, shown: string, ...keys: string[]): Promise<T> {
  // The caller has already begun `asked`. It settles only through the keys, so awaiting it before
  // they are pressed would hang.
  await waitFor(async () => (await drawnText(win)).includes(shown))
  await press(win, ...keys)
  return asked
}

// The number is the index in `buttons`: Enter takes 0, Escape gives the `cancelId` 2, and
// ArrowLeft moves from button 0 to button 1.
test.each([
  ['Enter', ['Enter'], 0],
  ['Escape', ['Escape'], 2],
  ['the button beside', ['ArrowLeft', 'Enter'], 1],
])('a box is answered by %s', async (_name, keys, response) => {
  const buttons = ['Save', 'Don’t save', 'Cancel']
  const asked = started.runtime.dialog.message(win, { type: 'warning', message: 'Save?', buttons, cancelId: 2 })
  expect(await answer(asked, 'Save?', ...keys)).toEqual({ response })
})

test('a box outlives a reload of its page, but not its window', async () => {
  const options = { type: 'info' as const, message: 'Still here', buttons: ['OK', 'No'] }
  const asked = started.runtime.dialog.message(win, options)
  // Listening starts before the reload, or a `ready` that came early would be missed.
  const ready = loaded(win)
  await win.reload()
  await ready
  await clickDrawn(win, 'OK')
  expect(await asked).toEqual({ response: 0 })
  // A window of its own, because the tests below still need `win`.
  const other = await started.open()
  const lost = started.runtime.dialog.message(other, options)
  await waitFor(async () => (await drawnText(other)).includes('Still here'))
  await other.destroy()
  // No `cancelId` is given, and the lost window answers 1, the last of the two buttons, instead of
  // leaving the promise open.
  expect((await lost).response).toBe(1)
})

test('after a dialog of the system the keys go where they went before', async () => {
  await evaluate(win, `document.querySelector('#text').focus()`)
  asPage(win).tellHost({ t: 'shield', on: true })
  // The field has the focus at the start too, so without this step the last wait could pass before
  // the shield was ever up.
  await waitFor(() => evaluate(win, `document.activeElement !== document.querySelector('#text')`))
  asPage(win).tellHost({ t: 'shield', on: false })
  await waitFor(() => evaluate(win, `document.activeElement === document.querySelector('#text')`))
})

test('files are chosen from a folder', async () => {
  const { dialog } = started.runtime
  const filters = [{ name: 'Markdown', extensions: ['md'] }]
  const open = (multiple = false) => dialog.open(win, { defaultPath: folder, filters, multiple })
  const one = open()
  // An empty list would lack b.txt as well, so the check below counts only once c.md is drawn.
  await waitFor(async () => (await drawnText(win)).includes('c.md'))
  expect(await drawnText(win)).not.toContain('b.txt')
  await press(win, 'c', 'Enter')
  expect(await one).toEqual([join(folder, 'c.md')])
  // The old dialog must be gone, or the next clicks could land in it.
  await waitFor(async () => !(await drawnText(win)).includes('c.md'))
  const many = open(true)
  await clickDrawn(win, 'a.md')
  await clickDrawn(win, 'c.md', { modifiers: ['Ctrl'] })
  await clickDrawn(win, 'Open')
  expect(await many).toEqual([join(folder, 'a.md'), join(folder, 'c.md')])
  const inside = open()
  await clickDrawn(win, 'notes', { count: 2 })
  await clickDrawn(win, 'new\nline.md', { count: 2 })
  expect(await inside).toEqual([join(folder, 'notes/new\nline.md')])
  expect(await answer(open(), 'a.md', 'Escape')).toEqual([])
  // Enter and a double click go into a folder, the button chooses the one that is marked or shown.
  const askFolder = () => dialog.open(win, { defaultPath: folder, directories: true })
  const nested = askFolder()
  // Entering a folder leaves the dialog open, so a settled promise stands in for its answer and
  // `nested` is awaited later.
  await answer(Promise.resolve(), 'notes', 'n', 'Enter')
  expect(await answer(nested, 'deep', 'd', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter')).toEqual([join(folder, 'notes/deep')])
  const entered = askFolder()
  await clickDrawn(win, 'notes', { count: 2 })
  // Inside `notes` only `deep` tells that the dialog has moved on; a click on Select before that
  // could still concern the outer folder.
  await waitFor(async () => (await drawnText(win)).includes('deep'))
  await clickDrawn(win, 'Select')
  expect(await entered).toEqual([join(folder, 'notes')])
  // Without a wish it begins where the last file was.
  expect(await answer(dialog.open(win, {}), 'a.md', 'Escape')).toEqual([])
})

test('saving over a file asks first', async () => {
  const save = () => started.runtime.dialog.save(win, { defaultPath: join(folder, 'a.md') })
  const replaced = save()
  await clickDrawn(win, 'Save')
  // ArrowLeft is needed to reach the button that replaces.
  expect(await answer(replaced, 'Replace it?', 'ArrowLeft', 'Enter')).toBe(join(folder, 'a.md'))
  const kept = save()
  await clickDrawn(win, 'Save')
  // Escape ends only the question; the save dialog stays, and `kept` is still pending.
  await answer(Promise.resolve(), 'Replace it?', 'Escape')
  // The keys go back to the name, for another one.
  await waitFor(async () => (await drawnField(win)) === 'a.md')
  // Typing over `a.md` ends as `fresh.md`: the ending is kept without being typed. No such file
  // exists, so Enter settles it without a question.
  await type(win, 'fresh')
  await press(win, 'Enter')
  expect(await kept).toBe(join(folder, 'fresh.md'))
})

test('a file meant for a folder that is gone is offered in the nearest one that is there', async () => {
  // Neither `gone` nor `gone/too` exists, so the name is kept and the folder falls back to the one
  // above them.
  const saved = started.runtime.dialog.save(win, { defaultPath: join(folder, 'gone', 'too', 'new.md') })
  await clickDrawn(win, 'Save')
  expect(await saved).toBe(join(folder, 'new.md'))
})

test('tests answer in place of the user', async () => {
  const { dialog } = started.runtime
  // The function is called with the kind of dialog and picks the matching entry, so nothing has to
  // be pressed below.
  dialog.answer = (kind) => ({ open: ['/x'], save: '', message: { response: 1 }, error: null })[kind]
  expect(await dialog.open(win, {})).toEqual(['/x'])
  expect(await dialog.save(win, {})).toBe('')
  expect(await dialog.message(win, { type: 'info', message: '', buttons: [] })).toMatchObject({ response: 1 })
  await dialog.errorBox('Title', 'Content')
})
