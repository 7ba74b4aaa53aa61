import { BACK_HASH, BRACKET_HASH } from '../../config'
import type { IVornaOptions } from '../../types'

type PairOptions = Pick<IVornaOptions, 'autoPairBracket' | 'autoPairQuote' | 'autoPairMarkdownSyntax'> &
  Partial<Pick<IVornaOptions, 'superSubScript'>>

/** A character that was typed, and the partner that it was given. What is typed between them moves neither. */
export interface ITypedPair {
  /** Of the first one. */
  start: number
  /** Of the partner, from the end of the text. */
  end: number
}

/** One input, as the page carried it out. */
interface ITypedInput {
  /** The text before the input, and the selection it acted on. */
  old: string
  from: number
  to: number
  /** The text after the input, and the caret in it. */
  text: string
  caret: number
  inputType: string
  data: string | null
  /** Those that the caret still stands in, the innermost last. */
  pairs: readonly ITypedPair[]
}

interface IPairContext {
  options: PairOptions
  /** Inline Markdown: its markers pair too. */
  isFormat: boolean
  /** Inside inline code or inline math markers are text. */
  isLiteral: boolean
}

interface IPairedInput {
  text: string
  caret: number
  /** Syntax may have begun or ended, even when the text stays as typed. */
  needRender: boolean
  pairs: readonly ITypedPair[]
}

const MARKERS = '*_~`$'
/** Letters of scripts that part their words; in the others a marker begins between any two of them. */
const WORD_END =
  /(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}])[\p{L}\p{M}\p{N}]$/u

/** Puts in, steps over or takes out the partner of a typed or deleted character. */
export function pairInput(typedInput: ITypedInput, context: IPairContext): IPairedInput {
  const { caret, inputType, old, from, to } = typedInput
  const pairs = typedInput.pairs.filter(({ start, end }) => start < from && to <= old.length - end)
  const input = { ...typedInput, pairs }
  if (inputType.startsWith('delete')) return pairDeletion(input)

  const typed = input.text[caret - 1] ?? ''
  // Whatever comes in bulk (a replacement, a drop) is no typing.
  if (input.data?.length !== 1 || input.data !== typed) return { text: input.text, caret, needRender: false, pairs }

  const { options, isFormat } = context
  const head = input.text.slice(0, caret - 1)
  const given = input.text.slice(caret)
  const idle =
    passed(head, given, typed, pairs) ||
    endsOpenInterval(head, given, typed) ||
    namesVariable(head, given, typed, pairs) ||
    (isFormat ? shortensWord(head, given, typed, pairs) : 0)
  // Markers that were there before were meant.
  const isGiven = pairs.some(({ start }) => start === caret - 2)
  const tail =
    isFormat && isGiven ? withoutIdlePartner(head, given.slice(idle), typed, pairs, options) : given.slice(idle)
  const result = (rest: string, needRender = true, added: readonly ITypedPair[] = []): IPairedInput => ({
    // To put a very long text together anew takes longer than the rest of the key.
    text: rest === given ? input.text : head + typed + rest,
    caret,
    needRender,
    pairs: [...pairs.filter(({ end }) => end <= rest.length), ...added],
  })

  const before = head.at(-1) ?? ''
  const after = tail[0] ?? ''
  const isMarker = MARKERS.includes(typed)
  // To look for open code takes a while in a long text, and means nothing to a letter.
  const isLiteral = isMarker && (context.isLiteral || hasOpenCode(head))
  const isClosing = isMarker && closesRun(head, typed)
  // In code a sign that stands there was meant: only a partner that was put in gives way.
  const isPartner = pairs.some(({ end }) => end === tail.length)
  const givesWay = isFormat
    ? stepsOver(typed, before, isClosing, options) &&
      !(isLiteral && '*_~'.includes(typed)) &&
      (isPartner || typed !== after || !(closesOuter(head, tail, typed) || opensNext(tail, typed)))
    : isPartner
  if (typed === after && givesWay) return result(tail.slice(1))

  const isAtGap = after === '' || /\s/.test(after)
  const isQuote = typed === "'" || (typed === '"' && !hasOpen(head, typed))
  // An image that is complete shows its picture in place of its source, and nobody could type on in that.
  const isImageSource = typed === '(' && endsInDescription(head)
  // "*args, **kwargs": whoever types one more before a word does not mean the first one to go on.
  const isRepeated = isMarker && before !== typed && pairs.some(({ start }) => head.charAt(start) === typed)
  if (isRepeated && !isClosing && tail.startsWith(typed)) {
    const { length } = /^(.)\1*/.exec(tail)?.[0] ?? ''
    return result(tail.slice(length))
  }
  // The second star goes by the first one.
  const isAlone = isMarker && before === typed && !pairs.some(({ start }) => start === caret - 2)
  const opensPair =
    before !== '\\' &&
    ((options.autoPairQuote && isQuote && isAtGap && !followsText(head)) ||
      (options.autoPairBracket && '{[('.includes(typed) && isAtGap && !isImageSource) ||
      (options.autoPairMarkdownSyntax &&
        isFormat &&
        isMarker &&
        !isLiteral &&
        !isAlone &&
        !isInWord(head, typed) &&
        !isClosing &&
        !startsWord(tail)))
  if (!opensPair) return result(tail, tail !== given)
  // Three markers at the start of a line are a break, or the last that anybody needs for bold and slanted.
  if (/(?:^|\n) {0,3}(?:\*\*|__|~~)$/.test(head) && typed === before && tail.startsWith(typed + typed)) {
    return result(tail.slice(2))
  }
  // A backtick has no partner: three of them open a code fence.
  const partner = BRACKET_HASH[typed] ?? ''
  return result(partner + tail, true, partner ? [{ start: caret - 1, end: tail.length + 1 }] : [])
}

/** Whether the marker behind the caret begins a format of its own: "*Note*|*This* was there". */
const opensNext = (tail: string, marker: string) =>
  MARKERS.includes(marker) &&
  /^(.)\1*[^\s*_~`$]/.test(tail) &&
  (tail.match(/([*_~`$])\1*/g) ?? []).filter(([sign]) => sign === marker).length % 2 === 0

/** How many partners behind the caret nobody needs, since one behind them is typed: the "$" in 'see "$HOME|$"'. */
function passed(head: string, tail: string, typed: string, pairs: readonly ITypedPair[]): number {
  // Behind a word a marker closes, too: the second "**" in "**__:**".
  const isClosing = `)]}"'`.includes(typed) || (MARKERS.includes(typed) && /[^\s*_~`$]$/.test(head))
  if (!isClosing) return 0
  const partners = new Set(pairs.map(({ end }) => tail.length - end))
  let count = 0
  while (partners.has(count) && tail.charAt(count) !== typed) count++
  return partners.has(count) ? count : 0
}

/** The last bracket of "$]0,1[$" closes: the partner that it was given has no place behind the formula. */
const endsOpenInterval = (head: string, tail: string, typed: string) =>
  typed === '$' && tail.startsWith(']') && /\$\][^$[\]]*\[$/.test(head) ? 1 : 0

/** "$HOME" is no formula: the partner would still stand there at the end of the line. */
const namesVariable = (head: string, tail: string, typed: string, pairs: readonly ITypedPair[]) => {
  const isPair = ({ start, end }: ITypedPair) => start === head.length - 3 && end === tail.length
  return /[A-Z_]/.test(typed) && /\$[A-Z]{2}$/.test(head) && pairs.some(isPair) ? 1 : 0
}

/** What an apostrophe begins that stands for the start of a word: "the '90s", "get 'em", "'Tis", "'s avonds". */
const SHORT_WORD = /'(?:\d|(?:[b-df-hj-np-tv-z]|em|tis|twas|til)[^\p{L}\p{N}'])$/iu

/** It quotes nothing, and its partner would still stand there at the end of the line. */
const shortensWord = (head: string, tail: string, typed: string, pairs: readonly ITypedPair[]) => {
  const { length } = SHORT_WORD.exec(head.slice(-5) + typed)?.[0] ?? ''
  const isPair = ({ start, end }: ITypedPair) => start === head.length + 1 - length && end === tail.length
  return length > 0 && pairs.some(isPair) ? 1 : 0
}

/** How many partners stand right behind the caret, each facing its opening character. */
export function partnersAt(text: string, caret: number): number {
  let count = 0
  while (count < caret && text[caret + count] && BRACKET_HASH[text[caret - 1 - count]!] === text[caret + count]) count++
  return count
}

/**
 * Behind a word, or what goes on like one: "2**3", "f(x)*2", "/_next/static". Whoever does mean to format a part of it
 * types both markers.
 */
function isInWord(head: string, marker: string): boolean {
  const end = head.length - countAtEnd(head, marker)
  return /[/=&?%#@)\]}]$/.test(head.slice(end - 1, end)) || WORD_END.test(head.slice(Math.max(0, end - 2), end))
}

/** Whether a text ends in that of an image, "![photo]". */
function endsInDescription(text: string): boolean {
  return text.endsWith(']') && /(?<!\\)!\[/.test(text.slice(text.lastIndexOf(']', text.length - 2) + 1))
}

/** A pattern would try each character of a long run as the first one. */
function countAtEnd(text: string, character: string): number {
  let start = text.length
  while (start > 0 && text[start - 1] === character) start--
  return text.length - start
}

/** A quote opens nothing there: the apostrophe of "`code`'s" or "(this)'s" stands alone. */
function followsText(head: string): boolean {
  const text = head.slice(-8).replace(/[*_~`$"]+$/, '')
  return /[)\]}<&]$/.test(text) || WORD_END.test(text.slice(-2))
}

/** Markers before a word are for that word, which is there already: their partners belong behind it. */
const startsWord = (text: string) => /^[*_~`$]*[\p{L}\p{N}([{]/u.test(text)

/**
 * "*" was given its partner, and then comes something that no emphasis begins with: "3 * 4", "* item", "$5",
 * "~/notes", "*.md", "_.map", the sign "*". It was a plain character, and the partner would be left over.
 */
function withoutIdlePartner(
  head: string,
  tail: string,
  typed: string,
  pairs: readonly ITypedPair[],
  { superSubScript }: PairOptions,
): string {
  const marker = head.at(-1) ?? ''
  const run = marker.repeat(countAtEnd(head, marker))
  if (!/^[*_~$]/.test(run) || typed === marker || !tail.startsWith(run)) return tail
  // More of them may end the format around.
  const isPutIn = [...run].every((_, index) =>
    pairs.some(({ start, end }) => start === head.length - 1 - index && end === tail.length - index),
  )
  if (tail[run.length] === marker && !isPutIn) return tail
  const isOpening = !WORD_END.test(head.slice(0, -run.length).slice(-2)) && !startsWord(tail.slice(run.length))
  const isPlain =
    /[\s)\]},;./]/.test(typed) ||
    (/["']/.test(typed) && typed === tail[run.length]) ||
    (run === '$' && /[\d{]/.test(typed)) ||
    (run === '~' && superSubScript === false)
  return isOpening && isPlain ? tail.slice(run.length) : tail
}

/** Whether an odd number of this character stands in a text: the next one closes. */
export const hasOpen = (text: string, character: string) =>
  (text.replace(/\\./gs, '').split(character).length - 1) % 2 === 1

/** Whether the text ends in a code span that is not closed yet. */
function hasOpenCode(text: string): boolean {
  let open = 0
  for (const [run] of text.matchAll(/`+/g)) open = open === 0 ? run.length : open === run.length ? 0 : open
  return open > 0
}

/** Only a partner that was put in goes along: who has typed both takes one at a time. */
function pairDeletion({ old, from, to, text, caret, inputType, pairs }: ITypedInput): IPairedInput {
  const isBackward = inputType === 'deleteContentBackward'
  const first = isBackward ? caret : caret - 1
  const isOneCharacter = from === to && old.length - text.length === 1
  const isEmpty = ({ start, end }: ITypedPair) => start === first && old.length - end === first + 1
  const rest = pairs.filter((pair) => !isEmpty(pair))
  if (!isOneCharacter || rest.length === pairs.length) {
    // The partner of what is gone is a character like any other.
    const isThere = ({ start, end }: ITypedPair) => start < caret && caret <= text.length - end
    return { text, caret, needRender: false, pairs: pairs.filter(isThere) }
  }
  return { text: old.slice(0, first) + old.slice(first + 2), caret: first, needRender: true, pairs: rest }
}

/** In "(see (a|)" the bracket that stands there is the outer one's. */
function closesOuter(head: string, tail: string, closer: string): boolean {
  const opener = BACK_HASH[closer]
  if (!opener || opener === closer) return false
  const left = (text: string, opens: string, closes: string) => {
    let count = 0
    for (const character of text) {
      if (character === opens) count++
      else if (character === closes && count > 0) count--
    }
    return count
  }
  return left([...tail].reverse().join(''), closer, opener) < left(head, opener, closer)
}

function stepsOver(typed: string, before: string, isClosing: boolean, options: PairOptions): boolean {
  if (typed === '"' || typed === "'") return options.autoPairQuote
  if ('}])'.includes(typed)) return options.autoPairBracket
  if (typed === '$') return options.autoPairMarkdownSyntax
  // Behind white space a marker opens.
  return (
    options.autoPairMarkdownSyntax &&
    MARKERS.includes(typed) &&
    (isClosing || !(before === typed || /^\s?$/.test(before)))
  )
}

/**
 * Whether one more marker after this text closes what an earlier run of it opened: the second "*" after
 * "**bold*" does, the second one of "**" does not.
 */
function closesRun(text: string, marker: string): boolean {
  if (marker === '$') return hasOpen(text, marker)
  let open = 0
  let index = 0
  while (index < text.length) {
    if (text[index] === '\\') {
      index += 2
      continue
    }
    if (text[index] !== marker) {
      index++
      continue
    }
    const start = index
    while (text[index] === marker) index++
    const length = index - start
    const followsText = start > 0 && !/\s/.test(text[start - 1]!)
    if (index === text.length) return followsText && open > length
    open = followsText && open > 0 ? Math.max(0, open - length) : open + length
  }
  return false
}
