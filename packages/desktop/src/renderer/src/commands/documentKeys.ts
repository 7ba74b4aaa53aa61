/** The keys without which nobody can write, for a window that has no menu with accelerators. */
import { bus } from '../bus'
import { useEditorStore } from '../store/editor'

/**
 * The names must be spelt as the listener builds them: "Ctrl+" first, then "Shift+", then the key
 * in capitals, hence "TAB".
 */
const KEYS: Record<string, () => void> = {
  'Ctrl+S': () => bus.emit('ov::editor-ask-file-save'),
  'Ctrl+Shift+S': () => bus.emit('ov::editor-ask-file-save-as'),
  'Ctrl+T': () => bus.emit('ov::new-untitled-tab'),
  'Ctrl+W': () => bus.emit('ov::editor-close-tab'),
  'Ctrl+TAB': () => bus.emit('ov::tabs-cycle-right'),
  'Ctrl+Shift+TAB': () => bus.emit('ov::tabs-cycle-left'),
  'Ctrl+E': () => bus.emit('view:toggle-view-entry', 'sourceCode'),
}
/** Plain text and text fields have these keys of their own. */
const DOCUMENT_KEYS: Record<string, () => void> = {
  'Ctrl+Z': () => bus.emit('undo', 'undo'),
  'Ctrl+Shift+Z': () => bus.emit('redo', 'redo'),
  'Ctrl+A': () => bus.emit('selectAll', 'selectAll'),
}

/**
 * Nothing removes the listener again, so a second call would make every key act twice.
 */
export function listenToDocumentKeys(): void {
  const editor = useEditorStore()
  window.addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, shiftKey, altKey } = event
    // Cmd counts as Ctrl: Cmd+Shift+Z is looked up as "Ctrl+Shift+Z". Chords with Alt are left
    // alone, as AltGr may report itself as Ctrl+Alt while it types a character.
    if (altKey || !(ctrlKey || metaKey)) return
    // 1 to 9 name tabs from one, the store counts from zero. 0 means no digit.
    const digit = /^[1-9]$/.test(key) ? Number(key) : 0
    const chord = `Ctrl+${shiftKey ? 'Shift+' : ''}${key.toUpperCase()}`
    const isInDocument = document.activeElement?.classList.contains('vn-editor')
    const act = digit
      ? () => editor.SWITCH_TAB_BY_INDEX(digit - 1)
      : (KEYS[chord] ?? (isInDocument ? DOCUMENT_KEYS[chord] : undefined))
    // Chords without an action keep what the browser does with them.
    if (!act) return
    event.preventDefault()
    act()
  })
}
