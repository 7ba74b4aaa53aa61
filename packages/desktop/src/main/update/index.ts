/** Looks for a newer version when the user asks for one. It is fetched only after the user's yes. */
import { spawn } from 'node:child_process'
import { renameSync } from 'node:fs'
import type { Win } from 'runtime'
import { VERSION } from '../../common/product'
import { app } from '../application'
import { applicationFolder } from '../environment'
import { t } from '../i18n'
import { onMessage, push } from '../ipc'
import { log } from '../logger'
import { type Release, UpdateService } from './service'

const service = new UpdateService(applicationFolder, VERSION)

let runningUpdate = false
/** Who asked last. */
let asking: Win | null = null
let offered: Release | null = null

type Report = 'ov::UPDATE_AVAILABLE' | 'ov::UPDATE_NOT_AVAILABLE' | 'ov::UPDATE_DOWNLOADED' | 'ov::UPDATE_ERROR'

function report(channel: Report, message: string): void {
  runningUpdate = false
  push(asking, channel, message)
}

function reportError(error: unknown): void {
  log.error('The update failed:', error)
  const { message, cause } = error instanceof Error ? error : new Error(String(error ?? 'Error: unknown'))
  // A request says of itself only "fetch failed" or "terminated". Several addresses that failed have only a code.
  const reason = cause instanceof Error && (cause.message || Reflect.get(cause, 'code'))
  report('ov::UPDATE_ERROR', [message || String(error), reason].filter(Boolean).join(': '))
}

/** One check at a time: a second request gets no answer. */
export async function checkUpdates(win: Win): Promise<void> {
  if (runningUpdate) return
  runningUpdate = true
  asking = win
  offered = null
  try {
    offered = await service.findRelease()
    if (offered) report('ov::UPDATE_AVAILABLE', t('update.question'))
    else report('ov::UPDATE_NOT_AVAILABLE', t('update.noneDetail'))
  } catch (error) {
    reportError(error)
  }
}

/** The application's own file cannot change while it runs, and an installer wants it to have ended. */
function install(file: string): void {
  const { APPIMAGE } = process.env
  if (APPIMAGE) renameSync(file, APPIMAGE)
  else spawn(file, { detached: true, stdio: 'ignore' }).unref()
}

async function fetchOffered(): Promise<void> {
  const release = offered
  // A second yes to the same question fetches nothing again.
  offered = null
  if (!release) return
  // Another check could end in a second download into the same file.
  runningUpdate = true
  try {
    const file = await service.download(release)
    report('ov::UPDATE_DOWNLOADED', t('update.downloadedDetail'))
    process.once('exit', () => install(file))
    // Its windows ask about unsaved texts first.
    setImmediate(() => app.quit())
  } catch (error) {
    reportError(error)
  }
}

export function registerUpdateHandlers(): void {
  onMessage('ov::NEED_UPDATE', (_win, { needUpdate }) => {
    if (needUpdate) return fetchOffered()
    offered = null
    runningUpdate = false
  })
}
