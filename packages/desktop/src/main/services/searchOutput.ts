/** Reads the lines that ripgrep writes about the files it searches. */
import type { SearchFileResult, SearchMatch } from '../../common/records'

/** Bytes stand for text that is no valid UTF-8. */
type RipgrepText = { text: string } | { bytes: string }
interface MatchData {
  lines: RipgrepText
  /** Counted from 1. */
  line_number: number
  /** Offsets are bytes in `lines`. */
  submatches: Array<{ match: RipgrepText; start: number; end: number }>
}
type RipgrepMessage =
  | { type: 'begin'; data: { path: RipgrepText } }
  | { type: 'match'; data: MatchData }
  | { type: 'end' | 'context' | 'summary' }

/**
 * One letter stands in a book a hundred thousand times, and a document may be a single line: neither all matches nor
 * the whole of their lines can be shown, and sending them would stop the window.
 */
const MAX_MATCHES = 1000
const MAX_MATCH_LENGTH = 10_000
const LONG_LINE = 1000
const CONTEXT_BEFORE = 50
const CONTEXT_AFTER = 300

const getBytes = (value: RipgrepText): Buffer =>
  'text' in value ? Buffer.from(value.text) : Buffer.from(value.bytes, 'base64')
const getText = (value: RipgrepText): string => ('text' in value ? value.text : getBytes(value).toString())

/** Cuts what arrives in pieces into whole lines. */
export function readLines(handle: (line: string) => void): (piece: string) => void {
  let begun: string[] = []
  return (piece) => {
    const lines = piece.split('\n')
    const rest = lines.pop() ?? ''
    for (const end of lines) {
      const line = begun.join('') + end
      begun = []
      if (line) handle(line)
    }
    begun.push(rest)
  }
}

/** Not in UTF-8, or with the line ends of old Macs: neither its words nor its lines are those of the document. */
const isUndecoded = (lines: RipgrepText): boolean => 'bytes' in lines || /\r(?!\n)/.test(lines.text)

/** Calls back with each file when ripgrep has finished it, or with the path of one that must be decoded first. */
export function readResults(
  report: (result: SearchFileResult) => void,
  reportUndecoded: (path: string) => void,
): (line: string) => void {
  let pending: SearchFileResult | undefined
  return (line) => {
    const message: RipgrepMessage = JSON.parse(line)
    if (message.type === 'begin') pending = { filePath: getText(message.data.path), matches: [] }
    else if (message.type === 'match' && pending && isUndecoded(message.data.lines)) {
      reportUndecoded(pending.filePath)
      pending = undefined
    } else if (message.type === 'match' && pending) {
      const { matches } = pending
      const { submatches } = message.data
      const room = MAX_MATCHES - matches.length
      if (room > 0) matches.push(...readMatches({ ...message.data, submatches: submatches.slice(0, room) }))
      if (submatches.length > room) pending.moreMatches = (pending.moreMatches ?? 0) + submatches.length - room
    } else if (message.type === 'end' && pending) {
      report(pending)
      pending = undefined
    }
  }
}

function readMatches({ lines, line_number, submatches }: MatchData): SearchMatch[] {
  const text = getText(lines)
  const pieces = text.split('\n')
  const toColumn = createColumns(text, getBytes(lines))
  return submatches.map(({ match, start, end }) => {
    const from = getPosition(pieces, toColumn(start))
    const to = getPosition(pieces, toColumn(end))
    const firstRow = line_number - 1
    return {
      matchText: getText(match).slice(0, MAX_MATCH_LENGTH),
      ...cutLongLine(pieces.slice(from[0], to[0] + 1), from[1]),
      range: [
        [firstRow + from[0], from[1]],
        [firstRow + to[0], to[1]],
      ],
      leadingContextLines: [],
      trailingContextLines: [],
    }
  })
}

function cutLongLine(lines: string[], column: number): Pick<SearchMatch, 'lineText' | 'lineStart'> {
  const text = lines.join('\n')
  const lineText = text.endsWith('\n') ? text.slice(0, -1) : text
  if (lineText.length <= LONG_LINE) return { lineText }
  const lineStart = Math.max(0, column - CONTEXT_BEFORE)
  return { lineText: lineText.slice(lineStart, column + CONTEXT_AFTER), lineStart }
}

/** From bytes to UTF-16 units. Offsets have to be asked for in rising order. */
function createColumns(text: string, bytes: Buffer): (offset: number) => number {
  if (text.length === bytes.length) return (offset) => offset
  let last = 0
  let column = 0
  return (offset) => {
    column += bytes.toString('utf8', last, offset).length
    last = offset
    return column
  }
}

/** Row and column of an offset; each piece has a line feed behind it. */
function getPosition(pieces: string[], offset: number): [row: number, column: number] {
  let row = 0
  let column = offset
  while (row < pieces.length - 1 && column > pieces[row]!.length) column -= pieces[row++]!.length + 1
  return [row, column]
}
