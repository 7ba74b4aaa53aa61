import type { Win } from 'runtime'
import type { Preferences } from '../../common/preferences'
import type { LineEnding } from '../../common/records'

/** What the watcher reads of the preferences. */
export interface WatcherPreferences {
  getPreferredEol(): LineEnding
  getItem<Key extends keyof Preferences>(key: Key): Preferences[Key]
}

export class Watcher {
  constructor(_preferences: WatcherPreferences) {
    throw new Error('Not there yet')
  }

  /** Returns the way to stop this watch. */
  watch(_win: Win, _path: string, _type: 'file' | 'dir' = 'dir'): () => void {
    throw new Error('Not there yet')
  }
  unwatch(_win: Win, _path: string, _type: 'file' | 'dir' = 'dir'): void {}
  unwatchByWindowId(_windowId: number): void {}
  close(): void {}
  ignoreChangedEvent(_windowId: number, _path: string, _duration?: number): void {}
}
