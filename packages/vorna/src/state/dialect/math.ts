import type { MarkedExtension } from 'marked'
import { escapeHTML } from '../../utils/text'
import { inlineStart } from './inlineStart'
import { paragraphStart } from './paragraphStart'

export interface IMathOptions {
  /** Draws TeX. Without it the TeX stays text, so that a paste can take it back. */
  typeset?: (tex: string, options: { displayMode: boolean; throwOnError: boolean }) => string
  throwOnError?: boolean
}

/** With a limit, for texts that are full of prices. */
const INLINE = /^(\${1,2})(?!\$)((?:\\.|[^\\\n]){0,1000}?(?:\\.|[^\\\n$]))\1(?=[\s?!.,:]|$)/
const BLOCK_START = /^\${1,2}\n/

/** A formula between two lines of "$$" (or "$"). The closing line is the first of its kind. */
function blockMath(src: string): { raw: string; content: string; isDisplay: boolean } | undefined {
  const opening = BLOCK_START.exec(src)?.[0]
  if (!opening) return
  const fence = `\n${opening.trimEnd()}`
  let close = src.indexOf(fence, opening.length)
  while (close >= 0) {
    let end = close + fence.length
    while (src[end] === ' ' || src[end] === '\t') end++
    if (end === src.length || src[end] === '\n') {
      return { raw: src.slice(0, end + 1), content: src.slice(opening.length, close), isDisplay: opening.length === 3 }
    }
    close = src.indexOf(fence, close + 1)
  }
}

/** TeX between dollar signs, in the text and between two lines of its own. */
export function mathExtension({ typeset, throwOnError = false }: IMathOptions = {}): MarkedExtension {
  return {
    extensions: [
      {
        name: 'inlineMath',
        level: 'inline',
        start: inlineStart(/(?<!\S)\${1,2}(?!\$)/g, (rest) => INLINE.test(rest)),
        tokenizer(src) {
          const match = INLINE.exec(src)
          if (match)
            return { type: 'inlineMath', raw: match[0], text: match[2]?.trim(), displayMode: match[1] === '$$' }
        },
        renderer({ text, displayMode }) {
          return typeset ? typeset(text, { displayMode, throwOnError }) : `$${escapeHTML(text)}$`
        },
      },
      {
        name: 'multiplemath',
        level: 'block',
        start: paragraphStart((rest) => rest.startsWith('$') && blockMath(rest) !== undefined),
        tokenizer(src) {
          const math = src.startsWith('$') ? blockMath(src) : undefined
          if (!math) return
          const { raw, content, isDisplay } = math
          return { type: 'multiplemath', raw, text: content.trim(), mathStyle: '', displayMode: isDisplay }
        },
        renderer({ text, displayMode, mathStyle }) {
          if (typeset) return `${typeset(text, { displayMode, throwOnError })}\n`
          return `<pre class="multiple-math" data-math-style="${mathStyle}">${escapeHTML(text)}</pre>\n`
        },
      },
    ],
  }
}
