import { firstIndex } from '../utils/firstIndex'

const OPENING = /<([a-z][a-z\d-]*)[^\n<>]*>/iy
const CLOSING = /<\/([a-z][a-z\d-]*) *>/gi

interface IClosingTag {
  start: number
  end: number
}

/**
 * Where the tags of a text end. One without a closing tag is common ("<br>"), and each would search the whole rest for
 * it: so these are listed once.
 */
export class HtmlTags {
  #closing: ReadonlyMap<string, readonly IClosingTag[]> | null = null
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
    this.#closing ??= closingTags(this.text)
    const tags = this.#closing.get(name.toLowerCase()) ?? []
    const end = index + tag.length
    return tags[firstIndex(tags, ({ start }) => start >= end)]?.end ?? end
  }
}

function closingTags(text: string): Map<string, IClosingTag[]> {
  const tags = new Map<string, IClosingTag[]>()
  for (const { 0: tag, 1: name = '', index: start } of text.matchAll(CLOSING)) {
    const same = tags.get(name.toLowerCase()) ?? []
    tags.set(name.toLowerCase(), same)
    same.push({ start, end: start + tag.length })
  }
  return tags
}
