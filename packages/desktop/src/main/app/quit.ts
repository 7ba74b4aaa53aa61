import { log } from '../logger'
import { runtime } from '../runtime'

/** Writes that are under way get this long to finish. */
const PATIENCE = 5000

let isQuitting = false

/** Ends the browser; the process follows as soon as nothing is left to do. */
export function quitApplication(): void {
  if (isQuitting) return
  isQuitting = true
  runtime.quit().catch((error) => log.error('The browser did not end:', error))
  setTimeout(() => process.exit(), PATIENCE).unref()
}
