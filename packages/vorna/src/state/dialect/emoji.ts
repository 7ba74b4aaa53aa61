/*
 * Reads ":name:" as a token whatever the name is, and decides only on rendering whether a
 * character replaces it.
 */
import type { MarkedExtension } from 'marked'
import { validEmoji } from '../../inlineRenderer/validEmoji'
import { inlineStart } from './inlineStart'

const SHORTCODE = /^:([a-z0-9_+-]+):/

/** Emoji shortcodes, as their characters where the name is known. */
export function emojiExtension({ isRenderEmoji = true } = {}): MarkedExtension {
  return {
    extensions: [
      {
        name: 'emoji',
        level: 'inline',
        start: inlineStart(/(?<!\S):(?!:)/g, (rest) => SHORTCODE.test(rest)),
        tokenizer(src) {
          const match = SHORTCODE.exec(src)
          return match ? { type: 'emoji', raw: match[0], text: match[1], marker: ':' } : undefined
        },
        renderer({ text, raw }) {
          // An unknown name, or emoji switched off, gives the shortcode back as it was typed,
          // colons included.
          return (isRenderEmoji && validEmoji(text)?.emoji) || raw
        },
      },
    ],
  }
}
