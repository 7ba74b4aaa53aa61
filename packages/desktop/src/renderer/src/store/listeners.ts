/**
 * Everything that an editor window listens to. The root view calls this once, in the turn in which it
 * mounts: what the main process sends first would find nobody later.
 */
import { listenForCommands } from '../commands/run'
import { followShortcuts } from '../commands/shortcuts'
import { listenForLayoutAndProject } from './bufferedState'
import { useEditorStore } from './editor'
import { usePreferencesStore } from './preferences'
import { useProjectStore } from './project'
import { followNotifications, followUpdates } from './relays'

export function installListeners(): void {
  const preferences = usePreferencesStore()
  const { initialState } = globalThis.orvella
  if (initialState) preferences.SET_USER_PREFERENCE({ ...initialState })
  listenForCommands()
  followShortcuts()
  useProjectStore().listen()
  listenForLayoutAndProject()
  followUpdates()
  preferences.ASK_FOR_USER_PREFERENCE()
  useEditorStore().listen()
  followNotifications()
}
