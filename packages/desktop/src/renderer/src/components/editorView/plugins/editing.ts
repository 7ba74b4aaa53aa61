/** What menus, palette and toolbar ask of the rendered document. In source mode the plain text answers instead. */
import { bus } from '../../../bus'
import { t } from '../../../i18n'
import {
  isUnderDialog,
  pasteIntoFocusedField,
  revertFocusedField,
  selectFocusedField,
} from '../../../services/focusedField'
import { usePreferencesStore } from '../../../store/preferences'
import { useToolbarStore } from '../../../store/toolbar'
import { listenToBus } from '../../busListeners'
import { selectInPlace } from '../scrolling'
import type { ViewPlugin } from '../view'

/** The menu's names for what holds the caret, the closest meaning first. */
const KINDS = [
  ...[1, 2, 3, 4, 5, 6].map((level) => [`h${level}`, `heading${level}`] as const),
  ['task', 'taskList'],
  ['ul', 'bulletList'],
  ['ol', 'orderedList'],
  ['blockquote', 'quoteBlock'],
] as const

/** A screen reader follows the focus, which stays where it is: it says nothing of a paragraph that becomes a heading. */
function announceKind(): void {
  const { blocks } = useToolbarStore()
  const [, name] = KINDS.find(([block]) => blocks[block]) ?? ['p', 'paragraph']
  bus.emit('announce', t(`menu.paragraph.${name}`))
}

export const editing: ViewPlugin = ({ vorna: engine, shown, menuState, suggestGuard, askForTableSize }) => {
  const { refuseWhileSuggesting, showSuggestBlocked } = suggestGuard
  const preferences = usePreferencesStore()
  /** While plain text is still loading, what is typed goes into this document, and so do the commands. */
  const unlessSource = (command: () => void) => () => {
    if (!preferences.sourceCode || !shown.isCovered) command()
  }
  const editStructure = (command: () => void) => refuseWhileSuggesting(unlessSource(command))

  engine.on('suggest-blocked', showSuggestBlocked)
  return listenToBus({
    undo: unlessSource(() => revertFocusedField('undo') || engine.undo()),
    redo: unlessSource(() => revertFocusedField('redo') || engine.redo()),
    selectAll: unlessSource(() => {
      if (engine.hasFocus()) selectInPlace(() => engine.selectAll())
      else selectFocusedField()
    }),
    paragraph: (type) =>
      editStructure(() => {
        if (type === 'table') {
          askForTableSize()
          return
        }
        engine.updateParagraph(type)
        // The menus follow a block's new kind without waiting for the caret.
        menuState.push()
        if (/heading|paragraph|^[uo]l-|blockquote/.test(type)) announceKind()
      }),
    duplicate: () => editStructure(() => engine.duplicate()),
    createParagraph: () => editStructure(() => engine.insertParagraph('after', '', true)),
    deleteParagraph: () => editStructure(() => engine.deleteParagraph()),
    insertPictures: (files) => editStructure(() => engine.insertImageFiles(files)),
    insertParagraph: (location) => editStructure(() => engine.insertParagraph(location)),
    format: (type) => {
      // A reviewer's note is no change of the text.
      if (type !== 'critic-comment') unlessSource(() => refuseWhileSuggesting(() => engine.format(type)))()
    },
    copyAsRich: unlessSource(() => engine.copyAsRich()),
    copyAsHtml: unlessSource(() => engine.copyAsHtml()),
    pasteAsPlainText: unlessSource(() => pasteIntoFocusedField() || engine.pasteAsPlainText()),
    'suggest-blocked': showSuggestBlocked,
    'editor-blur': () => engine.blur(false, true),
    'editor-focus': unlessSource(() => isUnderDialog() || selectInPlace(() => engine.focus())),
    'show-command-palette': () => {
      if (engine.hasFocus()) engine.blur(true, true)
    },
  })
}
