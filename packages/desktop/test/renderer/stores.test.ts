/*
 * Exercises the renderer's stores against a fake main process: a test opens a window, pushes
 * messages or calls store actions, and then reads the state and what was sent back. Answers to
 * requests are set on the same fake, so a test decides whether a path exists or when a language
 * table arrives. Time is faked, which lets delayed work be stepped through to the millisecond.
 * Notifications are mocked and stay unanswered. Some groups call pure helpers instead, with no
 * window at all.
 */
import './fakeBridge'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { SaveRequest } from '../../src/common/records'
import { bus } from '../../src/renderer/src/bus'
import { locale, setLanguage, t } from '../../src/renderer/src/i18n'
import { notification } from '../../src/renderer/src/services/notification'
import { normalizeSideBarWidth, useLayoutStore } from '../../src/renderer/src/store/layout'
import { createApplicationMenuState, createSelectionFormatState } from '../../src/renderer/src/store/menuState'
import { useProjectStore } from '../../src/renderer/src/store/project'
import { useReviewStore } from '../../src/renderer/src/store/review'
import { createDocumentState, getBlankFileState } from '../../src/renderer/src/store/tabs'
import { main } from './fakeBridge'
import { openWindow } from './window'

// Vitest lifts this above the imports, so the stores already receive the mocked service when they
// load.
vi.mock('../../src/renderer/src/services/notification', () => ({
  notification: { name: 'notify', notify: vi.fn(), clear: vi.fn() },
}))

// The reset drops the calls of the test before. The promise never settles, so whatever a store
// would do after the user's answer does not happen here.
beforeEach(() => {
  vi.useFakeTimers()
  vi.mocked(notification.notify)
    .mockReset()
    .mockReturnValue(new Promise(() => {}))
})
afterEach(() => {
  // The page's modules outlive a test: what one has begun would end in the next.
  vi.runOnlyPendingTimers()
  // Comes second, because the pending fake timers can no longer be run once the real ones are
  // back.
  vi.useRealTimers()
})

describe('tabs', () => {
  const names = () => openTabs.store.tabs.map(({ filename }) => filename).join('')
  let openTabs: ReturnType<typeof openWindow>
  // Each text equals the name of its tab, so the text in the view tells which document is shown.
  // D, opened last, is the current one at the start.
  beforeEach(() => {
    openTabs = openWindow()
    for (const name of 'ABCD') openTabs.open(`/${name}`, name)
  })
  const id = (name: string) => openTabs.tab(`/${name}`).id

  // The moved tab is taken out first and then put before the target: without A the row is BCD, and
  // A before D gives BCAD. A null target means the end, and an unknown one leaves the order alone.
  test.for([
    ['A', 'D', 'BCAD'],
    ['D', 'A', 'DABC'],
    ['B', null, 'ACDB'],
    ['B', 'nowhere', 'ABCD'],
  ] as const)('moving %s before %s', ([from, to, expected]) => {
    // Names of real tabs become ids here, while null and "nowhere" are handed on as they are.
    openTabs.store.EXCHANGE_TABS_BY_ID({ fromId: id(from), toId: to === 'D' || to === 'A' ? id(to) : to })
    expect(names()).toBe(expected)
  })

  // Closing the shown tab brings up its right neighbour, or the left one at the end of the row.
  // Closing another tab changes nothing in view. When B and C go together with C shown, A follows
  // and not D.
  test.for([
    ['B', 'B', 'C'],
    ['D', 'D', 'C'],
    ['B', 'A', 'B'],
    ['C', 'BC', 'A'],
  ] as const)('with %s shown, closing %s shows %s', ([shown, closed, expected]) => {
    const { store, tab, view } = openTabs
    store.UPDATE_CURRENT_FILE(tab(`/${shown}`))
    store.CLOSE_TABS([...closed].map(id))
    expect(store.currentFile?.filename).toBe(expected)
    expect(view.text).toBe(expected)
  })

  test('cycling wraps at both ends, and closing the last tab leaves nothing behind', () => {
    const { store } = openTabs
    // Starts from D, the last of the four, so one step right has to wrap to A and one step left
    // leads back.
    main.push('ov::tabs-cycle-right')
    expect(store.currentFile?.filename).toBe('A')
    main.push('ov::tabs-cycle-left')
    expect(store.currentFile?.filename).toBe('D')
    store.CLOSE_ALL_TABS()
    // The folder of the current document is a global, and has to be emptied along with the store.
    expect([store.currentFile, store.tabs, store.listToc, globalThis.DIRNAME]).toEqual([null, [], [], ''])
  })

  test('shows the unsaved tab that is asked about when all are closed', () => {
    const { store, tab } = openTabs
    // Marks the two tabs as unsaved directly, without an edit in the view.
    for (const path of ['/B', '/D']) tab(path).mustWrite = true
    store.CLOSE_ALL_TABS()
    expect(store.currentFile?.filename).toBe('B')
    // One request carries all unsaved documents together. Flattening yields them in tab order, B
    // before D.
    const asked = main.sent.flatMap(([channel, documents]) =>
      channel === 'ov::save-and-close-tabs' ? (documents as SaveRequest[]) : [],
    )
    expect(asked.map(({ filename }) => filename)).toEqual(['B', 'D'])
    // The main process names the document it is asking about, and the window follows by id.
    main.push('ov::show-asked-tab', asked[1]!.id)
    expect(store.currentFile?.filename).toBe('D')
  })

  test('a file that is open is shown and not opened again', () => {
    const { store, open } = openTabs
    open('/B', 'other text')
    // The text stays "B": the second opening brings the tab forward but does not put its own text
    // in.
    expect(store.currentFile).toMatchObject({ filename: 'B', markdown: 'B' })
    expect(store.tabs).toHaveLength(4)
  })

  test('a file that only the main process takes for open is opened', () => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    // The main process believes the file has a tab here. The store first reports that tab as
    // closed and then asks for the file, in this order, so the mistaken belief is gone before the
    // opening.
    main.push('ov::switch-tab-by-file_path', '/closed.md')
    expect(main.sent.slice(-2)).toEqual([
      ['ov::window-tab-closed', '/closed.md'],
      ['ov::open-file', '/closed.md', {}],
    ])
  })

  test('the untitled number is one more than the highest', () => {
    const untitled = (filename: string) => createDocumentState({ filename })
    const tabs = [
      untitled('Untitled-7'),
      untitled('Untitled-2'),
      createDocumentState({ pathname: '/a-9', filename: 'a-9' }),
    ]
    // The highest of 7 and 2 gives 8. The 9 in the name of the file on disk is not counted, and
    // without tabs the count starts at 1.
    expect(getBlankFileState(tabs).filename).toBe('Untitled-8')
    expect(getBlankFileState([]).filename).toBe('Untitled-1')
  })
})

describe('a new window', () => {
  const bootstrap = {
    addBlankTab: true,
    markdownList: [],
    lineEnding: 'crlf',
    defaultEncoding: 'shiftjis',
    sideBarVisibility: false,
    tabBarVisibility: true,
    sourceCodeModeEnabled: false,
  }

  test('opens a blank tab, stays saved through the first change of the editor, and asks for its keys', async () => {
    const { store } = openWindow()
    main.push('ov::bootstrap-editor', bootstrap)
    const tab = store.currentFile
    expect(tab).toMatchObject({ filename: 'Untitled-1', lineEnding: 'crlf', adjustLineEndingOnSave: true })
    expect(tab?.encoding.encoding).toBe('shiftjis')
    // A lone newline is what the editor makes of an empty document. It must not turn an untouched
    // tab into an unsaved one.
    store.LISTEN_FOR_CONTENT_CHANGE({ id: tab!.id, markdown: '\n' })
    expect(tab?.isSaved).toBe(true)
    expect(main.messages('ov::request-keybindings')).toHaveLength(1)
  })

  test('a line ending "default" is that of the system', () => {
    const { store } = openWindow({ endOfLine: 'default' })
    store.NEW_UNTITLED_TAB()
    expect(store.currentFile?.lineEnding).toBe('lf')
  })

  test('ten changes within a second are stored once, a second after the last', async () => {
    openWindow()
    // Lets whatever opening the window has put off be stored first, so the list emptied next holds
    // just the changes made below.
    await vi.advanceTimersByTimeAsync(2000)
    main.storedStates = []
    for (let i = 0; i < 10; i++) {
      useLayoutStore().CHANGE_SIDE_BAR_WIDTH(300 + i)
      await vi.advanceTimersByTimeAsync(90)
    }
    // The last change was made at 810 ms and the loop ended at 900. Another 909 makes 999 ms since
    // that change, so nothing is stored yet. One more millisecond completes the second, and the
    // single record holds the last width, 300 + 9.
    await vi.advanceTimersByTimeAsync(909)
    expect(main.storedStates).toHaveLength(0)
    await vi.advanceTimersByTimeAsync(1)
    expect(main.storedStates).toMatchObject([{ version: 1, layout: { sideBarWidth: 309 } }])
  })
})

describe('preferences and layout', () => {
  test('unknown keys are not taken, and undefined is no value', () => {
    const { preferences } = openWindow()
    main.push('ov::user-preference', { fontSize: 20, lineHeight: undefined, unknown: 1, imageFolderPath: null })
    // An undefined line height leaves the default of 1.78 in place, whereas null is a value and is
    // taken over.
    expect(preferences).toMatchObject({ fontSize: 20, lineHeight: 1.78, imageFolderPath: null })
    expect('unknown' in preferences.$state).toBe(false)
  })

  // The refusal shows in two places: the preference stays false, and an event on the bus gives the
  // reason.
  test('source mode is refused while suggesting', () => {
    const { preferences } = openWindow()
    const blocked = vi.fn()
    bus.on('suggest-blocked', blocked)
    useReviewStore().SET_SUGGESTING('AB')
    main.push('ov::toggle-view-mode-entry', 'sourceCode')
    expect(preferences.sourceCode).toBe(false)
    expect(blocked).toHaveBeenCalledWith('source-mode')
  })

  // A missing width ends at 220, the lower bound, just as 150 does. Text that is not a number
  // gives 244 instead, and 300 is within range and kept.
  test.for([
    [null, 220],
    ['abc', 244],
    ['150', 220],
    ['300', 300],
  ] as const)('a stored width of %j', ([stored, width]) => {
    expect(normalizeSideBarWidth(stored)).toBe(width)
  })

  test('choosing the column that is shown closes it', () => {
    openWindow()
    const layout = useLayoutStore()
    // Sends the same message three times, so the column opens, closes and opens again. A width
    // above 45 counts as open.
    const widths = [1, 2, 3].map(() => {
      main.push('ov::set-view-layout', { rightColumn: 'toc' })
      return [layout.rightColumn, layout.effectiveSideBarWidth > 45]
    })
    expect(widths).toEqual([
      ['toc', true],
      ['', false],
      ['toc', true],
    ])
  })

  test('until the side bar has loaded, a collapsed one takes the room of its icons', () => {
    openWindow()
    const layout = useLayoutStore()
    layout.SET_LAYOUT({ showSideBar: true, rightColumn: 'toc' })
    layout.TOGGLE_SIDEBAR_COLLAPSED()
    expect(layout.effectiveSideBarWidth).toBe(54)
    layout.TOGGLE_SIDEBAR_COLLAPSED()
    expect(layout.effectiveSideBarWidth).toBe(layout.sideBarWidth)
  })
})

describe('the menus follow the caret', () => {
  // The blocks around the caret, from the outermost to the innermost, as the editor reports them.
  type Around = Array<[type: string, blockName: string, listType?: 'bullet' | 'order' | 'task', isLoose?: boolean]>
  const bullets: Around[number] = ['ul', 'bullet-list', 'bullet']
  const item: Around[number] = ['li', 'list-item']
  const paragraph: Around[number] = ['p', 'paragraph']

  test.for<[string, 'paragraphContent' | 'codeContent' | 'cellContent', Around, object]>([
    ['a paragraph', 'paragraphContent', [paragraph], { affiliation: { p: true } }],
    [
      'a quote',
      'paragraphContent',
      [['blockquote', 'block-quote'], paragraph],
      { affiliation: { blockquote: true }, isCodeFences: false },
    ],
    ['a bullet list', 'paragraphContent', [bullets, item, paragraph], { affiliation: { ul: true } }],
    [
      'a task list',
      'paragraphContent',
      [['ul', 'task-list', 'task'], item, paragraph],
      { affiliation: { task: true, li: true } },
    ],
    [
      'lists in lists',
      'paragraphContent',
      [bullets, item, bullets, item, ['ol', 'order-list', 'order', true], item, paragraph],
      { affiliation: { ul: true, ol: true }, isLooseListItem: true },
    ],
    [
      'a math block',
      'codeContent',
      [['pre', 'math-block']],
      { affiliation: { multiplemath: true }, isCodeFences: true },
    ],
    [
      'a table',
      'cellContent',
      [['figure', 'table']],
      { affiliation: { figure: true }, isTable: true, isCodeFences: true },
    ],
    [
      'a diagram',
      'codeContent',
      [['figure', 'diagram']],
      { affiliation: { diagram: true }, isTable: false, isCodeFences: true },
    ],
  ])('into %s', ([, functionType, around, expected]) => {
    // The same block serves as anchor and focus, which describes a selection within one block.
    const info = { blockName: '', type: 'span', functionType }
    const affiliation = around.map(([type, blockName, listType, isLooseListItem]) => {
      return { type, blockName, listType, isLooseListItem }
    })
    const state = createApplicationMenuState({ anchorBlockInfo: info, focusBlockInfo: info, affiliation }, false)
    expect(state).toMatchObject(expected)
    // The match above accepts extra entries, so the affiliation is compared again exactly. A
    // bullet list must give ul alone, with neither li nor p, while a task list gives li as well.
    expect(state.affiliation).toEqual((expected as { affiliation: object }).affiliation)
  })

  test('formats made of tags are named by the tag', () => {
    // The two tags share one type and differ by tag, so the type alone could not tell them apart.
    // The empty format adds no entry.
    const formats = [{ type: 'html_tag', tag: 'u' }, { type: 'html_tag', tag: 'sup' }, { type: 'strong' }, {}]
    expect(createSelectionFormatState(formats)).toEqual({ u: true, sup: true, strong: true })
  })
})

describe('the open folder', () => {
  const report = (type: string, pathname: string) => {
    const name = pathname.split('/').at(-1)
    main.push('ov::update-object-tree', {
      type,
      change: { pathname, name, isFile: true, isDirectory: false, isMarkdown: true, birthTime: 1, mtimeMs: 1 },
    })
  }

  test('reports that come before it are not lost', () => {
    openWindow()
    // Arrives before the folder is open, and has to be kept until it is.
    report('add', '/root/a.md')
    main.push('ov::open-directory', '/root')
    report('add', '/root/b.md')
    // Lies outside the opened root and must not appear in its tree.
    report('add', '/before/c.md')
    // Reports are worked in with a delay, and the fake clock has to pass it before the tree is
    // read.
    vi.advanceTimersByTime(50)
    expect(useProjectStore().projectTree?.files.map(({ name }) => name)).toEqual(['a.md', 'b.md'])
    expect(useLayoutStore()).toMatchObject({ rightColumn: 'files', showSideBar: true, showTabBar: true })
  })

  test('a new file gets its extension, is never written over another, and opens', async () => {
    openWindow()
    main.push('ov::open-directory', '/root')
    const project = useProjectStore()
    const createFile = async (name: string, exists: boolean) => {
      main.invoke['ov::fs::path-exists'] = () => exists
      // A fresh mock for each attempt, so the calls returned belong to that attempt alone.
      main.invoke['ov::fs::output-file'] = vi.fn()
      // The folder is chosen and the new entry begun before the name is given, as the last step
      // builds its path from them.
      project.CHANGE_ACTIVE_ITEM(project.projectTree!)
      project.NAME_NEW_ENTRY('file')
      await project.CREATE_FILE_DIRECTORY(name)
      return vi.mocked(main.invoke['ov::fs::output-file']).mock.calls
    }
    // The path is taken, so nothing is written and the user is told. With a free path the same
    // name becomes "/root/notes.md" with empty text.
    expect(await createFile('notes', true)).toEqual([])
    expect(notification.notify).toHaveBeenCalledWith(
      expect.objectContaining({ message: expect.stringContaining('already exists') }),
    )
    expect(await createFile('notes', false)).toEqual([['/root/notes.md', '']])
    expect(main.messages('ov::open-file')).toEqual([['/root/notes.md', {}]])
  })

  test('a copy never takes the place of another file', async () => {
    openWindow()
    main.push('ov::open-directory', '/root')
    const project = useProjectStore()
    const copied = vi.fn()
    main.invoke['ov::fs::copy'] = copied
    // The taken path comes first, while the copy has not been called yet. In the other order the
    // count of 0 could not hold.
    for (const exists of [true, false]) {
      main.invoke['ov::fs::path-exists'] = () => exists
      project.CHANGE_ACTIVE_ITEM(project.projectTree!)
      project.clipboard = { type: 'copy', src: '/elsewhere/a.md' }
      // Not awaited: the mocked notification never settles, and a paste that waits for it would
      // hang the test.
      void project.PASTE()
      await vi.waitFor(() => expect(exists ? notification.notify : copied).toHaveBeenCalled())
      expect(copied).toHaveBeenCalledTimes(exists ? 0 : 1)
    }
    expect(copied).toHaveBeenCalledWith('/elsewhere/a.md', '/root/a.md')
  })

  test('renaming a folder takes the tabs of its files along', async () => {
    const { store, open } = openWindow()
    open('/root/old/a.md', 'a')
    open('/root/older.md', 'b')
    main.invoke['ov::fs::move'] = () => {}
    const project = useProjectStore()
    // Holds the old path, from which the rename starts. "/root/older.md" begins with the same
    // letters but is no child of that folder, so the comparison has to respect the separator.
    project.renameCache = '/root/old'
    await project.RENAME_IN_SIDEBAR('new')
    expect(store.tabs.map(({ pathname }) => pathname)).toEqual(['/root/new/a.md', '/root/older.md'])
  })
})

describe('texts', () => {
  const documentElement = { lang: 'en' }
  // A plain object takes the place of the document, so the language written to it can be read
  // back.
  beforeEach(() => void vi.stubGlobal('document', { documentElement }))
  afterEach(() => void vi.unstubAllGlobals())

  test('English fills what a language lacks, and one load serves two calls', async () => {
    // The table has one text. "Cancel" therefore comes from English, and a key found in neither
    // table is shown as itself.
    const load = vi.fn(() => ({ common: { ok: 'Gut' } }))
    openWindow()
    main.invoke['ov::i18n::load'] = load
    await Promise.all([setLanguage('de'), setLanguage('de')])
    expect([t('common.ok'), t('common.cancel'), t('no.such.key')]).toEqual(['Gut', 'Cancel', 'no.such.key'])
    expect(load).toHaveBeenCalledTimes(1)
  })

  test('the language asked for last wins, whichever table arrives last', async () => {
    openWindow()
    const tables: Record<string, () => void> = {}
    main.invoke['ov::i18n::load'] = (language: string) =>
      new Promise((resolve) => {
        // Keeps each answer back until the test releases it by language.
        tables[language] = () => resolve({})
      })
    const loads = [setLanguage('ja'), setLanguage('ko')]
    // The later request is answered first and the earlier one last, which must not bring Japanese
    // back. Both answers can be released here because each call asks for its table before it first
    // waits.
    tables.ko?.()
    tables.ja?.()
    await Promise.all(loads)
    expect([locale.value, documentElement.lang]).toEqual(['ko', 'ko'])
    await setLanguage('en')
    // In a replacement string "$&" would stand for the matched text, so the value has to go in
    // literally. The "{msg}" inside it is not filled a second time either.
    expect(t('store.editor.errorWhileSaving', { msg: '$& {msg}' })).toBe('There was an error while saving: $& {msg}')
  })
})

// A smaller level is a higher heading, so level 1 wins although level 2 comes first. Between equal
// levels the earlier one gives the title.
test.for([
  [[2, 'Sub'], [1, 'Top'], 'Top'],
  [[1, 'First'], [1, 'Second'], 'First'],
] as const)('an exported document is called by its highest heading', ([first, second, title]) => {
  const { store, open } = openWindow()
  open('/a.md', '')
  const entry = ([lvl, content]: readonly [number, string]) => ({ lvl, content, slug: '', githubSlug: '' })
  store.UPDATE_TOC([entry(first), entry(second)])
  store.EXPORT({ type: 'pdf' })
  expect(main.messages('ov::response-export')).toMatchObject([[{ title, content: '', referenceDocx: '' }]])
})
