import type { SearchMatch } from '../../../../common/records'

/** So much of the line goes before the match: enough to see the word that it stands in. */
const LEADING_LENGTH = 6
/** A file without line feeds is one line. */
const TRAILING_LENGTH = 300

/** The line of a match in three parts. One that goes over several lines is shown as far as its first line goes. */
export function cutLine({ lineText, range: [start, end] }: SearchMatch): Record<'before' | 'match' | 'after', string> {
  const [line = ''] = lineText.split('\n')
  const from = start[1]
  const to = end[0] === start[0] ? end[1] : line.length
  const leading = [...line.slice(0, from)]
  const isLong = leading.length > LEADING_LENGTH
  return {
    before: isLong ? `...${leading.slice(-LEADING_LENGTH).join('')}` : leading.join(''),
    match: line.slice(from, Math.min(to, from + TRAILING_LENGTH)),
    after: line.slice(to, to + TRAILING_LENGTH),
  }
}
