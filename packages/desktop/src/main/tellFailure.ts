import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import { toError } from './exceptionHandler'
import { push } from './ipc'

/** Errors name files, and notices may hold HTML. */
export function tellFailure(win: Win | null, title: string, error: unknown): void {
  push(win, 'ov::show-notification', { title, type: 'error', message: escapeHtml(toError(error).message) })
}
