/** Where the application keeps its data, and how this run was started. */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { isFile2 } from './filesystem/paths'
import { runtime } from './runtime'

/** The application's own folder; its sources lie as deep below it as the built file. */
export const applicationFolder = resolve(import.meta.dirname, '../..')
/** Shipped data: default preferences, icon, translations. */
export const staticFolder = join(applicationFolder, 'static')
/** The built pages. */
export const pageFolder = join(applicationFolder, 'dist/renderer')

/** The command line, as `cli.ts` reads it. */
export interface Arguments {
  /** Paths to open, and every option that the table does not know. */
  _: string[]
  '--debug'?: boolean
  '--safe'?: boolean
  '--new-window'?: boolean
  '--disable-gpu'?: boolean
  '--disable-spellcheck'?: boolean
  '--user-data-dir'?: string
  '--help'?: boolean
  '--verbose'?: number
  '--version'?: boolean
}

/** How this run was started. Set once, before any component exists. */
export const flags = {
  debug: false,
  /** How often `--verbose` was given. */
  verbosity: 0,
  safeMode: false,
  isSpellcheckerOff: false,
}

export const isDevelopmentBuild = (): boolean => process.env.NODE_ENV === 'development'

export interface Paths {
  readonly userDataPath: string
  /** A run across the end of a month stays in the folder of the month in which it started. */
  readonly logPath: string
  readonly editorBufferStorePath: string
}

/** Unsaved texts wait for the next start where it looks for them, also when the rest has to lie elsewhere. */
export function pathsIn(userDataPath: string, textsFolder = userDataPath): Paths {
  const now = new Date()
  return {
    userDataPath,
    logPath: join(userDataPath, 'logs', `${now.getFullYear()}${now.getMonth() + 1}`),
    editorBufferStorePath: join(textsFolder, 'editorStates'),
  }
}

const EXTRA_PATH_DIRS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin', '/Library/TeX/texbin'],
  linux: ['/usr/local/bin', '/usr/bin', '/bin'],
}

/** Programs started from a desktop get a short search path, and would miss pandoc and its like. */
export function patchEnvPath(): void {
  const extra = EXTRA_PATH_DIRS[process.platform]
  if (!extra) return
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  process.env.PATH = [...folders, ...extra.filter((folder) => !folders.includes(folder))].join(delimiter)
}

function canWrite(folder: string): boolean {
  const probe = join(folder, `.write-test-${process.pid}`)
  try {
    mkdirSync(folder, { recursive: true })
    try {
      writeFileSync(probe, 'A full disk takes names, but no text.')
    } finally {
      // Fails, too, where the folder may not even be entered.
      rmSync(probe, { recursive: true, force: true })
    }
    return true
  } catch {
    return false
  }
}

/**
 * On a full or write-protected disk people still want to read and write documents elsewhere: the settings serve from
 * a copy that lasts as long as this run. That no texts are kept for the next start is told as soon as there is one.
 */
function findPaths(userDataPath = join(runtime.folder('appData'), 'folivane')): Paths {
  const paths = pathsIn(userDataPath)
  if (canWrite(userDataPath)) return paths
  const copy = mkdtempSync(join(tmpdir(), 'folivane-'))
  process.once('exit', () => rmSync(copy, { recursive: true, force: true }))
  try {
    for (const name of readdirSync(userDataPath)) {
      const file = join(userDataPath, name)
      if (name.endsWith('.json') && isFile2(file)) copyFileSync(file, join(copy, name))
    }
  } catch {
    // What cannot be read has its defaults.
  }
  return pathsIn(copy, userDataPath)
}

export function setupEnvironment(args: Arguments): Paths {
  patchEnvPath()
  flags.verbosity = args['--verbose'] ?? 0
  flags.debug = Boolean(args['--debug'] || process.env.ORVELLA_DEBUG || process.env.NODE_ENV !== 'production')
  flags.safeMode = Boolean(args['--safe'])
  flags.isSpellcheckerOff = Boolean(args['--disable-spellcheck'])
  const paths = findPaths(args['--user-data-dir'])
  try {
    mkdirSync(paths.logPath, { recursive: true })
  } catch (error) {
    console.error('No log can be kept:', error)
  }
  return paths
}
