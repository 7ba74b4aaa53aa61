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

const getBytes = (value: RipgrepText): Buffer =>
  'text' in value ? Buffer.from(value.text) : Buffer.from(value.bytes, 'base64')
const getText = (value: RipgrepText): string => ('text' in value ? value.text : getBytes(value).toString())

/** Cuts what arrives in pieces into whole lines. */
export function readLines(handle: (line: string) => void): (piece: string) => void {
  let rest = ''
  return (piece) => {
    const lines = (rest + piece).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) if (line) handle(line)
  }
}

/** Calls back with each file when ripgrep has finished it. */
export function readResults(report: (result: SearchFileResult) => void): (line: string) => void {
  let pending: SearchFileResult | undefined
  return (line) => {
    const message: RipgrepMessage = JSON.parse(line)
    if (message.type === 'begin') pending = { filePath: getText(message.data.path), matches: [] }
    else if (message.type === 'match') pending?.matches.push(...readMatches(message.data))
    else if (message.type === 'end' && pending) {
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
      matchText: getText(match),
      lineText: pieces
        .slice(from[0], to[0] + 1)
        .join('\n')
        .replace(/\n$/, ''),
      range: [
        [firstRow + from[0], from[1]],
        [firstRow + to[0], to[1]],
      ],
      leadingContextLines: [],
      trailingContextLines: [],
    }
  })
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
