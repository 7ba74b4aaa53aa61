/** "darwin", "win32", "linux" … in both processes: pages find the bridge's `process`. */
export const PLATFORM: string = globalThis.process?.platform ?? ''
