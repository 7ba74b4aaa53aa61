import { DesktopRuntime } from './runtime'
import type { Runtime } from './types'

export { BrowserMissing, findBrowser } from './findBrowser'
export { acceleratorText } from './menu'
export type * from './types'

export function createRuntime(): Runtime {
  return new DesktopRuntime()
}
