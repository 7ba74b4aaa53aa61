import { isEscaped } from '../utils/text'

interface IReference {
  end: number
  /** Whether it can name a definition: labels hold no brackets. */
  isNamed: boolean
}

/**
 * Which brackets of a text can open something. The patterns pass over pairs of brackets inside, so each "[" of many
 * would search the whole rest for its own end. Here the text is read once, from its end.
 */
export class Brackets {
  /** Where `link`, `image` and `reference_link` find an end. */
  readonly links = new Set<number>()
  readonly images = new Set<number>()
  readonly references = new Map<number, IReference>()

  constructor(text: string) {
    /** What a text that goes on up to the bracket that was read last finds from there. */
    let link = false
    let reference: IReference | null = null
    /** The same for one that goes on behind the next "]": so it passes over a pair. */
    let linkBehind = false
    let referenceBehind: IReference | null = null
    let closing = -1
    let isBeforeClosing = false
    let hasImageEnd = false
    let hasParenthesis = false
    // No list of matches: a text can have tens of thousands.
    for (let index = text.length - 1; index >= 0; index--) {
      switch (text.charAt(index)) {
        case '[':
          if (isEscaped(text, index)) break
          if (link) this.links.add(index)
          if (reference) this.references.set(index, isBeforeClosing ? { end: reference.end, isNamed: true } : reference)
          if (hasImageEnd && text.charAt(index - 1) === '!') this.images.add(index - 1)
          link = linkBehind
          reference = referenceBehind
          isBeforeClosing = false
          break
        case ']': {
          const hasDestination = hasParenthesis && text.charAt(index + 1) === '('
          const hasLabel = closing >= 0 && text.charAt(index + 1) === '['
          linkBehind = link
          referenceBehind = reference
          link = hasDestination || (isBeforeClosing && link)
          reference = { end: hasLabel ? closing + 1 : index + 1, isNamed: hasLabel }
          closing = index
          isBeforeClosing = true
          hasImageEnd ||= hasDestination
          break
        }
        case ')':
          hasParenthesis ||= !isEscaped(text, index)
          break
        // No destination crosses the end of a line, but it may begin behind one.
        case '\n':
          if (/\($/.test(text.slice(Math.max(0, index - 9), index).trimEnd())) break
          hasParenthesis = false
          break
        case '\r':
        case '\u2028':
        case '\u2029':
          hasParenthesis = false
      }
    }
  }
}
