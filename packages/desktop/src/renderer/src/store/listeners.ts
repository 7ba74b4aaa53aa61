/**
 * Everything that an editor window listens to. The root view calls this once, in the turn in which it
 * mounts: what the main process sends first would find nobody later.
 */
import { pick } from 'es-toolkit'
import { watch } from 'vue'
import { listenForCommands } from '../commands/run'
import { followShortcuts } from '../commands/shortcuts'
import { ipc } from '../services/bridge'
import { windowId } from '../services/environment'
import { listenForLayoutAndProject } from './bufferedState'
import { useEditorStore } from './editor'
import { useLayoutStore } from './layout'
import { usePreferencesStore } from './preferences'
import { useProjectStore } from './project'
import { followNotifications, followUpdates } from './relays'

/** The menus mark what is shown, and how. */
function followView(): void {
  const layout = useLayoutStore()
  const preferences = usePreferencesStore()
  watch(
    () => ({
      ...pick(layout, ['showSideBar', 'showTabBar']),
      ...pick(preferences, ['sourceCode', 'typewriter', 'focus']),
    }),
    (view) => ipc.send('ov::view-layout-changed', windowId(), view),
    // The menus may know those of a page that has been loaded again.
    { immediate: true },
  )
}

export function installListeners(): void {
  const preferences = usePreferencesStore()
  const { initialState } = globalThis.orvella
  if (initialState) preferences.SET_USER_PREFERENCE({ ...initialState })
  listenForCommands()
  followShortcuts()
  useProjectStore().listen()
  listenForLayoutAndProject()
  followView()
  followUpdates()
  preferences.ASK_FOR_USER_PREFERENCE()
  useEditorStore().listen()
  followNotifications()
}
