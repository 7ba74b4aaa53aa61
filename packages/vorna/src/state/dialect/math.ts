import type { MarkedExtension } from 'marked'
import { inlineExtensionRules } from '../../inlineRenderer/rules'
import { escapeHTML, isEscaped } from '../../utils/text'
import { trim, trimEnd } from '../trim'
import { inlineStart } from './inlineStart'
import { paragraphStart } from './paragraphStart'

interface IMathOptions {
  /** Draws TeX. Without it the TeX stays text, so that a paste can take it back. */
  typeset?: (tex: string, options: { displayMode: boolean; throwOnError: boolean }) => string
  throwOnError?: boolean
}

/** With a limit, for texts that are full of prices. */
const DISPLAYED = /^\$\$(?!\$)(?<content>(?:\\.|[^\\\n]){0,1000}?(?:\\.|[^\\\n$]))\$\$(?=[\s?!.,:]|$)/
/** What the editor draws as a formula is one everywhere: in brackets too, and no price. */
const readInline = (src: string): RegExpExecArray | null =>
  DISPLAYED.exec(src) ?? inlineExtensionRules.inline_math.exec(src)
/** What stands behind the dollars is nothing, or the formula already. */
const OPENING = /^(\${1,2})(?!\$)([ \t]*\n)?/
/** Behind the dollars that close it a formula may have a label, as in `$$ {#eq-energy}`. */
const LABEL = /[ \t]*(?:\{[^{}\n]*\}[ \t]*)?(?=\n|$)/y
const BLANK_LINE = /(?:^|\n)[ \t]*\n/
/** No formula holds one, so what goes on that far was never closed. */
const HEADING = /(?:^|\n)[ \t]*\n {0,3}#{1,6}[ \t]/

interface IBlockFormula {
  raw: string
  text: string
  /** How it begins and ends, unless that is by dollars on lines of their own. */
  opening?: string
  closing?: string
}

/** A formula from a line that begins with dollars up to one that ends with them. Null when the next dollars do not. */
export function readBlockFormula(src: string): IBlockFormula | null {
  const [start = '', fence = '', lineEnd = ''] = OPENING.exec(src) ?? []
  if (!fence || (!lineEnd && fence === '$')) return null
  const close = closingDollars(src, start.length, fence)
  if (close < 0) return null
  LABEL.lastIndex = close + fence.length
  const label = LABEL.exec(src)?.[0]
  const content = src.slice(start.length, close)
  const text = trim(content)
  // In one line it is a formula of the text.
  if (label === undefined || (!(lineEnd && text) && !content.includes('\n'))) return null
  // Dollars on a line of their own begin it.
  if (/^\n[ \t]+$/.test(content.slice(content.lastIndexOf('\n')))) return null
  const hasOwnLines = lineEnd !== '' && content.endsWith('\n')
  if ((hasOwnLines && fence === '$$' ? HEADING : BLANK_LINE).test(content)) return null

  const raw = src.slice(0, close + fence.length + label.length + 1)
  const [lead = ''] = /^[ \t]*/.exec(content) ?? []
  const tail = content.slice(trimEnd(content).length)
  const opening = fence + (lineEnd ? '\n' : lead)
  const closing = (tail.includes('\n') || !text ? '\n' : tail) + fence + label.trimEnd()
  const formula: IBlockFormula = { raw, text }
  if (opening !== '$$\n') formula.opening = opening
  if (closing !== '\n$$') formula.closing = closing
  return formula
}

function closingDollars(src: string, from: number, fence: string): number {
  if (fence === '$') {
    const line = /(?<=^|\n)[ \t]*\$[ \t]*(?:\n|$)/g
    line.lastIndex = from
    const match = line.exec(src)
    return match ? src.indexOf('$', match.index) : -1
  }
  let close = src.indexOf('$$', from)
  while (close >= 0 && isEscaped(src, close)) close = src.indexOf('$$', close + 1)
  return close
}

/** TeX between dollar signs, in the text and between two lines of its own. */
export function mathExtension({ typeset, throwOnError = false }: IMathOptions = {}): MarkedExtension {
  return {
    extensions: [
      {
        name: 'inlineMath',
        level: 'inline',
        start: inlineStart(/(?<![\\$])\${1,2}(?!\$)/g, (rest) => readInline(rest) !== null),
        tokenizer(src) {
          const { 0: raw, groups } = readInline(src) ?? {}
          if (!raw) return undefined
          const text = `${groups?.content}${groups?.backlash ?? ''}`.trim()
          return { type: 'inlineMath', raw, text, displayMode: raw.startsWith('$$') }
        },
        renderer({ text, displayMode }) {
          return typeset
            ? typeset(text, { displayMode, throwOnError })
            : `<span class="inline-math">$${escapeHTML(text)}$</span>`
        },
      },
      {
        name: 'multiplemath',
        level: 'block',
        start: paragraphStart((rest) => readBlockFormula(rest) !== null),
        tokenizer(src) {
          const formula = readBlockFormula(src)
          if (formula) return { type: 'multiplemath', mathStyle: '', displayMode: true, ...formula }
        },
        renderer({ text, displayMode, mathStyle }) {
          if (typeset) return `${typeset(text, { displayMode, throwOnError })}\n`
          return `<pre class="multiple-math" data-math-style="${mathStyle}">${escapeHTML(text)}</pre>\n`
        },
      },
    ],
  }
}
