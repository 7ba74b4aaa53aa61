import { firstIndex } from '../utils/firstIndex'

const OPENING = /<([a-z][a-z\d-]*)[^<>]*>/iy
const CLOSING = /<\/([a-z][a-z\d-]*) *>/gi

interface IClosingTag {
  start: number
  end: number
}

/**
 * Where the tags of a text end. One without a closing tag is common ("<br>"), and each would search the whole rest for
 * it: so these are listed once, as far as anybody asks.
 */
export class HtmlTags {
  readonly #closing = new Map<string, IClosingTag[]>()
  /** Up to where they are listed. */
  #listed = 0
  #commentEnds: readonly number[] | null = null

  constructor(private readonly text: string) {}

  /** The end of what the rule `html_tag` finds at a place; null when that is nothing. */
  end(index: number): number | null {
    if (this.text.startsWith('<!--', index)) {
      this.#commentEnds ??= Array.from(this.text.matchAll(/-->/g), ({ index: start }) => start)
      const end = this.#commentEnds[firstIndex(this.#commentEnds, (start) => start >= index + 4)]
      return end === undefined ? null : end + 3
    }
    OPENING.lastIndex = index
    const [tag = '', name = ''] = OPENING.exec(this.text) ?? []
    if (!tag) return null
    const end = index + tag.length
    return this.#closingTag(name.toLowerCase(), end) ?? end
  }

  /** The end of the first one of a name from a place on. */
  #closingTag(name: string, from: number): number | undefined {
    const known = this.#closing.get(name) ?? []
    const tag = known[firstIndex(known, ({ start }) => start >= from)]
    if (tag) return tag.end
    CLOSING.lastIndex = this.#listed
    while (this.#listed < this.text.length) {
      const match = CLOSING.exec(this.text)
      this.#listed = match ? CLOSING.lastIndex : this.text.length
      if (!match) break
      const { 0: found, 1: its = '', index: start } = match
      const key = its.toLowerCase()
      const same = this.#closing.get(key)
      const end = start + found.length
      if (same) same.push({ start, end })
      else this.#closing.set(key, [{ start, end }])
      if (key === name && start >= from) return end
    }
    return undefined
  }
}
