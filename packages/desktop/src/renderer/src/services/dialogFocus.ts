/** Where the focus is while a dialog comes and goes: somebody may press a key already. */
import { nextTick } from 'vue'
import { bus } from '../bus'

/** Call on the dialog's "open-auto-focus": its own focus comes one tick after that event. */
export async function focusInDialog(find: () => { focus(): void } | null | undefined): Promise<void> {
  await nextTick()
  await nextTick()
  find()?.focus()
}

/** Call on the dialog's "close": whoever has closed it writes on, and does not wait until it has faded. */
export async function returnToText(): Promise<void> {
  await nextTick()
  bus.emit('editor-focus')
}
