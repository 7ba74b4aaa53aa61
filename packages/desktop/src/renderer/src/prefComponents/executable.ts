import { type Ref, ref, watch } from 'vue'
import { fileUtils } from '../services/bridge'

/** Whether a program stands at the path. Null while that is not known, and for no path. */
export function useIsExecutable(path: () => string): Ref<boolean | null> {
  const isExecutable = ref<boolean | null>(null)
  watch(
    path,
    async (current, _before, onCleanup) => {
      isExecutable.value = null
      if (!current) return
      let isLate = false
      onCleanup(() => {
        isLate = true
      })
      const answer = await fileUtils.isExecutable(current).catch(() => false)
      if (!isLate) isExecutable.value = answer
    },
    { immediate: true },
  )
  return isExecutable
}
