/** A dictionary in a thread of its own, whose memory the thread gives back when it ends. */
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { DictionaryFiles } from './dictionaries'
import type { Answer, Question, ThreadData } from './thread'

interface Waiting {
  resolve(words: string[]): void
  reject(reason: unknown): void
}

export class SpellerThread {
  private readonly worker: Worker
  private readonly waiting = new Map<number, Waiting>()
  private lastId = 0
  /** Why it answers no more. */
  private failure: unknown

  constructor(language: string, files: DictionaryFiles) {
    this.worker = new Worker(join(import.meta.dirname, 'spelling.cjs'), {
      workerData: { language, files } satisfies ThreadData,
    })
    this.worker.unref()
    this.worker.on('message', ({ id, words }: Answer) => {
      this.waiting.get(id)?.resolve(words)
      this.waiting.delete(id)
    })
    this.worker.on('error', (error) => this.fail(error))
    this.worker.on('exit', () => this.fail(new Error(`The spell checker for ${language} has ended.`)))
  }

  /** The misspelled ones. */
  check(words: string[]): Promise<string[]> {
    return this.ask({ id: ++this.lastId, check: words })
  }
  suggest(word: string): Promise<string[]> {
    return this.ask({ id: ++this.lastId, suggest: word })
  }
  end(): void {
    void this.worker.terminate()
  }

  private ask(question: Question): Promise<string[]> {
    return new Promise((resolve, reject) => {
      if (this.failure) return reject(this.failure)
      this.waiting.set(question.id, { resolve, reject })
      this.worker.postMessage(question)
    })
  }

  private fail(reason: unknown): void {
    this.failure ??= reason
    for (const { reject } of this.waiting.values()) reject(this.failure)
    this.waiting.clear()
  }
}
