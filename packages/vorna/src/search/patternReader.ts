import { compileSearch, type IPatternOptions, type ITextMatch, matchString } from './match'
import type { IPatternRequest } from './patternWorker'

/** Milliseconds until somebody who waits for an answer gets one, even if it is that there is none. */
const PATIENCE = 700
/** For what reads to arrive, on a machine that has much to do. */
const START_PATIENCE = 10_000

/**
 * What a query finds in a text. Some patterns try more ways than there are seconds, and in the page nothing could stop
 * them: the window would hang for good. So a pattern that people have typed reads the texts in a worker first, and the
 * page only looks up what it has found.
 */
export class PatternReader {
  readonly #pattern: RegExp | null
  #known: Map<string, ITextMatch[]> | null = null
  #giveUp = () => {}

  constructor(
    readonly value: string,
    readonly options: IPatternOptions,
  ) {
    this.#pattern = value ? compileSearch(value, options) : null
  }

  isFor(value: string, options: IPatternOptions): boolean {
    const { isCaseSensitive, isWholeWord, isRegexp } = this.options
    return (
      value === this.value &&
      isCaseSensitive === options.isCaseSensitive &&
      isWholeWord === options.isWholeWord &&
      isRegexp === options.isRegexp
    )
  }

  matchesIn(text: string): readonly ITextMatch[] {
    return this.#known ? (this.#known.get(text) ?? []) : matchString(text, this.#pattern)
  }

  /** Cheaper than all matches. `search` knows no last index, which `test` would keep from text to text. */
  hasMatch(text: string): boolean {
    if (this.#known) return this.matchesIn(text).length > 0
    return this.#pattern !== null && text.search(this.#pattern) >= 0
  }

  /** False when the pattern takes too long for them. From then on it finds nothing in texts that it has not read. */
  async read(texts: Iterable<string>): Promise<boolean> {
    if (!this.options.isRegexp || !this.#pattern) return true
    const known = this.#known ?? new Map<string, ITextMatch[]>()
    this.#known = known
    const unread = [...new Set(texts)].filter((text) => !known.has(text))
    if (unread.length === 0) return true
    const found = await this.#readElsewhere({ value: this.value, options: this.options, texts: unread })
    for (const [index, text] of unread.entries()) if (found) known.set(text, found[index] ?? [])
    return found !== null
  }

  stop() {
    this.#giveUp()
  }

  async #readElsewhere(request: IPatternRequest): Promise<ITextMatch[][] | null> {
    const worker = new Worker(new URL('./patternWorker.ts', import.meta.url), { type: 'module' })
    let timer: ReturnType<typeof setTimeout> | undefined
    const answer = new Promise<ITextMatch[][] | null>((resolve, reject) => {
      this.#giveUp = () => resolve(null)
      timer = setTimeout(this.#giveUp, START_PATIENCE)
      worker.onerror = ({ message }) => reject(new Error(message || 'The pattern cannot be read.'))
      worker.onmessage = ({ data }: MessageEvent<ITextMatch[][] | 'ready'>) => {
        if (data !== 'ready') return resolve(data)
        clearTimeout(timer)
        timer = setTimeout(this.#giveUp, PATIENCE)
        worker.postMessage(request)
      }
    })
    return answer.finally(() => {
      clearTimeout(timer)
      worker.terminate()
    })
  }
}
