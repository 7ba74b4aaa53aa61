import { Brackets } from './brackets'
import { CodeSpans } from './codeSpans'
import { HtmlTags } from './htmlTags'
import { gfmRules, type InlineRule } from './rules'

/** What must stand somewhere behind the first character of a construct. */
const ENDINGS: Partial<Record<InlineRule, string | RegExp>> = {
  reference_image: ']',
  hard_line_break: '\n',
  emoji: ':',
  del: /(?<=\S)~(?=~)/g,
  inline_math: '$',
  critic_addition: '++}',
  critic_deletion: '--}',
  critic_substitution: '~~}',
  critic_comment: '<<}',
  critic_highlight: '==}',
}

/**
 * What is known of one text while it is read. Each of many openings would search the whole rest for its end: so that is
 * looked up, and no pattern is tried where it cannot match.
 */
export class Landmarks {
  readonly #lastIndexes = new Map<string | RegExp, number>()
  #brackets: Brackets | null = null
  readonly tags: HtmlTags
  readonly codeSpans: CodeSpans

  constructor(private readonly text: string) {
    this.tags = new HtmlTags(text)
    this.codeSpans = new CodeSpans(text)
  }

  get brackets(): Brackets {
    this.#brackets ??= new Brackets(this.text)
    return this.#brackets
  }

  /** Whether a rule can match where its opening character stands, as far as a glance tells. */
  mayMatch(rule: InlineRule, index: number): boolean {
    const ending = ENDINGS[rule]
    if (ending !== undefined && this.#lastIndexOf(ending) <= index) return false
    switch (rule) {
      case 'auto_link_extension':
        return (
          this.#lastIndexOf('@') > index || this.text.startsWith('www.', index) || this.text.startsWith('http', index)
        )
      case 'link':
        return this.brackets.links.has(index)
      case 'reference_link':
        return this.brackets.references.has(index)
      case 'image':
        return this.brackets.images.has(index)
      default:
        return true
    }
  }

  /** Whether no code, tag or address in "<" and ">" begins in a part of the text and ends behind it. */
  isClosed(start: number, end: number, openings = '`<'): boolean {
    for (let index = start; index < end; index++) {
      const char = this.text.charAt(index)
      if (char === '\\') index++
      else if (openings.includes(char)) {
        const next = index + (char === '`' ? this.#codeLength(index) : this.#tagLength(index))
        if (next > end) return false
        index = Math.max(next - 1, index)
      }
    }
    return true
  }

  #codeLength(index: number): number {
    return this.codeSpans.at(index)?.length ?? 0
  }

  #tagLength(index: number): number {
    const address = gfmRules.auto_link.exec(this.text.slice(index, index + 2000))
    return address?.[0].length ?? (this.tags.end(index) ?? index) - index
  }

  #lastIndexOf(ending: string | RegExp): number {
    const last = this.#lastIndexes.get(ending) ?? lastIndexOf(this.text, ending)
    this.#lastIndexes.set(ending, last)
    return last
  }
}

function lastIndexOf(text: string, ending: string | RegExp): number {
  if (typeof ending === 'string') return text.lastIndexOf(ending)
  let last = -1
  for (const { index } of text.matchAll(ending)) last = index
  return last
}
