import { setTimeout as sleep } from 'node:timers/promises'
import { log } from '../logger'
import { runtime } from '../runtime'

/** Writes that are under way get this long to finish. */
const PATIENCE = 5000
/** A book takes minutes to be printed. */
const LONGEST_EXPORT = 600_000

let isQuitting = false

/** Work that the user waits for, and that goes on when the last window has closed. */
const unfinished = new Set<Promise<unknown>>()

export function letFinish(work: Promise<unknown>): void {
  const done = work.catch(() => {}).finally(() => unfinished.delete(done))
  unfinished.add(done)
}

/** Ends the browser; the process follows as soon as nothing is left to do. */
export function quitApplication(): void {
  if (isQuitting) return
  isQuitting = true
  runtime.quit().catch((error) => log.error('The browser did not end:', error))
  void Promise.race([Promise.all(unfinished), sleep(LONGEST_EXPORT, undefined, { ref: false })]).then(() =>
    setTimeout(() => process.exit(), PATIENCE).unref(),
  )
}
