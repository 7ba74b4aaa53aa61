/** The file actions of the interface: each channel of a page, and each menu command, ends here. */

import { importFile, openDropped } from '../conversion/import'
import { onMessage } from '../ipc'
import { followLink } from './links'
import { newEditorWindow, openFile, openFolder, openProject } from './open'
import { moveDocument, renameDocument } from './rename'

export { importFile, openPandocFile } from '../conversion/import'
export { newEditorWindow, openFile, openFileOrFolder, openFolder } from './open'

/**
 * A handler gets the window that sent the message first, then what the page sent along. The
 * functions take their arguments in that order, so they are registered as they are.
 */
export function registerFileActions(): void {
  onMessage('ov::cmd-open-file', openFile)
  onMessage('ov::cmd-open-folder', openFolder)
  onMessage('ov::cmd-new-editor-window', newEditorWindow)
  onMessage('ov::cmd-close-window', (win) => win.close())
  onMessage('ov::cmd-import-file', importFile)
  onMessage('ov::window::drop', openDropped)
  onMessage('ov::rename', renameDocument)
  onMessage('ov::response-file-move-to', moveDocument)
  onMessage('ov::ask-for-open-project-in-sidebar', openProject)
  // Gets the link as it was written and the folder to resolve it from; `followLink` itself sorts
  // web addresses from documents and other files.
  onMessage('ov::format-link-click', followLink)
}
