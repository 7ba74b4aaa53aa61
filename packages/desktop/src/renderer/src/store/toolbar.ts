/** What the formatting toolbar shows: formats and blocks at the caret. */
import { isEqual } from 'es-toolkit'
import { defineStore } from 'pinia'
import type { ApplicationMenuState, SelectionFormatState } from '../../../common/records'

export const useToolbarStore = defineStore('toolbar', {
  state: () => ({
    formats: {} as SelectionFormatState,
    blocks: {} as Record<string, true>,
    inCode: false,
    onMark: false,
    /** All that the menus are told of the selection. */
    selection: {} as Partial<ApplicationMenuState>,
  }),

  // They are told after every move of the caret: what stays the same must not draw the toolbar again.
  actions: {
    SET_FORMATS(formats: SelectionFormatState) {
      if (!isEqual(formats, this.formats)) this.formats = formats
    },
    SET_SELECTION(selection: ApplicationMenuState) {
      const { affiliation, isCodeFences } = selection
      if (!isEqual(affiliation, this.blocks)) this.blocks = affiliation
      this.inCode = isCodeFences
      this.selection = selection
    },
    SET_ON_MARK(onMark: boolean) {
      this.onMark = onMark
    },
  },
})
