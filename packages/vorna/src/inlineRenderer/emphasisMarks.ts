import { firstIndex } from '../utils/firstIndex'

export type EmphasisMarker = '**' | '__' | '*' | '_'

/** A place where an emphasis can end: its closing marker, and the backslashes before that. */
interface ICloser {
  backlash: number
  marker: number
}

/** "*" or "_" in a row. */
interface IRun {
  end: number
  /** How many markers are open behind it, counted from the start of the text. */
  level: number
  /** The next run with a lower level. */
  next: number
}

/** What an emphasis ends with: the same as the rules `strong` and `em` say, read from behind. */
const CLOSERS: Record<EmphasisMarker, { marker: RegExp; before: RegExp }> = {
  '**': { marker: /\*\*(?![*_])/g, before: /[^\s\\]/ },
  __: { marker: /__(?![*_])/g, before: /[^\s\\]/ },
  '*': { marker: /\*(?!\*)/g, before: /[^\s*\\]/ },
  _: { marker: /_(?!_)/g, before: /[^\s*\\]/ },
}

/**
 * The markers of emphasis in one text. A paragraph may be full of them, and each would search the whole rest for its
 * end: so the text is read once, and each one only looks its end up.
 */
export class EmphasisMarks {
  readonly #closers = new Map<EmphasisMarker, readonly ICloser[]>()
  readonly #runs = new Map<string, readonly IRun[]>()

  constructor(private readonly text: string) {}

  /** Where the emphasis ends that a marker opens by the rules alone; null without an end. */
  closer(index: number, marker: EmphasisMarker): ICloser | null {
    const start = index + marker.length
    if (!this.text.startsWith(marker, index) || !/\S/.test(this.text.charAt(start))) return null
    let closers = this.#closers.get(marker)
    if (!closers) {
      closers = findClosers(this.text, marker)
      this.#closers.set(marker, closers)
    }
    return closers[firstIndex(closers, ({ backlash }) => backlash > start)] ?? null
  }

  /**
   * In "**a***b*" the markers of two emphases meet, where the rules see only one. Gives the end of the first one, or
   * null when they are right.
   */
  meeting(index: number, marker: EmphasisMarker): number | null {
    const symbol = marker.charAt(0)
    let runs = this.#runs.get(symbol)
    if (!runs) {
      runs = findRuns(this.text, symbol)
      this.#runs.set(symbol, runs)
    }
    const start = index + marker.length
    const own = firstIndex(runs, ({ end }) => end >= start)
    const opener = runs[own]
    if (!opener) return null
    // Markers that are still to be closed before this one is.
    const inside = opener.end - start
    let at = opener.next
    while (at < runs.length && runs[at]!.level >= opener.level - inside) at = runs[at]!.next
    const run = runs[at]
    if (!run || run.level > opener.level - inside - marker.length) return null
    const end = run.end - (opener.level - inside - marker.length - run.level)
    return this.#opens(end) ? end : null
  }

  #opens(index: number): boolean {
    const symbol = this.text.charAt(index)
    if (symbol !== '*' && symbol !== '_') return false
    return this.closer(index, symbol === '*' ? '**' : '__') !== null || this.closer(index, symbol) !== null
  }
}

function findClosers(text: string, marker: EmphasisMarker): ICloser[] {
  const closers: ICloser[] = []
  for (const match of text.matchAll(CLOSERS[marker].marker)) {
    let backlash = match.index
    while (text.charAt(backlash - 1) === '\\') backlash--
    if (CLOSERS[marker].before.test(text.charAt(backlash - 1))) closers.push({ backlash, marker: match.index })
  }
  return closers
}

/** A run behind white space opens, any other closes. */
function findRuns(text: string, symbol: string): IRun[] {
  const runs: IRun[] = []
  let level = 0
  for (const { index: start, 0: run } of text.matchAll(symbol === '_' ? /_+/g : /\*+/g)) {
    level += /\s/.test(text.charAt(start - 1)) ? run.length : -run.length
    runs.push({ end: start + run.length, level, next: Number.POSITIVE_INFINITY })
  }
  const waiting: IRun[] = []
  for (const [index, run] of runs.entries()) {
    while (waiting.length > 0 && waiting.at(-1)!.level > run.level) waiting.pop()!.next = index
    waiting.push(run)
  }
  return runs
}
