/** What the formatting toolbar shows: formats and blocks at the caret, and the shortcuts of its tooltips. */
import { isEqual } from 'es-toolkit'
import { defineStore } from 'pinia'
import type { Keybindings, SelectionFormatState } from '../../../common/records'

export const useToolbarStore = defineStore('toolbar', {
  state: () => ({
    formats: {} as SelectionFormatState,
    blocks: {} as Record<string, true>,
    inCode: false,
    inTable: false,
    onMark: false,
    shortcuts: {} as Keybindings,
  }),

  // They are told after every move of the caret: what stays the same must not draw the toolbar again.
  actions: {
    SET_FORMATS(formats: SelectionFormatState) {
      if (!isEqual(formats, this.formats)) this.formats = formats
    },
    SET_BLOCKS({ blocks, inCode, inTable }: { blocks: Record<string, true>; inCode: boolean; inTable: boolean }) {
      if (!isEqual(blocks, this.blocks)) this.blocks = blocks
      this.inCode = inCode
      this.inTable = inTable
    },
    SET_ON_MARK(onMark: boolean) {
      this.onMark = onMark
    },
    SET_SHORTCUTS(shortcuts: Keybindings) {
      this.shortcuts = shortcuts
    },
  },
})
