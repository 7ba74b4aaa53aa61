/** What each command does. Most tell the window's page; the others act here. Without a window nearly all do nothing. */
import type { Win } from 'runtime'
import { COMMANDS, type CommandId, type MainCommandId, type PageMessage } from '../../common/commands'
import { takeScreenshot } from '../app/screenshot'
import { app } from '../application'
import { importFile } from '../conversion/import'
import { openFile, openFolder } from '../documents/open'
import { flags } from '../environment'
import { onMessage } from '../ipc'
import { log } from '../logger'
import { checkUpdates } from '../update'
import { zoomWindow } from '../windows/zoom'
import { sendToFirstResponder } from './macApplications'

/** `win` is the window in whose menu or by whose keys it was chosen. */
export type Action = (win: Win) => unknown

const whenDebugging =
  (act: Action): Action =>
  (win) =>
    flags.debug && act(win)

const ACTIONS: Readonly<Record<MainCommandId, Action>> = {
  'edit.copy': (win) => win.editCommand('copy'),
  'edit.cut': (win) => win.editCommand('cut'),
  'edit.paste': (win) => win.editCommand('paste'),
  'edit.screenshot': takeScreenshot,
  'file.check-update': checkUpdates,
  'file.close-window': (win) => win.close(),
  'file.import-file': importFile,
  'file.new-window': () => app.openEditorWindow(),
  'file.open-file': openFile,
  'file.open-folder': openFolder,
  'file.preferences': () => app.openSettings(),
  'file.quit': () => app.quit(),
  'file.toggle-auto-save': () => app.preferences.setItem('autoSave', !app.preferences.getItem('autoSave')),
  'ov.hide': () => sendToFirstResponder('hide:'),
  'ov.hide-others': () => sendToFirstResponder('hideOtherApplications:'),
  'view.dev-reload': whenDebugging((win) => app.windowManager.getEditor(win)?.reload()),
  'view.toggle-dev-tools': whenDebugging((win) => win.openDevTools()),
  'window.minimize': (win) => win.setState('minimized'),
  'window.toggle-always-on-top': (win) => app.windowManager.toggleAlwaysOnTop(win),
  'window.toggle-full-screen': (win) => win.setState(win.state === 'fullscreen' ? 'normal' : 'fullscreen'),
  'window.zoomIn': (win) => zoomWindow(win, 'in'),
  'window.zoomOut': (win) => zoomWindow(win, 'out'),
}

export function registerCommands(): void {
  for (const [id, { asks }] of Object.entries(COMMANDS))
    if (asks) onMessage(asks, (win) => runCommand(id as CommandId, win))
}

export const tell =
  (...messages: readonly PageMessage[]): Action =>
  (win) => {
    for (const [channel, ...args] of messages) win.send(channel, ...args)
  }

/** Menus and keys start actions without waiting for them: what fails is logged. */
export async function perform(action: Action, win: Win): Promise<void> {
  try {
    await action(win)
  } catch (error) {
    // A window can close while something is done in it.
    if (!win.isDestroyed) log.error('A command failed:', error)
  }
}

export function runCommand(id: CommandId, win: Win): void {
  const { tells } = COMMANDS[id]
  void perform(tells ? tell(...tells) : ACTIONS[id as MainCommandId], win)
}
