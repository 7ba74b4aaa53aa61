/**
 * Everything that an editor window listens to. The root view calls this once, in the turn in which it
 * mounts: what the main process sends first would find nobody later.
 */
import type { PaletteCommand } from '../bus'
import { listenForCommands } from '../commands/run'
import { listenForLayoutAndProject } from './bufferedState'
import { useEditorStore } from './editor'
import { useLayoutStore } from './layout'
import { useMainStore } from './main'
import { usePreferencesStore } from './preferences'
import { useProjectStore } from './project'
import { followNotifications, followUpdates } from './relays'

export function installListeners(createDocumentCommands?: () => PaletteCommand[]): void {
  const preferences = usePreferencesStore()
  const project = useProjectStore()
  const editor = useEditorStore()

  const { initialState } = globalThis.orvella
  if (initialState) preferences.SET_USER_PREFERENCE({ ...initialState })
  useMainStore().LISTEN_WIN_STATUS()
  useLayoutStore().LISTEN_FOR_LAYOUT()
  listenForCommands()
  project.LISTEN_FOR_UPDATE_PROJECT()
  project.LISTEN_FOR_LOAD_PROJECT()
  listenForLayoutAndProject()
  followUpdates()
  preferences.ASK_FOR_USER_PREFERENCE()
  preferences.LISTEN_TOGGLE_VIEW()

  editor.LISTEN_SCREEN_SHOT()
  editor.LISTEN_FOR_CLOSE()
  editor.LISTEN_FOR_SAVE_AS()
  editor.LISTEN_FOR_MOVE_TO()
  editor.LISTEN_FOR_SAVE()
  editor.LISTEN_FOR_SET_PATHNAME()
  editor.LISTEN_FOR_BOOTSTRAP_WINDOW(createDocumentCommands)
  editor.LISTEN_FOR_SAVE_CLOSE()
  editor.LISTEN_FOR_PROJECT_FILES()
  editor.LISTEN_FOR_RENAME()
  editor.LISTEN_FOR_SET_LINE_ENDING()
  editor.LISTEN_FOR_SET_ENCODING()
  editor.LISTEN_FOR_SET_FINAL_NEWLINE()
  editor.LISTEN_FOR_NEW_TAB()
  editor.LISTEN_FOR_CLOSE_TAB()
  editor.LISTEN_FOR_TAB_CYCLE()
  editor.LISTEN_FOR_SWITCH_TABS()
  editor.LISTEN_FOR_PRINT_SERVICE_CLEARUP()
  editor.LISTEN_FOR_EXPORT_SUCCESS()
  editor.LISTEN_FOR_PICTURES()
  editor.LISTEN_FOR_FILE_CHANGE()
  editor.LISTEN_WINDOW_ZOOM()
  editor.LISTEN_FOR_CONTEXT_MENU()
  editor.LISTEN_FOR_STATE_REPLACE()
  followNotifications()
}
