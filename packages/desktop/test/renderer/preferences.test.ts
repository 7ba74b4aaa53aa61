/*
 * Checks the logic behind the preferences without mounting a component: the tables of rows against
 * the schema and the texts, the search, the keybinding editor, and the repeated look for PicGo.
 * The rows are flattened once from PANES and shared by the table and search tests. Before each
 * test a bare document is stubbed, the bridge is reset, and English is loaded from the real locale
 * files, so texts are compared with what those files hold.
 */
import './fakeBridge'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { deburr } from 'es-toolkit'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { preferenceSchema } from '../../src/common/preferences'
import { setLanguage, t } from '../../src/renderer/src/i18n'
import { KeybindingConfigurator } from '../../src/renderer/src/prefComponents/keybindingConfigurator'
import { optionsOf, textOf } from '../../src/renderer/src/prefComponents/options'
import { PANES, type Row } from '../../src/renderer/src/prefComponents/panes'
import { PicgoDetection } from '../../src/renderer/src/prefComponents/picgoDetection'
import { findSettings, getTranslatedSearchContent } from '../../src/renderer/src/prefComponents/search'
import { storedForm, typedForm } from '../../src/renderer/src/prefComponents/storedForms'
import { usePreferencesStore } from '../../src/renderer/src/store/preferences'
import { main } from './fakeBridge'

const locales = join(import.meta.dirname, '../../static/locales')
/**
 * Taken from the file names, so a new locale file is covered by the search tests without a change
 * here.
 */
const languages = readdirSync(locales).map((name) => name.replace('.json', ''))

beforeEach(async () => {
  vi.stubGlobal('document', { hidden: false, documentElement: {} })
  main.reset()
  // Has to be set after the reset and before setLanguage, which gets its texts through this
  // channel.
  main.invoke['ov::i18n::load'] = (language: string) =>
    JSON.parse(readFileSync(join(locales, `${language}.json`), 'utf8'))
  setActivePinia(createPinia())
  await setLanguage('en')
})

/**
 * The head of a section is a row as well and can carry a setting, so it is put in front of the
 * rows of its section.
 */
const rows = Object.values(PANES).flatMap(({ sections }) =>
  sections.flatMap(({ head, rows }) => [...(head ? [head] : []), ...rows]),
)

describe('the tables of rows', () => {
  it('names only settings and texts that exist', () => {
    // Collects the text after each property name that ends in Key, such as labelKey, wherever it
    // is nested in the tables.
    const keys = JSON.stringify(PANES).match(/(?<=Key":")[^"]+/g) ?? []
    // Keeps the next check from passing on an empty list if the pattern ever stopped matching.
    expect(keys.length).toBeGreaterThan(150)
    // A key that has no text is recognised by t handing it back unchanged.
    expect(keys.filter((key) => t(key) === key)).toEqual([])
    const settings = rows.flatMap(({ preference }) => preference ?? [])
    expect(settings.filter((name) => !(name in preferenceSchema))).toEqual([])
  })

  it('offers nothing that the main process would refuse', () => {
    // Compares a row with the schema entry of its setting. A row without a max counts as 0 and an
    // entry without a maximum as infinity, so a limit on one side alone refuses nothing. Values of
    // a select are checked only where the entry has an enum.
    const refused = (row: Row) => {
      const entry = row.preference && preferenceSchema[row.preference]
      if (!entry) return false
      const values = row.control === 'select' ? optionsOf(row).map(({ value }) => value) : []
      return (
        (row.max ?? 0) > (entry.maximum ?? Number.POSITIVE_INFINITY) ||
        values.some((value) => entry.enum && !entry.enum.includes(value as string))
      )
    }
    expect(rows.filter(refused)).toEqual([])
  })

  it('names the order of the files by what they are sorted by', () => {
    const row = rows.find(({ preference }) => preference === 'fileSortOrder') as Row
    expect(optionsOf(row).map(({ label }) => label)).toEqual(['Oldest First', 'Newest First'])
    // The labels depend on another setting, so they have to be worked out anew at each call and
    // not kept from the first.
    usePreferencesStore().fileSortBy = 'title'
    expect(optionsOf(row).map(({ label }) => label)).toEqual(['A → Z', 'Z → A'])
  })

  // Patterns are split at commas and trimmed, and the empty piece after the last comma is dropped.
  // The server address keeps its comma, so splitting depends on the setting. Back in the field,
  // the first list reads "*.bak,node_modules".
  it.each([
    ['treePathExcludePatterns', ' *.bak , node_modules,', ['*.bak', 'node_modules']],
    ['treePathExcludePatterns', '', []],
    ['reviewInitials', 'ab ', 'AB'],
    ['plantumlServer', 'http://a,b', 'http://a,b'],
  ] as const)('stores %s typed as "%s"', (name, typed, stored) => {
    expect(storedForm(name, typed)).toEqual(stored)
    expect(typedForm(stored)).toBe(String(stored))
  })
})

describe('the search', () => {
  it.each(languages)('finds every row by what stands on it and by its English words in "%s"', async (language) => {
    const controls = ['note', 'buttons', 'separator']
    const named = rows.filter(({ labelKey, control }) => labelKey && !controls.includes(control))
    expect(named.length).toBeGreaterThan(50)
    for (const row of named) {
      await setLanguage('en')
      // The text follows the current language, so the English words are taken before the switch
      // and the search entries are built after it.
      const english = textOf(row)
      await setLanguage(language)
      const entries = getTranslatedSearchContent()
      // Four ways to search for one row: its label, the label without accents, the English label
      // in capitals, and its note if it has one.
      for (const words of [
        textOf(row),
        deburr(textOf(row)),
        english.toUpperCase(),
        row.notesKey ? t(row.notesKey) : english,
      ])
        expect(findSettings(entries, words).map((entry) => entry.row)).toContain(row)
    }
  })

  it.each([
    ['css', 'theme', 'Custom CSS'],
    ['shortcut', 'keybindings', 'Customize keyboard shortcuts'],
    ['dictionary', 'spelling', 'Custom Dictionary'],
    ['homebrew', 'markdown', 'Pandoc binary used for Word, RTF and import conversion'],
    ['initials written', 'editor', 'Your initials'],
  ])('finds "%s"', (words, pane, label) => {
    // Other settings may be found too. "homebrew" does not occur in the label it leads to, so
    // labels alone would not be enough.
    expect(findSettings(getTranslatedSearchContent(), words)).toContainEqual(expect.objectContaining({ pane, label }))
  })
})

describe('the shortcuts', () => {
  // An empty text means that a command has no keys. ov.hide is among the defaults but not in the
  // list that the test of the order expects.
  const defaults = new Map([
    ['file.save', 'Ctrl+S'],
    ['file.print', ''],
    ['edit.undo', 'Ctrl+Z'],
    ['ov.hide', 'Ctrl+H'],
  ])
  const saved = vi.fn((_bindings: Map<string, string>): boolean | Promise<boolean> => true)
  beforeEach(() => {
    saved.mockReset().mockReturnValue(true)
    main.invoke['ov::keybinding-save-user-keybindings'] = saved
  })
  const open = (own: Array<[string, string]> = []) => new KeybindingConfigurator(defaults, new Map(own))
  const keysOf = (configurator: KeybindingConfigurator, id: string) =>
    configurator.keybindingList.find((entry) => entry.id === id)?.accelerator

  it('refuse keys that any command has, and keep what was chosen beside the defaults', async () => {
    const configurator = open()
    expect(await configurator.save()).toBe(true)
    expect(saved).not.toHaveBeenCalled()
    expect(configurator.change('file.print', 'shift+ctrl+z')).toBe(true)
    // The same keys in another order and case, so they are recognised as those that file.print has
    // just received.
    expect(configurator.change('edit.undo', 'Ctrl+Shift+Z')).toBe(false)
    expect(configurator.resetToDefault('file.save')).toBe(false)
    expect(configurator.unbind('file.save')).toBe(true)
    expect(configurator.change('edit.undo', 'ctrl+s')).toBe(true)
    // The default Ctrl+S now belongs to edit.undo. Unbinding file.save had freed it, and a reset
    // must not give one shortcut to two commands.
    expect(configurator.resetToDefault('file.save')).toBe(false)
    expect(await configurator.save()).toBe(true)
    // Only departures from the defaults are sent. The empty text for file.save has to be among
    // them, or its default would return at the next start.
    expect(saved.mock.lastCall?.[0]).toEqual(
      new Map([
        ['file.print', 'shift+ctrl+z'],
        ['file.save', ''],
        ['edit.undo', 'ctrl+s'],
      ]),
    )
    expect(await configurator.resetAll()).toBe(true)
    expect(saved.mock.lastCall?.[0]).toEqual(new Map())
    expect(keysOf(configurator, 'file.save')).toBe('Ctrl+S')
  })

  it('stay unsaved when they were edited while the last save ran, or when it failed', async () => {
    const configurator = open([['file.save', 'F5']])
    configurator.unbind('file.save')
    // Not awaited, so the change to F6 falls into the running save. That save covers only the
    // unbinding, and F6 has to remain marked as unsaved.
    const saving = configurator.save()
    configurator.change('file.save', 'F6')
    await saving
    expect(configurator.isDirty).toBe(true)
    saved.mockReturnValue(false)
    expect(await configurator.save()).toBe(false)
    expect(configurator.isDirty).toBe(true)
    saved.mockReturnValue(true)
    await configurator.save()
    expect(configurator.isDirty).toBe(false)
  })

  it('stand in the same order in every language, with their edits', async () => {
    const configurator = open()
    configurator.change('file.print', 'F7')
    await setLanguage('ja')
    const japanese = configurator.rebuildKeybindingList().map(({ id }) => id)
    expect(japanese).toEqual(['file.save', 'file.print', 'edit.undo'])
    expect(keysOf(configurator, 'file.print')).toBe('F7')
  })
})

describe('the search for PicGo', () => {
  const asked = vi.fn((_command: string): boolean | Promise<boolean> => true)
  /** When it was looked for, in seconds from the start. */
  async function follow(seconds: number) {
    vi.useFakeTimers({ now: 0 })
    vi.spyOn(console, 'error').mockReturnValue()
    const times: number[] = []
    main.invoke['ov::cmd::exists'] = (command: string) => {
      // Other commands may be asked for in the same round, so only this one is counted.
      if (command === 'picgo') times.push(Math.round(Date.now() / 1000))
      return asked(command)
    }
    const detection = new PicgoDetection()
    detection.start()
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    detection.end()
    await vi.advanceTimersByTimeAsync(1_000_000)
    vi.useRealTimers()
    return { times, shown: detection.shown }
  }

  it('looks every 30 seconds, found or not, and nevermore once the pane has gone', async () => {
    asked.mockReturnValue(true)
    const { times, shown } = await follow(70)
    // The first look comes after 3 seconds and the others 30 apart. The next would be at 93,
    // beyond the 70 that are followed.
    expect(times).toEqual([3, 33, 63])
    expect(shown.outcome).toBe('found')
    asked.mockReturnValue(false)
    expect((await follow(70)).times).toEqual([3, 33, 63])
  })

  it('waits longer after each error, up to five minutes', async () => {
    asked.mockImplementation((command) => {
      if (command === 'picgo') throw new Error('no bridge')
      return true
    })
    const { times, shown } = await follow(1100)
    // The gaps are 60, 120, 240, 300 and 300 seconds: doubled after each error until they reach
    // five minutes.
    expect(times).toEqual([3, 63, 183, 423, 723, 1023])
    expect(shown.outcome).toBe('failed')
    expect(shown.debugInfo).toContain('✗ Detection error: no bridge')
  })

  it('plans nothing more when it was ended while it looked', async () => {
    // Each answer takes a second, so the round that begins at 3 comes to picgo only at 5. The end
    // at 4 falls in between: the round is finished, but no later one follows.
    asked.mockImplementation(() => new Promise((answer) => setTimeout(answer, 1000, true)))
    expect((await follow(4)).times).toEqual([5])
  })
})
