/** Puts the focus where a dialog begins, before it has come up whole, since somebody may press a key already. */
import { nextTick } from 'vue'

/** Call on the dialog's "open-auto-focus": its own focus comes one tick after that event. */
export async function focusInDialog(find: () => { focus(): void } | null | undefined): Promise<void> {
  await nextTick()
  await nextTick()
  find()?.focus()
}
