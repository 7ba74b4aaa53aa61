/** What menus, palette and toolbar ask of the rendered document. In source mode the plain text answers instead. */
import type { Vorna } from 'vorna'
import { usePreferencesStore } from '../../store/preferences'
import type { BusListeners } from '../busListeners'
import { selectFocusedField } from '../focusedField'

export function editingCommands(engine: Vorna): BusListeners {
  const preferences = usePreferencesStore()
  const unlessSource = (act: () => void) => () => {
    if (!preferences.sourceCode) act()
  }
  return {
    undo: unlessSource(() => engine.undo()),
    redo: unlessSource(() => engine.redo()),
    selectAll: unlessSource(() => {
      if (engine.hasFocus()) engine.selectAll()
      else selectFocusedField()
    }),
    'invalidate-image-cache': () => engine.invalidateImageCache(),
    'editor-blur': () => engine.blur(false, true),
    'editor-focus': unlessSource(() => engine.focus()),
    'show-command-palette': () => {
      if (engine.hasFocus()) engine.blur(true, true)
    },
  }
}
