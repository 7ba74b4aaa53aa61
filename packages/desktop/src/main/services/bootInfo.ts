/** What every page is told of the machine and of this run before its own code starts. */
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { findProgram } from 'runtime'
import type { BootInfo } from '../../common/records'
import { applicationFolder } from '../environment'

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

export const buildBootInfo = (): BootInfo => ({
  platform: process.platform,
  home: process.env.HOME ?? '',
  cwd: process.cwd(),
  isUpdatable: computeIsUpdatable(),
})
