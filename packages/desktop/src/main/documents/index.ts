import { registerExportHandlers } from '../conversion/export'
import { registerClosedDocuments } from './closedDocuments'
import { registerFileActions } from './fileActions'
import { registerSaveHandlers } from './save'

/** The document channels: registered once, before any window exists. */
export function registerDocumentHandlers(): void {
  registerSaveHandlers()
  registerFileActions()
  registerClosedDocuments()
  registerExportHandlers()
}
