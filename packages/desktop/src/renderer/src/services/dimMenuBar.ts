import { type Ref, watch } from 'vue'

let open = 0
function count(change: 1 | -1): void {
  open += change
  document.documentElement.classList.toggle('has-dialog', open > 0)
}

/** Call in the setup of each dialog. The kit's own mark stays on the page when a dialog opens again at once. */
export function dimMenuBar(isShown: Ref<boolean>): void {
  watch(
    isShown,
    (isOpen, _, onCleanup) => {
      if (!isOpen) return
      count(1)
      onCleanup(() => count(-1))
    },
    { immediate: true },
  )
}
