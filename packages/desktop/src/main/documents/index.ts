/*
 * Connects the channels of the page with the functions that save, open, rename, export and import
 * documents. Groups of channels are registered by their own modules; single ones are bound here to
 * functions that take the window first.
 */
import { registerExportHandlers } from '../conversion/export'
import { openDropped } from '../conversion/import'
import { registerConversionSettings } from '../conversion/settings'
import { onMessage } from '../ipc'
import { registerClosedDocuments } from './closedDocuments'
import { followLink } from './links'
import { openFileOrFolder, openProject } from './open'
import { moveDocument, renameDocument } from './rename'
import { registerSaveHandlers } from './save'

/** The document channels: registered once, before any window exists. */
export function registerDocumentHandlers(): void {
  registerSaveHandlers()
  registerClosedDocuments()
  registerExportHandlers()
  registerConversionSettings()
  onMessage('ov::window::drop', openDropped)
  onMessage('ov::rename', renameDocument)
  onMessage('ov::response-file-move-to', moveDocument)
  onMessage('ov::ask-for-open-project-in-sidebar', openProject)
  onMessage('ov::format-link-click', followLink)
  // The id is passed over: the path opens for the window that sent the message.
  onMessage('ov::open-file-by-window-id', (win, _id, path) => openFileOrFolder(win, path))
}
