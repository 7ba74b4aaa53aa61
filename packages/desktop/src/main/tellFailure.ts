import { basename } from 'node:path'
import { escape as escapeHtml } from 'es-toolkit'
import type { Win } from 'runtime'
import { explainError } from '../common/systemErrors'
import { toError } from './exceptionHandler'
import { t } from './i18n'
import { push } from './ipc'

/** Errors of the system name the file. */
export function explain(reason: unknown, isReading?: boolean): string {
  const error = toError(reason)
  const path = 'path' in error ? String(error.path) : ''
  return explainError(error.message, basename(path), t, isReading)
}

/** Errors name files, and notices may hold HTML. */
export function tellFailure(win: Win | null, title: string, error: unknown, isReading?: boolean): void {
  push(win, 'ov::show-notification', { title, type: 'error', message: escapeHtml(explain(error, isReading)) })
}
