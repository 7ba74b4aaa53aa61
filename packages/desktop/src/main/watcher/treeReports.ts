import type { Win } from 'runtime'
import type { WatcherChange } from '../../common/records'
import { push } from '../ipc'

/** In milliseconds: too short to be noticed, long enough for some hundred files. */
const COLLECTING_TIME = 20

/** What happens in a folder goes to its page in bundles: a message for each of ten thousand files takes many seconds. */
export class TreeReports {
  private waiting: WatcherChange[] = []
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly win: Win) {}

  add(change: WatcherChange): void {
    this.waiting.push(change)
    this.timer ??= setTimeout(() => {
      this.timer = undefined
      push(this.win, 'ov::update-object-tree', ...this.waiting.splice(0))
    }, COLLECTING_TIME)
  }

  stop(): void {
    clearTimeout(this.timer)
  }
}
