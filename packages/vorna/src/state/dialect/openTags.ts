import type { MarkedExtension } from 'marked'

/** What follows the start of such an element is its text, or is hidden, until its end comes. */
const SWALLOWING =
  /<(\/?)(iframe|noembed|noframes|noscript|plaintext|script|style|template|textarea|title|xmp)(?=[\s/>])/gi

/**
 * A text that speaks of `<script>` would end there: all that comes after it would belong to the element. Within words
 * these tags are text, as in the editor; in a block of HTML only those are whose end is missing.
 */
export function openTagsExtension(): MarkedExtension {
  return {
    renderer: {
      html: ({ text, block }) => {
        const lower = text.toLowerCase()
        const lastEnds = new Map<string, number>()
        return text.replace(SWALLOWING, (tag, end: string, name: string, at: number) => {
          const closing = `</${name.toLowerCase()}`
          if (!lastEnds.has(closing)) lastEnds.set(closing, lower.lastIndexOf(closing))
          const isWhole = end || (closing !== '</plaintext' && (lastEnds.get(closing) ?? -1) > at)
          return block && isWhole ? tag : `&lt;${tag.slice(1)}`
        })
      },
    },
  }
}
