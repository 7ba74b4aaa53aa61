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

export interface ITextMatch {
  match: string
  /** Texts of the captured groups; a group that took no part has none. */
  subMatches: Array<string | undefined>
  index: number
}

const WORD = '[\\p{L}\\p{M}\\p{N}_]'

/** Null for a pattern that does not compile. */
export function compileSearch(
  value: string,
  { isCaseSensitive, isWholeWord, isRegexp }: Pick<ISearchOptions, 'isCaseSensitive' | 'isWholeWord' | 'isRegexp'>,
): RegExp | null {
  const flags = isCaseSensitive ? 'g' : 'gi'
  const source = isRegexp ? value : value.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  try {
    if (!isWholeWord) return new RegExp(source, flags)
    if (isRegexp) return new RegExp(`\\b${source}\\b`, flags)
    // "\\b" knows no letters but those of English.
    return new RegExp(`(?<!${WORD})${source}(?!${WORD})`, `${flags}u`)
  } catch {
    return null
  }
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
