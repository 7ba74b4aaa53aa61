import type { BridgeGlobals } from '../../../common/bridge'

/**
 * What the bridge script published before any page code ran. Page code takes it from here and not
 * from the global scope, where `process` and `path` mean something else in Node.
 */
export const { desktop, fileUtils, path, i18nUtils, ripgrep, uploader, fonts } = globalThis as unknown as BridgeGlobals

export const { ipc } = desktop

export const isMac = desktop.process.platform === 'darwin'

/** Whether this installation can update itself. */
export const isUpdatable = (): boolean => desktop.isUpdatable
