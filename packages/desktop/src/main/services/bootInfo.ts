/** What every page is told of the machine and of this run before its own code starts. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { BootInfo } from '../../common/records'
import { applicationFolder } from '../environment'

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
