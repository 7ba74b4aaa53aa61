/*
 * Puts a fake worker thread under the spelling service and watches what the service does when that
 * thread dies. The fake answers a check by sending the asked words back under the same id, so
 * 'teh' counts as misspelt, unless state.isMute is set. A test silences one check, ends its worker
 * by hand, and then reads from the next answer and the number of workers whether a new one was
 * started.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { setApplication } from '../../src/main/application'
import { Spelling } from '../../src/main/spelling'
import { CustomWords } from '../../src/main/spelling/customWords'
import { openWindow, receive } from './fakeDesktop'

interface FakeWorker {
  emit(event: 'exit'): boolean
}
const workers = vi.hoisted((): FakeWorker[] => [])
const state = vi.hoisted(() => ({ isMute: false }))
vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))
vi.mock('node:worker_threads', async () => {
  const { EventEmitter } = await import('node:events')
  class Worker extends EventEmitter {
    constructor() {
      super()
      workers.push(this)
    }
    unref() {}
    terminate() {}
    postMessage({ id, check }: { id: number; check: string[] }) {
      // The flag is read when the message is posted, not when the answer is due, so a test can set
      // it back directly after calling check.
      if (!state.isMute) queueMicrotask(() => this.emit('message', { id, words: check }))
    }
  }
  return { Worker, default: { Worker } }
})

function open() {
  const win = openWindow()
  setApplication({
    preferences: { getItem: (name: string) => (name === 'spellcheckerEnabled' ? true : 'en-US'), on: () => {} },
    windowManager: { editorWindows: [win] },
  } as never)
  const spelling = new Spelling(new CustomWords('/nowhere'))
  return { win, spelling }
}
beforeEach(() => {
  // Emptied in place, because the mocked Worker pushes into this same array.
  workers.length = 0
})

it('a checker that stops at a word is followed by another', async () => {
  const { win, spelling } = open()
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
  state.isMute = true
  const unanswered = spelling.check(win, ['teh'])
  state.isMute = false
  // This worker has answered before, so its end costs only the word it was busy with: that check
  // resolves to an empty list, and the next one starts worker number two.
  workers[0]?.emit('exit')
  expect(await unanswered).toEqual([])
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
  expect(workers).toHaveLength(2)
})

it('a dictionary that could not be read is tried again when its language is chosen again, and not at every word', async () => {
  const { win, spelling } = open()
  state.isMute = true
  const unanswered = spelling.check(win, ['teh'])
  state.isMute = false
  // This worker ends before its first answer, which is what a dictionary that cannot be read looks
  // like from outside. Later checks resolve to an empty list without a new worker until the
  // language is chosen.
  workers[0]?.emit('exit')
  await unanswered
  expect(await spelling.check(win, ['teh'])).toEqual([])
  expect(workers).toHaveLength(1)
  await receive(win, 'ov::spellchecker-switch-language', 'en-US')
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
})
