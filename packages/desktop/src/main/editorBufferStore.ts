import type { Win } from 'runtime'
import type { BufferedState } from '../common/records'

export interface BufferStoreInfo {
  id: string
  filePath: string
}

export class EditorBufferStore {
  /** While the application quits every window closes, and all of them are to come back. */
  isQuitting = false

  constructor(_paths: { readonly editorBufferStorePath: string }) {
    throw new Error('Not there yet')
  }

  getAll(): Map<string, BufferStoreInfo> {
    throw new Error('Not there yet')
  }
  getUnUsedBufferUUID(): string {
    throw new Error('Not there yet')
  }
  getBufferStoreInfo(_bufferId: string): BufferStoreInfo {
    throw new Error('Not there yet')
  }
  readBufferStoreFile(_filePath: string): BufferedState {
    throw new Error('Not there yet')
  }
  writeBufferStoreFile(_filePath: string, _state: BufferedState): void {}
  updateBufferState(_win: Win, _state: BufferedState): boolean {
    throw new Error('Not there yet')
  }
  clearBufferStoresWithAllSaved(): void {}
  handleClose(_bufferId: string | undefined, _editorWindows: readonly unknown[]): void {}
}
