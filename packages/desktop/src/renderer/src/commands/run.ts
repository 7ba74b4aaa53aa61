/**
 * One road for every command that happens in the page. Menus and keys come as messages of the main process; palette
 * and toolbar name the command, and the messages that it stands for are carried out in the same place.
 */
import type { EditAction, PushChannels } from '../../../common/channels'
import commands from '../../../common/data/commands.json'
import { bus } from '../bus'
import { focusedField } from '../components/focusedField'
import { useLayoutStore } from '../store/layout'

/** What a text field does for itself. */
const FIELD_ACTIONS: readonly EditAction[] = ['undo', 'redo', 'selectAll', 'pasteAsPlainText']

/** Keys and menus stay alive while a dialog of the page is open; the document under it must not follow them. */
function isMeantForDialog(type?: EditAction): boolean {
  if (!document.activeElement?.closest('[aria-modal="true"]')) return false
  return !(type && FIELD_ACTIONS.includes(type) && focusedField())
}

type Handlers = { readonly [Channel in keyof PushChannels]?: (...args: PushChannels[Channel]) => void }

const HANDLERS: Handlers = {
  'ov::editor-edit-action': (type) => isMeantForDialog(type) || bus.emit('ov::editor-edit-action', type),
  'ov::editor-paragraph-action': ({ type }) => isMeantForDialog() || bus.emit('paragraph', type),
  'ov::editor-format-action': ({ type }) => isMeantForDialog() || bus.emit('format', type),
  'ov::editor-review-action': ({ action }) => isMeantForDialog() || bus.emit('review', action),
  'ov::show-export-dialog': (type) => bus.emit('showExportDialog', type),
  'ov::new-untitled-tab': (selected = true, markdown = '') => bus.emit('ov::new-untitled-tab', { selected, markdown }),
  'ov::set-view-layout': (layout) => useLayoutStore().CHANGE_LAYOUT(layout),
  'ov::toggle-view-layout-entry': (entry) => bus.emit('view:toggle-layout-entry', entry),
  'ov::toggle-view-mode-entry': (mode) => bus.emit('view:toggle-view-entry', mode),
  'ov::editor-ask-file-save': () => bus.emit('ov::editor-ask-file-save'),
  'ov::editor-ask-file-save-as': () => bus.emit('ov::editor-ask-file-save-as'),
  'ov::editor-close-tab': () => bus.emit('ov::editor-close-tab', null),
  'ov::editor-move-file': () => bus.emit('ov::editor-move-file', null),
  'ov::editor-rename-file': () => bus.emit('ov::editor-rename-file', null),
  'ov::tabs-cycle-left': () => bus.emit('ov::tabs-cycle-left'),
  'ov::tabs-cycle-right': () => bus.emit('ov::tabs-cycle-right'),
}

export function perform<Channel extends keyof PushChannels>(channel: Channel, ...args: PushChannels[Channel]): void {
  const handle = HANDLERS[channel]
  if (!handle) throw new Error(`No command of the page is asked for by "${channel}".`)
  handle(...args)
}

/** The table is a data file: a test compares its messages with the channels, and runs each of them. */
type Message = { channel: keyof PushChannels; arguments: never }
const messagesOf = new Map(commands.map(({ id, messages }) => [id, messages as Message[]]))

/** Does what the menu item of the command does. */
export function runCommand(id: string): void {
  const messages = messagesOf.get(id)
  if (!messages?.length) throw new Error(`The page cannot run the command "${id}".`)
  for (const message of messages) perform(message.channel, ...message.arguments)
}
