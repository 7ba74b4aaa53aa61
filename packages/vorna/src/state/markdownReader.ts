import { KINDS } from '../block/kinds'
import type { IBlockState } from '../types'
import { getFrontMatterInfo } from './dialect/frontMatter'

/** An empty line, then one that begins with a letter or a heading's marker: whatever stood before has ended. */
const BOUNDARY = /\n\n(?=[\p{L}#])/gu

/**
 * Reads a long text in stretches, so that its beginning can be shown before the end is read. Together they are
 * what reading the whole text at once gives.
 */
export class MarkdownReader {
  #rest: string

  constructor(
    markdown: string,
    private readonly toState: (markdown: string) => IBlockState[],
  ) {
    this.#rest = markdown
  }

  get isDone(): boolean {
    return this.#rest === ''
  }

  /** The blocks of at least so many characters, or of all that is left. */
  read(size: number): IBlockState[] {
    const text = this.#rest
    let from = Math.max(size, getFrontMatterInfo(text).token?.raw.length ?? 0)
    while (from < text.length) {
      const end = boundaryAfter(text, from)
      const stretch = text.slice(0, end)
      const states = this.toState(stretch)
      if (end === text.length || isClosed(states)) {
        this.#rest = text.slice(end)
        return states
      }
      // Inside something long: each attempt reads twice as much, so that all of them cost little more than one.
      from = end * 2
    }
    this.#rest = ''
    return this.toState(text)
  }
}

function boundaryAfter(text: string, from: number): number {
  BOUNDARY.lastIndex = from
  const match = BOUNDARY.exec(text)
  return match ? match.index + match[0].length : text.length
}

/**
 * Whether more text could change what was read: source goes on over empty lines until something closes it. Math
 * without its end is read as a paragraph at first.
 */
function isClosed(states: readonly IBlockState[]): boolean {
  const last = states.at(-1)
  if (!last || ['source', 'drawing'].includes(KINDS[last.name].holds)) return false
  return !states.some((state) => state.name === 'paragraph' && /^\${1,2}$/m.test(state.text))
}
