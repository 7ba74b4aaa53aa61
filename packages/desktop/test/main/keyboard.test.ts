/*
 * Checks when the keyboard layout is read again, with a fake native module, a fake worker thread
 * and fake timers. `system` holds the layout and counts the readings, and `changes.tell` sends the
 * message by which the worker announces a change.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { checkKeyboardLayout, followKeyboardLayout, getKeyboardInfo } from '../../src/main/keyboard'

vi.mock('../../src/main/runtime', async () => (await import('./fakeRuntime')).fakeRuntimeModule())

/** The system's keyboard, whose layout the test changes. */
const { system, changes } = vi.hoisted(() => ({
  system: { layout: 'us', readings: 0 },
  changes: { tell: () => {} },
}))
vi.mock('node:module', () => {
  const service = {
    getKeyMap: () => ({ KeyA: { value: system.layout, reading: ++system.readings } }),
    getCurrentKeyboardLayout: () => ({ layout: system.layout }),
  }
  return { createRequire: () => Object.assign(() => service, { resolve: () => 'native-keymap' }) }
})
vi.mock('node:worker_threads', () => ({
  Worker: class extends EventEmitter {
    constructor() {
      super()
      changes.tell = () => this.emit('message')
    }
    unref() {}
  },
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('reads the layout once it has settled, and looks for changes that nobody told', () => {
  // Both calls give the same object, so the key map is read once.
  expect(getKeyboardInfo()).toBe(getKeyboardInfo())
  const heard: unknown[] = []
  followKeyboardLayout(({ layout }) => heard.push(layout?.layout))

  system.layout = 'de'
  // Each message restarts the wait of 150 ms: 149 ms after the last one nothing has been read, one
  // more brings the reading.
  for (const pause of [50, 50, 149]) {
    changes.tell()
    vi.advanceTimersByTime(pause)
  }
  expect([heard, system.readings]).toEqual([[], 1])
  vi.advanceTimersByTime(1)
  expect([heard, system.readings]).toEqual([['de'], 2])

  // The layout is still `de`, so this check costs no reading; the one after `ru` raises the count
  // from 2 to 3.
  checkKeyboardLayout()
  vi.advanceTimersByTime(200)
  system.layout = 'ru'
  checkKeyboardLayout()
  vi.advanceTimersByTime(200)
  expect([heard, system.readings]).toEqual([['de', 'ru'], 3])
})
