/** Where the user keeps things, and the languages that the user reads. */
import { execFileSync, execSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { FolderName } from './types'

const { env } = process

/** Name of each folder in the system's own table, and below the home folder when the table lacks it. */
const NAMES = {
  desktop: { xdg: 'XDG_DESKTOP_DIR', registry: 'Desktop', home: 'Desktop' },
  documents: { xdg: 'XDG_DOCUMENTS_DIR', registry: 'Personal', home: 'Documents' },
  downloads: { xdg: 'XDG_DOWNLOAD_DIR', registry: '{374DE290-123F-4565-9164-39C4925E467B}', home: 'Downloads' },
  pictures: { xdg: 'XDG_PICTURES_DIR', registry: 'My Pictures', home: 'Pictures' },
}

function fromUserDirs(name: string): string | undefined {
  const file = join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs')
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    // Small systems have no such file.
    return undefined
  }
  return new RegExp(`^\\s*${name}="(.*)"`, 'm').exec(text)?.[1]?.replace(/^\$HOME(?=\/|$)/, homedir())
}

/** Windows lets the user move these folders, and notes the place only in the registry. */
function fromRegistry(name: string): string | undefined {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders'
  // Programs of the console write in its own old character set unless they are told otherwise.
  const command = `chcp 65001 >nul & reg query "${key}" /v "${name}"`
  try {
    // The shell would take programs of these names from the current folder.
    const cwd = join(env.SystemRoot || 'C:\\Windows', 'System32')
    const output = execSync(command, { cwd, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true })
    return /REG_\w+\s+(.+?)\s*$/m.exec(output)?.[1]
  } catch {
    return undefined
  }
}

export function folder(name: FolderName): string {
  const { platform } = process
  if (name === 'appData') {
    if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
    if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
    return env.XDG_CONFIG_HOME || join(homedir(), '.config')
  }
  const names = NAMES[name]
  const found = platform === 'linux' ? fromUserDirs(names.xdg) : platform === 'win32' && fromRegistry(names.registry)
  return found || join(homedir(), names.home)
}

/** "de_AT.UTF-8" and "de_AT@euro" are "de-AT"; "C" and "POSIX" are no language. */
function toTag(locale: string): string {
  const tag = locale.replace(/[.@].*$/, '').replace(/_/g, '-')
  return /^(C|POSIX)$/i.test(tag) ? '' : tag
}

export function readLanguages(): string[] {
  const { platform } = process
  const found: string[] = []
  if (platform === 'darwin') {
    try {
      const list = execFileSync('defaults', ['read', '-g', 'AppleLanguages'], { encoding: 'utf8' })
      found.push(...list.split(/[\s(),"]+/))
    } catch {
      // Never set: the system's default follows below.
    }
  } else if (platform !== 'win32') {
    const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || ''
    // The list counts only where a language is set at all.
    if (toTag(locale)) found.push(...(env.LANGUAGE ?? '').split(':').map(toTag), toTag(locale))
  }
  found.push(platform === 'linux' ? 'en' : new Intl.DateTimeFormat().resolvedOptions().locale)
  return [...new Set(found.filter(Boolean))]
}
