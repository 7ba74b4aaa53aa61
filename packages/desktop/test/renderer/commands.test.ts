/*
 * Checks the command palette, quick open, the choices for the current file and the list of
 * spelling languages, with fakes in place of the main process and the search tool. The fake bridge
 * is imported first so that it stands before the renderer modules are evaluated. Tests list or
 * search commands, execute them, and look at the effects on tabs, on the bus and in the messages
 * to the main process. Most waiting is done by advancing fake timers, so a delayed search or
 * effect happens only when a test moves the clock.
 */
import './fakeBridge'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { COMMANDS } from '../../src/common/commands'
import type { SearchRequest } from '../../src/common/records'
import { bus, type PaletteCommand } from '../../src/renderer/src/bus'
import { getEncodingName } from '../../src/renderer/src/commands/encodings'
import { getCommandDescriptionById } from '../../src/renderer/src/commands/labels'
import { matchCommands } from '../../src/renderer/src/commands/match'
import { palette } from '../../src/renderer/src/commands/palette'
import { quickOpen } from '../../src/renderer/src/commands/quickOpen'
import { acceleratorToTokens, followShortcuts } from '../../src/renderer/src/commands/shortcuts'
import { spellingLanguages } from '../../src/renderer/src/commands/spellingLanguages'
import { setLanguage } from '../../src/renderer/src/i18n'
import { desktop, fileUtils, ripgrep } from '../../src/renderer/src/services/bridge'
import { useProjectStore } from '../../src/renderer/src/store/project'
import { createProjectRoot } from '../../src/renderer/src/util/projectTree'
import { main } from './fakeBridge'
import { openWindow } from './window'

it('names every command that can have a shortcut', () => {
  // A dot between two word characters is the shape of an id such as 'file.save', which shows up
  // when a label is missing. The id is passed along to name the culprit on failure.
  for (const id of Object.keys(COMMANDS)) expect(getCommandDescriptionById(id), id).not.toMatch(/\w\.\w/)
  expect(getCommandDescriptionById('file.line-ending')).toBe('Change Line Ending')
  expect(getCommandDescriptionById('made.up')).toBe('made.up')
})

it('writes shortcuts as the platform does', () => {
  // Minus, equals and plus appear as keys themselves. In 'Ctrl++' the first plus separates and the
  // second is the key, so splitting at every plus would lose it.
  const cases: Array<[accelerator: string, onMac: string, elsewhere: string]> = [
    ['CmdOrCtrl+Shift+P', '⌘ ⇧ P', 'Ctrl Shift P'],
    ['Command+Option+-', '⌘ ⌥ -', 'Command Alt -'],
    ['Command+=', '⌘ =', 'Command ='],
    ['Ctrl++', '⌃ +', 'Ctrl +'],
    ['F11', 'F11', 'F11'],
  ]
  for (const [accelerator, ...expected] of cases)
    expect([true, false].map((isOsx) => acceleratorToTokens(accelerator, isOsx).join(' '))).toEqual(expected)
})

it('names encodings, and those that it does not know by their key', () => {
  expect(getEncodingName({ encoding: 'utf8', isBom: true })).toBe('UTF-8 with BOM')
  expect(getEncodingName({ encoding: 'macintosh', isBom: false })).toBe('macintosh')
})

describe('the palette', () => {
  let openTabs: ReturnType<typeof openWindow>
  beforeEach(() => {
    vi.useFakeTimers()
    // Just enough of a DOM for commands that look for an element or set a style. It is needed
    // before any command is executed.
    vi.stubGlobal('document', {
      activeElement: null,
      querySelector: () => null,
      documentElement: { style: { setProperty: () => {} } },
    })
    openTabs = openWindow()
  })
  afterEach(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })

  /** What the stores and views hear, and what the main process is sent. */
  async function consequencesOf(act: () => unknown): Promise<unknown[][]> {
    const heard: unknown[][] = []
    const note = (event: string, payload: unknown) => heard.push([event, payload])
    // A new array takes the place of the old one, so messages from setting up the tabs are not
    // counted.
    main.sent = []
    bus.on('*', note)
    await act()
    // Gives delayed effects time to happen while the listener is still attached.
    await vi.advanceTimersByTimeAsync(200)
    bus.off('*', note)
    // Bus events come first and messages to the main process after them, whatever their order in
    // time was.
    return [...heard, ...main.sent]
  }

  const listCommands = async () => (await palette.list?.()) ?? []

  it('finds words with accents without them, and the other way round', () => {
    const commands = [{ id: 'a', description: 'Plein écran' }]
    // Case and accents are ignored on both sides: 'ecran' finds 'écran', and 'plèin' finds
    // 'Plein', which has no accent at all.
    for (const query of ['ecran', 'ÉCRAN', 'plèin']) expect(matchCommands(commands, query)).toEqual(commands)
  })

  it('takes "dark" for the theme of that name first', async () => {
    const themes = (await listCommands()).find(({ id }) => id === 'window.change-theme')?.choices ?? []
    expect(matchCommands(themes, 'dark').map(({ description }) => description)[0]).toBe('Dark')
  })

  it('has something happen for each command and each choice', async () => {
    const openExternal = vi.fn()
    Object.assign(desktop.shell, { openExternal })
    const commands = await listCommands()
    // Exact totals, so adding or removing a command or a choice means adapting these numbers.
    expect(commands).toHaveLength(85)
    expect(commands.flatMap(({ choices = [] }) => choices)).toHaveLength(66)
    expect(commands.filter(({ description }) => /\w\.\w/.test(description))).toEqual([])
    // Those for the form of a document wait for its next save.
    const acting = commands.filter(({ id }) => !/^file\.(?:change-encoding|line-ending|trailing-newline)$/.test(id))
    // A command with its own action is executed directly; for one that opens a list, each choice
    // is executed in turn.
    for (const { id, execute, choices = [] } of acting)
      for (const act of execute ? [execute] : choices.map((entry) => entry.execute)) {
        // Opened again before each action, because the one before may have closed or changed a
        // tab. Two files give commands that move between tabs somewhere to go.
        for (const path of ['/a.md', '/b.md']) openTabs.open(path, 'text')
        const consequences = await consequencesOf(() => act?.())
        // Opening something outside the application is seen only by the mock, so its calls count
        // as a consequence too.
        expect(consequences.length + openExternal.mock.calls.length, id).toBeGreaterThan(0)
        // Otherwise one call would count for all the commands after it.
        openExternal.mockClear()
      }
  })

  it('shows the keys of what opens a list, too', async () => {
    // Has to listen before the bindings are pushed, or the message would go unheard.
    followShortcuts()
    main.push('ov::keybindings-response', { 'file.quick-open': 'Ctrl+Alt+P', 'file.save': 'Ctrl+S' })
    const keys = Object.fromEntries((await listCommands()).map(({ id, shortcut = [] }) => [id, shortcut.join(' ')]))
    // Zooming is not among the pushed bindings, yet it shows keys of its own. Quick open opens a
    // list and shows its keys all the same.
    expect([keys['file.save'], keys['file.quick-open'], keys['file.zoom']]).toEqual([
      'Ctrl S',
      'Ctrl Alt P',
      'Ctrl Scroll',
    ])
  })

  it('does what the menu does', async () => {
    const heading = (await listCommands()).find(({ id }) => id === 'paragraph.heading-3')
    const fromMenu = await consequencesOf(() => main.push('ov::editor-paragraph-action', { type: 'heading 3' }))
    // Exactly one bus event and no message to the main process. The command from the palette must
    // match this fully.
    expect(fromMenu).toEqual([['paragraph', 'heading 3']])
    expect(await consequencesOf(() => heading?.execute?.())).toEqual(fromMenu)
  })

  // `it.for` passes each row as one argument, hence the destructuring. Some rows test more than
  // the label: ' SAV ' has spaces and capitals, and 'demote' finds a command whose label lacks
  // that word.
  it.for([
    ['un', ['Undo', 'Underline']],
    ['fi', ['Find', 'Find in Folder', 'Export File']],
    ['comment', ['Add Comment', 'Delete All Comments', 'Accept All and Remove Comments']],
    [' SAV ', ['Save', 'Save As', 'Toggle Auto Save']],
    ['PDF', ['Export as PDF', 'Export File']],
    ['demote', ['Degrade Heading']],
    ['zz', []],
  ] as const)('finds by %j what is meant', async ([query, labels]) => {
    const found = matchCommands(await listCommands(), query).map(({ description }) => description)
    // Other commands may be found in between, but those listed must appear in this order.
    expect(found.filter((label) => (labels as readonly unknown[]).includes(label))).toEqual(labels)
    // The best match must be the first label. For 'zz' both sides are empty, which proves that
    // nothing at all was found.
    expect(found.slice(0, 1)).toEqual(labels.slice(0, 1))
  })
})

describe('quick open', () => {
  let openTabs: ReturnType<typeof openWindow>
  let command: PaletteCommand
  const started: SearchRequest[] = []
  // Handlers by event name, as the search registers them; a test plays the search tool by calling
  // them through `answer`.
  const answers = new Map<string, (message: unknown) => void>()
  // Addressed to the search started last, because messages are told apart by `searchId`.
  const answer = (event: string, message: object) =>
    answers.get(event)?.({ searchId: started.at(-1)?.searchId, ...message })

  beforeEach(() => {
    vi.useFakeTimers()
    openTabs = openWindow()
    started.length = 0
    // Returns the function that stops listening, as the real bridge's subscriptions are expected
    // to.
    const listen = (event: string) => (handler: (message: unknown) => void) => {
      answers.set(event, handler)
      return () => answers.delete(event)
    }
    const events = ['Match', 'Progress', 'Done', 'Error', 'Cancelled']
    Object.assign(ripgrep, Object.fromEntries(events.map((event) => [`on${event}`, listen(event)])), {
      start: async (request: SearchRequest) => started.push(request),
      // Confirms at once, as if the search had ended the moment it was told to.
      cancel: () => answer('Cancelled', {}),
    })
    // Two patterns, so each query leads to two globs.
    Object.assign(fileUtils, { MARKDOWN_INCLUSIONS: ['*.md', '*.txt'] })
    command = quickOpen()
  })
  afterEach(() => {
    vi.useRealTimers()
  })
  const labelsOf = (entries: readonly PaletteCommand[] = []) => entries.map(({ description }) => description)
  // Moves the clock past the delay before a search starts. The result is passed on as a promise,
  // so a test that has to answer the search first must not await this call yet.
  const search = async (query: string) => {
    const found = command.search?.(query)
    await vi.advanceTimersByTimeAsync(300)
    return found
  }

  it('has the open files alone when there is no folder', async () => {
    expect(command.isEnabled?.()).toBe(false)
    for (const path of ['/a/notes.md', '/a/n.o(es', '/b/plan.md']) openTabs.open(path, 'text')
    expect(command.isEnabled?.()).toBe(true)
    expect(labelsOf(await command.list?.())).toEqual(['/a/notes.md', '/a/n.o(es', '/b/plan.md'])
    // The asterisk stands for any characters, while the dot and the parenthesis are taken
    // literally: 'NO*es' does not find 'n.o(es', nor does 'n.o(e' find 'notes.md'.
    expect(labelsOf(await search('NO*es'))).toEqual(['/a/notes.md'])
    expect(labelsOf(await search('n.o(e'))).toEqual(['/a/n.o(es'])
  })

  it('lists the folder behind the files from elsewhere, 30 at most, and only for the last query', async () => {
    useProjectStore().projectTree = createProjectRoot('/notes')
    for (const path of ['/else/note.md', '/notes/note.md']) openTabs.open(path, 'text')
    // Overtaken before its delay has passed, so it resolves to nothing and never starts a search
    // of its own.
    const superseded = command.search?.('n')
    const found = search('nö[t')
    expect(await superseded).toEqual([])
    await vi.advanceTimersByTimeAsync(300)
    // Only the second query was started. 'ö' is given in both cases, and '[' is wrapped in
    // brackets so that the glob takes it literally.
    expect(started.map(({ options }) => options?.inclusions)).toEqual([['*n{ö,Ö}[[]t*.md', '*n{ö,Ö}[[]t*.txt']])
    // Names arrive downwards, from 30.md to 0.md. The thirtieth match completes the list without a
    // 'Done', so 0.md comes too late. The rest is sorted by number, with 2 before 10.
    for (let count = 1; count <= 31; count++) {
      answer('Progress', { num: count })
      answer('Match', { payload: `/notes/deep/${31 - count}.md` })
    }
    expect(labelsOf(await found)).toEqual(Array.from({ length: 30 }, (_, index) => `deep/${index + 1}.md`))
    const all = search('note')
    await vi.advanceTimersByTimeAsync(300)
    // This file is also open in a tab but is listed once, by its path within the folder and behind
    // the file from elsewhere.
    answer('Match', { payload: '/notes/note.md' })
    answer('Done', {})
    expect(labelsOf(await all)).toEqual(['/else/note.md', 'note.md'])
  })
})

describe('choices for the current file', () => {
  let openTabs: ReturnType<typeof openWindow>
  beforeEach(() => {
    vi.useFakeTimers()
    openTabs = openWindow()
  })
  afterEach(() => {
    vi.useRealTimers()
  })
  // Lists the commands anew with each call, because labels and their order depend on the state of
  // the current tab.
  const choicesOf = async (id: string) => {
    const commands = (await palette.list?.()) ?? []
    return commands.find((command) => command.id === id)?.choices ?? []
  }
  const labelsOf = async (id: string) => (await choicesOf(id)).map(({ description }) => description)
  const choose = async (id: string, label: string) =>
    (await choicesOf(id)).find(({ description }) => description === label)?.execute?.()

  it('puts the encoding of the file first', async () => {
    const tab = openTabs.open('/a.md', 'a')
    const id = 'file.change-encoding'
    // An array can be matched against an object with `length` and indices, which checks the total
    // and the first entries without naming the rest.
    expect(await labelsOf(id)).toMatchObject({ length: 36, 0: 'UTF-8 - current', 1: 'UTF-16 BE' })
    tab.encoding = { encoding: 'utf8', isBom: true }
    // UTF-8 with BOM is not among the usual 36, so as the current encoding it is added in front,
    // making 37.
    expect(await labelsOf(id)).toMatchObject({ length: 37, 0: 'UTF-8 with BOM - current', 1: 'UTF-8' })
    await choose(id, 'UTF-8 with BOM - current')
    expect(tab.encoding).toEqual({ encoding: 'utf8', isBom: true })
    tab.encoding = { encoding: 'macintosh', isBom: false }
    // This encoding has no entry to mark or to move, so the list stays in its usual order.
    expect(await labelsOf(id)).toMatchObject({ length: 36, 0: 'UTF-8' })
    await choose(id, 'Western (Windows 1252)')
    expect(tab.encoding.encoding).toBe('cp1252')
  })

  it('marks the line ending and the rule for trailing newlines', async () => {
    const tab = openTabs.open('/a.md', 'a')
    const [endings, newlines] = ['file.line-ending', 'file.trailing-newline']
    expect(await labelsOf(endings)).toEqual(['Carriage return and line feed (CRLF)', 'Line feed (LF) - current'])
    // The empty object accepts any label for the entry in the middle.
    expect(await labelsOf(newlines)).toMatchObject(['Trim all trailing newlines', {}, 'Disabled - current'])
    await choose(endings, 'Carriage return and line feed (CRLF)')
    await choose(newlines, 'Ensure single newline')
    expect([tab.lineEnding, tab.trimTrailingNewline]).toEqual(['crlf', 1])
    openTabs.save()
    main.write()
    // The rule has added the newline to 'a'. The text itself keeps '\n', and the chosen line
    // ending travels beside it.
    expect([tab.isSaved, main.files.get('/a.md')]).toMatchObject([true, { markdown: 'a\n', lineEnding: 'crlf' }])
  })
})

describe('languages of the spell checker', () => {
  // Vitest takes a function returned from this hook for a cleanup, so `void` discards the result
  // of `openWindow`.
  beforeEach(() => void openWindow())

  it('lists the dictionaries and marks the language that is checked', async () => {
    const chosen: string[] = []
    // Answers by channel. 'xx-XX' is no language with a known name, so it is listed as unknown but
    // remains available.
    Object.assign(main.invoke, {
      'ov::spellchecker-get-available-dictionaries': () => ['en-US', 'de-DE', 'xx-XX'],
      'ov::spellchecker-get-language': () => 'de-DE',
      'ov::spellchecker-switch-language': (language: string) => chosen.push(language),
    })
    const languages = (await spellingLanguages().list?.()) ?? []
    expect(languages.map(({ description, isCurrent }) => [description, isCurrent])).toEqual([
      ['English (en-US)', false],
      ['Deutsch (de-DE)', true],
      ['Unknown (xx-XX)', false],
    ])
    languages[0]?.execute?.()
    expect(chosen).toEqual(['en-US'])
  })

  it('asks in the language of the moment', async () => {
    vi.stubGlobal('document', { documentElement: {} })
    main.invoke['ov::i18n::load'] = () => ({ commandPalette: { placeholders: { selectLanguage: 'Sprache wählen' } } })
    await setLanguage('de')
    // The command is made after the switch; its placeholder comes from the texts loaded for the
    // new language.
    expect(spellingLanguages().placeholder).toBe('Sprache wählen')
    // The language outlasts this test, so it is set back, and while the stubbed document is still
    // there.
    await setLanguage('en')
    vi.unstubAllGlobals()
  })
})
