import type { Dialogs } from './types'

export function createDialogs(): Dialogs {
  const later = () => Promise.reject(new Error('not ready'))
  return {
    open: later,
    save: later,
    message: later,
    errorBox: async (title, content) => console.error(`${title}\n${content}`),
  }
}
