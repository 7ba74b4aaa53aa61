/** A dictionary in a thread of its own, whose memory the thread gives back when it ends. */
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { log } from '../logger'
import type { DictionaryFiles } from './dictionaries'
import type { Answer, Question, ThreadData } from './thread'

/** A dictionary that cannot be read now is not tried again at every word. */
const REST = 60_000

export class SpellerThread {
  private readonly worker: Worker
  private readonly waiting = new Map<number, (words: string[]) => void>()
  private lastId = 0
  isOver = false
  private readonly begin = performance.now()
  private hasAnswered = false

  constructor(language: string, files: DictionaryFiles) {
    this.worker = new Worker(join(import.meta.dirname, 'spelling.cjs'), {
      workerData: { language, files } satisfies ThreadData,
    })
    this.worker.unref()
    this.worker.on('message', ({ id, words }: Answer) => {
      this.hasAnswered = true
      this.waiting.get(id)?.(words)
      this.waiting.delete(id)
    })
    this.worker.on('error', (error) => {
      log.error(`The spell checker for ${language} has stopped:`, error)
      this.giveUp()
    })
    this.worker.on('exit', () => this.giveUp())
  }

  /** Another one may do better: at once where this one has stopped at a word, and not at its dictionary. */
  get isReplaceable(): boolean {
    return this.isOver && (this.hasAnswered || performance.now() - this.begin > REST)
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
    return new Promise((resolve) => {
      if (this.isOver) return resolve([])
      this.waiting.set(question.id, resolve)
      this.worker.postMessage(question)
    })
  }

  /** Without a checker no word is wrong, and the writer goes on. */
  private giveUp(): void {
    this.isOver = true
    for (const resolve of this.waiting.values()) resolve([])
    this.waiting.clear()
  }
}
