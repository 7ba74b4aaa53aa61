/*
 * Builds `Keybindings` over a temporary folder with a `keybindings.json` of the test's choice and
 * checks which keys are in force, what is written back and what a window is told. The constructor
 * reads the file, so its content and the safe mode flag have to be set before. Windows come from
 * the fake runtime: after `registerEditorKeyHandlers` a simulated key press ends in the mocked
 * `runCommand`, whose calls show which command ran. Tests with keys of one platform run on Linux
 * alone.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { flags } from '../../src/main/environment'
import { log } from '../../src/main/logger'
import { Keybindings } from '../../src/main/preferences/keybindings'
import { runtime } from '../../src/main/runtime'
import type { FakeRuntime } from './fakeRuntime'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())
/**
 * `vi.mock` is moved above the imports, so the function that its factory uses has to be hoisted as
 * well.
 */
const ran = vi.hoisted(() => vi.fn())
vi.mock('../../src/main/commands', () => ({ runCommand: ran }))

let folder: string
const file = () => join(folder, 'keybindings.json')

/**
 * Without content no file is written. A string goes to disk as it is, which allows broken JSON;
 * other values are stringified.
 */
const build = (content?: unknown): Keybindings => {
  if (content !== undefined) writeFileSync(file(), typeof content === 'string' ? content : JSON.stringify(content))
  return new Keybindings(folder)
}
async function openWindow(keybindings: Keybindings) {
  const win = await (runtime as unknown as FakeRuntime).openWindow({ url: '' } as never)
  keybindings.registerEditorKeyHandlers(win as never)
  return win
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-keys-'))
  ran.mockClear()
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  // The flag lives in a shared module and would otherwise stay on for the tests that follow.
  flags.safeMode = false
})

it('begins with the table of the platform', () => {
  const keybindings = build()
  expect(keybindings.keys).toEqual(keybindings.getDefaultKeybindings())
  expect(keybindings.keys.size).toBe(104)
  // Having no accelerator is reported as null, not as an empty string.
  expect([keybindings.getAccelerator('edit.screenshot'), keybindings.getAccelerator('nothing')]).toEqual([null, null])
})

it.runIf(process.platform === 'linux')('takes keys from the command that has them, and remembers that', () => {
  const keybindings = build({
    'edit.find': 'Ctrl+J',
    'file.check-update': 'F9',
    'file.save': 'Ctrl+Nonsense',
    'file.open-file': 5,
    'file.print': '',
    'file.quit': 'Ctrl+Q',
  })
  // Three of the six entries survive; a number and `Ctrl+Nonsense` are among those dropped.
  // `edit.find` takes Ctrl+J from `view.toggle-sidebar`, which is therefore recorded with an empty
  // string. An empty string is a valid choice that leaves `file.print` without keys.
  expect(Object.fromEntries(keybindings.getUserKeybindings())).toEqual({
    'edit.find': 'Ctrl+J',
    'file.print': '',
    'file.quit': 'Ctrl+Q',
    'view.toggle-sidebar': '',
  })
  // `file.quit` is among the user's keys but not here, because Ctrl+Q is its default as well. The
  // order is that of the default table, not of the user's file.
  const changed = [...keybindings.getDefaultKeybindings()].filter(([id, keys]) => keybindings.keys.get(id) !== keys)
  expect(changed.map(([id]) => [id, keybindings.keys.get(id)])).toEqual([
    ['file.print', ''],
    ['edit.find', 'Ctrl+J'],
    ['view.toggle-sidebar', ''],
  ])
})

// The first case writes the same combination with its modifiers in a different order, so comparing
// the strings would not find the conflict. The last is valid JSON, but holds no object.
it.each([
  ['the same keys twice', { 'file.save': 'Ctrl+Shift+1', 'edit.find': 'Shift+Ctrl+1' }, '"file.save" and "edit.find"'],
  ['no JSON', '{ "file.save": ', 'failed to load or parse file'],
  ['no object', 'null', 'failed to load or parse file'],
])('ignores a file with %s, and keeps a copy of it when others are stored', async (_name, content, message) => {
  const complaints = [vi.spyOn(log, 'error').mockReturnValue(), vi.spyOn(log, 'warn').mockReturnValue()]
  const keybindings = build(content)
  const written = readFileSync(file(), 'utf8')
  expect(complaints.flatMap(({ mock }) => mock.calls).join()).toContain(message)
  for (const complaint of complaints) complaint.mockRestore()
  expect(keybindings.keys).toEqual(keybindings.getDefaultKeybindings())
  // The inner default keeps the destructuring from throwing when no notice came, so that the
  // expectation below reports it.
  const [[notice] = []] = (await openWindow(keybindings)).received('ov::show-notification')
  expect(notice).toMatchObject({ message: expect.stringContaining('keybindings.json is not in use') })
  // Storing twice must leave one copy: the first store sets the unusable file aside, the second
  // replaces a good file and has nothing to keep.
  for (const accelerator of ['F8', 'F9']) {
    expect(await keybindings.setUserKeybindings(new Map([['file.save', accelerator]]))).toBe(true)
    expect(keybindings.getAccelerator('file.save')).toBe(accelerator)
  }
  const copies = readdirSync(folder).filter((name) => name !== 'keybindings.json')
  expect(copies.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([written])
})

it('names keys that nobody can press in a notice of readable length', async () => {
  const complaint = vi.spyOn(console, 'error').mockReturnValue()
  const keybindings = build({ 'file.save': `Ctrl+${'S'.repeat(1_000_000)}` })
  complaint.mockRestore()
  const [[notice] = []] = (await openWindow(keybindings)).received('ov::show-notification')
  // Of the million letters 90 to 100 may remain before the ellipsis. The dot matches no line
  // break, so the whole notice also has to be one line.
  expect(notice).toMatchObject({ message: expect.stringMatching(/^.{0,200}Ctrl\+S{90,100}… \(file\.save\).{0,100}$/) })
})

it('stays with the defaults in safe mode, and does not lose the file that it never read', async () => {
  // Has to come before `build`, as the constructor would otherwise read the file.
  flags.safeMode = true
  const keybindings = build({ 'file.save': 'F8' })
  expect(await keybindings.setUserKeybindings(new Map([['file.save', 'F9']]))).toBe(true)
  // The store succeeds on disk while the keys in force stay the defaults. The second file in the
  // folder keeps the F8 that was there before.
  expect(keybindings.keys).toEqual(keybindings.getDefaultKeybindings())
  expect(readFileSync(file(), 'utf8')).toBe('{\n  "file.save": "F9"\n}')
  expect(readdirSync(folder)).toHaveLength(2)
})

it('says so when the file cannot be written, and uses what stands there', async () => {
  const keybindings = build()
  // With the folder gone the write fails, and F9 must not come into force without being stored.
  rmSync(folder, { recursive: true })
  expect(await keybindings.setUserKeybindings(new Map([['file.save', 'F9']]))).toBe(false)
  expect(keybindings.keys).toEqual(keybindings.getDefaultKeybindings())
  // `afterEach` removes the folder without `force`, which throws when there is none.
  folder = mkdtempSync(join(tmpdir(), 'folivane-keys-'))
})

it.runIf(process.platform === 'linux')('gives each open window the new keys and takes the old ones away', async () => {
  const keybindings = build()
  const [win, closed] = [await openWindow(keybindings), await openWindow(keybindings)]
  // Tells whether the window's handler took the key. Single letters are pressed with Ctrl, so
  // `press('s')` is Ctrl+S; longer names such as F9 are pressed alone.
  const press = (key: string, isAutoRepeat = false) =>
    win.key({ key, code: key.length === 1 ? `Key${key.toUpperCase()}` : key, control: key.length === 1, isAutoRepeat })
  expect([press('f'), press('s')]).toEqual([true, true])
  expect(ran.mock.calls).toEqual([
    ['edit.find', win],
    ['file.save', win],
  ])
  // The destroyed window stays in the list passed below, which must not break the update of the
  // open one.
  await closed.destroy()
  await keybindings.setUserKeybindings(new Map([['file.save', 'F9']]), [win, closed] as never)
  ran.mockClear()
  expect([press('s'), press('F9'), press('z')]).toEqual([false, true, true])
  expect(ran.mock.calls.map(([id]) => id)).toEqual(['file.save', 'edit.undo'])
  ran.mockClear()
  // A held key is taken both times, but repeats the command just for undo: saving again and again
  // is suppressed.
  expect([press('F9', true), press('z', true)]).toEqual([true, true])
  expect(ran.mock.calls.map(([id]) => id)).toEqual(['edit.undo'])
})

it.runIf(process.platform === 'linux')(
  'leaves the browser no key that the user has taken from its command',
  async () => {
    const keybindings = build()
    const win = await openWindow(keybindings)
    // The key code is that of the capital letter: `x` is 120, less 32 gives 88.
    const press = (key: string) =>
      win.key({ key, code: `Key${key.toUpperCase()}`, keyCode: key.charCodeAt(0) - 32, control: true })
    expect([press('x'), press('c')]).toEqual([false, false])
    // Moving the command away, back and away again shows that the last state counts, with nothing
    // left over from an earlier one.
    for (const cut of ['F9', 'Ctrl+X', 'F8'])
      await keybindings.setUserKeybindings(new Map([['edit.cut', cut]]), [win] as never)
    ran.mockClear()
    // Ctrl+X is now taken although no command runs, so the browser does not cut. Ctrl+C still has
    // its default and passes through.
    expect([press('x'), press('c')]).toEqual([true, false])
    expect(ran).not.toHaveBeenCalled()
    await keybindings.setUserKeybindings(
      new Map([
        ['file.save', 'Ctrl+X'],
        ['edit.cut', 'F9'],
      ]),
      [win] as never,
    )
    press('x')
    expect(ran.mock.calls).toEqual([['file.save', win]])
  },
)

it.runIf(process.platform === 'linux')(
  'refuses keys that nobody can press, says so once, and keeps the file',
  async () => {
    const complaint = vi.spyOn(console, 'error').mockReturnValue()
    const refused = {
      'edit.undo': 'Command+Z',
      'file.new-tab': 'F',
      'file.save': 'Ctrl+Return',
      'file.print': 'Ctrl+Ctrl+P',
    }
    const keybindings = build({ ...refused, 'edit.find': 'Ctrl+Shift+,' })
    complaint.mockRestore()
    // Each refused entry falls back to its own default; the valid `Ctrl+Shift+,` in the same file
    // is tried below.
    for (const id of Object.keys(refused))
      expect(keybindings.keys.get(id)).toBe(keybindings.getDefaultKeybindings().get(id))
    const [win, second] = [await openWindow(keybindings), await openWindow(keybindings)]
    const [[notice] = []] = win.received('ov::show-notification')
    expect(notice).toMatchObject({ message: expect.stringContaining('Command+Z (edit.undo), F (file.new-tab)') })
    // The notice went to the window that opened first and is not repeated.
    expect(second.received('ov::show-notification')).toEqual([])
    // Shift turns the comma into `<`, so comparing the produced character with the binding would
    // fail; the code of the key still says `Comma`.
    expect(win.key({ key: '<', code: 'Comma', control: true, shift: true })).toBe(true)
    await keybindings.setUserKeybindings(new Map([['file.save', 'F9']]))
    expect(readdirSync(folder)).toHaveLength(2)
  },
)
