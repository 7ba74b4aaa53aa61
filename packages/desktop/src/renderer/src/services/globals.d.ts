import type { BridgeGlobals } from '../../../common/bridge'
import type { PageEnvironment } from './environment'

declare global {
  /** Missing where the bridge failed. All else that it publishes stands in `bridge.ts`. */
  var commandExists: Partial<BridgeGlobals['commandExists']> | undefined

  /** Set by the page's start-up; empty until then. */
  var orvella: Partial<PageEnvironment>
  /** Folder of the current tab's file; empty when the tab is untitled or there is none. */
  var DIRNAME: string
}
