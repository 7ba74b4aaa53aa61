/** The review marks of the current document, and under whose initials suggest mode writes. */
import { defineStore } from 'pinia'
import type { ICriticMark } from 'vorna'
import { shallowRef } from 'vue'

export const useReviewStore = defineStore('review', () => {
  const marks = shallowRef<ICriticMark[]>([])
  /** Null while suggest mode is off. */
  const suggesting = shallowRef<string | null>(null)

  return {
    marks,
    suggesting,
    SET_MARKS(list?: ICriticMark[] | null) {
      marks.value = list ?? []
    },
    SET_SUGGESTING(initials: string | null) {
      suggesting.value = initials
    },
  }
})
