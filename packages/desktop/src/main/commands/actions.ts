/**
 * What each command does. Most send messages to the window's page, which the table of commands lists; the
 * others act here. Without a window nearly all do nothing.
 */
import type { Win } from 'runtime'
import commands from '../../common/data/commands.json'
import { importFile } from '../conversion/import'
import { newEditorWindow, openFile, openFolder } from '../documents/open'
import { processFlags } from '../environment'
import { emitInternal } from '../internalChannels'
import { log } from '../logger'
import { checkUpdates } from '../update'
import { zoomWindow } from '../windows/zoom'
import type { Action, CommandManagerClass, Target } from '.'
import { sendToFirstResponder } from './macApplications'

export interface PageMessage {
  channel: string
  arguments: unknown[]
}

/** Messages stand in data files, whose channels a test compares with the channel table. */
export function sendToPage(win: Target, { channel, arguments: args }: PageMessage): void {
  if (win && !win.isDestroyed) win.send(channel, ...args)
}

const withWindow =
  (act: (win: Win, ...args: unknown[]) => unknown): Action =>
  (win, ...args) =>
    win && !win.isDestroyed ? act(win, ...args) : undefined

const whenDebugging = (act: (win: Win) => unknown): Action =>
  withWindow((win) => (processFlags.ORVELLA_DEBUG ? act(win) : undefined))

const MAIN_PROCESS_ACTIONS: Readonly<Record<string, Action>> = {
  'edit.copy': withWindow((win) => win.editCommand('copy')),
  'edit.cut': withWindow((win) => win.editCommand('cut')),
  'edit.paste': withWindow((win) => win.editCommand('paste')),
  'edit.screenshot': withWindow((win) => emitInternal('screen-capture', win)),
  'file.check-update': (win) => checkUpdates(win ?? null),
  'file.close-window': withWindow((win) => win.close()),
  'file.export-file': (win, type) => sendToPage(win, { channel: 'ov::show-export-dialog', arguments: [type] }),
  'file.import-file': importFile,
  'file.new-window': newEditorWindow,
  'file.open-file': openFile,
  'file.open-folder': openFolder,
  'file.preferences': () => emitInternal('app-create-settings-window'),
  'file.quit': () => emitInternal('app-try-quit'),
  'ov.hide': () => sendToFirstResponder('hide:'),
  'ov.hide-others': () => sendToFirstResponder('hideOtherApplications:'),
  'view.dev-reload': whenDebugging((win) => emitInternal('window-reload-by-id', win.id)),
  'view.toggle-dev-tools': whenDebugging((win) => win.openDevTools()),
  'window.minimize': withWindow((win) => win.setState('minimized')),
  'window.toggle-always-on-top': withWindow((win) => emitInternal('window-toggle-always-on-top', win)),
  'window.toggle-full-screen': withWindow((win) => win.setState(win.state === 'fullscreen' ? 'normal' : 'fullscreen')),
  'window.zoomIn': withWindow((win) => zoomWindow(win, 'in')),
  'window.zoomOut': withWindow((win) => zoomWindow(win, 'out')),
}

/** By command id, in the order of the table. */
const actions: ReadonlyMap<string, Action> = new Map(
  commands.map(({ id, messages }) => {
    const toPage: Action = (win) => {
      for (const message of messages) sendToPage(win, message)
    }
    return [id, MAIN_PROCESS_ACTIONS[id] ?? toPage]
  }),
)

export function getAction(id: string): Action {
  const action = actions.get(id)
  if (!action) throw new Error(`There is no command "${id}".`)
  return action
}

/** Menus and keys start actions without waiting for them: what fails is logged. */
export async function perform(action: Action, win: Target, ...args: unknown[]): Promise<void> {
  try {
    await action(win, ...args)
  } catch (error) {
    // A window can close while something is done in it.
    if (!win?.isDestroyed) log.error('A command failed:', error)
  }
}

const isDefaultCommand = (id: string): boolean => id === 'file.quick-open' || id.startsWith('tabs.')

function load(manager: CommandManagerClass, isWanted: (id: string) => boolean): void {
  for (const [id, action] of actions) if (isWanted(id)) manager.add(id, action)
}

/** Commands that stand in no menu. */
export const loadDefaultCommands = (manager: CommandManagerClass): void => load(manager, isDefaultCommand)
export const loadMenuCommands = (manager: CommandManagerClass): void => load(manager, (id) => !isDefaultCommand(id))
