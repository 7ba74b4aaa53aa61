export { OpenFiles, openFilesOf } from './openFiles'
export { loadDocument } from './preferences'
export { Watcher } from './watcher'
