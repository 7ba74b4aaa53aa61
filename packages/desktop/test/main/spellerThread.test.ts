import { beforeEach, expect, it, vi } from 'vitest'
import { Spelling } from '../../src/main/spelling'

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
      if (!state.isMute) queueMicrotask(() => this.emit('message', { id, words: check }))
    }
  }
  return { Worker, default: { Worker } }
})

async function open() {
  const { openWindow } = await import('./fakeDesktop')
  const win = openWindow()
  const spelling = new Spelling({
    env: { disableSpellcheck: false },
    paths: { userDataPath: '/nowhere' },
    preferences: { getItem: (name: string) => (name === 'spellcheckerEnabled' ? true : 'en-US') },
    windowManager: { getEditors: () => [{ nativeWindow: win }] },
  } as never)
  return { win, spelling }
}
beforeEach(() => {
  workers.length = 0
})

it('a checker that stops at a word is followed by another', async () => {
  const { win, spelling } = await open()
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
  state.isMute = true
  const unanswered = spelling.check(win, ['teh'])
  state.isMute = false
  workers[0]?.emit('exit')
  expect(await unanswered).toEqual([])
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
  expect(workers).toHaveLength(2)
})

it('a dictionary that could not be read is tried again when its language is chosen again, and not at every word', async () => {
  const { win, spelling } = await open()
  state.isMute = true
  const unanswered = spelling.check(win, ['teh'])
  state.isMute = false
  workers[0]?.emit('exit')
  await unanswered
  expect(await spelling.check(win, ['teh'])).toEqual([])
  expect(workers).toHaveLength(1)
  spelling.switchLanguage(win, 'en-US')
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
})
