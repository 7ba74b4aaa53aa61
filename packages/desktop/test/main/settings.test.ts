/*
 * Opens preferences and user data on real files in a folder made anew for each test, and checks
 * what is held in memory, what is on disk and what a page is told. A test first puts the file into
 * some state, then opens the store, because opening is what fills in, repairs or sets aside the
 * file. Afterwards it compares getAll() or getItem() with the file parsed afresh. A fake runtime
 * supplies the system language, dark mode, dialog answers and windows; pages speak through its
 * receive and collect the replies.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { log } from '../../src/main/logger'
import { Preference } from '../../src/main/preferences'
import { DataCenter } from '../../src/main/preferences/dataCenter'
import { runtime } from '../../src/main/runtime'
import defaults from '../../static/preference.json'
import { type FakeRuntime, FakeWin } from './fakeRuntime'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

log.transports.console.level = false
/**
 * The import already yields the fake because of the mock above; the cast only tells the compiler.
 */
const desktop = runtime as unknown as FakeRuntime
let folder: string
let file: string
/**
 * Parses the file anew at each call, so it shows what was stored and not what is in memory. It
 * throws where the file is missing or cut short.
 */
const read = () => JSON.parse(readFileSync(file, 'utf8'))
const write = (settings: object) => writeFileSync(file, JSON.stringify(settings))
const open = () => new Preference(folder)

// The fake runtime is shared by all tests of the file, so its language and theme are set back; a
// 'fr' left by one test would change the defaults of the next.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'folivane-settings-'))
  file = join(folder, 'preferences.json')
  desktop.languages = ['en']
  desktop.theme.shouldUseDarkColors = false
})
afterEach(() => rmSync(folder, { recursive: true }))

describe('preferences', () => {
  it('begin with the shipped defaults, the system language and its dark mode', () => {
    desktop.languages = ['pt-BR']
    desktop.theme.shouldUseDarkColors = true
    open()
    expect(read()).toEqual({ ...defaults, language: 'pt', theme: 'folivane-night' })
  })

  // A locale that isn't offered falls back to its language, zh-HK to zh-CN and en-GB to en, and to
  // English where that isn't offered either.
  it.each([
    ['zh-HK', 'zh-CN'],
    ['zh-TW', 'zh-TW'],
    ['en-GB', 'en'],
    ['ru-RU', 'en'],
  ])('choose for the locale %s the language %s', (locale, language) => {
    desktop.languages = [locale]
    expect(open().getItem('language')).toBe(language)
  })

  it('gain the keys of a new version and lose those that it dropped; the others stay', () => {
    // Takes one key out, as if the file came from a version that didn't know it yet.
    const { fileSortBy, ...older } = defaults
    write({ ...older, fontSize: 20, language: 'de', gone: 1, startUpAction: 'lastState' })
    // The system language counts where none is stored, so 'de' has to stay. The stored 'lastState'
    // is turned into 'openLastFolder'.
    desktop.languages = ['fr']
    open()
    expect(read()).toEqual({ ...defaults, fontSize: 20, language: 'de', startUpAction: 'openLastFolder' })
  })

  it('are not written at a start that changes nothing', () => {
    write({ ...defaults, fontSize: 20 })
    // Replacing a file by a rename gives it another inode, so the same inode shows that this
    // didn't happen.
    const before = statSync(file).ino
    open()
    expect(statSync(file).ino).toBe(before)
  })

  // Each row has the stored text and what must survive of it on top of the defaults. A single bad
  // value costs only itself: fontSize 40 goes back to its default while zoom 1.5 stays. Of a torn
  // text the complete entries count, so "langu gives nothing.
  it.each([
    ['a value out of range', JSON.stringify({ ...defaults, zoom: 1.5, fontSize: 40 }), { zoom: 1.5 }],
    ['a value of another type', JSON.stringify({ ...defaults, zoom: 1.5, searchExclusions: [1] }), { zoom: 1.5 }],
    [
      'a comment and a comma',
      '{\n  // larger\n  "zoom": 1.5, /* "x": 1 */\n  "language": "de",\n}',
      { zoom: 1.5, language: 'de' },
    ],
    ['a mark of its encoding', `\uFEFF${JSON.stringify({ ...defaults, zoom: 1.5 })}`, { zoom: 1.5 }],
    ['half of its text', '{\n  "zoom": 1.5,\n  "tabSize": 2,\n  "langu', { zoom: 1.5, tabSize: 2 }],
    ['no text', '', {}],
    ['other things', '[1, 2', {}],
  ])('with %s keep all that can be read, and the file as it was', (_, stored, kept) => {
    writeFileSync(file, stored)
    const preferences = open()
    expect(preferences.getAll()).toEqual({ ...defaults, ...kept })
    expect(read()).toEqual({ ...defaults, ...kept })
    // The file itself is repaired at once, so the copy has to hold the old text unchanged,
    // comments and all.
    expect(readFileSync(`${file}.damaged`, 'utf8')).toBe(stored)
    const page = new FakeWin(1, '')
    // The page asks twice but must be told of the damage once.
    for (let asked = 0; asked < 2; asked++) desktop.receive(page, 'ov::ask-for-user-preference')
    expect(page.sent.filter(([channel]) => channel === 'ov::show-notification')).toHaveLength(1)
  })

  // None of these can be read as a file, and each fails in its own way: the link to itself never
  // resolves, and opening a pipe without a writer would block the start for ever. The folder has
  // something in it, so it can't simply be removed as empty.
  it.each([
    ['a folder', () => mkdirSync(join(file, 'text'), { recursive: true })],
    ['a link to a folder', () => symlinkSync(folder, file)],
    ['a link to itself', () => symlinkSync(file, file)],
    ['a pipe', () => execFileSync('mkfifo', [file])],
  ])('begin anew with %s in their place, which is kept', (_, put) => {
    put()
    const preferences = open()
    preferences.setItem('zoom', 1.5)
    expect(read()).toEqual({ ...defaults, zoom: 1.5 })
    // What was there is moved aside under a name with a number in it.
    expect(readdirSync(folder)).toContainEqual(expect.stringMatching(/^preferences\.json\.\d+\.damaged$/))
    const page = new FakeWin(1, '')
    desktop.receive(page, 'ov::ask-for-user-preference')
    expect(page.received('ov::show-notification')).toHaveLength(1)
  })

  it('are stored again after their file was removed, and never in a pipe that came instead', () => {
    const preferences = open()
    rmSync(file)
    preferences.setItem('zoom', 1.5)
    expect(read().zoom).toBe(1.5)
    rmSync(file)
    const pipe = join(folder, 'pipe')
    execFileSync('mkfifo', [pipe])
    // Writing through the link would wait for a reader of the pipe that never comes. The link
    // itself has to give way to a real file, and the pipe stays as it was.
    symlinkSync(pipe, file)
    preferences.setItem('zoom', 2)
    expect(read().zoom).toBe(2)
    expect(statSync(pipe).isFIFO()).toBe(true)
  })

  it('announce each valid change once it is stored, and end at an invalid one', () => {
    const preferences = open()
    const heard: unknown[] = []
    // Reading the file inside the listener proves that the value was on disk before the change was
    // announced.
    preferences.on('changed', (changes) => heard.push([changes, read().zoom]))
    const page = new FakeWin(1, '')
    // The keys are taken in order: zoom is stored, fontSize 40 is refused, and tabSize is not
    // reached. That is why the answer has the new zoom beside the defaults 18 and 4.
    expect(() => desktop.receive(page, 'ov::set-user-preference', { zoom: 2, fontSize: 40, tabSize: 8 })).toThrow()
    // The page that sent them is told what is stored.
    expect(page.received('ov::user-preference')).toEqual([[{ zoom: 2, fontSize: 18, tabSize: 4 }]])
    // Setting the value it already has is announced too, hence the two equal entries below.
    preferences.setItem('zoom', 2)
    expect(heard).toEqual([
      [{ zoom: 2 }, 2],
      [{ zoom: 2 }, 2],
    ])
    expect(read()).toEqual({ ...defaults, zoom: 2 })
  })

  it('keep what somebody edits in the file meanwhile', () => {
    const preferences = open()
    // Changes the file behind the back of the open store. Storing zoom has to start from the file
    // and not from memory, or fontSize would fall back to its old value.
    write({ ...read(), fontSize: 21 })
    preferences.setItem('zoom', 1.5)
    expect(read()).toMatchObject({ fontSize: 21, zoom: 1.5 })
  })

  it('hold until the end where they cannot be stored, which is told once, and are stored when that works again', () => {
    const preferences = open()
    const page = new FakeWin(1, '')
    desktop.windows = [page]
    rmSync(file)
    // A folder in place of the file makes each store fail. Two keys fail here, yet one
    // notification is expected.
    mkdirSync(file)
    desktop.receive(page, 'ov::set-user-preference', { zoom: 1.5, tabSize: 2 })
    expect(preferences.getAll()).toMatchObject({ zoom: 1.5, tabSize: 2 })
    expect(page.received('ov::show-notification')).toHaveLength(1)
    rmdirSync(file)
    // Setting one key also has to store the two that were held in memory since the failure.
    preferences.setItem('fontSize', 21)
    expect(read()).toMatchObject({ zoom: 1.5, tabSize: 2, fontSize: 21 })
  })

  it('judge a very long font name without trying for ever', () => {
    const preferences = open()
    // 40,001 characters that look right until the final space. An expression that tries every way
    // to split them would not end in time.
    const name = `${'a-'.repeat(20_000)} `
    expect(() => preferences.setItem('editorFontFamily', name)).toThrow('pattern')
  })
})

describe('user data', () => {
  const openData = () => new DataCenter(folder)

  it('begins with its folders, of which only that of screenshots is made', () => {
    // toEqual covers the whole content, so a key too many would fail as well.
    expect(openData().getAll()).toEqual({
      imageFolderPath: join(folder, 'images'),
      screenshotFolderPath: join(folder, 'screenshot'),
      webImages: [],
      cloudImages: [],
      currentUploader: 'picgo',
    })
    expect(existsSync(join(folder, 'screenshot'))).toBe(true)
    expect(existsSync(join(folder, 'images'))).toBe(false)
  })

  it('forgets uploaders of earlier versions and keeps undeclared keys', () => {
    writeFileSync(join(folder, 'dataCenter.json'), '{"currentUploader":"github","cliScript":"up"}')
    // The uploader falls back to 'picgo', while the folder paths missing from this readable file
    // are not filled in.
    expect(openData().getAll()).toEqual({ currentUploader: 'picgo', cliScript: 'up' })
  })

  it('keeps what can be read of a torn file, and gets its folders back', () => {
    // The text breaks off inside a key. Unlike the intact file above, a torn one gets its missing
    // defaults back.
    writeFileSync(join(folder, 'dataCenter.json'), '{"cliScript": "up", "imageFolderPa')
    expect(openData().getAll()).toMatchObject({ cliScript: 'up', imageFolderPath: join(folder, 'images') })
  })

  it('takes the image folder from a dialog, and nothing when that is cancelled', async () => {
    const data = openData()
    const page = new FakeWin(1, '')
    // The answers are used up in order: an empty list is a cancelled dialog, the second is a
    // choice.
    desktop.answers.open.push([], ['/pictures'])
    await desktop.receive(page, 'ov::ask-for-modify-image-folder-path', '')
    expect(data.getItem('imageFolderPath')).toBe(join(folder, 'images'))
    await desktop.receive(page, 'ov::ask-for-modify-image-folder-path')
    expect(data.getItem('imageFolderPath')).toBe('/pictures')
  })

  it('announces only what it could store', () => {
    const data = openData()
    const heard: unknown[] = []
    data.on('changed', (changes) => heard.push(changes))
    // A refused value must leave no trace among the announced changes. The undeclared cliScript is
    // accepted and announced.
    expect(() => data.setItem('webImages', 'none')).toThrow('Config schema violation')
    data.setItem('cliScript', 'up')
    expect(heard).toEqual([{ cliScript: 'up' }])
  })
})
