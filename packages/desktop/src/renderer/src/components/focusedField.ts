/** "Select All" while a text field of the window has the focus means that field. */
export function selectFocusedField(): void {
  const { activeElement } = document
  const isField =
    activeElement instanceof HTMLTextAreaElement ||
    (activeElement instanceof HTMLInputElement && activeElement.selectionStart !== null)
  if (isField) activeElement.select()
}
