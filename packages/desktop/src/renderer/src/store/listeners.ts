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

  useEditorStore().listen(createDocumentCommands)
  followNotifications()
}
