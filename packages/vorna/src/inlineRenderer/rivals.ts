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

/** The characters with which one that others give way to may begin, but for blanks and addresses. */
const BEGINNINGS = new Set('`![<&:~${\n')
const ADDRESS = /www\.|http|@/
/** What one may end with that is no address. */
const ENDING = /[`)\]>;:~$}\n]/

type RuleSet = Partial<InlineRules>
type RuleName = keyof typeof SIGNS

/** What is known of the constructs of some rules in one text. */
interface IKnown {
  /** The lengths of those that begin at a place. */
  lengths: Map<number, readonly number[]>
  /** Where nothing begins: most places. */
  silent: Uint8Array
  /** What the last candidate gave way to. Those behind it often want to end at the same place. */
  winner: { from: number; index: number; end: number } | null
}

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
  private readonly known = new Map<RuleSet, IKnown>()
  private readonly lastIndexes = new Map<string | RegExp, number>()
  /** Nothing begins between these two. */
  #silenceStart = 0
  #silenceEnd = 0
  /** Behind the last place where one can end. */
  #lastEnd: number | null = null
  #brackets: Brackets | null = null
  readonly tags: HtmlTags
  readonly codeSpans: CodeSpans

  constructor(private readonly text: string) {
    this.tags = new HtmlTags(text)
    this.codeSpans = new CodeSpans(text)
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
    this.#lastEnd ??= this.findLastEnd()
    if (end >= this.#lastEnd) return true
    const known = this.knownOf(rules)
    const { winner } = known
    if (winner && from >= winner.from && from <= winner.index && end > winner.index && end < winner.end) return false
    /** The last characters of constructs inside: a closing delimiter opens nothing. */
    let closers: Set<number> | null = null
    /** Those of constructs that are none for this candidate, but may be some for a later one. */
    let others: Set<number> | null = null
    for (let index = this.nextBeginning(from); index < end; index = this.nextBeginning(index + 1)) {
      if (known.silent[index]) continue
      const lengths = known.lengths.get(index) ?? this.measure(index, rules, known)
      if (lengths.length === 0) continue
      const isNone = closers?.has(index) || isEscaped(this.text, index, from)
      for (const length of lengths) {
        if (isNone) {
          others ??= new Set()
          others.add(index + length - 1)
        } else if (index + length > end) {
          if (!others?.has(index)) known.winner = { from, index, end: index + length }
          return false
        } else {
          closers ??= new Set()
          closers.add(index + length - 1)
        }
      }
    }
    return true
  }

  private findLastEnd(): number {
    const { text } = this
    if (ADDRESS.test(text)) return text.length
    if (!ENDING.test(text)) return 0
    let end = text.length
    while (!ENDING.test(text.charAt(end - 1))) end--
    return end
  }

  /** Where the next one may begin: most places open nothing. */
  private nextBeginning(index: number): number {
    if (this.#silenceStart <= index && index < this.#silenceEnd) return this.#silenceEnd
    if (this.lastIndexOf('@') > index) return index
    const { text } = this
    const lastLineEnd = this.lastIndexOf('\n')
    let next = index
    for (; next < text.length; next++) {
      const char = text.charAt(next)
      if (BEGINNINGS.has(char) || (char === ' ' && next < lastLineEnd)) break
      if ((char === 'w' || char === 'h') && this.mayBeAddress(next)) break
    }
    this.#silenceStart = index
    this.#silenceEnd = next
    return next
  }

  private knownOf(rules: RuleSet): IKnown {
    let known = this.known.get(rules)
    if (!known) {
      known = { lengths: new Map(), silent: new Uint8Array(this.text.length), winner: null }
      this.known.set(rules, known)
    }
    return known
  }

  private measure(index: number, rules: RuleSet, known: IKnown): readonly number[] {
    const lengths: number[] = []
    let rest: string | undefined
    for (const name of rulesFor(this.text.charAt(index), rules)) {
      if (!this.mayMatch(name, index)) continue
      rest ??= this.text.slice(index)
      const length = this.knownLength(name, index) ?? inlineRules[name].exec(rest)?.[0].length
      if (length) lengths.push(length)
    }
    if (lengths.length > 0) known.lengths.set(index, lengths)
    else known.silent[index] = 1
    return lengths
  }

  /** What the rule would find, where that is listed already or told with less work. */
  private knownLength(rule: RuleName, index: number): number | null {
    if (rule === 'inline_code') return this.codeSpans.at(index)?.length ?? 0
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
