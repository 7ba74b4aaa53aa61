export { OpenFiles, openFilesOf } from './openFiles'
export { Watcher } from './watcher'
