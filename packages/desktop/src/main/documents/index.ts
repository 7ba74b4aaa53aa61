import { registerExportHandlers } from '../conversion/export'
import { registerFileActions } from './fileActions'
import { registerSaveHandlers } from './save'

/** The document channels: registered once, before any window exists. */
export function registerDocumentHandlers(): void {
  registerSaveHandlers()
  registerFileActions()
  registerExportHandlers()
}
