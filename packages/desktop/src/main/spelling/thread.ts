/** The thread's side of `SpellerThread`: answers in the order in which it is asked. */
import { parentPort, workerData } from 'node:worker_threads'
import type { DictionaryFiles } from './dictionaries'
import { Speller } from './speller'

export interface ThreadData {
  language: string
  files: DictionaryFiles
}
export type Question = { id: number; check: string[] } | { id: number; suggest: string }
/** The misspelled ones of the words, or the suggestions. */
export interface Answer {
  id: number
  words: string[]
}

const { language, files }: ThreadData = workerData
const loading = Speller.load(language, files)

parentPort?.on('message', async (question: Question) => {
  const speller = await loading
  const words =
    'check' in question ? question.check.filter((word) => !speller.isRight(word)) : speller.suggest(question.suggest)
  parentPort?.postMessage({ id: question.id, words } satisfies Answer)
})
