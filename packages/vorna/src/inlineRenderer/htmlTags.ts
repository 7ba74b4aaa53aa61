import { VOID_HTML_TAGS } from '../config'
import type { CodeSpans } from './codeSpans'

interface IHtmlTag {
  /** In small letters; empty for a comment. */
  name: string
  /** Where the tag itself ends. */
  openEnd: number
  /** Where the tag begins that closes it, and where it ends; both are `openEnd` when nothing does. */
  closeStart: number
  end: number
  isClosing: boolean
}

/** A value in quotes may hold any character. */
const TAG = /<(\/?)([a-z][a-z\d-]*)(?![a-z\d-])(?:=\s*(?:"[^"]*"|'[^']*')|=(?!\s*["'])|[^<>=])*>/iy
const COMMENT = { start: '<!--', end: '-->' }

/** The tags and comments of a text, each opening tag with the one that closes it. The text is read once for all of them. */
export class HtmlTags {
  #tags: Map<number, IHtmlTag> | null = null

  constructor(
    private readonly text: string,
    private readonly codeSpans: CodeSpans,
  ) {}

  at(index: number): IHtmlTag | undefined {
    this.#tags ??= this.#read()
    return this.#tags.get(index)
  }

  #read(): Map<number, IHtmlTag> {
    const { text } = this
    const tags = new Map<number, IHtmlTag>()
    /** The tags that wait to be closed, by name. */
    const open = new Map<string, IHtmlTag[]>()
    const lastComment = text.lastIndexOf(COMMENT.end)
    for (let index = text.search(/[<`\\]/); index >= 0 && index < text.length; index++) {
      const char = text.charAt(index)
      if (char === '\\') index++
      else if (char === '`') index += (this.codeSpans.at(index)?.length ?? 1) - 1
      else if (char === '<') {
        const tag = this.#readTag(index, lastComment, open)
        if (!tag) continue
        tags.set(index, tag)
        index = tag.openEnd - 1
      }
    }
    return tags
  }

  #readTag(index: number, lastComment: number, open: Map<string, IHtmlTag[]>): IHtmlTag | null {
    const { text } = this
    if (text.startsWith(COMMENT.start, index)) {
      if (lastComment < index + COMMENT.start.length) return null
      const end = text.indexOf(COMMENT.end, index + COMMENT.start.length) + COMMENT.end.length
      return { name: '', openEnd: end, closeStart: end, end, isClosing: false }
    }
    TAG.lastIndex = index
    const [tag, slash, written = ''] = TAG.exec(text) ?? []
    if (!tag) return null
    const end = index + tag.length
    const name = written.toLowerCase()
    const found = { name, openEnd: end, closeStart: end, end, isClosing: slash !== '' }
    const waiting = open.get(name)
    if (slash) Object.assign(waiting?.pop() ?? {}, { closeStart: index, end })
    else if (waiting) waiting.push(found)
    else if (!VOID_HTML_TAGS.includes(name)) open.set(name, [found])
    return found
  }
}
