/** Square brackets, the ends of lines, which no destination crosses, and each ")" that can end one. */
const SIGNS = /[[\]\n\r\u2028\u2029]|(?<!\\)(?:\\\\)*\)/g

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
    let ahead: { link: boolean; reference: IReference | null } = { link: false, reference: null }
    /** The same for one that goes on behind the next "]": so it passes over a pair. */
    let behindPair = ahead
    let closing = -1
    let isBeforeClosing = false
    let hasImageEnd = false
    let hasParenthesis = false
    for (const { 0: sign, index } of [...text.matchAll(SIGNS)].reverse()) {
      if (sign === '[') {
        const { link, reference } = ahead
        if (link) this.links.add(index)
        if (reference) this.references.set(index, isBeforeClosing ? { ...reference, isNamed: true } : reference)
        if (hasImageEnd && text.charAt(index - 1) === '!') this.images.add(index - 1)
        ahead = behindPair
        isBeforeClosing = false
      } else if (sign === ']') {
        const hasDestination = hasParenthesis && text.charAt(index + 1) === '('
        const hasLabel = closing >= 0 && text.charAt(index + 1) === '['
        behindPair = ahead
        ahead = {
          link: hasDestination || (isBeforeClosing && ahead.link),
          reference: { end: hasLabel ? closing + 1 : index + 1, isNamed: hasLabel },
        }
        closing = index
        isBeforeClosing = true
        hasImageEnd ||= hasDestination
      } else {
        hasParenthesis = sign.endsWith(')')
        if (!hasParenthesis) hasImageEnd = false
      }
    }
  }
}
