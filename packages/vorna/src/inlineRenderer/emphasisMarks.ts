import { firstIndex } from '../utils/firstIndex'
import { type Emphases, findEmphases, type IEmphasis, readRuns } from './emphasisRuns'

export type EmphasisMarker = '**' | '__' | '*' | '_'

/** A place where an emphasis can end: its closing marker, and the backslashes before that. */
interface ICloser {
  backlash: number
  marker: number
}

const MARK_AT_END = /^[*_]|[*_]$/

interface IMarksAround {
  marks: EmphasisMarks
  /** Where in that text this one begins. */
  start: number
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

  constructor(
    private readonly text: string,
    /** Of the text around it, where they tell what is inside as well. */
    private readonly around: IMarksAround | null = null,
  ) {}

  /**
   * Those of the text inside of an emphasis that `at` has found: each of very many within one another would read the
   * rest of them anew. They are the same ones, unless some at its ends count otherwise without those around it.
   */
  inside(text: string, index: number, size: IEmphasis['size']): EmphasisMarks {
    const { marks, start } = this.around ?? { marks: this, start: 0 }
    const from = start + index + size
    const known = marks.#emphases?.get(start + index)
    if (known?.size !== size) return new EmphasisMarks(text)
    if (MARK_AT_END.test(text)) {
      const hasOthers = this.text.charAt(index) === '*' ? /^_|_$/ : /^\*|\*$/
      const endsWithBackslashes = known.end > from + text.length + size
      if (known.isMeasured || endsWithBackslashes || hasOthers.test(text)) return new EmphasisMarks(text)
    }
    return new EmphasisMarks(text, { marks, start: from })
  }

  /** Whether no mark can belong to code, a link or the like: then `at` knows all there is. */
  get isSure(): boolean {
    this.#isSure ??= this.around?.marks.isSure || !/[`[<$:{]/.test(this.text)
    return this.#isSure
  }

  /** Where the emphasis ends that a marker opens by the rules alone; null without an end. */
  closer(index: number, marker: EmphasisMarker): ICloser | null {
    if (this.around && !MARK_AT_END.test(this.text)) {
      const { marks, start } = this.around
      const { backlash, marker: end } = marks.closer(start + index, marker) ?? { backlash: 0, marker: 0 }
      return end > 0 && end < start + this.text.length ? { backlash: backlash - start, marker: end - start } : null
    }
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
    if (this.around) {
      const { marks, start } = this.around
      const found = marks.at(start + index)
      return found && { ...found, end: found.end - start }
    }
    // Escaped marks are text, as long as they were.
    this.#emphases ??= findEmphases(readRuns(this.text.replace(/\\[!-/:-@[-`{-~]/g, '..')))
    const found = this.#emphases.get(index)
    const inside = this.#emphases.get(index + 1)
    // Of two around the same words the strong one is the outer one.
    if (found?.size === 1 && inside?.size === 2 && inside.end === found.end - 1) return { ...found, size: 2 }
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
