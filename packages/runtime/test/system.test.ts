/** The system's side, with programs and folders of the test's own in place of the user's. */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { BrowserMissing, findBrowser } from '../src'
import { firstFile } from '../src/clipboard'
import { checkVersion } from '../src/findBrowser'
import { folder, readLanguages } from '../src/folders'
import { shell } from '../src/shell'
import { SystemTheme } from '../src/theme'
import { makeFolder } from './harness'

let home: string
let programs: string

function addProgram(name: string, script: string): string {
  const path = join(programs, name)
  writeFileSync(path, `#!/bin/sh\n${script}\n`)
  chmodSync(path, 0o755)
  return path
}

beforeEach(() => {
  home = makeFolder()
  programs = join(home, 'bin')
  mkdirSync(programs)
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', '')
  vi.stubEnv('XDG_DATA_HOME', '')
  vi.stubEnv('PATH', [programs, '/bin'].join(delimiter))
})
afterEach(() => {
  vi.unstubAllEnvs()
})

describe.runIf(process.platform === 'linux')('on Linux', () => {
  test('a browser in a confinement is taken only when there is no other', () => {
    const confined = addProgram('chromium', 'exec /snap/bin/chromium "$@"')
    const free = addProgram('google-chrome', 'exec /opt/google/chrome/chrome "$@"')
    expect(findBrowser('', programs)).toBe(free)
    // Whoever names one gets it.
    expect(findBrowser(confined, programs)).toBe(confined)
  })

  test('what is wrong with the browser is said plainly', () => {
    expect(() => findBrowser(join(home, 'none'), programs)).toThrow(BrowserMissing)
    expect(() => checkVersion('Chrome/99.0.1.2', '/usr/bin/chrome')).toThrow('Chrome/99.0.1.2; version 130 or later')
    expect(() => checkVersion('Chrome/156.0.1.2', '/usr/bin/chrome')).not.toThrow()
  })

  test('addresses and paths reach the system as they are', async () => {
    const log = join(home, 'opened')
    addProgram('xdg-open', `printf '%s\\n' "$#" "$1" >> '${log}'`)
    const file = join(home, `a $(touch broken) ; "quoted" '.md`)
    writeFileSync(file, '')
    expect(await shell.openExternal('https://example.org/?a=$(id)&b=`id`;reboot')).toBe(true)
    expect(await shell.openPath(file)).toBe('')
    expect(readFileSync(log, 'utf8').split('\n')).toEqual([
      '1',
      'https://example.org/?a=$(id)&b=`id`;reboot',
      '1',
      file,
      '',
    ])
    expect(await shell.openExternal('--help')).toBe(false)
    expect(await shell.openPath(join(home, 'missing.md'))).toContain('ENOENT')
    addProgram('xdg-open', 'echo "no application" >&2; exit 3')
    expect(await shell.openPath(file)).toBe('no application')
    expect(await shell.openExternal('https://example.org')).toBe(false)
  })

  test('the trash keeps two files of one name, and where they were', async () => {
    for (const name of ['one', 'two']) {
      mkdirSync(join(home, name))
      writeFileSync(join(home, name, 'ä note.md'), name)
      await shell.trashItem(join(home, name, 'ä note.md'))
      expect(existsSync(join(home, name, 'ä note.md'))).toBe(false)
    }
    const trash = join(home, '.local/share/Trash')
    const files = readdirSync(join(trash, 'files'))
    expect(files.map((name) => readFileSync(join(trash, 'files', name), 'utf8')).sort()).toEqual(['one', 'two'])
    const notes = files.map((name) => readFileSync(join(trash, 'info', `${name}.trashinfo`), 'utf8'))
    expect(notes.join('')).toContain(`Path=${encodeURI(join(home, 'two/ä note.md'))}\n`)
    symlinkSync('/nowhere', join(home, 'link'))
    await shell.trashItem(join(home, 'link'))
    await expect(shell.trashItem(join(home, 'missing'))).rejects.toThrow('ENOENT')
  })

  test('folders stand where the user has put them', () => {
    expect(folder('documents')).toBe(join(home, 'Documents'))
    mkdirSync(join(home, '.config'))
    const table = 'XDG_DOCUMENTS_DIR="$HOME/Dokumente"\nXDG_PICTURES_DIR="/data/Bilder"\n'
    writeFileSync(join(home, '.config/user-dirs.dirs'), table)
    expect([folder('documents'), folder('pictures')]).toEqual([join(home, 'Dokumente'), '/data/Bilder'])
  })

  test.each([
    [{ LANG: 'de_AT.UTF-8' }, ['de-AT', 'en']],
    [{ LANG: 'C.UTF-8', LANGUAGE: 'fr' }, ['en']],
    [{ LANG: 'de_DE', LC_ALL: 'pt_BR.UTF-8', LANGUAGE: 'tr:en_US' }, ['tr', 'en-US', 'pt-BR', 'en']],
  ])('the languages of %o', (env, languages) => {
    for (const name of ['LANG', 'LC_ALL', 'LC_MESSAGES', 'LANGUAGE']) vi.stubEnv(name, '')
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
    expect(readLanguages()).toEqual(languages)
  })
})

test('the appearance is the system’s until the application sets one', () => {
  const theme = new SystemTheme(() => undefined)
  const told: boolean[] = []
  theme.on('updated', () => told.push(theme.shouldUseDarkColors))
  theme.systemChanged(true)
  theme.source = 'light'
  theme.systemChanged(false)
  theme.systemChanged(true)
  theme.source = 'system'
  theme.source = 'dark'
  expect(told).toEqual([true, false, true])
})

test('a copied file has a path, other copies have none', () => {
  expect(firstFile('# comment\r\nfile:///home/anna/%C3%A4%20b.png\r\nfile:///c')).toBe('/home/anna/ä b.png')
  expect(firstFile('https://example.org/a.png')).toBe('')
})
