/**
 * The log of the main process, and the files that errors of a window's page go to. Until
 * `initializeLogger` has run nothing is written to disk.
 */
import { join } from 'node:path'
import log from 'electron-log/node'
import { PRODUCT } from '../common/product'
import { flags, isDevelopmentBuild, type Paths } from './environment'

// The library would look for a package file in the folder where the user happens to be.
log.transports.file.setAppName(PRODUCT.displayName)
log.transports.file.level = false
log.transports.console.level = 'error'

export { log }

/** The level of the log files: each `--verbose` lowers it by one. */
export function getLogLevel(): 'info' | 'verbose' | 'debug' | 'silly' {
  const { verbosity } = flags
  if (!(verbosity > 0)) return isDevelopmentBuild() ? 'debug' : 'info'
  if (verbosity === 1) return 'verbose'
  return verbosity === 2 ? 'debug' : 'silly'
}

const windowLogs = new Map<number, Pick<typeof log, 'error'>>()
let folder = ''

/** One file per window, beside the main process's own. */
export function windowLog(windowId: number): Pick<typeof log, 'error'> {
  const existing = windowLogs.get(windowId)
  if (existing || folder === '') return existing ?? log
  const created = log.create({ logId: `renderer-${windowId}` })
  created.transports.console.level = false
  created.transports.file.level = getLogLevel()
  created.transports.file.resolvePathFn = () => join(folder, `renderer-${windowId}.log`)
  windowLogs.set(windowId, created)
  return created
}

export function initializeLogger({ logPath }: Pick<Paths, 'logPath'>): void {
  folder = logPath
  log.transports.console.level = isDevelopmentBuild() ? 'info' : 'error'
  log.transports.file.resolvePathFn = () => join(folder, 'main.log')
  log.transports.file.level = getLogLevel()
  // The last lines before a crash must reach the disk.
  log.transports.file.sync = true
}
