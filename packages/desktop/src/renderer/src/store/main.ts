/** What the whole window needs to know about itself. */
import { defineStore } from 'pinia'
import { ipc } from '../services/bridge'

export const useMainStore = defineStore('main', {
  state: () => ({
    windowActive: true,
    /** The window has received its bootstrap; until then it shows a placeholder. */
    init: false,
  }),

  actions: {
    LISTEN_WIN_STATUS() {
      ipc.on('ov::window-active-status', (_event, { status }) => {
        this.windowActive = Boolean(status)
      })
    },
    SET_INITIALIZED() {
      this.init = true
    },
  },
})
