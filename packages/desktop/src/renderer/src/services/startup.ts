/** What runs first in every page: the last resort for errors, and the page's environment. */
import { ipc } from './bridge'
import { parseUrlArgs, RendererPaths } from './environment'

/**
 * The source editor can fail to measure its lines when a mouse position is mapped to a character while
 * the document is being replaced. Nothing is harmed, and the next frame measures again.
 */
export function isSourceEditorRaceCondition(error: unknown): boolean {
  if (!(error instanceof Error) || !error.stack) return false
  return (
    /^Cannot read propert(?:y|ies) of (?:undefined|null)/.test(error.message) &&
    /measureVisibleLineHeights|readMeasured|\bmeasure\b/.test(error.stack) &&
    /posAtCoords|MouseSelection/.test(error.stack)
  )
}

/** The main process writes the report into the window's log. A rejected promise is only printed. */
export function handleRendererError(event: ErrorEvent | PromiseRejectionEvent): void {
  const error: unknown = 'error' in event ? event.error : undefined
  if (!(error instanceof Error)) {
    console.error(event)
    return
  }
  if (isSourceEditorRaceCondition(error)) {
    console.warn(error.message)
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
  const { type, debug, userDataPath, windowId, initialState } = parseUrlArgs()
  const paths = new RendererPaths(userDataPath)
  window.orvella = { initialState, env: { debug, paths, windowId, type }, paths }
}
