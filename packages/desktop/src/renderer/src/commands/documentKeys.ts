/** The keys without which nobody can write, for a window that has no menu with accelerators. */
import { bus } from '../bus'
import { useEditorStore } from '../store/editor'
import { usePreferencesStore } from '../store/preferences'

const KEYS: Record<string, () => void> = {
  'Ctrl+S': () => bus.emit('ov::editor-ask-file-save'),
  'Ctrl+Shift+S': () => bus.emit('ov::editor-ask-file-save-as'),
  'Ctrl+T': () => bus.emit('ov::new-untitled-tab'),
  'Ctrl+W': () => bus.emit('ov::editor-close-tab'),
  'Ctrl+TAB': () => bus.emit('ov::tabs-cycle-right'),
  'Ctrl+Shift+TAB': () => bus.emit('ov::tabs-cycle-left'),
  'Ctrl+E': () => bus.emit('view:toggle-view-entry', 'sourceCode'),
  'Ctrl+Z': () => edit('undo'),
  'Ctrl+Shift+Z': () => edit('redo'),
  'Ctrl+A': () => edit('selectAll'),
}

/** The plain-text editor has these keys of its own, and a text field too. */
function edit(action: 'undo' | 'redo' | 'selectAll'): void {
  const isInField = document.activeElement?.matches('input, textarea')
  if (!isInField && !usePreferencesStore().sourceCode) bus.emit(action, action)
}

export function listenToDocumentKeys(): void {
  const editor = useEditorStore()
  window.addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event
    if (altKey || !(ctrlKey || metaKey)) return
    const digit = /^[1-9]$/.test(key) ? Number(key) : 0
    const act = digit
      ? () => editor.SWITCH_TAB_BY_INDEX(digit - 1)
      : KEYS[`Ctrl+${shiftKey ? 'Shift+' : ''}${key.toUpperCase()}`]
    if (!act) return
    event.preventDefault()
    act()
  })
}
