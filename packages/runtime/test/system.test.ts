/** The system's side, with programs and folders of the test's own in place of the user's. */
import { spawn } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, join, relative } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { BrowserMissing, createRuntime, findBrowser, findProgram, NoTrash } from '../src'
import { ownFolder } from '../src/browsers.mjs'
import { firstFile } from '../src/clipboard'
import { insideOf } from '../src/fileAddresses'
import { askNatively } from '../src/fileDialog'
import { checkVersion } from '../src/findBrowser'
import { folder, readLanguages } from '../src/folders'
import { socketPath } from '../src/instance'
import { shell } from '../src/shell'
import { evaluate } from '../src/testing'
import { SystemTheme } from '../src/theme'
import { makeFolder, start } from './harness'

vi.mock('node:child_process', async (load) => {
  const actual = await load<typeof import('node:child_process')>()
  return { ...actual, spawn: vi.fn(actual.spawn) }
})
const isLastHidden = () => vi.mocked(spawn).mock.lastCall?.[2].windowsHide

const installed = findBrowser()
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
const { platform } = process
function pretend(system: NodeJS.Platform): void {
  Object.defineProperty(process, 'platform', { value: system })
}
afterEach(() => {
  vi.unstubAllEnvs()
  pretend(platform)
})

describe.runIf(process.platform === 'linux')('on Linux', () => {
  test('a browser in a confinement is taken only when there is no other, and keeps its profile where it sees it', () => {
    vi.stubEnv('PATH', programs)
    const flatpak = addProgram('com.google.Chrome', 'exec /usr/bin/flatpak run --branch=stable com.google.Chrome "$@"')
    expect(ownFolder(flatpak)).toBe(join(home, '.var/app/com.google.Chrome/data'))
    const snap = addProgram('chromium', 'exec /snap/bin/chromium "$@"')
    expect(ownFolder(snap)).toBe(join(home, 'snap/chromium/common'))
    const free = addProgram('google-chrome', 'exec /opt/google/chrome/chrome "$@"')
    expect([findBrowser(''), ownFolder(free)]).toEqual([free, null])
    // Whoever names one gets it.
    expect([findBrowser(snap), findBrowser('chromium')]).toEqual([snap, snap])
  })

  test('a browser in a confinement finds its profile and the pages where it may look', async () => {
    const visible = join(home, 'snap/chromium/common')
    const script = `case "$*" in *--user-data-dir=${visible}/*) exec '${installed}' "$@";; *) exit 1;; esac`
    const started = await start({ browser: addProgram('chromium', `# As /snap/bin/chromium would\n${script}`) })
    const win = await started.open()
    expect(await evaluate(win, '[location.pathname, document.title]')).toEqual([
      expect.stringContaining(`${visible}/`),
      'Fixture',
    ])
    await started.end()
  })

  test('what is wrong with the browser is said plainly', () => {
    expect(() => findBrowser(join(home, 'none'))).toThrow(BrowserMissing)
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

/** Functions meant for another system, whose programs are played by scripts. */
describe.runIf(platform === 'linux')('on another system', () => {
  test.each([
    ['c:\\my notes', 'file:///C:/my%20notes/index.html', true],
    ['\\\\Server\\Share\\app', 'file://server/Share/app/index.html', true],
    ['C:\\app', 'file:///C:/app2/index.html', false],
    ['C:\\app', 'file:///C:/app/%2e%2e/secret.html', false],
  ])('the folder %s holds the page %s: %s', (path, url, isInside) => {
    expect(insideOf(path, true)(url)).toBe(isInside)
  })

  test('a browser is found where it is installed', () => {
    pretend('darwin')
    const app = (name: string) => {
      mkdirSync(join(home, `Applications/${name}.app/Contents/MacOS`), { recursive: true })
      const path = join(home, `Applications/${name}.app/Contents/MacOS/${name}`)
      writeFileSync(path, '', { mode: 0o755 })
      return path
    }
    const chrome = app('Google Chrome')
    expect(findBrowser('')).toBe(chrome)
    // Links of the system would go to the other while it runs for us.
    const chromium = app('Chromium')
    expect(findBrowser('')).toBe(chromium)
    pretend('win32')
    vi.stubEnv('LOCALAPPDATA', home)
    const ofUser = `${home}\\Google\\Chrome\\Application\\chrome.exe`
    writeFileSync(ofUser, '', { mode: 0o755 })
    expect(findBrowser('')).toBe(ofUser)
    rmSync(ofUser)
  })

  test.each([
    ['win32', {}, '--do-not-de-elevate'],
    ['darwin', {}, '--use-mock-keychain'],
    ['linux', { WAYLAND_DISPLAY: 'wayland-1', DISPLAY: '' }, '--ozone-platform=wayland'],
  ] as const)('the browser is started for %s %o', async (system, env, flag) => {
    for (const [name, value] of Object.entries({ DISPLAY: ':1', ...env })) vi.stubEnv(name, value)
    pretend(system)
    const browser = addProgram('browser', `printf '%s\\n' "$@" >> '${home}/flags'; exit 1`)
    const options = { userData: home, appFolder: home, bridgeScript: '', boot: null, appName: 'Fixture', browser }
    await expect(createRuntime().start(options)).rejects.toThrow(BrowserMissing)
    expect(readFileSync(join(home, 'flags'), 'utf8').split('\n')).toContain(flag)
  })

  test.each([
    ['win32', 'powershell.exe', 'exit 10', 'echo "not allowed by a policy" >&2; exit 1'],
    ['darwin', 'osascript', 'echo "User canceled. (-128)" >&2; exit 1', 'echo "not allowed (-1743)" >&2; exit 1'],
  ] as const)('on %s a dialog that failed is not one that was cancelled', async (system, name, cancel, fail) => {
    pretend(system)
    const ask = () => askNatively({ kind: 'open', title: '', start: home, filters: [], multiple: false })
    addProgram(name, cancel)
    expect(await ask()).toEqual([])
    addProgram(name, fail)
    expect(await ask()).toBeNull()
    addProgram(name, 'echo /notes/a.md')
    expect(await ask()).toEqual(['/notes/a.md'])
  })

  test.each([
    ['win32', 'powershell.exe', '$RT_ITEM'],
    ['darwin', 'osascript', '$5'],
  ] as const)('on %s nothing is deleted where there is no trash', async (system, name, item) => {
    pretend(system)
    const file = join(home, 'a note.md')
    writeFileSync(file, 'text')
    addProgram(name, `printf '%s' "${item}" > '${home}/asked'; exit 20`)
    await expect(shell.trashItem(file)).rejects.toThrow(NoTrash)
    expect(readFileSync(join(home, 'asked'), 'utf8')).toBe(file)
    addProgram(name, 'exit 0')
    await shell.trashItem(file)
  })

  test.each([
    [
      'linux',
      'gsettings',
      "org.gnome.system.proxy mode 'manual'\norg.gnome.system.proxy ignore-hosts ['localhost', '*.house']\n" +
        "org.gnome.system.proxy.https host 'way'\norg.gnome.system.proxy.https port 3128\n",
    ],
    [
      'darwin',
      'scutil',
      '  ExceptionsList : <array> {\n    0 : *.house\n  }\n  HTTPSEnable : 1\n  HTTPSPort : 3128\n  HTTPSProxy : way\n',
    ],
    [
      'win32',
      'reg.exe',
      '    ProxyEnable    REG_DWORD    0x1\r\n    ProxyOverride    REG_SZ    *.house;<local>\r\n    ProxyServer    REG_SZ    way:3128\r\n',
    ],
  ] as const)('on %s the way to the web is known', async (system, name, settings) => {
    pretend(system)
    for (const variable of ['http_proxy', 'https_proxy', 'all_proxy'])
      for (const spelling of [variable, variable.toUpperCase()]) vi.stubEnv(spelling, '')
    writeFileSync(join(home, 'settings'), settings)
    addProgram(name, `while read -r line; do printf '%s\\n' "$line"; done < '${home}/settings'`)
    vi.resetModules()
    const { findProxy } = await import('../src/proxy')
    expect((await findProxy(new URL('https://example.org')))?.host).toBe('way:3128')
    expect(await findProxy(new URL('https://notes.house'))).toBeNull()
    expect(await findProxy(new URL('http://example.org'))).toEqual(
      system === 'win32' ? new URL('http://way:3128') : null,
    )
  })

  test('Windows gets paths with blanks and gives those with letters of all languages', async () => {
    pretend('win32')
    vi.stubEnv('SystemRoot', home)
    mkdirSync(join(home, 'System32'))
    addProgram('explorer.exe', `printf '%s' "$@" > '${home}/shown'`)
    await shell.showItemInFolder('/my notes/a.md')
    expect(readFileSync(join(home, 'shown'), 'utf8')).toBe('/select,"/my notes/a.md"')
    expect(isLastHidden()).toBe(false)
    // As the programs of a console write, which know their user's old character set and the one asked for.
    const answer = (letter: string) => `printf '    Personal    REG_SZ    C:\\\\Users\\\\J${letter}rg\\r\\n'`
    addProgram('reg', answer('\\224'))
    addProgram('cmd.exe', `case "$*" in *'chcp 65001'*'reg query'*) ${answer('ö')};; *) ${answer('\\224')};; esac`)
    expect(folder('documents')).toBe('C:\\Users\\Jörg')
  })

  test('Windows starts its own programs, and none that lies beside a document', async () => {
    pretend('win32')
    const beside = relative(process.cwd(), programs)
    const log = (name: string) => `printf '%s ' ${name} "$@" >> '${home}/started'`
    addProgram('rundll32.exe', log('strange'))
    addProgram('rg.exe', log('strange'))
    vi.stubEnv('PATH', ['', '.', beside].join(delimiter))
    expect([findProgram('rg'), findProgram('rundll32.exe')]).toEqual([null, null])
    expect(await shell.openExternal('https://example.org')).toBe(false)
    vi.stubEnv('SystemRoot', home)
    mkdirSync(join(home, 'System32'))
    vi.stubEnv('PATH', [programs, '/bin'].join(delimiter))
    renameSync(addProgram('own', log('own')), join(home, 'System32', 'rundll32.exe'))
    expect(await shell.openExternal('https://example.org')).toBe(true)
    expect(isLastHidden()).toBe(false)
    expect(readFileSync(join(home, 'started'), 'utf8')).toBe('own url.dll,FileProtocolHandler https://example.org/ ')
  })

  test('two ways to write the data folder are one instance', () => {
    symlinkSync(programs, join(home, 'other name'))
    pretend('win32')
    expect(socketPath(join(home, 'other name'))).toBe(socketPath(programs))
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
