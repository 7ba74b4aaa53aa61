import { escapeHTML } from '../../utils/text'
import type { IFrontMatterToken } from './tokens'

/** "..." ends YAML too. Braces may close behind the last value. */
const STYLES = [
  { style: '-', open: '---', close: /^(?:---|\.\.\.)(?:\n|(?![\s\S]))/gm, lang: 'yaml' },
  { style: '+', open: '+++', close: /^\+\+\+(?:\n|(?![\s\S]))/gm, lang: 'toml' },
  { style: ';', open: ';;;', close: /^;;;(?:\n|(?![\s\S]))/gm, lang: 'json' },
  { style: '{', open: '{', close: /\}\n(?=\n|(?![\s\S]))/g, lang: 'json' },
] as const

/** Names with their values, what belongs to these, and remarks. */
const DATA = /^(?:(?:[ \t#\]}].*|- .*|-|(?:"[^"\n]*"|'[^'\n]*'|[\p{L}_][^:\n]*):(?: .*)?)?\n)+$/u

/**
 * Front matter stands at the very start and ends at the first closing delimiter. An empty line follows, or a newline
 * and the end: "---" may just as well be a thematic break, and the next one is chapters away. Text may follow at once
 * where all before it is data.
 */
export function getFrontMatterInfo(text: string): { token: IFrontMatterToken | null; src: string } {
  const kind = STYLES.find(({ open }) => text.startsWith(`${open}\n`))
  if (!kind) return { token: null, src: text }
  const bodyStart = kind.open.length + 1
  // The body has at least one character.
  kind.close.lastIndex = bodyStart + 1
  const close = kind.close.exec(text)
  if (!close) return { token: null, src: text }
  let end = kind.close.lastIndex
  const isFollowed = end < text.length && text[end] !== '\n'
  if (isFollowed && kind.style === '-' && !DATA.test(text.slice(bodyStart, close.index)))
    return { token: null, src: text }
  while (text[end] === '\n') end++
  const token: IFrontMatterToken = {
    type: 'frontmatter',
    raw: text.slice(0, end),
    text: text.slice(bodyStart, close.index),
    style: kind.style,
    lang: kind.lang,
  }
  return { token, src: text.slice(end) }
}

export function frontMatterRender({ style, lang, text }: IFrontMatterToken): string {
  return `<pre class="front-matter" data-style="${style}" data-lang="${lang}">\n${escapeHTML(text)}</pre>\n`
}
