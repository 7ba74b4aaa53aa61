import type { Token } from 'marked'
import htmlTags from '../../data/html-tags.json'
import { disallowedHtmlTag } from '../../inlineRenderer/rules'

const COMMENT = /<!--.*?(?:-->|$)/gs
const TAG = /<(\/?)([a-z][a-z\d-]*)/gi
/** What follows the start of such an element is its text, or is not shown, until its end comes. */
const SWALLOWING = /<(iframe|noembed|noframes|noscript|plaintext|script|style|template|textarea|title|xmp)(?=[\s/>])/gi

const VOID: ReadonlySet<string> = new Set(htmlTags.voidHtmlTags)
const KNOWN: ReadonlySet<string> = new Set(htmlTags.htmlTags)
/** The parser itself ends them. */
const NEEDS_NO_END = /^(?:p|li|dt|dd|rt|rp|option|optgroup|t[dhr]|thead|tbody|tfoot|colgroup)$/
/** `<a name="place">` only marks a place. */
const MARKS_PLACE = /^<a\s(?!.*\bhref\b).*\b(?:id|name)\s*=/is
/** What they hold is shown only where nothing can be played. Many write `<video src="a.mp4" />`, which does not end it. */
const PLAYED = /^(?:audio|video)$/
/** `<span id="place"/>` within a sentence, where HTML would have the element go on. */
const EMPTY_PLACE = /\s(?:id|name)\s*=.*\/>$/is

/**
 * A text that speaks of `<b>` or `<script>` shows the tag in the editor. In a page it would begin an element, to which
 * all that follows would belong: bold, or not there at all. Reads the tokens in their order and makes such tags text.
 */
export class OpenTags {
  /** Elements that have begun, by name; null for most in blocks of HTML, which are what they say. */
  readonly #begun = new Map<string, (Token | null)[]>()
  readonly #blocks: Token[] = []
  /** How many blocks of HTML had begun where the last end of an element stands, by name. */
  readonly #ends = new Map<string, number>()

  read(token: Token): void {
    if (token.type !== 'html') return
    if (token.block) this.#blocks.push(token)
    else if (disallowedHtmlTag.test(/^<\/?[\w-]*/.exec(token.text)?.[0] ?? '')) token.type = 'text'
    if (token.type !== 'html') return
    for (const [, end, written = ''] of token.text.replace(COMMENT, '').matchAll(TAG)) {
      const name = written.toLowerCase()
      const begun = this.#begun.get(name) ?? []
      this.#begun.set(name, begun)
      if (end) {
        begun.pop()
        this.#ends.set(name, this.#blocks.length)
      } else if (token.block) begun.push(PLAYED.test(name) ? token : null)
      else if (isOpen(name, token.text)) begun.push(token)
      // Quoted values of an attribute are no tags.
      if (!token.block) break
    }
  }

  /** Nobody has ended these. */
  finish(): void {
    for (const [index, token] of this.#blocks.entries())
      if (token.type === 'html')
        token.text = showSwallowing(token.text, (name) => (this.#ends.get(name) ?? 0) > index + 1)
    for (const [name, begun] of this.#begun)
      for (const token of begun) {
        if (token?.type !== 'html') continue
        const isWhole = PLAYED.test(name) ? token.block || token.text.endsWith('/>') : EMPTY_PLACE.test(token.text)
        if (isWhole) token.text += `</${name}>`
        else token.type = 'text'
      }
  }
}

function isOpen(name: string, tag: string): boolean {
  const isWhole = tag.endsWith('/>') && !KNOWN.has(name)
  return !isWhole && !VOID.has(name) && !NEEDS_NO_END.test(name) && !MARKS_PLACE.test(tag)
}

/** What ends in a later block ends with its own, as in the editor, which draws each block by itself. */
function showSwallowing(html: string, endsLater: (name: string) => boolean): string {
  const lower = html.toLowerCase()
  const lastEnds = new Map<string, number>()
  let ends = ''
  const shown = html.replace(SWALLOWING, (tag, written: string, at: number) => {
    const name = written.toLowerCase()
    if (!lastEnds.has(name)) lastEnds.set(name, name === 'plaintext' ? -1 : lower.lastIndexOf(`</${name}`))
    if ((lastEnds.get(name) ?? -1) > at) return tag
    if (name === 'plaintext' || !endsLater(name)) return `&lt;${written}`
    ends = `</${name}>${ends}`
    return tag
  })
  return shown + ends
}
