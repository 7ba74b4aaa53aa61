/** Where the application keeps its data, and how this run was started. */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import type { FolderName } from 'runtime'
import type { Arguments } from './cli'
import { isFile2 } from './filesystem/paths'
import { runtime } from './runtime'

/** The application's own folder; its sources lie as deep below it as the built file. */
export const applicationFolder = resolve(import.meta.dirname, '../..')
/** Shipped data: default preferences, icon, translations. */
export const staticFolder = join(applicationFolder, 'static')
/** The built pages. */
export const pageFolder = join(applicationFolder, 'dist/renderer')

/** Set once, before any component exists. */
export const processFlags = {
  ORVELLA_DEBUG: false,
  /** How often `--verbose` was given. */
  ORVELLA_DEBUG_VERBOSE: 0,
  ORVELLA_SAFE_MODE: false,
}

export const isDevelopmentBuild = (): boolean => process.env.NODE_ENV === 'development'

/** The layout of one user-data folder. */
export class EnvPaths {
  readonly userDataPath: string
  /** A run across the end of a month stays in the folder of the month in which it started. */
  readonly logPath: string
  readonly preferencesPath: string
  readonly dataCenterPath: string
  readonly editorBufferStorePath: string

  /** Unsaved texts wait for the next start where it looks for them, also when the rest has to lie elsewhere. */
  constructor(userDataPath: string, textsFolder = userDataPath) {
    if (!userDataPath) throw new Error('"userDataPath" is not set.')
    const now = new Date()
    this.userDataPath = userDataPath
    this.logPath = join(userDataPath, 'logs', `${now.getFullYear()}${now.getMonth() + 1}`)
    this.preferencesPath = userDataPath
    this.dataCenterPath = userDataPath
    this.editorBufferStorePath = join(textsFolder, 'editorStates')
  }
}

export class AppPaths extends EnvPaths {
  constructor(userDataPath = '', textsFolder?: string) {
    super(userDataPath || join(runtime.folder('appData'), 'folivane'), textsFolder)
  }
}

export interface AppEnvironment {
  readonly paths: AppPaths
  readonly debug: boolean
  /** Extra checks of commands and keybindings. */
  readonly isDevMode: boolean
  readonly verbose: boolean
  readonly safeMode: boolean
  readonly disableSpellcheck: boolean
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

function ensureDirSync(folder: string): void {
  mkdirSync(folder, { recursive: true })
}

function ensureAppDirectoriesSync(paths: Pick<EnvPaths, 'userDataPath' | 'logPath'>): void {
  ensureDirSync(paths.userDataPath)
  try {
    ensureDirSync(paths.logPath)
  } catch (error) {
    console.error('No log can be kept:', error)
  }
}

function canWrite(folder: string): boolean {
  const probe = join(folder, `.write-test-${process.pid}`)
  try {
    ensureDirSync(folder)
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
function findPaths(userDataPath?: string): AppPaths {
  const paths = new AppPaths(userDataPath)
  if (canWrite(paths.userDataPath)) return paths
  const copy = mkdtempSync(join(tmpdir(), 'folivane-'))
  process.once('exit', () => rmSync(copy, { recursive: true, force: true }))
  try {
    for (const name of readdirSync(paths.userDataPath)) {
      const file = join(paths.userDataPath, name)
      if (name.endsWith('.json') && isFile2(file)) copyFileSync(file, join(copy, name))
    }
  } catch {
    // What cannot be read has its defaults.
  }
  return new AppPaths(copy, paths.userDataPath)
}

/** A folder of the system. The user-data folder can be chosen, so only the path set knows it. */
export function getPath(name: FolderName | 'userData'): string {
  if (name === 'userData') throw new Error('The user-data folder is taken from the path set only.')
  return runtime.folder(name)
}

export function setupEnvironment(args: Arguments): AppEnvironment {
  patchEnvPath()
  const isDevMode = process.env.NODE_ENV !== 'production'
  const verbosity = args['--verbose'] ?? 0
  const environment: AppEnvironment = {
    paths: findPaths(args['--user-data-dir']),
    debug: Boolean(args['--debug'] || process.env.ORVELLA_DEBUG || isDevMode),
    isDevMode,
    verbose: verbosity > 0,
    safeMode: Boolean(args['--safe']),
    disableSpellcheck: Boolean(args['--disable-spellcheck']),
  }
  ensureAppDirectoriesSync(environment.paths)
  processFlags.ORVELLA_DEBUG = environment.debug
  processFlags.ORVELLA_DEBUG_VERBOSE = verbosity
  processFlags.ORVELLA_SAFE_MODE = environment.safeMode
  return environment
}
