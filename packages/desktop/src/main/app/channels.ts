/** What pages ask of the application. */
import { app } from '../application'
import { registerCommands } from '../commands'
import { moveToTrash } from '../documents/trash'
import { getLanguage } from '../i18n'
import { handleMessage, onMessage, push } from '../ipc'
import { registerKeyboardListeners } from '../keyboard'
import { runtime } from '../runtime'
import { registerUpdateHandlers } from '../update'
import { registerDefaultAppHandlers } from './defaultApp'
import { registerKeybindings } from './keybindings'

/**
 * Those that other modules register come first, then the few that are answered here.
 */
export function registerAppChannels(): void {
  registerCommands()
  registerKeyboardListeners()
  registerDefaultAppHandlers()
  registerUpdateHandlers()
  registerKeybindings()

  // The answer goes back as a message of its own, to the window that asked.
  onMessage('ov::get-current-language', (win) => push(win, 'ov::current-language', getLanguage()))
  onMessage('ov::select-default-directory-to-open', async (win) => {
    // The dialog starts in the folder chosen before.
    const defaultPath = app.preferences.getItem('defaultDirectoryToOpen')
    const [folder] = await runtime.dialog.open(win, { directories: true, defaultPath })
    // Without a chosen folder the first element is undefined, and the earlier setting stays.
    if (folder) app.preferences.setItem('defaultDirectoryToOpen', folder)
  })
  handleMessage('ov::fs-trash-item', moveToTrash)
}
