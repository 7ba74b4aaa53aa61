/** What runs first in every page: the last resort for errors, and the page's environment. */
import { ipc } from './bridge'
import { parseUrlArgs } from './environment'

/** The main process writes the report into the window's log. A rejected promise is only printed. */
function handleRendererError(event: ErrorEvent | PromiseRejectionEvent): void {
  const error: unknown = 'error' in event ? event.error : undefined
  if (!(error instanceof Error)) {
    console.error(event)
    return
  }
  console.error(error)
  const { message, name, stack = '' } = error
  ipc.send('ov::handle-renderer-error', { message, name, stack })
}

/** Throws when the address is unusable; by then the error handlers are in place to report it. */
export function bootstrapRenderer(): void {
  window.addEventListener('error', handleRendererError)
  window.addEventListener('unhandledrejection', handleRendererError)
  window.orvella = parseUrlArgs()
}
