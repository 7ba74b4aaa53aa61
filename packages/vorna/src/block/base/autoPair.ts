import { BACK_HASH, BRACKET_HASH } from '../../config'
import type { IVornaOptions } from '../../types'

type PairOptions = Pick<IVornaOptions, 'autoPairBracket' | 'autoPairQuote' | 'autoPairMarkdownSyntax'>

/** One input, as the page carried it out. */
export interface ITypedInput {
  /** The text before the input, and the selection it acted on. */
  old: string
  from: number
  to: number
  /** The text after the input, and the caret in it. */
  text: string
  caret: number
  inputType: string
  data: string | null
}

export interface IPairContext {
  options: PairOptions
  /** Inline Markdown: its markers pair too. */
  isFormat: boolean
  /** Inside inline code or inline math markers are text. */
  isLiteral: boolean
}

export interface IPairedInput {
  text: string
  caret: number
  /** Syntax may have begun or ended, even when the text stays as typed. */
  needRender: boolean
}

const MARKERS = '*_~`$'

/** Puts in, steps over or takes out the partner of a typed or deleted character. */
export function pairInput(input: ITypedInput, context: IPairContext): IPairedInput {
  const { text, caret, inputType } = input
  if (inputType.startsWith('delete')) return pairDeletion(input)

  const typed = text[caret - 1] ?? ''
  const before = text[caret - 2] ?? ''
  const after = text[caret] ?? ''
  const unchanged = { text, caret, needRender: false }
  // Whatever comes in bulk (a replacement, a drop) is no typing.
  if (input.data?.length !== 1 || input.data !== typed) return unchanged

  const { options, isFormat } = context
  const isMarker = MARKERS.includes(typed)
  const isClosing = isMarker && typed !== '$' && closesRun(text.slice(0, caret - 1), typed)

  if (typed === after && stepsOver(typed, before, isClosing, options)) {
    return { text: text.slice(0, caret) + text.slice(caret + 1), caret, needRender: true }
  }

  const isAtGap = after === '' || /\s/.test(after)
  const followsWord = /[a-z\d]/i.test(before)
  const opensPair =
    before !== '\\' &&
    ((options.autoPairQuote && typed === "'" && isAtGap && !followsWord) ||
      (options.autoPairQuote && typed === '"' && isAtGap) ||
      (options.autoPairBracket && '{[('.includes(typed) && isAtGap) ||
      (options.autoPairMarkdownSyntax && isFormat && isMarker && !context.isLiteral && !followsWord && !isClosing))
  if (opensPair) {
    // A backtick has no partner: three of them open a code fence.
    const partner = BRACKET_HASH[typed] ?? ''
    return { text: text.slice(0, caret) + partner + text.slice(caret), caret, needRender: true }
  }

  // "*" was given its partner, and the space makes it a bullet.
  if (isFormat && /\s/.test(typed) && text.startsWith('* ') && before === '*' && after === '*') {
    return { text: text.slice(0, caret) + text.slice(caret + 1), caret, needRender: true }
  }
  return unchanged
}

function pairDeletion({ old, from, to, text, caret, inputType }: ITypedInput): IPairedInput {
  const unchanged = { text, caret, needRender: false }
  const isOneCharacter = from === to && old.length - text.length === 1
  if (!isOneCharacter) return unchanged

  const deleted = old[caret] ?? ''
  const before = text[caret - 1] ?? ''
  const after = text[caret] ?? ''
  if (inputType === 'deleteContentBackward' && after !== '' && BRACKET_HASH[deleted] === after) {
    return { text: text.slice(0, caret) + text.slice(caret + 1), caret, needRender: true }
  }
  if (inputType === 'deleteContentForward' && before !== '' && BACK_HASH[deleted] === before) {
    return { text: text.slice(0, caret - 1) + text.slice(caret), caret: caret - 1, needRender: true }
  }
  return unchanged
}

function stepsOver(typed: string, before: string, isClosing: boolean, options: PairOptions): boolean {
  if (typed === '"' || typed === "'") return options.autoPairQuote
  if ('}])'.includes(typed)) return options.autoPairBracket
  if (typed === '$') return options.autoPairMarkdownSyntax
  return options.autoPairMarkdownSyntax && MARKERS.includes(typed) && (before !== typed || isClosing)
}

/**
 * Whether one more marker after this text closes what an earlier run of it opened: the second "*" after
 * "**bold*" does, the second one of "**" does not.
 */
function closesRun(text: string, marker: string): boolean {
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
