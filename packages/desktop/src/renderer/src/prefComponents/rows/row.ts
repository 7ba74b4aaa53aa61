import { type ShallowRef, shallowRef, watch } from 'vue'

/** What the rows that hold a value have in common. */
export interface RowProps {
  /** The label, without its colon. */
  description?: string
  /** The address of a help page. */
  more?: string
  disable?: boolean
}

/** What a row shows: the user's edit at once, and the stored value again whenever that changes. */
export function useShownValue<Value>(stored: () => Value): ShallowRef<Value> {
  const shown = shallowRef(stored())
  watch(stored, (value) => {
    shown.value = value
  })
  return shown
}
