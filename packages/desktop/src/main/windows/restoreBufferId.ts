import type { Win } from 'runtime'

/** Names the file that keeps the state of a window for the next start. */
const restoreBufferIds = new WeakMap<Win, string>()

/** Windows without documents have none. */
export const getRestoreBufferId = (win: Win): string => restoreBufferIds.get(win) ?? ''

export function setRestoreBufferId(win: Win, id: string): void {
  restoreBufferIds.set(win, id)
}
