import { bus } from '../bus'
import { ipc } from './bridge'

type Twin =
  | 'ov::editor-ask-file-save'
  | 'ov::editor-ask-file-save-as'
  | 'ov::editor-close-tab'
  | 'ov::editor-move-file'
  | 'ov::editor-rename-file'
  | 'ov::tabs-cycle-left'
  | 'ov::tabs-cycle-right'

/** The menu asks by a message, the command palette and the toolbar by the bus event of the same name. */
export function onTwin(name: Twin, handler: () => void): void {
  ipc.on(name, () => handler())
  bus.on(name, () => handler())
}
