/*
 * Sends search requests from fake windows to the registered handlers and checks the messages that
 * come back from ripgrep. Most tests go through one helper, which starts a search, waits until the
 * last message is a closing one, and returns the channels in order beside the results; a second
 * helper turns those results into short sorted strings. The small folder searched by default is
 * written once while the module loads, so tests share it and must leave it unchanged. Tests that
 * need other texts make and remove a folder of their own.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { SearchFileResult, SearchOptions, SearchRequest } from '../../src/common/records'
import { log } from '../../src/main/logger'
import { registerRipgrepHandlers } from '../../src/main/services/search'
import { getSearchArguments } from '../../src/main/services/searchArguments'
import { type FakeWin, openWindow, receive } from './fakeDesktop'

// Vitest moves this above the imports, so the handlers get the fake runtime. For the same reason
// the factory imports the fake itself and can't use the names imported above.
vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))
registerRipgrepHandlers()
log.transports.console.level = false

const folder = mkdtempSync(join(tmpdir(), 'search-'))
afterAll(() => rmSync(folder, { recursive: true }))
// Each file has a purpose: a.md has accents before its match, b.md an emoji and a Windows line
// end, d.png falls outside '*.md', and drafts/ is excluded by default.
for (const [name, text] of Object.entries({
  'a.md': 'no\nété needle here, needle there\n',
  'b.md': '😀 NEEDLE\r\nend of line\n',
  'c.md': 'nothing\n',
  'd.png': 'needle',
  'drafts/e.md': 'needle',
})) {
  mkdirSync(join(folder, 'drafts'), { recursive: true })
  writeFileSync(join(folder, name), text)
}

/**
 * The options come last, so a list given by a test replaces the default list as a whole and isn't
 * added to it.
 */
const request = (pattern: string, options: SearchOptions = {}, mode: 'files' | 'text' = 'text'): SearchRequest => ({
  searchId: 'rg-1',
  mode,
  directories: [folder],
  pattern,
  options: { inclusions: ['*.md'], exclusions: ['drafts/'], ...options },
})
const closings = ['ov::rg::done', 'ov::rg::error', 'ov::rg::cancelled']
/**
 * Before the first message the channel is undefined, which as a string is no closing, so polling
 * goes on.
 */
const isClosed = (win: FakeWin): boolean => closings.includes(String(win.sent.at(-1)?.[0]))

async function search(pattern: string, options?: SearchOptions, mode?: 'files' | 'text', searched = folder) {
  const win = openWindow()
  const asked = { ...request(pattern, options, mode), directories: [searched] }
  expect(await receive(win, 'ov::rg::start', asked)).toBe(true)
  // The start is answered before anything is sent, so a page knows that its search was accepted
  // before results arrive.
  expect(win.sent).toEqual([])
  await expect.poll(() => isClosed(win)).toBe(true)
  const channels = win.sent.map(([channel]) => String(channel).slice('ov::rg::'.length))
  const results = win.sent.flatMap(([channel, message]) =>
    channel === 'ov::rg::match' ? [(message as { payload: SearchFileResult | string }).payload] : [],
  )
  return { channels, results }
}
/**
 * Joining flattens a range: [[1, 4], [1, 10]] becomes "1,4,1,10", that is row, column, row,
 * column, counted from 0. Sorting is needed because the files may arrive in any order.
 */
const summary = (results: Array<SearchFileResult | string>) =>
  results
    .map((result) =>
      typeof result === 'string'
        ? basename(result)
        : [basename(result.filePath), ...result.matches.map(({ range, matchText }) => `${range} ${matchText}`)].join(
            ' | ',
          ),
    )
    .sort()

it('ends by itself behind as many files as are wanted', async () => {
  const { channels } = await search('n', { maxFileCount: 1 })
  // Three files contain an n. With a limit of 1 two are still reported, and then the search closes
  // as cancelled, not as done.
  expect(channels).toEqual(['progress', 'match', 'progress', 'match', 'cancelled'])
})

it('reports each file with its matches, in rows and columns of the text', async () => {
  const { channels, results } = await search('needle')
  expect(channels).toEqual(['progress', 'match', 'progress', 'match', 'done'])
  // Columns count UTF-16 units, not bytes. 'été ' takes 4, so the needle begins at 4, where bytes
  // would say 6; the emoji takes 2 and its space 1, so NEEDLE begins at 3.
  expect(summary(results)).toEqual(['a.md | 1,4,1,10 needle | 1,17,1,23 needle', 'b.md | 0,3,0,9 NEEDLE'])
  expect(summary((await search('needle', { isCaseSensitive: true, exclusions: [] })).results)).toEqual([
    'a.md | 1,4,1,10 needle | 1,17,1,23 needle',
    'e.md | 0,0,0,6 needle',
  ])
  // A match that includes the line end stops at column 0 of the next row. b.md stays out, since
  // the letter before its line break is an E and not a d.
  const lines = await search('there\\n|d\\r?\\nend', { isRegexp: true })
  expect(summary(lines.results)).toEqual(['a.md | 1,24,2,0 there\n'])
})

it('a pattern knows the end of a line as each file has it', async () => {
  const found = async (pattern: string) => summary((await search(pattern, { isRegexp: true })).results)
  expect(await found('needle$')).toEqual(['b.md | 0,3,0,9 NEEDLE'])
  // A \n in the pattern also fits \r\n, and the match text keeps the \r\n of the file.
  expect(await found('e\\nend [^\\n]*')).toEqual(['b.md | 0,8,1,11 E\r\nend of line'])
})

it('finds words as the document shows them in files with old encodings and line ends', async () => {
  const old = mkdtempSync(join(tmpdir(), 'old-'))
  writeFileSync(join(old, 'latin.md'), Buffer.from('# Été\n\nUn café noir, déjà vu à la plage.\n', 'latin1'))
  // Bare \r ends the lines here. They count as rows, and a match across them comes back with \n,
  // as the last search of this test shows.
  writeFileSync(join(old, 'mac.md'), 'un\rdeux noir, café\rtrois\r')
  writeFileSync(join(old, 'new.md'), 'CAFÉ\n')
  const found = async (pattern: string, options?: SearchOptions) => {
    const { channels, results } = await search(pattern, options, 'text', old)
    expect(channels.at(-1)).toBe('done')
    return summary(results)
  }
  expect(await found('café')).toEqual(['latin.md | 2,3,2,7 café', 'mac.md | 1,11,1,15 café', 'new.md | 0,0,0,4 CAFÉ'])
  expect(await found('noir')).toEqual(['latin.md | 2,8,2,12 noir', 'mac.md | 1,5,1,9 noir'])
  // Each dot has to fit one accented letter, although the file stores them as Latin-1 bytes that
  // aren't valid UTF-8.
  expect(await found('d.j. vu', { isRegexp: true })).toEqual(['latin.md | 2,14,2,21 déjà vu'])
  expect(await found('café\\ntrois$', { isRegexp: true })).toEqual(['mac.md | 1,11,2,5 café\ntrois'])
  rmSync(old, { recursive: true })
})

it('lists files, and ends well without any', async () => {
  // e.md is listed although the default request excludes drafts/: these exclusions don't apply to
  // a list of files. The inclusions do, which keeps d.png out.
  expect(summary((await search('', {}, 'files')).results)).toEqual(['a.md', 'b.md', 'c.md', 'e.md'])
  expect((await search('', { inclusions: ['*.xyz'] }, 'files')).channels).toEqual(['done'])
  // A pattern that isn't a valid expression, as while somebody is still typing it, ends like a
  // search without results and not as an error.
  expect((await search('(', { isRegexp: true })).channels).toEqual(['done'])
})

it('takes what is typed for text, never for an option', () => {
  const after = (pattern: string, options: SearchOptions) => getSearchArguments(request(pattern, options), '/x/notes')
  // After '--' ripgrep takes nothing more for an option, so '--files' is searched for as text. An
  // expression follows --regexp instead, with its dashes escaped.
  expect(after('--files', {}).slice(-3)).toEqual(['--', '--files', '/x/notes'])
  expect(after('--', { isRegexp: true }).slice(0, 3)).toEqual(['--json', '--regexp', '\\-\\-'])
  const globs = after('a', { inclusions: ['*.md'], exclusions: [' ', 'notes', 'notes/old/', '**/x/**'] })
  expect(globs.filter((argument) => argument.includes('**'))).toEqual([
    '**/*.md',
    '**/*.md/**',
    '!**/*',
    '!**/old',
    '!**/old/**',
    '!**/x/**',
  ])
})

it('sends of a long document what can be shown, and counts the rest', async () => {
  const book = mkdtempSync(join(tmpdir(), 'book-'))
  writeFileSync(join(book, 'book.md'), `${'é word '.repeat(50_000)}needle ${'more '.repeat(50_000)}\n`)
  const found = async (pattern: string) => {
    const win = openWindow()
    await receive(win, 'ov::rg::start', { ...request(pattern), directories: [book] })
    await expect.poll(() => isClosed(win)).toBe(true)
    // The first message is the progress, the second the match.
    const [, [, message]] = win.sent as [unknown, [string, { payload: SearchFileResult }]]
    const { payload } = message
    return { ...payload, size: JSON.stringify(payload).length }
  }
  const letters = await found('o')
  // 'word' and 'more' have one o each, 50,000 times. What is left out to keep the message small
  // must still be counted, or the total shown would be wrong.
  expect(letters.matches.length + (letters.moreMatches ?? 0)).toBe(100_000)
  expect(letters.size).toBeLessThan(1_000_000)
  const { matches } = await found('needle')
  const [{ lineText, lineStart = 0, range }] = matches as [(typeof matches)[0]]
  // 'é word ' has 7 characters, and 7 × 50,000 = 350,000. The range counts from the start of the
  // line even where only a piece of it is sent; lineStart tells where that piece begins and has to
  // be subtracted.
  expect(range).toEqual([
    [0, 350_000],
    [0, 350_006],
  ])
  expect(lineText.slice(350_000 - lineStart, 350_006 - lineStart)).toBe('needle')
  rmSync(book, { recursive: true })
})

it('goes on in the other folders when one cannot be searched', async () => {
  const win = openWindow()
  const directories = [join(folder, 'gone'), folder]
  await receive(win, 'ov::rg::start', { ...request('needle'), directories })
  await expect.poll(() => isClosed(win)).toBe(true)
  expect(win.sent.map(([channel]) => channel)).toEqual([
    'ov::rg::progress',
    'ov::rg::match',
    'ov::rg::progress',
    'ov::rg::match',
    'ov::rg::done',
  ])
})

it('can be cancelled once, and ends with its window', async () => {
  // Both windows use the id 'rg-1', so cancelling in one must leave the other's search alone. The
  // second cancel must send nothing more.
  const [win, other] = [openWindow(), openWindow()]
  for (const page of [win, other]) await receive(page, 'ov::rg::start', request('needle'))
  for (let times = 0; times < 2; times++) await receive(win, 'ov::rg::cancel', 'rg-1')
  other.emit('closed')
  // A fixed wait, since polling could stop before a late message came.
  await new Promise((done) => setTimeout(done, 300))
  for (const page of [win, other]) expect(page.sent).toEqual([['ov::rg::cancelled', { searchId: 'rg-1' }]])
})

it('fails when ripgrep cannot be started', async () => {
  // No program can be started with a NUL in an argument, so this fails before ripgrep runs. The
  // second case names a program that doesn't exist.
  expect((await search('a\0b')).channels).toEqual(['error'])
  vi.stubEnv('ORVELLA_RIPGREP_PATH', '/nowhere/rg')
  expect((await search('needle')).channels).toEqual(['error'])
  vi.unstubAllEnvs()
})
