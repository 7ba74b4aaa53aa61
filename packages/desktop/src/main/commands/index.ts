/** What each command does. Most tell the window's page; the others act here. Without a window nearly all do nothing. */
import type { Win } from 'runtime'
import { COMMANDS, type CommandId, type MainCommandId, type PageMessage } from '../../common/commands'
import { takeScreenshot } from '../app/screenshot'
import { app } from '../application'
import { importFile } from '../conversion/import'
import { openFile, openFolder } from '../documents/open'
import { flags } from '../environment'
import { log } from '../logger'
import { checkUpdates } from '../update'
import { zoomWindow } from '../windows/zoom'
import { sendToFirstResponder } from './macApplications'

/** Null when no window has the focus. */
export type Target = Win | null | undefined
export type Action = (win: Target, ...args: unknown[]) => unknown

const withWindow =
  (act: (win: Win) => unknown): Action =>
  (win) =>
    win && !win.isDestroyed ? act(win) : undefined

const whenDebugging = (act: (win: Win) => unknown): Action => withWindow((win) => (flags.debug ? act(win) : undefined))

const ACTIONS: Readonly<Record<MainCommandId, Action>> = {
  'edit.copy': withWindow((win) => win.editCommand('copy')),
  'edit.cut': withWindow((win) => win.editCommand('cut')),
  'edit.paste': withWindow((win) => win.editCommand('paste')),
  'edit.screenshot': withWindow(takeScreenshot),
  'file.check-update': (win) => checkUpdates(win ?? null),
  'file.close-window': withWindow((win) => win.close()),
  'file.import-file': importFile,
  'file.new-window': () => app.openEditorWindow(),
  'file.open-file': openFile,
  'file.open-folder': openFolder,
  'file.preferences': () => app.openSettings(),
  'file.quit': () => app.quit(),
  'ov.hide': () => sendToFirstResponder('hide:'),
  'ov.hide-others': () => sendToFirstResponder('hideOtherApplications:'),
  'view.dev-reload': whenDebugging((win) => app.windowManager.getEditor(win)?.reload()),
  'view.toggle-dev-tools': whenDebugging((win) => win.openDevTools()),
  'window.minimize': withWindow((win) => win.setState('minimized')),
  'window.toggle-always-on-top': withWindow((win) => app.windowManager.toggleAlwaysOnTop(win)),
  'window.toggle-full-screen': withWindow((win) => win.setState(win.state === 'fullscreen' ? 'normal' : 'fullscreen')),
  'window.zoomIn': withWindow((win) => zoomWindow(win, 'in')),
  'window.zoomOut': withWindow((win) => zoomWindow(win, 'out')),
}

export const tell =
  (...messages: readonly PageMessage[]): Action =>
  (win) => {
    if (win && !win.isDestroyed) for (const [channel, ...args] of messages) win.send(channel, ...args)
  }

/** Menus and keys start actions without waiting for them: what fails is logged. */
export async function perform(action: Action, win: Target): Promise<void> {
  try {
    await action(win)
  } catch (error) {
    // A window can close while something is done in it.
    if (!win?.isDestroyed) log.error('A command failed:', error)
  }
}

export function runCommand(id: CommandId, win: Target): void {
  const { tells } = COMMANDS[id]
  void perform(tells ? tell(...tells) : ACTIONS[id as MainCommandId], win)
}
