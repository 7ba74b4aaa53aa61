import { escapeHTML } from '../../utils/text'
import type { IFrontMatterToken } from './tokens'

const STYLES = [
  { style: '-', open: '---', close: '---', lang: 'yaml' },
  { style: '+', open: '+++', close: '+++', lang: 'toml' },
  { style: ';', open: ';;;', close: ';;;', lang: 'json' },
  { style: '{', open: '{', close: '}', lang: 'json' },
] as const

/**
 * Front matter stands at the very start and ends at the first closing delimiter that is followed by an
 * empty line, or by a newline and the end: "---" may just as well be a thematic break.
 */
export function getFrontMatterInfo(text: string): { token: IFrontMatterToken | null; src: string } {
  const kind = STYLES.find(({ open }) => text.startsWith(`${open}\n`))
  if (!kind) return { token: null, src: text }
  const bodyStart = kind.open.length + 1
  // The body has at least one character.
  let close = text.indexOf(`${kind.close}\n`, bodyStart + 1)
  while (close >= 0) {
    const after = close + kind.close.length
    let end = after
    while (text[end] === '\n') end++
    if (end - after > 1 || end === text.length) {
      const token: IFrontMatterToken = {
        type: 'frontmatter',
        raw: text.slice(0, end),
        text: text.slice(bodyStart, close),
        style: kind.style,
        lang: kind.lang,
      }
      return { token, src: text.slice(end) }
    }
    close = text.indexOf(`${kind.close}\n`, close + 1)
  }
  return { token: null, src: text }
}

export function frontMatterRender({ style, lang, text }: IFrontMatterToken): string {
  return `<pre class="front-matter" data-style="${style}" data-lang="${lang}">\n${escapeHTML(text)}</pre>\n`
}
