/** What every page is told of the machine and of this run before its own code starts. */
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { findProgram } from 'runtime'
import { MARKDOWN_INCLUSIONS } from '../../common/filesystem'
import type { BootInfo } from '../../common/records'
import { applicationFolder } from '../environment'
import { answerSync, handleMessage } from '../ipc'
import { runtime } from '../runtime'

/** No other variable reaches a page. */
const ENV_ALLOWLIST = [
  'NODE_ENV',
  'PERF_TESTING',
  'APPIMAGE',
  'ORVELLA_VERSION',
  'ORVELLA_VERSION_STRING',
  'ORVELLA_RIPGREP_PATH',
  'PATH',
  'HOME',
]

export const pickEnv = (env: NodeJS.ProcessEnv = process.env): Record<string, string> =>
  Object.fromEntries(
    ENV_ALLOWLIST.flatMap((name) => {
      const value = env[name]
      return value === undefined ? [] : [[name, value]]
    }),
  )

/** Asked here and not of its package, which has to be waited for. Where it has no program there may be one on the path. */
function findRipgrep(): string {
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg'
  try {
    const wrapper = createRequire(import.meta.url).resolve('@vscode/ripgrep')
    return createRequire(wrapper).resolve(`@vscode/ripgrep-${process.platform}-${process.arch}/bin/${name}`)
  } catch {
    return findProgram(name) ?? join(applicationFolder, name)
  }
}
let shippedRipgrep: string | undefined

export function resolveRipgrepBinary(): string {
  shippedRipgrep ??= findRipgrep()
  return process.env.ORVELLA_RIPGREP_PATH || shippedRipgrep
}

/** Only builds that were installed by an installer with an update feed can replace themselves. */
export function computeIsUpdatable(resources: string = applicationFolder, platform = process.platform): boolean {
  if (!resources || !existsSync(join(resources, 'app-update.yml'))) return false
  return Boolean(process.env.APPIMAGE) || (platform === 'win32' && existsSync(join(resources, 'md.ico')))
}

export const buildBootInfo = (userData: string): BootInfo => ({
  platform: process.platform,
  arch: process.arch,
  /** Asked when the first page is written: the browser has told its version by then. */
  get versions() {
    return runtime.versions()
  },
  env: pickEnv(),
  paths: {
    /** Looked for when the first page is written, which is after the browser was launched. */
    get ripgrepBinary() {
      return resolveRipgrepBinary()
    },
    resources: applicationFolder,
    userData,
    cwd: process.cwd(),
  },
  isUpdatable: computeIsUpdatable(),
  MARKDOWN_INCLUSIONS: [...MARKDOWN_INCLUSIONS],
})

/** The same record is written into every page, so pages need not ask for it. */
export function registerBootInfo(bootInfo: BootInfo): void {
  answerSync('ov::boot-info', () => bootInfo)
  handleMessage('ov::boot-info-async', () => bootInfo)
}
