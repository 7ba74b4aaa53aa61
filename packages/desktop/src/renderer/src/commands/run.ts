/**
 * Every command that happens in the page comes through here. Menus and keys tell of it by a message of the main
 * process; palette and toolbar name the command, and the messages that it stands for are carried out in the same place.
 */
import type { EditAction, PushChannels, ReviewAction } from '../../../common/channels'
import { COMMANDS, type CommandId, type PageMessage } from '../../../common/commands'
import { bus } from '../bus'
import { ipc } from '../services/bridge'
import { forgetFile, wasFileLast } from '../services/fileActions'
import { focusedField, isUnderDialog } from '../services/focusedField'
import { useEditorStore } from '../store/editor'
import { useLayoutStore } from '../store/layout'
import { usePreferencesStore } from '../store/preferences'
import { quickOpen } from './quickOpen'
import { spellingLanguages } from './spellingLanguages'

const isInDialog = (element: Element | null): boolean => element?.closest('[aria-modal="true"]') != null

/** What a text field does for itself. */
const FIELD_ACTIONS: ReadonlySet<EditAction> = new Set(['undo', 'redo', 'selectAll', 'pasteAsPlainText'])
const OVER_DIALOGS: ReadonlySet<PageMessage[0]> = new Set(['ov::window-zoom', 'ov::show-command-palette'])

/**
 * Keys and menus stay alive while a dialog lies over the document, which must neither follow them nor make room for
 * another one: the dialog's answer is meant for it.
 */
function isMeantForDialog([channel, ...args]: PageMessage): boolean {
  if (!isUnderDialog() && !isInDialog(document.activeElement)) return false
  if (channel === 'ov::editor-edit-action') return !FIELD_ACTIONS.has(args[0] as EditAction) || !focusedField()
  // With a text it comes from elsewhere.
  const isBrought = channel === 'ov::new-untitled-tab' && args.length > 0
  return !isBrought && !OVER_DIALOGS.has(channel)
}

/** What changes the text at its caret. */
const AT_CARET: ReadonlySet<EditAction | ReviewAction> = new Set([
  'duplicate',
  'createParagraph',
  'deleteParagraph',
  'accept-change',
  'reject-change',
])

/** Keys stay alive while somebody writes beside the document, where nobody sees its caret. */
function isMeantForField([channel, request]: PageMessage): boolean {
  const isForText =
    (channel === 'ov::editor-edit-action' && AT_CARET.has(request)) ||
    (channel === 'ov::editor-review-action' && AT_CARET.has(request.action)) ||
    channel === 'ov::editor-paragraph-action' ||
    channel === 'ov::editor-format-action'
  return isForText && focusedField() !== null
}

function isMeantForFile([channel, action]: PageMessage): boolean {
  const isRevert = channel === 'ov::editor-edit-action' && (action === 'undo' || action === 'redo')
  if (!isRevert) forgetFile()
  return wasFileLast() && focusedField() === null
}

/** A menu's command means the document also while a field beside it has the focus. */
function returnToDocument(): void {
  const field = focusedField()
  if (!field || isInDialog(field)) return
  bus.emit('search-blur')
  bus.emit('editor-focus')
}

function edit(type: EditAction): void {
  if (type === 'findInFolder') useLayoutStore().SHOW_COLUMN('search')
  bus.emit(type, type)
}

type Handlers = { readonly [Channel in keyof PushChannels]?: (...args: PushChannels[Channel]) => void }

const HANDLERS: Handlers = {
  'ov::text-command-chosen': returnToDocument,
  'ov::editor-edit-action': edit,
  'ov::editor-paragraph-action': ({ type }) => bus.emit('paragraph', type),
  'ov::editor-format-action': ({ type }) => bus.emit('format', type),
  'ov::editor-review-action': ({ action }) => bus.emit('review', action),
  'ov::show-export-dialog': (type) => bus.emit('showExportDialog', type),
  'ov::about-dialog': () => bus.emit('aboutDialog'),
  'ov::show-command-palette': (list) => bus.emit('show-command-palette', list && quickOpen()),
  'ov::spelling-show-switch-language': () => bus.emit('show-command-palette', spellingLanguages()),
  'ov::invalidate-image-cache': () => bus.emit('invalidate-image-cache'),
  'ov::set-view-layout': (layout) => useLayoutStore().CHANGE_LAYOUT(layout),
  'ov::toggle-view-layout-entry': (entry) => useLayoutStore().TOGGLE_LAYOUT_ENTRY(entry),
  'ov::toggle-view-mode-entry': (mode) => usePreferencesStore().TOGGLE_VIEW_MODE(mode),
  'ov::window-zoom': (factor) => useEditorStore().EDIT_ZOOM(factor),
  'ov::new-untitled-tab': (selected, markdown) => useEditorStore().NEW_UNTITLED_TAB({ selected, markdown }),
  'ov::editor-ask-file-save': () => useEditorStore().FILE_SAVE(),
  'ov::editor-ask-file-save-as': () => useEditorStore().FILE_SAVE_AS(),
  'ov::editor-close-tab': () => useEditorStore().CLOSE_CURRENT_TAB(),
  'ov::editor-move-file': () => useEditorStore().MOVE_FILE_TO(),
  'ov::editor-rename-file': () => useEditorStore().RESPONSE_FOR_RENAME(),
  'ov::set-line-ending': (lineEnding) => useEditorStore().SET_LINE_ENDING(lineEnding),
  'ov::tabs-cycle-left': () => useEditorStore().CYCLE_TABS(false),
  'ov::tabs-cycle-right': () => useEditorStore().CYCLE_TABS(true),
  'ov::switch-tab-by-index': (index) => useEditorStore().SWITCH_TAB_BY_INDEX(index),
}

function perform([channel, ...args]: PageMessage): void {
  const handle = HANDLERS[channel] as ((...args: unknown[]) => void) | undefined
  if (!handle) throw new Error(`No command of the page is asked for by "${channel}".`)
  handle(...args)
}

export function listenForCommands(): void {
  for (const channel of Object.keys(HANDLERS) as Array<keyof PushChannels>)
    ipc.on(channel, (_event, ...args) => {
      const message = [channel, ...args] as PageMessage
      if (!isMeantForDialog(message) && !isMeantForField(message) && !isMeantForFile(message)) perform(message)
    })
}

/** Does what the menu item of the command does. */
export function runCommand(id: CommandId): void {
  const { tells = [], asks } = COMMANDS[id]
  if (asks) ipc.send(asks)
  for (const message of tells) perform(message)
}
