import type { Win } from 'runtime'

/** Names the file that keeps the state of an editor window for the next start. Other windows have none. */
const restoreBufferIds = new WeakMap<Win, string>()

export const getRestoreBufferId = (win: Win): string | undefined => restoreBufferIds.get(win)

export function setRestoreBufferId(win: Win, id: string): void {
  restoreBufferIds.set(win, id)
}
