import './fakeBridge'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { COMMANDS } from '../../src/common/commands'
import type { SearchRequest } from '../../src/common/records'
import { bus, type PaletteCommand } from '../../src/renderer/src/bus'
import { useCommandCenterStore } from '../../src/renderer/src/commands/center'
import { FileEncodingCommand, LineEndingCommand, TrailingNewlineCommand } from '../../src/renderer/src/commands/choices'
import { getEncodingName } from '../../src/renderer/src/commands/encodings'
import { getCommandDescriptionById } from '../../src/renderer/src/commands/labels'
import { matchCommands } from '../../src/renderer/src/commands/match'
import { QuickOpenCommand } from '../../src/renderer/src/commands/quickOpen'
import { SpellcheckerLanguageCommand } from '../../src/renderer/src/commands/spellcheckerLanguage'
import { commands } from '../../src/renderer/src/commands/table'
import { setLanguage } from '../../src/renderer/src/i18n'
import { notification } from '../../src/renderer/src/services/notification'
import { SpellChecker } from '../../src/renderer/src/services/spellChecker'
import { useProjectStore } from '../../src/renderer/src/store/project'
import { acceleratorToTokens } from '../../src/renderer/src/util/accelerator'
import { createProjectRoot } from '../../src/renderer/src/util/projectTree'
import { main } from './fakeBridge'
import { openWindow } from './window'

it('names every command that can have a shortcut', () => {
  for (const id of [...Object.keys(COMMANDS), ...commands.map((command) => command.id)])
    expect(getCommandDescriptionById(id), id).not.toMatch(/\w\.\w/)
  expect(getCommandDescriptionById('file.line-ending')).toBe('Change Line Ending')
  expect(getCommandDescriptionById('made.up')).toBe('made.up')
})

it('writes shortcuts as the platform does', () => {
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
  beforeEach(() => {
    vi.useFakeTimers()
    vi.stubGlobal('document', {
      activeElement: null,
      querySelector: () => null,
      documentElement: { style: { setProperty: () => {} } },
    })
    openWindow()
  })
  afterEach(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })

  /** What the stores and views hear, and what the main process is sent. */
  async function consequencesOf(act: () => unknown): Promise<unknown[][]> {
    const heard: unknown[][] = []
    const note = (event: string, payload: unknown) => heard.push([event, payload])
    main.sent = []
    bus.on('*', note)
    await act()
    await vi.advanceTimersByTimeAsync(200)
    bus.off('*', note)
    return [...heard, ...main.sent]
  }

  it('has something happen for each command and each choice', async () => {
    const openExternal = vi.fn()
    Object.assign(desktop.shell, { openExternal })
    expect(commands).toHaveLength(80)
    expect(commands.flatMap(({ subcommands = [] }) => subcommands)).toHaveLength(25)
    for (const { id, execute, subcommands = [], executeSubcommand } of commands) {
      const actions = subcommands.map((entry) => entry.execute ?? (() => executeSubcommand?.(entry.id, entry.value)))
      for (const act of execute ? [execute] : actions) {
        const consequences = await consequencesOf(act)
        expect(consequences.length + openExternal.mock.calls.length, id).toBeGreaterThan(0)
        openExternal.mockClear()
      }
    }
  })

  it('does what the menu does', async () => {
    const heading = commands.find(({ id }) => id === 'paragraph.heading-3')
    const fromMenu = await consequencesOf(() => main.push('ov::editor-paragraph-action', { type: 'heading 3' }))
    expect(fromMenu).toEqual([['paragraph', 'heading 3']])
    expect(await consequencesOf(() => heading?.execute?.())).toEqual(fromMenu)
  })

  it.for([
    ['un', ['Undo', 'Underline']],
    ['fi', ['Find', 'Find in Folder', 'Export File']],
    ['comment', ['Add Comment', 'Delete All Comments', 'Accept All and Remove Comments']],
    [' SAV ', ['Save', 'Save As', 'Toggle Auto Save']],
    ['PDF', ['Export as PDF', 'Export File']],
    ['demote', ['Degrade Heading']],
    ['zz', []],
  ] as const)('finds by %j what is meant', ([query, labels]) => {
    useCommandCenterStore().TRANSLATE_COMMANDS()
    const found = matchCommands(commands, query).map(({ description }) => description)
    expect(found.filter((label) => (labels as readonly unknown[]).includes(label))).toEqual(labels)
    expect(found.slice(0, 1)).toEqual(labels.slice(0, 1))
  })
})

describe('quick open', () => {
  let openTabs: ReturnType<typeof openWindow>
  let command: QuickOpenCommand
  const started: SearchRequest[] = []
  const answers = new Map<string, (message: unknown) => void>()
  const answer = (event: string, message: object) =>
    answers.get(event)?.({ searchId: started.at(-1)?.searchId, ...message })

  beforeEach(() => {
    vi.useFakeTimers()
    openTabs = openWindow()
    started.length = 0
    const listen = (event: string) => (handler: (message: unknown) => void) => {
      answers.set(event, handler)
      return () => answers.delete(event)
    }
    const events = ['Match', 'Progress', 'Done', 'Error', 'Cancelled']
    Object.assign(ripgrep, Object.fromEntries(events.map((event) => [`on${event}`, listen(event)])), {
      start: async (request: SearchRequest) => started.push(request),
      cancel: () => answer('Cancelled', {}),
    })
    Object.assign(fileUtils, { MARKDOWN_INCLUSIONS: ['*.md', '*.txt'] })
    command = new QuickOpenCommand({ editor: openTabs.store, project: useProjectStore() })
  })
  afterEach(() => {
    vi.useRealTimers()
  })
  const labelsOf = (entries: PaletteCommand[]) => entries.map(({ description }) => description)
  const search = async (query: string) => {
    const found = command.search(query)
    await vi.advanceTimersByTimeAsync(300)
    return found
  }

  it('has the open files alone when there is no folder', async () => {
    await expect(command.run()).rejects.toThrow()
    for (const path of ['/a/notes.md', '/a/n.o(es', '/b/plan.md']) openTabs.open(path, 'text')
    await command.run()
    expect(labelsOf(await command.search(''))).toEqual(['/a/notes.md', '/a/n.o(es', '/b/plan.md'])
    expect(labelsOf(await search('NO*es'))).toEqual(['/a/notes.md'])
    expect(labelsOf(await search('n.o(e'))).toEqual(['/a/n.o(es'])
  })

  it('lists the folder behind the files from elsewhere, 30 at most, and only for the last query', async () => {
    useProjectStore().projectTree = createProjectRoot('/notes')
    for (const path of ['/else/note.md', '/notes/note.md']) openTabs.open(path, 'text')
    const superseded = command.search('n').catch((error: unknown) => ['superseded', error])
    const found = search('nö[t')
    expect(await superseded).toEqual(['superseded', undefined])
    await vi.advanceTimersByTimeAsync(300)
    expect(started.map(({ options }) => options?.inclusions)).toEqual([['*n{ö,Ö}[[]t*.md', '*n{ö,Ö}[[]t*.txt']])
    for (let count = 1; count <= 31; count++) {
      answer('Progress', { num: count })
      answer('Match', { payload: `/notes/deep/${31 - count}.md` })
    }
    expect(labelsOf(await found)).toEqual(Array.from({ length: 30 }, (_, index) => `deep/${index + 1}.md`))
    const all = search('note')
    await vi.advanceTimersByTimeAsync(300)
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
  const listOf = async (command: PaletteCommand) => {
    await command.run?.()
    return [command.subcommandSelectedIndex, ...(command.subcommands ?? []).map(({ description }) => description)]
  }

  it('puts the encoding of the file first', async () => {
    const command = new FileEncodingCommand(openTabs.store)
    const tab = openTabs.open('/a.md', 'a')
    expect(await listOf(command)).toMatchObject({ length: 37, 0: 0, 1: 'UTF-8 - current', 2: 'UTF-16 BE' })
    tab.encoding = { encoding: 'utf8', isBom: true }
    expect(await listOf(command)).toMatchObject({ length: 38, 0: 0, 1: 'UTF-8 with BOM - current', 2: 'UTF-8' })
    await command.executeSubcommand('utf8-bom')
    expect(tab.encoding).toEqual({ encoding: 'utf8', isBom: true })
    tab.encoding = { encoding: 'macintosh', isBom: false }
    expect(await listOf(command)).toMatchObject({ length: 37, 0: -1, 1: 'UTF-8' })
    await command.executeSubcommand('cp1252')
    expect(tab.encoding.encoding).toBe('cp1252')
  })

  it('marks the line ending and the rule for trailing newlines', async () => {
    const tab = openTabs.open('/a.md', 'a')
    const endings = new LineEndingCommand(openTabs.store)
    const newlines = new TrailingNewlineCommand(openTabs.store)
    expect(await listOf(endings)).toEqual([1, 'Carriage return and line feed (CRLF)', 'Line feed (LF) - current'])
    expect(await listOf(newlines)).toMatchObject([2, 'Trim all trailing newlines', {}, 'Disabled - current'])
    await endings.executeSubcommand('', 'crlf')
    await newlines.executeSubcommand('', 1)
    expect([tab.lineEnding, tab.trimTrailingNewline]).toEqual(['crlf', 1])
    expect((await listOf(endings))[0]).toBe(0)
    expect((await listOf(newlines))[0]).toBe(1)
    openTabs.save()
    main.write()
    expect([tab.isSaved, main.files.get('/a.md')]).toMatchObject([true, { markdown: 'a\n', lineEnding: 'crlf' }])
  })
})

describe('languages of the spell checker', () => {
  beforeEach(() => main.reset())
  afterEach(() => vi.restoreAllMocks())

  it('lists the dictionaries and selects the language that is checked', async () => {
    const command = new SpellcheckerLanguageCommand(new SpellChecker(true, 'de-DE'))
    const listFor = async (dictionaries: string[]) => {
      main.invoke['ov::spellchecker-get-available-dictionaries'] = () => dictionaries
      await command.run()
      return [command.subcommandSelectedIndex, ...command.subcommands.map(({ description }) => description)]
    }
    expect(await listFor(['en-US', 'de-DE', 'xx-XX'])).toEqual([
      1,
      'English (en-US)',
      'Deutsch (de-DE)',
      'Unknown (xx-XX)',
    ])
    expect(await listFor([])).toEqual([-1, 'English (en-US)'])
  })

  it('changes no language while nothing is checked, and says so', async () => {
    const notify = vi.spyOn(notification, 'notify').mockResolvedValue(undefined)
    const switched = vi.fn()
    bus.on('switch-spellchecker-language', switched)
    const checker = new SpellChecker(false, 'en-US')
    const command = new SpellcheckerLanguageCommand(checker)
    main.invoke['ov::spellchecker-get-available-dictionaries'] = () => ['en-US']
    await command.run()
    await command.executeSubcommand('spellchecker.switch-language-id-en-US')
    expect(switched).not.toHaveBeenCalled()
    expect(notify.mock.lastCall).toMatchObject([{ title: 'Spelling', type: 'warning' }])
    await checker.activateSpellchecker('en-US')
    await command.executeSubcommand('spellchecker.switch-language-id-en-US')
    expect(switched).toHaveBeenCalledWith('en-US')
    bus.off('switch-spellchecker-language', switched)
  })

  it('asks in the language of the moment', async () => {
    vi.stubGlobal('document', { documentElement: {} })
    main.invoke['ov::i18n::load'] = () => ({ commandPalette: { placeholders: { selectLanguage: 'Sprache wählen' } } })
    const command = new SpellcheckerLanguageCommand(new SpellChecker())
    await setLanguage('de')
    expect(command.placeholder).toBe('Sprache wählen')
    await setLanguage('en')
    vi.unstubAllGlobals()
  })
})
