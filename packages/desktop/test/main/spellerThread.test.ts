import { expect, it, vi } from 'vitest'
import { Spelling } from '../../src/main/spelling'

interface FakeWorker {
  emit(event: 'exit'): boolean
  isMute: boolean
}
const workers = vi.hoisted((): FakeWorker[] => [])
vi.mock('../../src/main/runtime', async () => ({ runtime: (await import('./fakeDesktop')).runtime }))
vi.mock('node:worker_threads', async () => {
  const { EventEmitter } = await import('node:events')
  class Worker extends EventEmitter {
    isMute = false
    constructor() {
      super()
      workers.push(this)
    }
    unref() {}
    postMessage({ id, check }: { id: number; check: string[] }) {
      if (!this.isMute) queueMicrotask(() => this.emit('message', { id, words: check }))
    }
  }
  return { Worker, default: { Worker } }
})

it('a checker that stops at a word is followed by another', async () => {
  const { openWindow } = await import('./fakeDesktop')
  const spelling = new Spelling({
    env: { disableSpellcheck: false },
    paths: { userDataPath: '/nowhere' },
    preferences: { getItem: (name: string) => (name === 'spellcheckerEnabled' ? true : 'en-US') },
  } as never)
  const win = openWindow()
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
  for (const worker of workers) worker.isMute = true
  const unanswered = spelling.check(win, ['teh'])
  workers[0]?.emit('exit')
  expect(await unanswered).toEqual([])
  expect(await spelling.check(win, ['teh'])).toEqual(['teh'])
  expect(workers).toHaveLength(2)
})
