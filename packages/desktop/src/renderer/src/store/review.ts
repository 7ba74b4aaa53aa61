/** The review marks of the current document, and under whose initials suggest mode writes. */
import { isEqual } from 'es-toolkit'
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
    /** Asked after every pause in the typing; nothing is drawn anew while they stay the same. */
    SET_MARKS(list?: ICriticMark[] | null) {
      if (!isEqual(marks.value, list ?? [])) marks.value = list ?? []
    },
    SET_SUGGESTING(initials: string | null) {
      suggesting.value = initials
    },
  }
})
