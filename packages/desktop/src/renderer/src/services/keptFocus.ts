/**
 * Whoever types is heard: the keys are never left to nobody. A press beside the fields leaves them where they are, and
 * a control that goes away, as most do that answer a question, gives them back to the text.
 */
import { bus } from '../bus'
import { isUnderDialog } from './focusedField'

/** Who is pressed there wants the keys, or to select words. */
const TEXTS = 'input, textarea, select, [contenteditable], [aria-modal]'

export function keepFocus(): void {
  addEventListener('mousedown', (event) => {
    if (event.target instanceof Element && !event.target.closest(TEXTS)) event.preventDefault()
  })
  addEventListener('focusout', ({ target, relatedTarget }) => {
    const isControl = target instanceof HTMLElement && !target.isContentEditable
    if (!isControl || relatedTarget) return
    // Somebody may give it to another one in this moment.
    requestAnimationFrame(() => {
      if (document.activeElement === document.body && !isUnderDialog()) bus.emit('editor-focus')
    })
  })
}
