/*
 * Starts the whole application on a fake desktop and checks which windows and documents come of
 * its arguments, preferences and stored states. A test first calls start, which builds a new
 * application and leaves it and its desktop in two shared variables; later launches, the fake page
 * loads and the checks all work on these. Documents are read in the background, so the checks of
 * windows and tabs mostly poll until the expected picture appears.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it, vi } from 'vitest'
import type { BufferedState } from '../../src/common/records'
import type { App } from '../../src/main/app'
import type { EditorWindow } from '../../src/main/windows/editor'
import { type FakeRuntime, type FakeWin, fakeRuntimeModule } from './fakeRuntime'

// Opened documents would otherwise set real file watchers going on the temporary folder.
vi.mock('../../src/main/watcher/watcher', () => ({
  Watcher: class {
    watch() {}
    unwatch() {}
    close() {}
  },
}))

/**
 * The temporary folder can be reached through a symbolic link on some systems. The real path is
 * taken because shown cuts this prefix off the paths that the application reports, and a different
 * spelling would not match.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'folivane-opening-')))
const at = (path: string) => join(root, path)
// Gives p, q and r an a.md and a b.md each. The name none.md, which some tests pass, is
// deliberately not among them.
for (const folder of ['p', 'q', 'r']) {
  mkdirSync(at(folder))
  for (const name of ['a', 'b']) writeFileSync(at(`${folder}/${name}.md`), '')
}
writeFileSync(at('picture.png'), '')

let desktop: FakeRuntime
let app: App

interface Start {
  preferences?: Record<string, unknown>
  states?: BufferedState[]
  isSystemDark?: boolean
}
/** The components live as long as their process, so each test gets modules of its own. */
async function start(argv: string[], { preferences = {}, states = [], isSystemDark = false }: Start = {}) {
  vi.resetModules()
  // Unlike vi.mock, doMock is not hoisted, so it takes effect here, after the reset and before the
  // imports below. Those have to stay dynamic, or they would bring in modules from before the
  // reset.
  vi.doMock('../../src/main/runtime', fakeRuntimeModule)
  const { runtime } = await import('../../src/main/runtime')
  const { App } = await import('../../src/main/app')
  const { parseArgs } = await import('../../src/main/cli')
  const { registerDocumentHandlers } = await import('../../src/main/documents')
  const { setupEnvironment } = await import('../../src/main/environment')
  desktop = runtime as unknown as FakeRuntime
  // Has to be set before the application is built, since the theme of the first window depends on
  // it.
  desktop.theme.shouldUseDarkColors = isSystemDark
  registerDocumentHandlers()
  // Preferences and stored windows of the test before would otherwise be found again by this
  // start.
  rmSync(at('data'), { recursive: true, force: true })
  app = new App(setupEnvironment(parseArgs(['--user-data-dir', at('data')])), parseArgs(argv))
  // A start opens a blank window unless the test prefers something else, because its own
  // preferences are spread last.
  app.preferences.setItems({ startUpAction: 'blank', ...preferences })
  // The stored states must be there before ready, which decides what to restore. Inside this
  // callback, at is the index and hides the path helper.
  states.forEach((state, at) => {
    app.editorBufferStore.write(`state-${at}`, state)
  })
  await app.ready()
  load()
}
/** The pages of new windows are there. */
function load() {
  for (const win of app.windowManager.editorWindows) {
    // A window that has its bootstrap message is past loading, so this can run after each launch
    // without making older windows ready twice.
    const isLoading = (win as unknown as FakeWin).received('ov::bootstrap-editor').length === 0
    if (isLoading) win.emit('ready')
  }
}
/**
 * The first two arguments stand for the program and its script, as in a real command line.
 * Relative names such as p/a.md are resolved against root, which is passed as the working
 * directory.
 */
const launch = async (...argv: string[]) => {
  await app.secondLaunch(['node', 'folivane', ...argv], root)
  load()
}
/** Each window as its folder and the names of its documents. */
const shown = () =>
  app.windowManager.getEditors().map((editor: EditorWindow) => {
    const win = editor.nativeWindow as unknown as FakeWin
    const tabs = win.received('ov::open-new-tab').map(([doc]) => (doc as { pathname: string }).pathname)
    // A window without a folder begins with an empty string. The tabs are sorted, because the
    // documents may finish reading in any order.
    return [editor.openedRootDirectory.replace(root, ''), ...tabs.map((path) => path.replace(root, '')).sort()]
  })
/** Documents are read while the test goes on. */
const expectShown = (windows: string[][]) => expect.poll(shown).toEqual(windows)
/**
 * Compares by identity, with the index counted in the order of getEditors.
 */
const isFront = (index: number) => app.windowManager.activeEditor === app.windowManager.getEditors()[index]

afterAll(() => rmSync(root, { recursive: true }))

describe('a start', () => {
  it('opens a folder and files beside it in one window', async () => {
    // The picture, the missing file and the unknown option leave no trace among the tabs, and open
    // no window either.
    await start([at('p'), at('q/a.md'), at('r/a.md'), at('picture.png'), at('none.md'), '--what'])
    await expectShown([['/p', '/q/a.md', '/r/a.md']])
  })

  it('gives the files to the first folder that holds one of them', async () => {
    await start([at('p'), at('q'), at('q/a.md'), at('r/a.md')])
    // The folder q holds q/a.md, so its window also gets r/a.md, which lies in neither folder.
    await expectShown([['/p'], ['/q', '/q/a.md', '/r/a.md']])
  })

  it('opens the chosen folder, or an empty window without one', async () => {
    await start([], { preferences: { startUpAction: 'folder', defaultDirectoryToOpen: at('p') } })
    await expectShown([['/p']])
  })

  it('brings back every stored window, or opens an empty one', async () => {
    const state: BufferedState = {
      version: 1,
      currentFileId: null,
      tabs: [],
      restoreWarnings: [],
      project: null,
      layout: null,
    }
    await start([], {
      preferences: { startUpAction: 'restoreAll' },
      states: [state, { ...state, project: { rootDirectory: at('q') } }],
    })
    // The order in which stored windows return is left open, hence the sort.
    await expect.poll(() => shown().sort()).toEqual([[''], ['/q']])
  })

  it('follows the dark mode of the system before the first window opens', async () => {
    // The day theme is preferred, yet the address of the very first window must already carry the
    // night theme.
    await start([], { isSystemDark: true, preferences: { theme: 'folivane-day' } })
    expect(new URL(desktop.windows[0]?.url ?? '').searchParams.get('theme')).toBe('folivane-night')
  })
})

describe('a second launch', () => {
  it('puts a file where it fits and a folder into a window of its own', async () => {
    await start([at('p')])
    await launch('p/a.md', 'q')
    await expectShown([['/p', '/p/a.md'], ['/q']])
  })

  it('brings a file or folder that is open already to the front', async () => {
    await start([at('p')])
    await launch('--new-window', 'q', 'q/a.md')
    expect(isFront(1)).toBe(true)
    await launch('p')
    // Still two windows: the folder p was brought forward and not opened again.
    expect([isFront(0), shown().length]).toEqual([true, 2])
    await launch('q/a.md')
    expect(isFront(1)).toBe(true)
    await expectShown([['/p'], ['/q', '/q/a.md']])
  })

  it('shows a document in the window that has it, wherever it is opened from', async () => {
    await start([at('p/a.md')])
    await launch('-n', 'q/a.md')
    expect(isFront(1)).toBe(true)
    // The second window asks for a document that the first one shows. The first must come forward,
    // and the second must not get a tab for it.
    desktop.receive(desktop.windows[1]!, 'ov::open-file-by-window-id', 2, at('p/a.md'))
    expect(isFront(0)).toBe(true)
    await launch('-n', 'q/a.md')
    expect(isFront(1)).toBe(true)
    await expectShown([
      ['', '/p/a.md'],
      ['', '/q/a.md'],
    ])
  })

  it('opens an empty window only when asked to', async () => {
    await start([])
    await launch()
    expect(shown()).toHaveLength(1)
    await launch('-n')
    expect(shown()).toHaveLength(2)
  })

  it('tells of a missing file in the window that it opened, before that has the focus', async () => {
    await start([])
    await launch('-n', 'none.md')
    const told = desktop.windows.map((win) => win.received('ov::show-notification').length)
    expect(told).toEqual([0, 1])
  })

  it('tells a file of another kind from a missing one', async () => {
    await start([])
    await launch('none.md', 'picture.png', 'p/a.md')
    expect(desktop.windows[0]?.received('ov::show-notification')).toMatchObject([
      [{ title: 'File not found', message: at('none.md') }],
      [{ title: 'Cannot open tab', message: '"picture.png" is not a Markdown document.' }],
    ])
  })

  it('during the start joins the window that is just opening', async () => {
    await start([])
    // Both launches run at once, so the file arrives while the window for p is still opening. It
    // must join that window and not the blank one from the start.
    await Promise.all([launch('-n', 'p'), launch('p/a.md')])
    await expectShown([[''], ['/p', '/p/a.md']])
  })

  it('gives each file a window when the user prefers that', async () => {
    await start([], { preferences: { openFilesInNewWindow: true } })
    await launch('p/a.md', 'p/b.md')
    await expectShown([[''], ['', '/p/a.md'], ['', '/p/b.md']])
  })
})

describe('the window manager', () => {
  it('sends changed preferences to every page', async () => {
    await start([])
    app.openSettings('theme')
    await expect.poll(() => desktop.windows).toHaveLength(2)
    // Messages from before the change are counted and cut off, so that just the change itself is
    // compared.
    const before = desktop.windows.map((win) => win.received('ov::user-preference').length)
    app.preferences.setItem('zoom', 1.5)
    expect(desktop.windows.map((win, at) => win.received('ov::user-preference').slice(before[at]))).toEqual([
      [[{ zoom: 1.5 }]],
      [[{ zoom: 1.5 }]],
    ])
    // The settings window does not count as an editor, so the editor stays the active one.
    expect(isFront(0)).toBe(true)
    app.openSettings('image')
    // Asking for the settings again switches the tab in the window that is there, and the count
    // below stays at two.
    await expect.poll(() => desktop.windows[1]?.received('settings::change-tab')).toEqual([['image']])
    expect(desktop.windows).toHaveLength(2)
  })

  it('ends the application with the last window', async () => {
    await start([])
    const [win] = desktop.windows
    if (win) desktop.receive(win, 'ov::close-window')
    expect([win?.isDestroyed, desktop.hasQuit]).toEqual([true, true])
  })
})
