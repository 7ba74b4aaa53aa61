/*
 * Builds the two inline extensions from one factory: `start` proposes a place, the tokenizer
 * matches the shared rule there, and the renderer writes the token's escaped text into its
 * element.
 */
import type { MarkedExtension, TokenizerAndRendererExtension } from 'marked'
import { inlineExtensionRules } from '../../inlineRenderer/rules'
import { escapeHTML } from '../../utils/text'
import { inlineStart } from './inlineStart'

function script(
  name: 'superscript' | 'subscript',
  element: 'sup' | 'sub',
  opening: RegExp,
): TokenizerAndRendererExtension {
  const rule = inlineExtensionRules[name]
  return {
    name,
    level: 'inline',
    start: inlineStart(opening, (rest) => rule.test(rest)),
    tokenizer(src) {
      const { marker, content = '' } = rule.exec(src)?.groups ?? {}
      // `raw` keeps the untrimmed content because marked moves on by its length. Without a match
      // `marker` is undefined, and returning nothing leaves the source to other tokenizers.
      if (marker) return { type: name, raw: marker + content + marker, text: content.trim(), marker }
    },
    renderer: ({ text }) => `<${element}>${escapeHTML(text)}</${element}>`,
  }
}

/** Superscript between carets, which begins inside of a word, and subscript between tildes. */
export function superSubScriptExtension(): MarkedExtension {
  return {
    extensions: [script('superscript', 'sup', /(?<!\s)\^(?!\^)/g), script('subscript', 'sub', /(?<!\S)~(?!~)/g)],
  }
}
