export interface ISearchOptions {
  isCaseSensitive: boolean
  isWholeWord: boolean
  isRegexp: boolean
  /** Select the active match afterwards. */
  selectHighlight: boolean
  /** The match to make active; -1 for the first. */
  highlightIndex: number
}

export const DEFAULT_SEARCH_OPTIONS: Readonly<ISearchOptions> = {
  isCaseSensitive: false,
  isWholeWord: false,
  isRegexp: false,
  selectHighlight: false,
  highlightIndex: -1,
}

export type IPatternOptions = Pick<ISearchOptions, 'isCaseSensitive' | 'isWholeWord' | 'isRegexp'>

export interface ITextMatch {
  match: string
  /** Texts of the captured groups; a group that took no part has none. */
  subMatches: Array<string | undefined>
  index: number
}

const WORD_CHARACTERS = '\\p{L}\\p{M}\\p{N}_'
const WORD = `[${WORD_CHARACTERS}]`
const BORDER = `(?:(?<=${WORD})(?!${WORD})|(?<!${WORD})(?=${WORD}))`
const NO_BORDER = `(?:(?<=${WORD})(?=${WORD})|(?<!${WORD})(?!${WORD}))`
/** What makes one character of several: accents, the tone of a skin, a family, a flag. */
const JOINED = '[\\p{M}\\p{EMod}]|\\u200d\\p{ExtPict}'
const whole = (character: string) => `(?:${character}(?:${JOINED}|(?<=\\p{RI})\\p{RI})*(?!${JOINED}))`

/** Null for a pattern that does not compile. */
export function compileSearch(value: string, options: IPatternOptions): RegExp | null {
  const { isCaseSensitive, isWholeWord, isRegexp } = options
  // "^" and "$" mean a line, as in other programs.
  const flags = isCaseSensitive ? 'gmu' : 'gimu'
  try {
    if (isRegexp) {
      // As it stands first: what is put in must not mend what is wrong.
      new RegExp(value)
      const source = sourceOf(value)
      return new RegExp(isWholeWord ? BORDER + source + BORDER : source, flags)
    }
    const source = `${escapePattern(value)}(?![\\u0300-\\u036f\\p{EMod}]|\\u200d\\p{ExtPict})`
    return new RegExp(isWholeWord ? `(?<!${WORD})${source}(?!${WORD})` : source, flags)
  } catch {
    return null
  }
}

/** A pattern that finds just this text. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
}

const TOKEN =
  /\\[pP]\{[^}]*\}|\\u\{[\da-f]+\}|\\k<[^>]*>|\\[\s\S]|\[\^?(?:\\[\s\S]|[^\]\\])*\]|\{\d+(?:,\d*)?\}|[\s\S]/giu

/**
 * People write patterns as they know them from other programs: letters are those of all languages, a class takes a
 * character whole, white space ends with the line unless line feeds are asked for, and a needless backslash or a
 * lone brace does no harm.
 */
function sourceOf(value: string): string {
  const space = /\\[nr]/.test(value) ? '\\s' : '[^\\S\\n]'
  return value.replace(TOKEN, (token) => {
    if (token === '\\b') return BORDER
    if (token === '\\B') return NO_BORDER
    if (token === '\\w') return whole(WORD)
    if (token === '\\W') return whole(`[^${WORD_CHARACTERS}]`)
    if (token === '\\s') return space
    if (token.length > 1 && token.startsWith('[')) return whole(classOf(token))
    if (token === '.' || /^\\[DSpP]/.test(token)) return whole(token)
    if (/^[{}\]]$/.test(token)) return `\\${token}`
    return token.replace(/^\\(?=[-\s"#%&',:;<=>@_`~!])/, '')
  })
}

function classOf(token: string): string {
  return token
    .replace(/(\\[dswDSW])-(?!\])/g, '$1\\-')
    .replace(/-(?=\\[dswDSW])/g, '\\-')
    .replace(/\\[\s\S]/g, (escaped) =>
      escaped === '\\w' ? WORD_CHARACTERS : escaped.replace(/^\\(?=[\s"#%&',:;<=>@_`~!])/, ''),
    )
}

/** Matches without a letter are left out: there is nothing to show or to replace. */
export function matchString(text: string, pattern: RegExp | null): ITextMatch[] {
  if (!pattern) return []
  const matches: ITextMatch[] = []
  for (const found of text.matchAll(pattern)) {
    const [match, ...subMatches] = found
    if (match) matches.push({ match, subMatches, index: found.index })
  }
  return matches
}

/** "$0" is the match, "$1" to "$9" its groups; "\$1" stays as it is written. */
export function buildRegexValue({ match, subMatches }: Omit<ITextMatch, 'index'>, replacement: string): string {
  return replacement.replace(/(?<!\\)\$(\d)/g, (reference, digit: string) => {
    const group = Number(digit)
    if (group === 0) return match
    return group <= subMatches.length ? (subMatches[group - 1] ?? '') : reference
  })
}
