/*
 * Checks what happens before a window exists: reading the arguments, choosing folders and flags,
 * and looking up texts. The runtime is replaced by a fake, but folders and setting files are real
 * ones in the temporary directory. setupEnvironment changes shared flags and the search path
 * belongs to the whole process, so the tests set what they depend on and put back what would leak
 * into the next.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { cli, parseArgs } from '../../src/main/cli'
import { flags, patchEnvPath, pathsIn, setupEnvironment } from '../../src/main/environment'
import { createGitHubIssueUrl } from '../../src/main/exceptionHandler'
import { getTranslation, loadTranslations } from '../../src/main/i18n'
import { getLogLevel } from '../../src/main/logger'
import { computeIsUpdatable } from '../../src/main/services/bootInfo'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

describe('the command line', () => {
  // The count of verbosity adds up over both spellings: "-vv" gives 2 and "--verbose" one more,
  // hence 3. An unknown option stays in its place among the paths instead of ending the start.
  it('keeps options that nobody knows among the paths', () => {
    expect(parseArgs(['a.md', '--what', '-n', '-vv', '--verbose', '--user-data-dir', 'data'])).toEqual({
      _: ['a.md', '--what'],
      '--new-window': true,
      '--verbose': 3,
      '--user-data-dir': 'data',
    })
  })

  it('prints only the help when both help and version are asked for', () => {
    const written = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
    // The real exit never returns. A mock that simply returned would let cli run on and print the
    // version too, so it throws, and the code in the message shows how the program would have
    // ended.
    vi.spyOn(process, 'exit').mockImplementation((code) => {
      throw new Error(`exit ${code}`)
    })
    const argv = process.argv
    process.argv = ['node', 'folivane', '--version', '--help']
    try {
      expect(cli).toThrow('exit 0')
    } finally {
      // Restored even when the expectation fails, or later tests would run with these arguments.
      process.argv = argv
    }
    expect(written.mock.calls).toEqual([
      [
        `Usage: Folivane [commands] [path ...]

  Available commands:

        --debug                   Enable debug mode
        --safe                    Disable plugins and other user configuration
    -n, --new-window              Open a new window on second-instance
        --user-data-dir           Change the user data directory
        --disable-gpu             Disable GPU hardware acceleration
        --disable-spellcheck      Disable built-in spellchecker
    -v, --verbose                 Be verbose
        --version                 Print version information
    -h, --help                    Print this help message
`,
      ],
    ])
  })
})

describe('the environment', () => {
  let path: string | undefined
  beforeEach(() => {
    path = process.env.PATH
  })
  // PATH is assigned directly rather than through vi.stubEnv, so unstubAllEnvs does not know of
  // it.
  afterEach(() => {
    process.env.PATH = path
  })

  // The empty entry between "/own" and "/usr/bin" is dropped. "/usr/bin" is there already and
  // keeps its place, so only "/usr/local/bin" and "/bin" are appended, behind the user's own
  // folders.
  it.runIf(process.platform === 'linux')('adds the usual folders to a short search path, each once', () => {
    process.env.PATH = ['/own', '', '/usr/bin'].join(delimiter)
    patchEnvPath()
    expect(process.env.PATH).toBe(['/own', '/usr/bin', '/usr/local/bin', '/bin'].join(delimiter))
  })

  // Months count from 0 in Date and from 1 in the folder name, without a leading zero: month 0 of
  // 2027 gives "20271" and month 11 gives "202712".
  it.each([
    [new Date(2027, 0, 5), '20271'],
    [new Date(2027, 11, 5), '202712'],
  ])('keeps the logs of %s in the folder %s', (date, folder) => {
    vi.useFakeTimers({ now: date })
    expect(pathsIn('/data').logPath).toBe(`/data/logs/${folder}`)
  })

  it('works with a copy of the settings where nothing can be written, and looks there for unsaved texts', () => {
    const folder = mkdtempSync(join(tmpdir(), 'folivane-start-'))
    writeFileSync(join(folder, 'preferences.json'), '{"zoom":2}')
    // In the way of whatever would be written; permissions do not stop an administrator.
    mkdirSync(join(folder, `.write-test-${process.pid}`))
    const paths = setupEnvironment({ _: [], '--user-data-dir': folder })
    expect(paths.userDataPath).not.toBe(folder)
    expect(readFileSync(join(paths.userDataPath, 'preferences.json'), 'utf8')).toBe('{"zoom":2}')
    // Only the settings move to the substitute folder. Unsaved texts from earlier runs still lie
    // in the original one, so their path must keep pointing there.
    expect(paths.editorBufferStorePath).toBe(join(folder, 'editorStates'))
    for (const used of [folder, paths.userDataPath]) rmSync(used, { recursive: true })
  })

  it('works where the folder for its data cannot be reached at all', () => {
    const file = join(mkdtempSync(join(tmpdir(), 'folivane-start-')), 'file')
    writeFileSync(file, '')
    // The parent of the wanted folder is a plain file, so the folder can neither be made nor read,
    // whatever rights the user has.
    const paths = setupEnvironment({ _: [], '--user-data-dir': join(file, 'data') })
    expect(paths.userDataPath.startsWith(file)).toBe(false)
    for (const used of [dirname(file), paths.userDataPath]) rmSync(used, { recursive: true })
  })

  it('is in debug mode unless it is a production build', () => {
    const userData = { _: [], '--user-data-dir': `/tmp/folivane-environment-${process.pid}` }
    vi.stubEnv('NODE_ENV', 'production')
    // Each call sets up the environment anew and then reads the shared flag, so a result must not
    // depend on the call before it.
    const debugs = (args = {}) => {
      setupEnvironment({ ...userData, ...args })
      return flags.debug
    }
    expect([debugs(), debugs({ '--debug': true })]).toEqual([false, true])
    vi.stubEnv('NODE_ENV', '')
    // The elements are evaluated from left to right: getLogLevel sees the level that the setup
    // with verbosity 2 has just left.
    expect([debugs({ '--verbose': 2 }), getLogLevel()]).toEqual([true, 'debug'])
  })

  it('counts as updatable only beside an update feed', () => {
    expect(computeIsUpdatable('/nowhere', 'win32')).toBe(false)
  })
})

describe('texts', () => {
  // In a replacement string "$&" means the match and "$'" the text after it. A value put in with a
  // plain replace would therefore be garbled.
  it('take values literally', () => {
    const message = "$& and $'"
    expect(getTranslation('error.unexpectedErrorWithMessage', 'en', { message })).toBe(
      `Unexpected error with message ${message}`,
    )
  })

  // "error" names a group and not a text, "error.report.length" would reach a property of the
  // string, and "__proto__.toString" one that objects inherit. A lookup that takes whatever it
  // finds would return something other than the key for these.
  it.each(['error', 'error.nothing', 'nothing', 'error.report.length', '__proto__.toString'])(
    'are their own key where %s names none',
    (key) => expect(getTranslation(key)).toBe(key),
  )

  it('are English for a language without a table, whose name never reaches the disk', () => {
    const failed = vi.spyOn(console, 'error').mockReturnValue()
    // toBe compares identity: the fallback hands out the very table of English, not a second copy.
    expect(loadTranslations('../../package')).toBe(loadTranslations('en'))
    expect(failed).toHaveBeenCalledOnce()
    expect(getTranslation('error.report', 'de')).not.toBe(getTranslation('error.report'))
  })

  // Unencoded, "&" would end the title and "#" would cut off the rest of the address. An empty
  // body leaves its parameter out altogether.
  it('of a report are encoded in its address', () => {
    const url = new URL(createGitHubIssueUrl('a & b', '# x'))
    expect([url.searchParams.get('title'), url.searchParams.get('body')]).toEqual(['a & b', '# x'])
    expect(new URL(createGitHubIssueUrl('a', '')).searchParams.has('body')).toBe(false)
  })
})
