/** The preferences window: it holds no documents, so it closes at once, unless shortcuts were recorded in it. */
import type { Win } from 'runtime'
import { setShortcuts } from '../../shortcut'
import { settleRecordedKeys } from '../app/keybindings'
import { app } from '../application'
import { flags } from '../environment'
import { ignoreClosed, push } from '../ipc'
import { log } from '../logger'
import { runtime } from '../runtime'
import { lookOfWindow } from './look'
import { centerWindowOptions, knownScreens } from './placement'

const SIZE = { width: 950, height: 650 }

/**
 * Keeps its value after the window has closed, so isDestroyed decides whether the window still
 * counts as open.
 */
let opened: Win | undefined

/** `category` names a pane of the page. There is one such window. */
export async function openSettingsWindow(category?: string): Promise<void> {
  if (opened && !opened.isDestroyed) {
    push(opened, 'settings::change-tab', category)
    await opened.focus().catch(ignoreClosed)
    return
  }
  // The display is the one that holds the top left corner of the focused window, else the primary
  // one. With no known screens only the size is passed on.
  const win = await runtime.openWindow({
    ...centerWindowOptions(SIZE, await knownScreens(), runtime.focusedWindow?.bounds),
    minWidth: 450,
    minHeight: 350,
    ...lookOfWindow(category ? `settings/${category}` : 'settings'),
  })
  opened = win
  app.windowManager.add(win)
  app.menu.addSettingMenu(win)
  win.on('load-failed', (reason: string) => log.error(`did-fail-load ${reason}`))
  win.on('crashed', () => log.error('render-process-gone: crashed'))
  // Set while settleRecordedKeys is pending, so that a second click on the close button does not
  // start the same question again.
  let isAsking = false
  win.on('close-request', async () => {
    if (isAsking) return
    isAsking = true
    const canClose = await settleRecordedKeys(win)
    isAsking = false
    // The manager destroys the window without another request, and quits the application if this
    // was the last one.
    if (canClose) app.windowManager.close(win)
  })
  // False without the debug flag, and then no shortcut is set.
  const accelerator = flags.debug && app.keybindings.getAccelerator('view.toggle-dev-tools')
  const openTools = () => {
    win.openDevTools().catch(ignoreClosed)
    return true
  }
  if (accelerator) setShortcuts(win, [[accelerator, openTools]])
}
