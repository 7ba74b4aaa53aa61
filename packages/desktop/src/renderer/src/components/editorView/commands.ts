/** What menus, palette and toolbar ask of the rendered document. In source mode the plain text answers instead. */
import type { Vorna } from 'vorna'
import { usePreferencesStore } from '../../store/preferences'
import type { BusListeners } from '../busListeners'
import { pasteIntoFocusedField, revertFocusedField, selectFocusedField } from '../focusedField'
import type { SuggestGuard } from './suggestGuard'

/**
 * What the view lends to the commands: the guard for suggesting, and the parts of the interface
 * that the engine does not know.
 */
interface Surroundings extends SuggestGuard {
  askForTableSize(): void
  /** The menus follow a block's new kind without waiting for the caret. */
  pushMenuState(): void
}

/**
 * Only builds the listeners. Subscribing them, and ending that, is up to the caller.
 */
export function editingCommands(engine: Vorna, surroundings: Surroundings): BusListeners {
  const { refuseWhileSuggesting, showSuggestBlocked, askForTableSize, pushMenuState } = surroundings
  const preferences = usePreferencesStore()
  // Reads the mode when the command comes, so the listeners can stay subscribed while the user
  // switches modes.
  const unlessSource = (command: () => void) => () => {
    if (!preferences.sourceCode) command()
  }
  const editStructure = (command: () => void) => refuseWhileSuggesting(unlessSource(command))

  // A text field that has the focus goes first: the engine undoes, redoes or pastes only when the
  // helper for fields answers with something falsy.
  return {
    undo: unlessSource(() => revertFocusedField('undo') || engine.undo()),
    redo: unlessSource(() => revertFocusedField('redo') || engine.redo()),
    selectAll: unlessSource(() => {
      // Without this check, selecting all in a search field would select the document instead.
      if (engine.hasFocus()) engine.selectAll()
      else selectFocusedField()
    }),
    paragraph: (type) =>
      editStructure(() => {
        // A table needs its size first, so nothing is changed yet and there is no new state for
        // the menus.
        if (type === 'table') {
          askForTableSize()
          return
        }
        engine.updateParagraph(type)
        pushMenuState()
      }),
    duplicate: () => editStructure(() => engine.duplicate()),
    createParagraph: () => editStructure(() => engine.insertParagraph('after', '', true)),
    deleteParagraph: () => editStructure(() => engine.deleteParagraph()),
    insertParagraph: (location) => editStructure(() => engine.insertParagraph(location)),
    // The mode is checked before the guard here, so in source mode the guard is never asked. The
    // call at the end is needed because unlessSource only returns a function.
    format: (type) => unlessSource(() => refuseWhileSuggesting(() => engine.format(type)))(),
    copyAsRich: unlessSource(() => engine.copyAsRich()),
    copyAsHtml: unlessSource(() => engine.copyAsHtml()),
    pasteAsPlainText: unlessSource(() => pasteIntoFocusedField() || engine.pasteAsPlainText()),
    'screenshot-captured': (path) => path && engine.pasteImage(path),
    'suggest-blocked': showSuggestBlocked,
    'invalidate-image-cache': () => engine.invalidateImageCache(),
    'editor-blur': () => engine.blur(false, true),
    'editor-focus': unlessSource(() => engine.focus()),
    'show-command-palette': () => {
      // When the focus is elsewhere there is no caret of the engine's to give up.
      if (engine.hasFocus()) engine.blur(true, true)
    },
  }
}
