/** What the first window can begin without: the entry reads all this while the browser starts. */
import { registerDocumentHandlers } from './documents'
import { registerImagePathHandlers } from './services/imagePaths'

export { App } from './app'
export { Accessor } from './app/accessor'
export { registerSandboxIpcHandlers } from './services'

registerImagePathHandlers()
registerDocumentHandlers()
