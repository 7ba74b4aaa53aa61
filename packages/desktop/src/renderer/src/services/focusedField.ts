import { desktop } from './bridge'

/** A caret is no sign of them: browsers tell of none in a field for numbers. */
const TEXT_FIELDS = 'textarea, input:not([type="checkbox"], [type="radio"])'

/** Commands of the menus that a text field takes for itself while it has the focus. */
export const focusedField = (): HTMLTextAreaElement | HTMLInputElement | null =>
  document.activeElement?.closest<HTMLTextAreaElement | HTMLInputElement>(TEXT_FIELDS) ?? null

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

const HIDDEN_EVENTS = ['input', 'focus', 'blur', 'focusin', 'focusout']

/**
 * False when no field has the focus: then the document is meant. The browser keeps one history for the whole page:
 * a step of another text is done again before anybody hears of it.
 */
export function revertFocusedField(command: 'undo' | 'redo'): boolean {
  const field = focusedField()
  if (!field) return false
  let isOwnStep = false
  const hide = (event: Event) => {
    if (event.type === 'input' && event.target === field) isOwnStep = true
    else event.stopImmediatePropagation()
  }
  for (const type of HIDDEN_EVENTS) window.addEventListener(type, hide, true)
  if (document.execCommand(command) && !isOwnStep) {
    document.execCommand(command === 'undo' ? 'redo' : 'undo')
    field.focus()
  }
  for (const type of HIDDEN_EVENTS) window.removeEventListener(type, hide, true)
  return true
}

/** Under a modal dialog the document can take the selection but not the focus: what is typed then would go nowhere. */
export const isUnderDialog = (): boolean => document.querySelector('dialog:modal, .has-dialog') !== null
