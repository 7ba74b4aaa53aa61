import { Brackets } from './brackets'
import { CodeSpans } from './codeSpans'
import { HtmlTags } from './htmlTags'
import type { InlineRule } from './rules'

/** What must stand somewhere behind the first character of a construct. */
const ENDINGS: Partial<Record<InlineRule, string | RegExp>> = {
  del: /(?<=\S)~(?=~)/g,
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
    this.codeSpans = new CodeSpans(text)
    this.tags = new HtmlTags(text, this.codeSpans)
  }

  get brackets(): Brackets {
    this.#brackets ??= new Brackets(this.text, this.codeSpans)
    return this.#brackets
  }

  /** Whether a rule can match where its opening character stands, as far as a glance tells. */
  mayMatch(rule: InlineRule, index: number): boolean {
    const ending = ENDINGS[rule]
    if (ending !== undefined && this.#lastIndexOf(ending) <= index) return false
    if (rule !== 'auto_link_extension') return true
    return this.#lastIndexOf('@') > index || this.text.startsWith('www.', index) || this.text.startsWith('http', index)
  }

  /** Whether no code begins in a part of the text and ends behind it. */
  isClosed(start: number, end: number): boolean {
    for (let index = start; index < end; index++) {
      const char = this.text.charAt(index)
      if (char === '\\') index++
      else if (char === '`') index += (this.codeSpans.at(index)?.length ?? 1) - 1
      if (index >= end) return false
    }
    return true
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
