/** What following files and folders needs of the preferences. */
import type { Win } from 'runtime'
import { app } from '../application'
import { flags } from '../environment'
import { t } from '../i18n'
import { push } from '../ipc'
import { log } from '../logger'

export const usesPolling = (): boolean => process.platform === 'darwin' || app.preferences.getItem('watcherUsePolling')

/** What no tree shows and nobody follows, as globs. */
export const findExclusions = (): string[] => app.preferences.getItem('treePathExcludePatterns')

export const traceWatch = (event: string, path: string): void => {
  if (flags.verbosity >= 3) console.log('watcher: ', event, path)
}

/** Says once that the system follows no more files. */
export function tellFailedWatch(win: Win): (error: unknown) => void {
  let hasReachedLimit = false
  return (error) => {
    if (!(error instanceof Error && 'code' in error && error.code === 'ENOSPC')) {
      log.error('Error while watching files:', error)
      return
    }
    if (hasReachedLimit) return
    hasReachedLimit = true
    log.warn('inotify limit reached: Too many file descriptors are opened.')
    push(win, 'ov::show-notification', {
      title: t('dialog.watchLimit'),
      type: 'warning',
      message: t('dialog.watchLimitDetail'),
    })
  }
}
