/** The last resort for errors of the main process and for those that a page reports. */
import { arch, type as osType, release } from 'node:os'
import { PRODUCT, VERSION_STRING } from '../common/product'
import { t } from './i18n'
import { onMessage } from './ipc'
import { log, windowLog } from './logger'
import { runtime } from './runtime'

/**
 * Any non-empty value switches this on, "0" and "false" included, as the environment holds only
 * strings.
 */
const EXIT_ON_ERROR = Boolean(process.env.ORVELLA_EXIT_ON_ERROR)
/** Runs that nobody watches switch the dialog off. */
const SHOW_ERROR_DIALOG = !process.env.ORVELLA_ERROR_INTERACTION

/**
 * A function, so that the text is looked up when an error occurs and not while this module loads.
 */
const ERROR_MSG_MAIN = () => t('error.unexpectedMainProcess')
const ERROR_MSG_RENDERER = () => t('error.unexpectedRendererProcess')

type ErrorType = 'main' | 'renderer'
interface ErrorReport {
  message: string
  stack?: string
}

let isReady = false

/** From here on errors can be shown in a dialog, and the process goes on after them. */
export function setRuntimeReady(): void {
  isReady = true
}

const getOSInformation = (): string => `${osType()} ${arch()} ${release()} (${process.platform})`

const exceptionToString = ({ message, stack }: ErrorReport, type: ErrorType): string =>
  `Version: ${VERSION_STRING}
OS: ${getOSInformation()}
Type: ${type}
Date: ${new Date().toUTCString()}
Message: ${message}
Stack: ${stack ?? ''}
`

/**
 * An empty title or body leaves its parameter out; `searchParams` escapes line breaks and signs
 * such as "&" or "#" in the rest.
 */
export function createGitHubIssueUrl(title: string, body: string): string {
  const url = new URL(`${PRODUCT.repoUrl}/issues/new`)
  if (title) url.searchParams.set('title', title)
  if (body) url.searchParams.set('body', body)
  return url.href
}

const issueBody = (title: string, stack: string): string => `### Description

${title}.

### Minimal Reprouducible Markdown Example (or Steps)

<Add steps or a markdown example to reproduce the problem.>

### Stack Trace

\`\`\`
${stack}
\`\`\`

### Version

Folivane: ${VERSION_STRING}
Operating system: ${getOSInformation()}`

/** Never throws: there is nobody left to catch it. */
export async function handleError(title: string, error: ErrorReport, type: ErrorType): Promise<void> {
  const { message, stack = '' } = error
  try {
    // An error of a page is already in the log of its window when it gets here.
    if (type === 'main') log.error(exceptionToString(error, type))
    if (EXIT_ON_ERROR) {
      console.log(t('error.terminatedDueToError'))
      process.exit(1)
    }
    if (!SHOW_ERROR_DIALOG) return
    // Before `setRuntimeReady` the box offers no choice, and the process ends with code 1 once it
    // is closed.
    if (!isReady) {
      await runtime.dialog.errorBox(title, stack)
      process.exit(1)
    }
    const { response } = await runtime.dialog.message(null, {
      type: 'error',
      message: title,
      detail: stack,
      buttons: [t('common.ok'), t('error.copyError'), t('error.report')],
      defaultId: 0,
      cancelId: 0,
    })
    // The response is the index in `buttons`: 0 is OK and also what closing the dialog gives, 1
    // copies, 2 reports. Reordering the buttons means changing these numbers.
    if (response === 1) await runtime.clipboard.writeText(`${title}\n${stack}`)
    if (response === 2) {
      const issueTitle = message ? t('error.unexpectedErrorWithMessage', { message }) : title
      await runtime.shell.openExternal(createGitHubIssueUrl(issueTitle, issueBody(title, stack)))
    }
  } catch (failure) {
    // The console, since the log may be what has just failed.
    console.error('An error could not be reported:', failure, error)
  }
}

/**
 * Anything can be thrown: `throw 'x'` becomes an Error with the message "x", whose stack begins
 * here and not where it was thrown.
 */
export const toError = (reason: unknown): Error => (reason instanceof Error ? reason : new Error(String(reason)))

export function setupExceptionHandler(): void {
  for (const stream of [process.stdout, process.stderr])
    stream.on('error', (error: NodeJS.ErrnoException) => {
      // Whoever read our output has gone.
      if (error.code !== 'EPIPE') throw error
    })
  // With this listener Node no longer ends the process by itself; whether it goes on is decided in
  // `handleError`.
  process.on('uncaughtException', (error) => {
    void handleError(ERROR_MSG_MAIN(), toError(error), 'main')
  })
  // Rejections are only logged: they show no dialog, and `EXIT_ON_ERROR` does not apply to them.
  process.on('unhandledRejection', (reason) => log.error('Main unhandledRejection:', reason))
  onMessage('ov::handle-renderer-error', (win, { message, name, stack }) => {
    // Without a stack the line reads like "TypeError: x is undefined".
    windowLog(win.id).error(stack || `${name}: ${message}`)
    void handleError(ERROR_MSG_RENDERER(), { message, stack }, 'renderer')
  })
}
