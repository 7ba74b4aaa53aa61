import type { IRange } from '../types'
import { isEscaped } from '../utils/text'
import { Brackets } from './brackets'
import { CodeSpans } from './codeSpans'
import { HtmlTags } from './htmlTags'
import { type endRules, type InlineRule, type InlineRules, inlineRules } from './rules'

interface ISigns {
  /** The characters with which the construct begins; absent: many. */
  opens?: string
  /** What must stand somewhere behind its first character. */
  closes?: string | RegExp
}

/** Both signs only save work: a pattern is not tried where it cannot match. */
const SIGNS: Record<Exclude<InlineRule, keyof typeof endRules>, ISigns> = {
  strong: { opens: '*_' },
  em: { opens: '*_' },
  inline_code: { opens: '`', closes: '`' },
  image: { opens: '!' },
  link: { opens: '[' },
  reference_link: { opens: '[' },
  reference_image: { opens: '!', closes: ']' },
  html_tag: { opens: '<' },
  html_escape: { opens: '&', closes: ';' },
  soft_line_break: { opens: '\n' },
  hard_line_break: { opens: ' ', closes: '\n' },
  backlash: { opens: '\\' },
  emoji: { opens: ':', closes: ':' },
  del: { opens: '~', closes: /(?<=\S)~(?=~)/g },
  auto_link: { opens: '<', closes: '>' },
  auto_link_extension: {},
  inline_math: { opens: '$', closes: '$' },
  superscript: { opens: '^', closes: '^' },
  subscript: { opens: '~', closes: '~' },
  footnote_identifier: { opens: '[', closes: ']' },
  critic_addition: { opens: '{', closes: '++}' },
  critic_deletion: { opens: '{', closes: '--}' },
  critic_substitution: { opens: '{', closes: '~~}' },
  critic_comment: { opens: '{', closes: '<<}' },
  critic_highlight: { opens: '{', closes: '==}' },
}

/** Where one that others give way to may begin. Blanks begin one in texts of several lines only, letters an address. */
const BEGINNING = /(?=[`![<&:~${\n]|www\.|http)/g
const BEGINNING_OR_BLANK = /(?=[`![<&:~${\n ]|www\.|http)/g

type RuleSet = Partial<InlineRules>
type RuleName = keyof typeof SIGNS
const NONE: readonly number[] = []

const rulesByOpener = new WeakMap<RuleSet, Map<string, readonly RuleName[]>>()
function rulesFor(character: string, rules: RuleSet): readonly RuleName[] {
  const table = rulesByOpener.get(rules) ?? new Map<string, readonly RuleName[]>()
  rulesByOpener.set(rules, table)
  const known = table.get(character)
  if (known) return known
  const names = (Object.keys(SIGNS) as RuleName[]).filter(
    (name) => name in rules && (SIGNS[name].opens ?? character).includes(character),
  )
  table.set(character, names)
  return names
}

/**
 * Constructs that compete for the same characters of one text. Every emphasis and link candidate asks about
 * every position it covers, so each position is looked at once and its answer kept: without that, a long
 * paragraph full of markers takes quadratic time.
 */
export class Rivals {
  private readonly reaches = new Map<RuleSet, Map<number, readonly number[]>>()
  /** Where nothing begins: most places. */
  private readonly silent = new Map<RuleSet, Uint8Array>()
  /** What the last candidate gave way to. Those behind it often want to end at the same place. */
  private readonly winners = new Map<RuleSet, { from: number; index: number; end: number }>()
  private readonly lastIndexes = new Map<string | RegExp, number>()
  /** Nothing begins between them. */
  #silence: IRange = { start: 0, end: 0 }
  #brackets: Brackets | null = null
  readonly tags: HtmlTags
  readonly #codeSpans: CodeSpans

  constructor(private readonly text: string) {
    this.tags = new HtmlTags(text)
    this.#codeSpans = new CodeSpans(text)
  }

  /** Whether a rule can match where its opening character stands, as far as a glance tells. */
  mayMatch(rule: RuleName, index: number): boolean {
    const { closes } = SIGNS[rule]
    if (closes !== undefined && this.lastIndexOf(closes) <= index) return false
    switch (rule) {
      case 'auto_link_extension':
        return this.mayBeAddress(index)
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

  get brackets(): Brackets {
    this.#brackets ??= new Brackets(this.text)
    return this.#brackets
  }

  /**
   * Whether the candidate of `length` characters at `from` holds its ground: no construct of `rules` begins
   * inside it and ends behind it. Only the patterns count, not the other conditions of those constructs.
   */
  lowerPriority(from: number, length: number, rules: RuleSet): boolean {
    const end = from + length
    const known = this.winners.get(rules)
    if (known && from >= known.from && from <= known.index && end > known.index && end < known.end) return false
    /** The last characters of constructs inside: a closing delimiter opens nothing. */
    let closers: Set<number> | null = null
    /** Those of constructs that are none for this candidate, but may be some for a later one. */
    let others: Set<number> | null = null
    for (let index = this.nextBeginning(from); index < end; index = this.nextBeginning(index + 1)) {
      const reaches = this.reachesAt(index, rules)
      if (reaches === NONE) continue
      const isNone = closers?.has(index) || isEscaped(this.text, index, from)
      for (const reach of reaches) {
        if (isNone) {
          others ??= new Set()
          others.add(index + reach - 1)
        } else if (index + reach > end) {
          if (!others?.has(index)) this.winners.set(rules, { from, index, end: index + reach })
          return false
        } else {
          closers ??= new Set()
          closers.add(index + reach - 1)
        }
      }
    }
    return true
  }

  private nextBeginning(index: number): number {
    const { start, end } = this.#silence
    if (start <= index && index < end) return end
    if (this.lastIndexOf('@') > index) return index
    const beginning = this.lastIndexOf('\n') > index ? BEGINNING_OR_BLANK : BEGINNING
    beginning.lastIndex = index
    const next = beginning.test(this.text) ? beginning.lastIndex : this.text.length
    this.#silence = { start: index, end: next }
    return next
  }

  private reachesAt(index: number, rules: RuleSet): readonly number[] {
    let silent = this.silent.get(rules)
    if (!silent) {
      silent = new Uint8Array(this.text.length)
      this.silent.set(rules, silent)
      this.reaches.set(rules, new Map())
    }
    if (silent[index]) return NONE
    const known = this.reaches.get(rules)
    const reaches = known?.get(index) ?? this.measure(index, rules)
    if (reaches === NONE) silent[index] = 1
    else known?.set(index, reaches)
    return reaches
  }

  private measure(index: number, rules: RuleSet): readonly number[] {
    let reaches = NONE
    let rest: string | undefined
    for (const name of rulesFor(this.text.charAt(index), rules)) {
      if (!this.mayMatch(name, index)) continue
      rest ??= this.text.slice(index)
      const length = this.knownLength(name, index) ?? inlineRules[name].exec(rest)?.[0].length
      if (length) reaches = [...reaches, length]
    }
    return reaches
  }

  /** What the rule would find, where that is listed already or told with less work. */
  private knownLength(rule: RuleName, index: number): number | null {
    if (rule === 'inline_code') return this.#codeSpans.length(index)
    if (rule === 'html_tag') return (this.tags.end(index) ?? index) - index
    if (rule === 'reference_link') return (this.brackets.references.get(index)?.end ?? index) - index
    return null
  }

  private lastIndexOf(closer: string | RegExp): number {
    const last = this.lastIndexes.get(closer) ?? lastIndexOf(this.text, closer)
    this.lastIndexes.set(closer, last)
    return last
  }

  private mayBeAddress(index: number): boolean {
    return this.lastIndexOf('@') > index || this.text.startsWith('www.', index) || this.text.startsWith('http', index)
  }
}

function lastIndexOf(text: string, closer: string | RegExp): number {
  if (typeof closer === 'string') return text.lastIndexOf(closer)
  let last = -1
  for (const { index } of text.matchAll(closer)) last = index
  return last
}
