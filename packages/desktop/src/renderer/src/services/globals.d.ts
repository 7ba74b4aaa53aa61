import type { BridgeGlobals } from '../../../common/bridge'
import type { PageEnvironment } from './environment'

declare global {
  var desktop: BridgeGlobals['desktop']
  var fileUtils: BridgeGlobals['fileUtils']
  var path: BridgeGlobals['path']
  var commandExists: BridgeGlobals['commandExists']
  var i18nUtils: BridgeGlobals['i18nUtils']
  var ripgrep: BridgeGlobals['ripgrep']
  var uploader: BridgeGlobals['uploader']
  var fonts: BridgeGlobals['fonts']

  /** Set by the page's start-up; empty until then. */
  var orvella: Partial<PageEnvironment>
  /** Folder of the current tab's file; empty when the tab is untitled or there is none. */
  var DIRNAME: string
}
