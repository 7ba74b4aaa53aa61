/*
 * Runs editor and settings windows of the main process against a fake runtime, with real files in
 * a temporary folder made afresh for each test. A test asks the window for files or folders, emits
 * the events that a page or the system would cause, and reads which messages the window sent to
 * its page. Since files are read asynchronously, such results are polled for, while what is sent
 * at once is checked directly. The shared `app` is set up anew before each test, and tests
 * exchange parts of it before they open a window. The last group checks where windows are placed,
 * by plain calculation on made-up displays.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Win } from 'runtime'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { BufferedState, BufferedTabState, WatcherChange } from '../../src/common/records'
import type { App } from '../../src/main/app'
import { setApplication } from '../../src/main/application'
import { ClosedWindows } from '../../src/main/closedWindows'
import { EditorBufferStore } from '../../src/main/editorBufferStore'
import { AppMenu } from '../../src/main/menu'
import { Preference } from '../../src/main/preferences'
import { Keybindings } from '../../src/main/preferences/keybindings'
import { runtime } from '../../src/main/runtime'
import { openFilesOf, Watcher } from '../../src/main/watcher'
import { EditorWindow } from '../../src/main/windows/editor'
import { besideOthers, centerWindowOptions, ensureWindowPosition } from '../../src/main/windows/placement'
import { getRestoreBufferId } from '../../src/main/windows/restoreBufferId'
import { openSettingsWindow } from '../../src/main/windows/settings'
import { keepWindowState, readWindowState } from '../../src/main/windows/windowState'
import { type FakeRuntime, FakeWin } from './fakeRuntime'

// Vitest hoists this call above the imports, so the modules under test get the fake runtime. For
// the same reason the factory imports its module dynamically instead of using an import from
// above.
vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

/**
 * The same object that the windows use, seen with the type of the fake, so that tests can queue
 * answers to message boxes and reach the windows made.
 */
const desktop = runtime as unknown as FakeRuntime
let folder: string
let app: App
/**
 * Ids in the order in which windows were given up for closing. An id may occur repeatedly, which
 * lets a test count the attempts.
 */
let closed: number[]
const at = (name: string) => join(folder, name)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-windows-'))
  for (const name of ['a', 'b', 'c']) writeFileSync(at(`${name}.md`), `# ${name}\n`)
  const preferences = new Preference(folder)
  const keybindings = new Keybindings(folder)
  const stored = { version: 1, currentFileId: null, tabs: [], project: null, layout: null }
  closed = []
  // Holds just a part of `App`, hence the cast through `unknown`: the type checker will not tell
  // when window code starts to use a member that is absent here.
  app = {
    paths: { userDataPath: folder },
    preferences,
    menu: new AppMenu(preferences, keybindings, folder),
    keybindings,
    windowManager: { watcher: new Watcher(), add: () => {}, close: ({ id }: Win) => closed.push(id) },
    editorBufferStore: {
      isQuitting: false,
      handleClose: () => {},
      closedWindows: new ClosedWindows(() => {}),
      expectRestore: () => {},
      // State files lie directly in the temporary folder, so a test that restores 'x' writes
      // x.json there and can set its time.
      pathOf: (id: string) => at(`${id}.json`),
      // Each call gives a fresh copy, so a window that changes its restored state does not change
      // the next one's.
      restore: () => ({ state: structuredClone(stored) }),
    },
  } as unknown as App
  // Later changes to members of `app` reach the windows too, because the tests change this same
  // object and do not register another.
  setApplication(app)
})
afterEach(() => {
  // Also takes back a faked clock when a test fails before it could do so itself.
  vi.useRealTimers()
  rmSync(folder, { recursive: true })
})

/**
 * `fill` runs between the constructor and the creation of the native window, which lets a test ask
 * for things at the earliest possible moment. The page counts as loaded only once the test emits
 * 'ready'.
 */
async function openEditor(storedState?: string, fill = (_editor: EditorWindow) => {}) {
  const editor = new EditorWindow(storedState)
  fill(editor)
  const win = (await editor.createWindow()) as unknown as FakeWin
  return { editor, win }
}
/**
 * Reduces each message to the file name and whether the tab is to be selected; the options in the
 * middle are skipped.
 */
const tabs = (win: FakeWin) =>
  win.received('ov::open-new-tab').map(([doc, , selected]) => [(doc as { filename: string }).filename, selected])

describe('an editor window', () => {
  it('keeps what it is asked for until its page is there, then hands it over in order', async () => {
    const { editor, win } = await openEditor(undefined, (opened) => {
      opened.openFolder(folder)
      opened.openTab(at('a.md'))
    })
    editor.openTab(at('b.md'), {}, false)
    // A file counts as held from the moment it is asked for, although nothing has been sent to the
    // page yet.
    expect(editor.holds(at('a.md'))).toBe(true)
    expect(win.sent).toEqual([])
    win.emit('ready')
    await expect.poll(() => win.received('ov::content-shown')).toHaveLength(1)
    // Updates of the folder tree are left out, so their number and place among the others do not
    // matter. The folder comes before the tabs, and the notice that all is shown comes last.
    expect(win.sent.map(([channel]) => channel).filter((channel) => channel !== 'ov::update-object-tree')).toEqual([
      'ov::bootstrap-editor',
      'ov::open-directory',
      'ov::open-new-tab',
      'ov::open-new-tab',
      'ov::content-shown',
    ])
    expect(win.received('ov::bootstrap-editor')).toMatchObject([[{ addBlankTab: false, markdownList: [] }]])
    expect(app.preferences.getItem('lastOpenedFolder')).toBe(folder)
  })

  it('begins with an empty document when nothing is asked for', async () => {
    app.preferences.setItem('defaultEncoding', 'big5')
    const { win } = await openEditor()
    win.emit('ready')
    expect(win.received('ov::bootstrap-editor')).toMatchObject([[{ addBlankTab: true, defaultEncoding: 'big5' }]])
  })

  it('opens a file once, however often it is asked for', async () => {
    const { editor, win } = await openEditor()
    win.emit('ready')
    editor.openTab(at('a.md'), {}, false)
    // Comes while the first request is still being read. There is one tab for both, and it is
    // selected because the second request wants it so.
    editor.openTab(at('a.md'), {}, true)
    await expect.poll(() => tabs(win)).toEqual([['a.md', true]])
    editor.openTab(at('a.md'))
    expect(tabs(win)).toHaveLength(1)
    expect(win.received('ov::switch-tab-by-file_path')).toEqual([[at('a.md')]])
    // Also through a linked folder.
    symlinkSync(folder, at('linked'))
    // The tab is found by the real file, but the message names it by the path under which it was
    // opened, since that is the one the page knows. The anchor follows as a second argument.
    editor.openTab(at('linked/a.md'), { anchor: 'place' })
    expect(win.received('ov::switch-tab-by-file_path')[1]).toEqual([at('a.md'), 'place'])
  })

  // Both orders are tried, because either the link or its target may be the name under which the
  // tab is open.
  it.each([
    ['link.md', 'linked-to.md'],
    ['linked-to.md', 'link.md'],
  ])('shows the tab of %s for %s, which is the same file', async (first, second) => {
    writeFileSync(at('linked-to.md'), 'one')
    rmSync(at('link.md'), { force: true })
    // A relative target is resolved from the folder of the link, not from the working directory.
    symlinkSync('linked-to.md', at('link.md'))
    const { editor, win } = await openEditor()
    win.emit('ready')
    editor.openTab(at(first))
    await expect.poll(() => tabs(win)).toHaveLength(1)
    editor.openTab(at(second))
    expect(win.received('ov::switch-tab-by-file_path')).toEqual([[at(first)]])
  })

  it('tells of a file that cannot be read, and opens the others', async () => {
    const { editor, win } = await openEditor()
    win.emit('ready')
    // The name contains no slash, so it is a single file name that does not exist. Its angle
    // brackets must reach the notification escaped, or they would be taken for markup. The failure
    // does not keep a.md from opening.
    editor.openTabsFromPaths([at('<img src=https:a.bc>.md'), at('a.md')])
    await expect.poll(() => tabs(win)).toEqual([['a.md', false]])
    expect(win.received('ov::show-notification')).toMatchObject([
      [{ title: 'Cannot open tab', type: 'error', message: expect.stringContaining('&lt;img src=https:a.bc&gt;.md') }],
    ])
  })

  it('scores files by folder and neighbours', async () => {
    const { editor, win } = await openEditor(undefined, (opened) => opened.openFolder('/p'))
    win.emit('ready')
    for (const path of ['/p/a.md', '/q/b.md']) openFilesOf(win as unknown as Win)?.add(path)
    const paths = ['/p/x.md', '/q/y.md', '/r/z.md', '/pp/x.md']
    // In the opened folder and beside an open file gives 6; beside an open file alone gives 1.
    // '/pp/x.md' gets 0, which shows that '/p' is compared as a whole folder name and not as a
    // mere prefix.
    expect(paths.map((path) => editor.nearness(path))).toEqual([6, 1, 0, 0])
  })

  it('restores its tabs: saved ones from disk, unsaved ones as they were, lost ones as unsaved', async () => {
    // An empty name makes a tab without a path, as an untitled document has.
    const tab = (name: string, isSaved: boolean) => ({
      id: name,
      pathname: name ? at(name) : '',
      filename: name,
      markdown: 'old',
      isSaved,
      lineEnding: 'lf',
    })
    // Differs from the stored text in content and line ending, so the test can tell which of the
    // two was restored.
    writeFileSync(at('a.md'), 'new\r\n')
    const stored = [tab('a.md', true), tab('b.md', false), tab('gone.md', true), tab('', false)]
    const state = { version: 1, currentFileId: null, tabs: stored, project: { rootDirectory: folder }, layout: null }
    app.editorBufferStore.restore = () => ({ state: structuredClone(state) as never })
    writeFileSync(at('x.json'), '')
    // Times are in seconds since 1970, so every file of this test is newer than the stored state.
    // That is why b.md counts as changed by another program.
    utimesSync(at('x.json'), 1, 1)
    const { editor, win } = await openEditor('x')
    win.emit('ready')
    // Asked for while the state is still being read: comes after it, and only once.
    editor.openTabsFromPaths([at('a.md'), at('c.md')])
    await expect.poll(() => tabs(win)).toEqual([['c.md', false]])
    const [[restored]] = win.received('ov::load-state') as [[{ tabs: BufferedTabState[] }]]
    // The saved a.md takes text and line ending from disk, with '\r\n' normalized to '\n'. The tab
    // of gone.md was stored as saved but becomes unsaved, since its text now exists nowhere else.
    expect(restored.tabs.map(({ markdown, isSaved, lineEnding }) => [markdown, isSaved, lineEnding])).toEqual([
      ['new\n', true, 'crlf'],
      ['old', false, 'lf'],
      ['old', false, 'lf'],
      ['old', false, 'lf'],
    ])
    const order = win.sent.map(([channel]) => channel)
    expect(order.indexOf('ov::open-directory')).toBeLessThan(order.indexOf('ov::load-state'))
    expect(order.indexOf('ov::load-state')).toBeLessThan(order.indexOf('ov::open-new-tab'))
    expect(win.received('ov::switch-tab-by-file_path')).toEqual([[at('a.md')]])
    // Followed too, for it may come back.
    expect(editor.holds(at('gone.md'))).toBe(true)
    // Another program removed the one and wrote the other since the state was stored.
    const told = win.received('ov::update-file') as [WatcherChange][]
    const changes = told.map(([{ type, change }]) => [type, change.pathname])
    // Sorted because the order in which the two files are reported is not fixed.
    expect(changes.toSorted()).toEqual([
      ['change', at('b.md')],
      ['unlink', at('gone.md')],
    ])
    // The page needs the tab before it can be told about a change to its file.
    expect(order.indexOf('ov::load-state')).toBeLessThan(order.indexOf('ov::update-file'))
  })

  it('knows what other programs wrote into the files of unsaved tabs by the text, not by the time', async () => {
    // With `head` and `tail` at 0 nothing of the tab's own text is reused, so `insert` alone is
    // what the file last held on disk: 'known'.
    const toDisk = { head: 0, insert: 'known', tail: 0 }
    const tab = (name: string) => ({ id: name, pathname: at(name), filename: name, markdown: 'mine', toDisk })
    const state = { version: 1, tabs: [tab('touched.md'), tab('copied.md')], restoreWarnings: [] }
    app.editorBufferStore.restore = () => ({ state: state as never })
    writeFileSync(at('x.json'), '')
    // The times mislead on purpose. touched.md is newer than the state but still holds 'known', so
    // nothing is reported; copied.md is set to 1, older than the state, but holds 'theirs' and
    // must be reported.
    utimesSync(at('x.json'), 2, 2)
    writeFileSync(at('touched.md'), 'known')
    writeFileSync(at('copied.md'), 'theirs')
    utimesSync(at('copied.md'), 1, 1)
    const { win } = await openEditor('x')
    win.emit('ready')
    await expect
      .poll(() => win.received('ov::update-file'))
      .toMatchObject([[{ change: { pathname: at('copied.md') } }]])
  })

  it('asks again what was not decided about a file that another program had changed', async () => {
    const tab = { id: 'b', pathname: at('b.md'), filename: 'b.md', markdown: 'mine', isSaved: false }
    // An open question stored with the state. The file is older than the state, so its time alone
    // would give no reason to ask.
    const question = { tabId: 'b', pathname: at('b.md'), msg: '?', showConfirm: true, exclusiveType: 'file_changed' }
    const state = { version: 1, tabs: [tab], restoreWarnings: [question] }
    app.editorBufferStore.restore = () => ({ state: structuredClone(state) as never })
    writeFileSync(at('x.json'), '')
    utimesSync(at('b.md'), 1, 1)
    const { win } = await openEditor('x')
    win.emit('ready')
    await expect.poll(() => win.received('ov::update-file')).toHaveLength(1)
    expect(win.received('ov::update-file')).toMatchObject([[{ change: { data: { markdown: '# b\n' } } }]])
    // The stored question is taken out of the state, because the update message raises it anew,
    // with the text now on disk. Left in, it would appear twice.
    expect(win.received('ov::load-state')).toMatchObject([[{ restoreWarnings: [] }]])
  })

  it('lets no automatic save replace what stands in the place of a document and is none', async () => {
    // Binary content, which cannot be read as a document. The tab therefore keeps its stored text
    // and comes back as unsaved, although it was stored as saved.
    writeFileSync(at('b.docx'), 'PK\x03\x04\x00\x00')
    const tab = { id: 'b', pathname: at('b.docx'), filename: 'b.docx', markdown: 'mine', isSaved: true }
    app.editorBufferStore.restore = () => ({ state: { version: 1, tabs: [tab], restoreWarnings: [] } as never })
    writeFileSync(at('x.json'), '')
    const { editor, win } = await openEditor('x')
    win.emit('ready')
    await expect.poll(() => win.received('ov::load-state')).toMatchObject([[{ tabs: [{ isSaved: false }] }]])
    // The file is reported as changed by others, the condition that holds back an automatic save.
    expect(await openFilesOf(editor.nativeWindow!)?.find(at('b.docx'))?.changedMeanwhile(true)).toBe(true)
  })

  it('gets the unsaved texts of windows that have closed', async () => {
    const editorBufferStore = new EditorBufferStore(at('states'))
    // Replaces the stub by the real store, since this test depends on how states are written,
    // handed on and removed.
    Object.assign(app, { editorBufferStore })
    const toDisk = { head: 0, insert: '# a\n', tail: 0 }
    const file = { id: '1', pathname: at('a.md'), filename: 'a.md', markdown: 'mine', isSaved: false, toDisk }
    const note = { id: '2', pathname: '', filename: 'Untitled-1', markdown: 'note', isSaved: false }
    editorBufferStore.write('closed', { version: 1, tabs: [file, note] } as never)
    // Must follow the write: it leaves the tabs just stored to the next window that opens.
    editorBufferStore.handleClose('closed', true)

    const { editor, win } = await openEditor()
    win.emit('ready')
    expect(win.received('ov::bootstrap-editor')).toMatchObject([[{ addBlankTab: false, markdownList: [] }]])
    // A text without a file is handed over at once and stands in for the blank tab. The text for
    // a.md waits until that file is opened, and then goes along as `keptText` beside the text from
    // disk.
    expect(win.received('ov::new-untitled-tab')).toEqual([[true, 'note']])
    editor.openTab(at('a.md'))
    await expect.poll(() => win.received('ov::open-new-tab')).toHaveLength(1)
    expect(win.received('ov::open-new-tab')).toMatchObject([[{ markdown: '# a\n' }, { keptText: 'mine' }, true]])
    // They are stored in the old place until the window has stored them itself.
    const stored = () => editorBufferStore.read('closed').tabs.map(({ id }) => id)
    expect(stored()).toEqual(['1', '2'])
    // The window has stored the note but not the file, so only tab '1' stays behind. When the next
    // update has both, nothing is left and the old state file is removed.
    editorBufferStore.updateBufferState(editor.nativeWindow!, { version: 1, tabs: [note] } as never)
    expect(stored()).toEqual(['1'])
    editorBufferStore.updateBufferState(editor.nativeWindow!, { version: 1, tabs: [file, note] } as never)
    expect(existsSync(editorBufferStore.pathOf('closed'))).toBe(false)
  })

  it('puts aside what it cannot restore, which would open an empty window with every start', async () => {
    const editorBufferStore = new EditorBufferStore(folder)
    Object.assign(app, { editorBufferStore })
    const filePath = editorBufferStore.pathOf('torn')
    // Breaks off within a string, so it cannot be parsed as JSON, yet still contains text that a
    // user may want back.
    writeFileSync(filePath, '{"tabs":[{"markdown":"lost te')
    const { win } = await openEditor('torn')
    win.emit('ready')
    await expect.poll(() => existsSync(filePath)).toBe(false)
    expect(readFileSync(`${filePath}.unreadable`, 'utf8')).toContain('lost te')
  })

  it('restores what can be read of damaged tabs, and says once where the rest is', async () => {
    const editorBufferStore = new EditorBufferStore(folder)
    Object.assign(app, { editorBufferStore })
    const filePath = editorBufferStore.pathOf('torn')
    const tab = { id: '1', filename: 'Untitled-1', markdown: 'kept', isSaved: false }
    // Of these five, three survive. `null` and the tab whose text is a list without a path are
    // dropped; a wrong path leaves an untitled tab; a missing name is no obstacle; and the text of
    // a.md is read from disk because the stored one is a number.
    const damaged = [
      null,
      { ...tab, pathname: 7 },
      { ...tab, markdown: ['lost'] },
      { markdown: 'without a name' },
      { pathname: at('a.md'), markdown: 7, isSaved: false, encoding: 'x' },
    ]
    writeFileSync(filePath, JSON.stringify({ version: 1, tabs: damaged, restoreWarnings: 1, project: 'x' }))
    // The second pass starts from the mended state written at the end of the first, so it must
    // bring no notice.
    for (const isDamaged of [true, false]) {
      const { win } = await openEditor('torn')
      win.emit('ready')
      await expect.poll(() => win.received('ov::load-state')).toHaveLength(1)
      const [[state]] = win.received('ov::load-state') as [[BufferedState]]
      expect(state.tabs).toMatchObject([
        { filename: 'Untitled-1', markdown: 'kept', isSaved: false },
        { markdown: 'without a name', isSaved: false },
        { pathname: at('a.md'), filename: 'a.md', markdown: '# a\n', isSaved: true },
      ])
      // Damaged tabs may share an id or lack one, but the page has to tell them apart.
      expect(new Set(state.tabs.map((restored) => restored.id)).size).toBe(3)
      const notices = win.received('ov::show-notification') as [{ message: string }][]
      expect(notices.map(([{ message }]) => message.includes(`${filePath}.unreadable`))).toEqual(
        isDamaged ? [true] : [],
      )
      editorBufferStore.write('torn', state)
    }
    // The copy put aside still has the lost text after the second pass.
    expect(readFileSync(`${filePath}.unreadable`, 'utf8')).toContain('lost')
  })

  it('asks its page before it closes, but not one that cannot answer', async () => {
    const { win } = await openEditor()
    // Before 'ready' there is no page to answer, so the window closes without asking.
    win.close()
    expect(closed).toEqual([win.id])
    win.emit('ready')
    win.close()
    expect(win.received('ov::ask-for-close')).toHaveLength(1)
    // It hangs before it has answered.
    win.emit('unresponsive')
    expect(closed).toEqual([win.id, win.id])
    win.emit('responsive')
    // Moves the clock on by a minute. Only `Date` is faked, because `expect.poll` needs real
    // timers to go on.
    vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date'] })
    // Queued beforehand as the answer to the next message box. Here it leads to closing, without
    // another question to the page.
    desktop.answers.message.push(1)
    win.emit('unresponsive')
    await expect.poll(() => closed).toEqual([win.id, win.id, win.id])
    expect(win.received('ov::ask-for-close')).toHaveLength(1)
    win.emit('responsive')
    // The page responds again, so it is asked again: the earlier hang has left no lasting mark.
    win.close()
    vi.useRealTimers()
    expect(win.received('ov::ask-for-close')).toHaveLength(2)
  })

  it('gets its tabs and texts back when it reloads after a crash', async () => {
    const { editor, win } = await openEditor()
    win.emit('ready')
    expect(win.received('ov::load-state')).toEqual([])
    // Its page has stored what it held.
    const name = getRestoreBufferId(editor.nativeWindow!)
    // The state file has to be there under the window's own id when the page reloads; the stubbed
    // `restore` supplies the content.
    writeFileSync(at(`${name}.json`), '')
    desktop.answers.message.push(1)
    win.emit('crashed')
    await expect.poll(() => win.received('ov::load-state')).toHaveLength(1)
    expect(win.received('ov::bootstrap-editor')[1]).toMatchObject([{ addBlankTab: false }])
    // The id survives the reload, so the page goes on storing under the same name.
    expect(getRestoreBufferId(editor.nativeWindow!)).toBe(name)
  })
})

describe('the preferences window', () => {
  it('names its pane and the first settings in its address, and closes at once', async () => {
    // The ampersand would end the parameter if it were not encoded. Parsing the address below
    // shows that the name arrives whole.
    app.preferences.setItem('codeFontFamily', 'Fira Code & more')
    await openSettingsWindow('spelling')
    const win = desktop.windows.at(-1)!
    const query = Object.fromEntries(new URL(win.url).searchParams)
    expect(query).toEqual({
      udp: folder,
      debug: '0',
      wid: String(win.id),
      type: 'settings/spelling',
      cff: 'Fira Code & more',
      cfs: '14',
      hsb: '0',
      theme: 'folivane-day',
    })
    win.close()
    await expect.poll(() => closed).toEqual([win.id])
  })
})

describe('the place of a new window', () => {
  // The work area starts 30 below the top and is 30 lower than the display, like a screen with a
  // panel at its upper edge.
  const screen = (x: number, width: number, height: number, isPrimary = false) => ({
    bounds: { x, y: 0, width, height },
    workArea: { x, y: 30, width, height: height - 30 },
    isPrimary,
  })
  const screens = [screen(0, 1000, 700, true), screen(1000, 2000, 1500)]

  // The primary display is 1000 by 700. Height 600 gives y = (700 - 600) / 2 = 50. Without a
  // stored position the width of 1200 is cut to 1000; with one that lies on no display it is kept,
  // so x = (1000 - 1200) / 2 = -100.
  it.each([
    ['is clipped and centred without a stored one', { width: 1200, height: 600 }, { x: 0, y: 50, width: 1000 }],
    ['stays on a second display', { x: 2000, y: 9, width: 800, height: 600 }, { x: 2000, y: 9, width: 800 }],
    ['on no display becomes the centre', { x: -5, y: 9, width: 1200, height: 600 }, { x: -100, y: 50, width: 1200 }],
  ])('%s', (_name, stored, expected) => {
    expect(ensureWindowPosition(stored, screens, 'linux')).toMatchObject(expected)
  })

  it('is that which the window of the same name had, and else that of the last one', () => {
    const places = { a: { x: 1, y: 2, width: 900, height: 600 }, b: { x: 30, y: 40, width: 1000, height: 700 } }
    for (const [id, bounds] of Object.entries(places)) {
      const win = Object.assign(new FakeWin(1, ''), { bounds })
      keepWindowState(win as unknown as Win, folder, id)
      win.emit('resize')
      win.emit('closed')
    }
    const [a, b, other] = ['a', 'b', 'c'].map((id) => readWindowState(folder, id))
    // 'c' has no place of its own and gets that of 'b', the window which stored its place last.
    expect([a, b, other]).toMatchObject([places.a, places.b, places.b])
  })

  it('lies beside those that are open', () => {
    const size = { width: 950, height: 650 }
    const others = [10, 42].map((at) => ({ x: at, y: at, ...size }))
    // Each step is 32 in both directions: 10 is taken, 42 is taken, 74 is free. A corner at 11
    // coincides with none, so it stays, even though the windows overlap.
    expect(besideOthers({ x: 10, y: 10, ...size }, others)).toEqual({ x: 74, y: 74, ...size })
    expect(besideOthers({ x: 11, y: 10, ...size }, others)).toEqual({ x: 11, y: 10, ...size })
  })

  it('leaves out panels where the system tells of them', () => {
    // On macOS the work area counts: x = (1000 - 950) / 2 = 25 and y = 30 + (670 - 650) / 2 = 40.
    expect(centerWindowOptions({ width: 950, height: 650 }, screens, undefined, 'darwin')).toMatchObject({
      x: 25,
      y: 40,
    })
    // The given point lies on the second display. On Linux its full bounds count: x = 1000 + (2000
    // - 950) / 2 = 1525 and y = (1500 - 650) / 2 = 425.
    expect(centerWindowOptions({ width: 950, height: 650 }, screens, { x: 1500, y: 5 }, 'linux')).toMatchObject({
      x: 1525,
      y: 425,
    })
  })
})
