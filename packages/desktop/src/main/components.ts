/** What the first window can begin without: the entry reads all this while the browser starts. */
export { App } from './app'
export { registerDocumentHandlers } from './documents'
export { registerServices } from './services'
