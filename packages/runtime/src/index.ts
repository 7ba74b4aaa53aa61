import { DesktopRuntime } from './runtime'
import type { Runtime } from './types'

export { ENGLISH_TEXTS } from './dialog'
export { BrowserMissing, findBrowser } from './findBrowser'
export { readDrawing } from './gate'
export { acceleratorText } from './menu'
export { fetchOutside } from './outside'
export { PrintTooLong } from './printPage'
export { findProgram } from './programs'
export { NoTrash } from './shell'
export type * from './types'

export function createRuntime(): Runtime {
  return new DesktopRuntime()
}
