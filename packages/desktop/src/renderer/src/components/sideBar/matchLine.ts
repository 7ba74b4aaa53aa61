import type { SearchFileResult, SearchMatch } from '../../../../common/records'

/** So much of the line goes before the match: enough to see the word that it stands in. */
const LEADING_LENGTH = 6

/** The line of a match in three parts. One that goes over several lines is shown as far as its first line goes. */
export function cutLine({
  lineText,
  lineStart = 0,
  range: [start, end],
}: SearchMatch): Record<'before' | 'match' | 'after', string> {
  const [line = ''] = lineText.split('\n')
  const from = start[1] - lineStart
  const to = end[0] === start[0] ? end[1] - lineStart : line.length
  const leading = [...line.slice(0, from)]
  const isLong = lineStart > 0 || leading.length > LEADING_LENGTH
  return {
    before: isLong ? `...${leading.slice(-LEADING_LENGTH).join('')}` : leading.join(''),
    match: line.slice(from, to),
    after: line.slice(to),
  }
}

export const countMatches = ({ matches, moreMatches = 0 }: SearchFileResult): number => matches.length + moreMatches
