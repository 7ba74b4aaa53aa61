import { setTimeout as sleep } from 'node:timers/promises'
import { log } from '../logger'
import { runtime } from '../runtime'
import { allFinished } from './unfinished'

/** Writes that are under way get this long to finish. */
const PATIENCE = 5000
/** A book takes minutes to be printed. */
const LONGEST_EXPORT = 600_000

let isQuitting = false

/** Ends the browser; the process follows as soon as nothing is left to do. */
export function quitApplication(): void {
  if (isQuitting) return
  isQuitting = true
  runtime.quit().catch((error) => log.error('The browser did not end:', error))
  void Promise.race([allFinished(), sleep(LONGEST_EXPORT, undefined, { ref: false })]).then(() =>
    setTimeout(() => process.exit(), PATIENCE).unref(),
  )
}
