/** Commands of the menus that a text field takes for itself while it has the focus. */
function focusedField(): HTMLTextAreaElement | HTMLInputElement | null {
  const { activeElement } = document
  const isField =
    activeElement instanceof HTMLTextAreaElement ||
    (activeElement instanceof HTMLInputElement && activeElement.selectionStart !== null)
  return isField ? activeElement : null
}

/** False when no field has the focus: then the document is meant. */
export function pasteIntoFocusedField(): boolean {
  const field = focusedField()
  if (!field) return false
  void desktop.clipboard.readText().then((text) => {
    // As typed, so that the field can take it back.
    if (document.activeElement === field) document.execCommand('insertText', false, text)
  })
  return true
}

export function selectFocusedField(): void {
  focusedField()?.select()
}

/** False when no field has the focus: then the document is meant. */
export function revertFocusedField(command: 'undo' | 'redo'): boolean {
  if (!focusedField()) return false
  document.execCommand(command)
  return true
}

/** Under a modal dialog the document can take the selection but not the focus: what is typed then would go nowhere. */
export const isUnderDialog = (): boolean => document.querySelector('dialog:modal') !== null
