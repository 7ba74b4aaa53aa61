import type { CodeSpans } from './codeSpans'
import { findDestination } from './destinations'

interface IPair {
  /** Where its "]" stands. */
  closing: number
  /** Where the parentheses end that follow it at once; null when there are none. */
  end: number | null
  /** A link holds no other link: of two, the inner one is read. */
  mayLink: boolean
  /** Whether it can be a label: these hold no brackets. */
  mayName: boolean
}

/** What looks like a bracket in here is part of a tag or an address. */
const TAG = /<(?:[a-z][a-z\d+.-]{1,31}:[^ <>]*|\/?[a-z][^<>]*)>/iy

/** The pairs of square brackets in a text, by where the first one stands. The text is read once for all of them. */
export class Brackets {
  readonly pairs = new Map<number, IPair>()

  constructor(text: string, codeSpans: CodeSpans) {
    const open: number[] = []
    /** How many of those that are open have a link behind them. */
    let linked = 0
    let lastPair = -1
    for (let index = 0; index < text.length; index++) {
      switch (text.charAt(index)) {
        case '\\':
          index++
          break
        case '`':
          index += (codeSpans.at(index)?.length ?? 1) - 1
          break
        case '<':
          TAG.lastIndex = index
          if (TAG.test(text)) index = TAG.lastIndex - 1
          break
        case '[':
          open.push(index)
          break
        case ']': {
          const opening = open.pop()
          if (opening === undefined) break
          const mayLink = open.length >= linked
          const end = text.charAt(index + 1) === '(' ? findDestination(text, index + 1) : null
          this.pairs.set(opening, { closing: index, end, mayLink, mayName: lastPair < opening })
          lastPair = opening
          linked = Math.min(linked, open.length)
          if (end === null) break
          if (mayLink && text.charAt(opening - 1) !== '!') linked = open.length
          index = end - 1
        }
      }
    }
  }
}
