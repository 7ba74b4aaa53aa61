export { Watcher } from './watcher'
