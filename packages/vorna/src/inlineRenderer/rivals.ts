import { type endRules, type InlineRule, type InlineRules, inlineRules } from './rules'

interface ISigns {
  /** The characters with which the construct begins; absent: many. */
  opens?: string
  /** A text that must stand somewhere behind its first character. */
  closes?: string
}

/** Both signs only save work: a pattern is not tried where it cannot match. */
const SIGNS: Record<Exclude<InlineRule, keyof typeof endRules>, ISigns> = {
  strong: { opens: '*_' },
  em: { opens: '*_' },
  inline_code: { opens: '`', closes: '`' },
  image: { opens: '!', closes: '](' },
  link: { opens: '[', closes: '](' },
  reference_link: { opens: '[', closes: ']' },
  reference_image: { opens: '!', closes: ']' },
  html_tag: { opens: '<', closes: '>' },
  html_escape: { opens: '&', closes: ';' },
  soft_line_break: { opens: '\n' },
  hard_line_break: { opens: ' ', closes: '\n' },
  backlash: { opens: '\\' },
  emoji: { opens: ':', closes: ':' },
  del: { opens: '~', closes: '~~' },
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
  private readonly reaches = new Map<RuleSet, Array<readonly number[] | undefined>>()
  private readonly lastIndexes = new Map<string, number>()

  constructor(private readonly text: string) {}

  /** Whether a rule can match where its opening character stands, as far as a glance tells. */
  mayMatch(rule: RuleName, index: number): boolean {
    const { closes } = SIGNS[rule]
    if (closes !== undefined && this.lastIndexOf(closes) <= index) return false
    return rule !== 'auto_link_extension' || this.mayBeAddress(index)
  }

  /**
   * Whether the candidate of `length` characters at `from` holds its ground: no construct of `rules` begins
   * inside it and ends behind it. Only the patterns count, not the other conditions of those constructs.
   */
  lowerPriority(from: number, length: number, rules: RuleSet): boolean {
    const end = from + length
    /** The last characters of constructs inside: a closing delimiter opens nothing. */
    const closers = new Set<number>()
    for (let index = from; index < end; index++) {
      const reaches = this.reachesAt(index, rules)
      if (reaches === NONE || closers.has(index) || this.isEscaped(index, from)) continue
      for (const reach of reaches) {
        if (index + reach > end) return false
        closers.add(index + reach - 1)
      }
    }
    return true
  }

  private reachesAt(index: number, rules: RuleSet): readonly number[] {
    const known = this.reaches.get(rules) ?? []
    this.reaches.set(rules, known)
    const reaches = known[index] ?? this.measure(index, rules)
    known[index] = reaches
    return reaches
  }

  private measure(index: number, rules: RuleSet): readonly number[] {
    let reaches = NONE
    let rest: string | undefined
    for (const name of rulesFor(this.text.charAt(index), rules)) {
      if (!this.mayMatch(name, index)) continue
      rest ??= this.text.slice(index)
      const match = inlineRules[name].exec(rest)
      if (match) reaches = [...reaches, match[0].length]
    }
    return reaches
  }

  private isEscaped(index: number, from: number): boolean {
    let start = index
    while (start > from && this.text.charAt(start - 1) === '\\') start--
    return (index - start) % 2 === 1
  }

  private lastIndexOf(closer: string): number {
    const last = this.lastIndexes.get(closer) ?? this.text.lastIndexOf(closer)
    this.lastIndexes.set(closer, last)
    return last
  }

  private mayBeAddress(index: number): boolean {
    return this.lastIndexOf('@') > index || this.text.startsWith('www.', index) || this.text.startsWith('http', index)
  }
}
