import { firstIndex } from '../utils/firstIndex'
import { type Emphases, findEmphases, type IEmphasis } from './emphasisRuns'

export type EmphasisMarker = '**' | '__' | '*' | '_'

/** A place where an emphasis can end: its closing marker, and the backslashes before that. */
interface ICloser {
  backlash: number
  marker: number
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
  #emphases: Emphases | null = null
  #isSure: boolean | null = null

  constructor(private readonly text: string) {}

  /** Whether no mark can belong to code, a link or the like: then `at` knows all there is. */
  get isSure(): boolean {
    this.#isSure ??= !/[`[<$:{]/.test(this.text)
    return this.#isSure
  }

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

  /** What the marks at a place open where each finds its own partner, as in "**a***b*"; the rules see only one. */
  at(index: number): IEmphasis | null {
    // Escaped marks are text, as long as they were.
    this.#emphases ??= findEmphases(this.text.replace(/\\[!-/:-@[-`{-~]/g, '..'))
    const found = this.#emphases.get(index)
    const inside = this.#emphases.get(index + 1)
    // Of two around the same words the strong one is the outer one.
    if (found?.size === 1 && inside?.size === 2 && inside.end === found.end - 1) return { end: found.end, size: 2 }
    return found ?? null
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
