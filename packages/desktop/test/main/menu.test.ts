/*
 * Checks the application menu, recent documents and the context menu of the editor against a fake
 * desktop. One set of preferences, key bindings and `AppMenu` serves all tests, while `beforeEach`
 * opens a new window, so a test that changes a preference may have to put it back. State reaches a
 * window's menu in two ways: preferences change it in each window, and messages sent with
 * `desktop.receive` change it for the window they name. `choose` goes the opposite way, from a
 * click to a stored preference or a message to the page. Menus are looked up afresh through
 * `appMenu.of`, because an update can replace them.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Menu, MenuItem } from 'runtime'
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { COMMANDS, defaultKeys } from '../../src/common/commands'
import { THEMES } from '../../src/common/theme'
import type { App } from '../../src/main/app'
import { app, setApplication } from '../../src/main/application'
import { runCommand } from '../../src/main/commands'
import { t } from '../../src/main/i18n'
import { log } from '../../src/main/logger'
import { AppMenu } from '../../src/main/menu'
import { Preference } from '../../src/main/preferences'
import { Keybindings } from '../../src/main/preferences/keybindings'
import { runtime } from '../../src/main/runtime'
import { showEditorContextMenu } from '../../src/main/services/contextMenu'
import { isEqualAccelerator } from '../../src/shortcut'
import type { FakeRuntime, FakeWin } from './fakeRuntime'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())
/** It knows one word, which is wrong. */
const checker = {
  examine: async (_win: unknown, word: string) => (word === 'teh' ? { word, suggestions: ['the', 'ten'] } : null),
  addToDictionary: vi.fn(async () => true),
}

const desktop = runtime as unknown as FakeRuntime
/**
 * Resolved because the temporary folder can lie behind a symbolic link, as on macOS, and paths are
 * compared as strings below.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'folivane-menu-')))
afterAll(() => rmSync(folder, { recursive: true }))

const preferences = new Preference(folder)
// The labels and marks expected below rest on these values: English titles, and `nord` as the
// chosen theme, which following the system would override.
preferences.setItems({ followSystemTheme: false, theme: 'nord', language: 'en' })
const keybindings = new Keybindings(folder)
const appMenu = new AppMenu(preferences, keybindings, folder)
// Commands and the context menu reach the application through this global, so it needs just the
// parts that they use here.
setApplication({ preferences, menu: appMenu, spelling: checker } as unknown as App)

async function openWindow(): Promise<FakeWin> {
  // The window opens without a menu of its own; `addEditorMenu` creates it, from the preferences
  // as they are at that moment.
  const win = await desktop.openWindow({ url: '' } as never)
  appMenu.addEditorMenu(win as never)
  return win
}
const menuOf = (win: FakeWin): Menu => appMenu.of(win as never)!
const item = (win: FakeWin, id: string): MenuItem => menuOf(win).getMenuItemById(id)!
/**
 * Walks down one label at a time. A label that is not found gives an empty list instead of an
 * exception, so the expectation fails with the content it got.
 */
const submenu = (menu: Menu, ...labels: string[]): readonly MenuItem[] =>
  labels.reduce((items, label) => items.find((entry) => entry.label === label)?.submenu?.items ?? [], menu.items)
/** As by the user: the mark changes first. */
function choose(win: FakeWin, chosen: MenuItem): void {
  if (chosen.type === 'checkbox') chosen.checked = !chosen.checked
  if (chosen.type === 'radio') chosen.checked = true
  chosen.click?.(chosen, win as never)
}
const checked = (items: readonly MenuItem[]) => items.filter((entry) => entry.checked).map(({ id }) => id)
const enabled = (items: readonly MenuItem[]) =>
  items.filter((entry) => entry.enabled && entry.type !== 'separator').map(({ id }) => id)

let win: FakeWin
beforeEach(async () => {
  win = await openWindow()
})

describe('commands', () => {
  it('tell the page what the table says', () => {
    for (const id of ['file.new-tab', 'tabs.switchToTenth'] as const) runCommand(id, win as never)
    // The tenth tab has index 9, because the page counts from zero.
    expect(win.sent).toEqual([
      ['ov::new-untitled-tab'],
      ['ov::set-view-layout', { showTabBar: true }],
      ['ov::switch-tab-by-index', 9],
    ])
  })

  it.each(['darwin', 'linux', 'win32'])('have keys of their own on %s', (platform) => {
    // Commands without keys are left out first, as their empty strings would all count as equal.
    const keys = [...defaultKeys(platform).values()].filter(Boolean)
    // Each key is compared with those after it, so a pair is examined once. The comparison is by
    // meaning, since the same combination can be written in several ways.
    const twins = keys.filter((key, at) => keys.slice(at + 1).some((other) => isEqualAccelerator(key, other, platform)))
    expect(twins).toEqual([])
  })

  it('have a name in the menus', () => {
    // A name counts as missing when the translation gives back the key that was asked for.
    const missing = Object.values(COMMANDS).filter(({ menu }) => menu && t(`menu.${menu}`) === `menu.${menu}`)
    expect(missing).toEqual([])
  })
})

describe('the menus of a window', () => {
  it('hold what the table lists, with the keys in use', () => {
    const titles = ['File', 'Edit', 'Paragraph', 'Format', 'Window', '&Theme', 'View', 'Help']
    expect(menuOf(win).items.map(({ label }) => label)).toEqual(titles)
    const themeItems = [
      ...submenu(menuOf(win), '&Theme', '— Light Themes —'),
      ...submenu(menuOf(win), '&Theme', '— Dark Themes —'),
    ]
    expect(themeItems.map(({ id }) => id)).toHaveLength(THEMES.length)
    // A word character on both sides of a dot is the mark of an untranslated key shown as a label.
    for (const { id } of THEMES) expect(item(win, id).label, id).not.toMatch(/\w\.\w/)
    expect(checked(themeItems)).toEqual(['nord'])
    const file = submenu(menuOf(win), 'File')
    const keys = (label: string) => file.find((entry) => entry.label === label)?.accelerator
    // A command without keys has no accelerator at all, rather than an empty one.
    expect([keys('New Tab'), keys('Import'), keys('Rename')]).toEqual([
      keybindings.getAccelerator('file.new-tab'),
      undefined,
      undefined,
    ])
  })

  it('never show two lines in a row, nor one at an end', () => {
    const walk = (items: readonly MenuItem[]): void => {
      const shown = items.map(({ type }) => type === 'separator')
      // Checks the first entry, the last, and neighbouring separators. Behind the last entry the
      // lookup gives undefined, which counts as no separator. An empty menu fails as well, because
      // its first entry is undefined and not false.
      expect([shown[0], shown.at(-1), shown.some((isLine, at) => isLine && shown[at + 1])]).toEqual([
        false,
        false,
        false,
      ])
      for (const entry of items) if (entry.submenu) walk(entry.submenu.items)
    }
    walk(menuOf(win).items)
  })

  it('translate, show the chosen theme, width and switches, and keep what pages have said', async () => {
    // The second window opens while source mode is on, the first was opened before. Turning the
    // preference off again must leave the second in source mode, which is examined at the end.
    preferences.setItem('sourceCodeModeEnabled', true)
    const other = await openWindow()
    preferences.setItem('sourceCodeModeEnabled', false)
    desktop.receive(win, 'ov::view-layout-changed', win.id, { showSideBar: true, typewriter: true })
    desktop.receive(win, 'ov::update-line-ending-menu', win.id, 'crlf')
    desktop.receive(win, 'ov::editor-selection-changed', win.id, { affiliation: { h2: true } })
    desktop.receive(win, 'ov::update-format-menu', win.id, { strong: true, u: true })
    appMenu.report(win as never, { view: { isAlwaysOnTop: true } })
    // The Paragraph and Format menus are found by position, 2 and 3, because their labels change
    // with the language below. The result is compared before and after the preferences change.
    const said = () => [
      ...checked(submenu(menuOf(win), menuOf(win).items[2]!.label)),
      ...checked(submenu(menuOf(win), menuOf(win).items[3]!.label)),
      ...[
        'view.toggle-sidebar',
        'view.toggle-tabbar',
        'view.typewriter-mode',
        'crlf',
        'window.toggle-always-on-top',
      ].filter((id) => item(win, id).checked),
    ]
    const before = said()
    expect(before).toEqual([
      'paragraph.heading-2',
      'format.strong',
      'format.underline',
      'view.toggle-sidebar',
      'view.typewriter-mode',
      'crlf',
      'window.toggle-always-on-top',
    ])
    for (const [key, value] of Object.entries({
      language: 'de',
      theme: 'light',
      editorLineWidth: '1000px',
      showToolbar: false,
    }))
      preferences.setItem(key, value)
    expect(menuOf(win).items[0]?.label).toBe('Datei')
    expect([item(win, 'light').checked, item(win, 'nord').checked]).toEqual([true, false])
    // The width is stored as a CSS length, and 1000px belongs to the entry `wide`.
    expect(checked(item(win, 'editorLineWidth').submenu!.items)).toEqual(['wide'])
    expect(item(win, 'showToolbar').checked).toBe(false)
    // New preferences lead to new labels and marks, but what the page reported is not stored there
    // and has to be carried over.
    expect(said()).toEqual(before)
    // The second window shows its own state: source mode is on, which disables typewriter mode,
    // and the typewriter mark of the first window has not spread to it.
    const ofOther = ['view.source-code-mode', 'view.typewriter-mode', 'view.toggle-tabbar'].map((id) => item(other, id))
    expect(ofOther.map(({ checked, enabled }) => [checked, enabled])).toEqual([
      [true, true],
      [false, false],
      [false, true],
    ])
    preferences.setItems({ language: 'en', editorLineWidth: '85%', followSystemTheme: true })
    // 85% is none of the widths on offer, so no entry is marked instead of a nearly fitting one.
    expect(checked(item(win, 'editorLineWidth').submenu!.items)).toEqual([])
    // While the system decides, the theme entries cannot be used, but the chosen one keeps its
    // mark.
    expect([item(win, 'light').checked, item(win, 'light').enabled]).toEqual([true, false])
    // The preferences are shared, so later tests would otherwise find the theme entries disabled.
    preferences.setItem('followSystemTheme', false)
  })

  it('show new keys at once, and wear the menu that was built last', async () => {
    await keybindings.setUserKeybindings(new Map([['file.rename-file', 'F2']]), [win as never])
    appMenu.update()
    expect(submenu(menuOf(win), 'File').find(({ label }) => label === 'Rename')?.accelerator).toBe('F2')
    // The very same object is expected, since a window left with an earlier menu would show
    // outdated keys.
    expect(win.menu).toBe(menuOf(win))
  })

  it('store preferences, and leave the marks of everything else to the page', () => {
    // Starts from true, so the click in `choose` turns the mark off and the stored value has to
    // follow it.
    preferences.setItem('autoSave', true)
    choose(win, item(win, 'autoSave'))
    expect([preferences.getItem('autoSave'), item(win, 'autoSave').checked]).toEqual([false, false])
    choose(win, item(win, 'full'))
    // Choosing a marked radio entry again must neither clear its mark nor change the stored width.
    choose(win, item(win, 'full'))
    expect([preferences.getItem('editorLineWidth'), item(win, 'full').checked]).toEqual(['100%', true])
    // The page has said LF. The clicks below change the marks as the system does, but the page has
    // not confirmed them, so the table ends unmarked and LF stays marked.
    desktop.receive(win, 'ov::update-line-ending-menu', win.id, 'lf')
    choose(win, item(win, 'paragraph.table'))
    choose(win, item(win, 'crlf'))
    expect(win.sent.slice(-2)).toEqual([
      ['ov::editor-paragraph-action', { type: 'table' }],
      ['ov::set-line-ending', 'crlf'],
    ])
    expect([item(win, 'paragraph.table').checked, item(win, 'lf').checked]).toEqual([false, true])
  })
})

describe('what the selection allows', () => {
  const NO_WORDS = ['-paragraph.upgrade-heading', '-paragraph.degrade-heading', '-paragraph.loose-list-item']
  const ALL = 'everything'
  // Each row gives the selection reported by the page, the marked paragraph entries, and the
  // usable entries of the Paragraph and Format menus. In a formula, for instance, its entry is
  // marked, three paragraph entries are off and no format can be used. The table row also says
  // `isCodeFences`, yet keeps all its formats, so that flag alone does not turn them off.
  it.each([
    ['nothing is known', {}, [], ['-paragraph.loose-list-item'], ALL],
    [
      'in a table',
      { isTable: true, isCodeFences: true, affiliation: { figure: true } },
      ['paragraph.table'],
      [...NO_WORDS, '-paragraph.paragraph'],
      ALL,
    ],
    [
      'in the text of a code block',
      { isCodeFences: true, affiliation: { fencecode: true } },
      ['paragraph.code-fence'],
      NO_WORDS,
      [],
    ],
    [
      'in a formula',
      { isCodeFences: true, affiliation: { multiplemath: true } },
      ['paragraph.math-formula'],
      NO_WORDS,
      [],
    ],
    [
      'over several blocks, the first of which is front matter',
      { isMultiline: true, isCodeFences: true, hasFrontMatter: true },
      [],
      [...NO_WORDS, '-paragraph.front-matter'],
      ['-format.hyperlink', '-format.image'],
    ],
    [
      'over several blocks',
      { isMultiline: true },
      [],
      ['-paragraph.loose-list-item'],
      ['-format.hyperlink', '-format.image'],
    ],
    [
      'in a loose task list inside an ordered list',
      { affiliation: { ol: true, task: true }, isLooseListItem: true, hasFrontMatter: true },
      ['paragraph.order-list', 'paragraph.task-list', 'paragraph.loose-list-item'],
      ['-paragraph.front-matter'],
      ALL,
    ],
  ])('%s', (_name, state, checks, paragraph, format) => {
    desktop.receive(win, 'ov::editor-selection-changed', win.id, state)
    const paragraphItems = submenu(menuOf(win), 'Paragraph')
    const formatItems = submenu(menuOf(win), 'Format')
    /** A list that begins with "-" names what is missing. */
    const expected = (items: readonly MenuItem[], list: string | string[]) => {
      // With `-paragraph.loose-list-item` as the list, all ids but that one are expected. An empty
      // list has no first entry and is returned as it is, which means that nothing may be usable.
      const ids = items.filter(({ type }) => type !== 'separator').map(({ id }) => id)
      if (list === ALL) return ids
      return list[0]?.startsWith('-') ? ids.filter((id) => !list.includes(`-${id}`)) : list
    }
    expect(checked(paragraphItems)).toEqual(checks)
    expect(enabled(paragraphItems)).toEqual(expected(paragraphItems, paragraph))
    expect(enabled(formatItems)).toEqual(expected(formatItems, format))
  })

  it('is nothing in source mode, until the next selection', () => {
    const usable = () => enabled([...submenu(menuOf(win), 'Paragraph'), ...submenu(menuOf(win), 'Format')])
    desktop.receive(win, 'ov::set-editor-format-menus-enabled', win.id, false)
    // A rebuilt menu starts from its defaults, so the disabled state has to be applied again.
    appMenu.update()
    expect(usable()).toEqual([])
    const isFindUsable = () => [item(win, 'edit.find').enabled, item(win, 'edit.duplicate').enabled]
    // Without source mode there is no document at all.
    expect([item(win, 'file.save').enabled, ...isFindUsable()]).toEqual([false, false, false])
    desktop.receive(win, 'ov::view-layout-changed', win.id, { sourceCode: true })
    // Source mode brings back saving and finding, but duplicating stays off.
    expect([item(win, 'file.save').enabled, ...isFindUsable()]).toEqual([true, true, false])
    desktop.receive(win, 'ov::view-layout-changed', win.id, { sourceCode: false })
    // Leaving source mode is not enough; the report of a selection is what makes the paragraph and
    // format entries usable again.
    desktop.receive(win, 'ov::editor-selection-changed', win.id, { affiliation: { p: true } })
    expect(usable().length).toBeGreaterThan(30)
    expect(isFindUsable()).toEqual([true, true])
  })

  it('travels to the window only as far as it has changed', async () => {
    const changes: unknown[] = []
    ;(menuOf(win) as unknown as { watch(f: (c: unknown[]) => void): void }).watch((list) => changes.push(...list))
    // Returns how many changes reached the watcher for one selection. Changes are delivered in a
    // microtask, hence the wait, and `splice(0)` empties the list for the next call.
    const say = async (state: object) => {
      desktop.receive(win, 'ov::editor-selection-changed', win.id, state)
      desktop.receive(win, 'ov::update-format-menu', win.id, {})
      await Promise.resolve()
      return changes.splice(0).length
    }
    // The first report sets the starting point, and its number of changes does not matter.
    await say({ affiliation: { h2: true } })
    expect(await say({ affiliation: { h2: true } })).toBe(0)
    // Two entries differ: heading 2 loses its mark and heading 3 gets one.
    expect(await say({ affiliation: { h3: true } })).toBe(2)
  })
})

describe('recent documents', () => {
  // Fourteen names are two more than the list holds, and the `&` in them tests the labels.
  const names = Array.from({ length: 14 }, (_, at) => join(folder, `a&b ${at}.md`))
  const stored = () => JSON.parse(readFileSync(join(folder, 'recently-used-documents.json'), 'utf8'))
  const shown = () => submenu(menuOf(win), 'File', 'Open Recent')

  it('are the last twelve that are still there, newest first', () => {
    for (const name of names) writeFileSync(name, '')
    for (const name of names) appMenu.addRecentlyUsedDocument(name)
    appMenu.addRecentlyUsedDocument(names[5]!)
    // Adding 0 to 13 leaves 13 down to 2. Number 5 is then added again and moves to the front
    // without appearing twice, which makes 5, 13, 12 and so on down to 2, still twelve.
    expect(stored()).toEqual([names[5], ...names.filter((_, at) => at !== 5 && at > 1).reverse()])
    // A single `&` in a label marks the access key, so it has to be doubled to be seen.
    expect(shown()[0]?.label).toBe(names[5]?.replace('&', '&&'))
    rmSync(names[5]!)
    // Focus makes the menu look at the disk again. Eleven documents remain, followed by two more
    // entries, the last of which clears the list.
    win.focus()
    expect(shown()).toHaveLength(11 + 2)
    const showOpen = vi.fn(() => true)
    Object.assign(app, { windowManager: { showOpen } })
    choose(win, shown()[0]!)
    // With number 5 gone, 13 is the newest. The path is passed as stored, without the doubled `&`
    // of the label.
    expect(showOpen).toHaveBeenCalledWith(names[13], {})
  })

  it('can be cleared, and a broken list is none', () => {
    // Needs the documents that the test before has left in the list.
    choose(win, shown().at(-1)!)
    expect(stored()).toEqual([])
    // An empty list still shows one entry, which cannot be chosen.
    expect(shown().map(({ enabled }) => enabled)).toEqual([false])
    // Valid JSON that is no list counts as an empty one and is reported once.
    writeFileSync(join(folder, 'recently-used-documents.json'), '{}')
    const complaint = vi.spyOn(log, 'error').mockReturnValue()
    expect(appMenu.getRecentlyUsedDocuments()).toEqual([])
    expect(complaint).toHaveBeenCalledOnce()
    complaint.mockRestore()
    rmSync(join(folder, 'recently-used-documents.json'))
  })
})

describe('a right click', () => {
  const info = {
    x: 1,
    y: 2,
    isEditable: true,
    isFormField: false,
    isSpellchecked: true,
    selectionText: '',
    classPath: [],
    hasImage: false,
    canCut: true,
    canCopy: true,
  }
  const open = async (changes = {}, isSpellcheckerEnabled = false) => {
    // Cleared first, so that a menu from an earlier click is not taken for the answer when none
    // opens.
    win.menu = null
    preferences.setItem('spellcheckerEnabled', isSpellcheckerEnabled)
    await showEditorContextMenu(win as never, { ...info, ...changes })
    return (win.menu as Menu | null)?.items ?? []
  }

  it('offers what the selection allows, and in plain text what works there', async () => {
    const nothing = { canCut: false, canCopy: false }
    const usable = async (changes = {}) =>
      (await open(changes)).filter(({ type, enabled }) => enabled && type !== 'separator').map(({ label }) => label)
    // With nothing selected, cutting and copying are off, while pasting and inserting paragraphs
    // remain.
    expect(await usable(nothing)).toEqual([
      'Insert Paragraph Before',
      'Insert Paragraph After',
      'Paste',
      'Paste as Plain Text',
    ])
    expect(await usable({ selectionText: 'word' })).toHaveLength(8)
    // The class marks the plain text editor, where the entries for paragraphs and formats have no
    // meaning.
    expect(await usable({ selectionText: 'word', classPath: ['cm-content'] })).toEqual(['Cut', 'Copy', 'Paste'])
  })

  it('opens nothing on pictures, in fields and beside the text', async () => {
    // One of these conditions is enough to suppress the menu, although the rest of `info` would
    // allow it.
    for (const place of [{ hasImage: true }, { isFormField: true }, { isEditable: false }])
      expect(await open(place)).toEqual([])
  })

  it('offers the right word for a misspelled one', async () => {
    const spelling = async (selectionText: string, changes = {}) => {
      const [first] = await open({ selectionText, ...changes }, true)
      expect(first?.label).toBe('Spelling...')
      return first?.submenu?.items ?? []
    }
    const labels = (items: readonly MenuItem[]) => items.map(({ type, label }) => (type === 'separator' ? '-' : label))
    expect(labels(await spelling('word'))).toEqual(['Change Language...', 'Edit Dictionary...'])
    // The word is wrong, but the place is not checked for spelling, so no suggestions are added to
    // the two fixed entries.
    expect(labels(await spelling('teh', { isSpellchecked: false }))).toHaveLength(2)

    const items = await spelling('teh')
    expect(labels(items)).toEqual(['Change Language...', 'Add to Dictionary', '-', 'the', 'ten'])
    choose(win, items[3]!)
    // Adding a word to the dictionary also sends a replacement, of the word by itself. Adding is
    // asynchronous, so the messages are waited for.
    choose(win, items[1]!)
    await vi.waitFor(() =>
      expect(win.received('ov::spelling-replace-misspelling')).toEqual([
        [{ word: 'teh', replacement: 'the' }],
        [{ word: 'teh', replacement: 'teh' }],
      ]),
    )
    expect(checker.addToDictionary).toHaveBeenCalledWith('teh')
  })
})
