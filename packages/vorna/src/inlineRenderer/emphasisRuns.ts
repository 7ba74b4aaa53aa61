/** Which marks make an emphasis together, by the published rules: what a whole text says, read once. */
import { CJK_REG, PUNCTUATION_REG, UNICODE_WHITESPACE_REG } from './rules'

type Mark = '*' | '_'

/** Marks in a row, and those of them that are not used up yet. */
interface IRun {
  mark: Mark
  start: number
  end: number
  /** With the used ones. */
  length: number
  opens: boolean
  closes: boolean
}

export interface IEmphasis {
  end: number
  /** Of its marks: two make it strong. */
  size: 1 | 2
}

/** By the place where each begins. */
export type Emphases = ReadonlyMap<number, IEmphasis>

const isWhitespace = (char: string) => UNICODE_WHITESPACE_REG.test(char)
const isPunctuation = (char: string) => PUNCTUATION_REG.test(char)
/** CJK text is written without spaces, so its characters bound a word like white space does. */
const isBoundary = (char: string) => isWhitespace(char) || isPunctuation(char) || CJK_REG.test(char)

/** The last whole character: a surrogate pair is one. */
export function lastCodePointChar(text: string): string {
  const isPair = (text.codePointAt(text.length - 2) ?? 0) > 0xffff
  return text.slice(isPair ? -2 : -1)
}

export function readRuns(text: string): IRun[] {
  const runs: IRun[] = []
  // A text can have tens of thousands: lists of matches would take longer than the rest.
  const marks = /[*_]/g
  while (marks.test(text)) {
    const start = marks.lastIndex - 1
    const mark = text.charAt(start) === '*' ? '*' : '_'
    let end = start + 1
    while (text.charAt(end) === mark) end++
    marks.lastIndex = end
    const before = lastCodePointChar(text.slice(Math.max(start - 2, 0), start)) || '\n'
    const after = String.fromCodePoint(text.codePointAt(end) ?? 10)
    const opens = !isWhitespace(after) && (!isPunctuation(after) || isBoundary(before))
    const closes = !isWhitespace(before) && (!isPunctuation(before) || isBoundary(after))
    // Within a word "_" is a letter.
    const isFree = mark === '*'
    runs.push({
      mark,
      start,
      end,
      length: end - start,
      opens: opens && (isFree || isBoundary(before)),
      closes: closes && (isFree || isBoundary(after)),
    })
  }
  return runs
}

/** Each closing run takes the nearest ones that it can close; what stands open between them is text. */
export function findEmphases(runs: readonly IRun[]): Emphases {
  const emphases = new Map<number, IEmphasis>()
  const open: IRun[] = []
  /** How many of them closing runs of a kind have asked in vain. */
  const asked = new Array<number>(KINDS).fill(0)
  for (const run of runs) {
    while (run.closes && run.start < run.end) {
      const kind = kindOf(run)
      const from = asked[kind]!
      let at = open.length - 1
      while (at >= from && !isClosedBy(open[at]!, run)) at--
      const opener = at >= from ? open[at] : undefined
      if (!opener) {
        asked[kind] = open.length
        break
      }
      const size = lengthOf(opener) > 1 && lengthOf(run) > 1 ? 2 : 1
      opener.end -= size
      run.start += size
      emphases.set(opener.end, { end: run.start, size })
      open.length = opener.start < opener.end ? at + 1 : at
      for (let other = 0; other < KINDS; other++) if (asked[other]! > at) asked[other] = at
    }
    if (run.opens && run.start < run.end) open.push(run)
  }
  return emphases
}

const KINDS = 36
/** Runs of one kind close the same ones. */
const kindOf = (run: IRun) =>
  (run.mark === '*' ? 0 : 1) + (run.opens ? 0 : 2) + 4 * (run.length % 3) + 12 * (lengthOf(run) % 3)

const isClear = (opener: IRun, run: IRun) => !run.opens && !opener.closes

/** Of the marks that are left. */
const lengthOf = ({ start, end }: IRun) => end - start

/**
 * Where one of the two could do both, their lengths must not add up to a multiple of three, unless each is one. Those
 * of what is left may do as well: "**a *b****c*" is what two texts make that meet.
 */
function isClosedBy(opener: IRun, run: IRun): boolean {
  if (run.mark !== opener.mark) return false
  const fits = (one: number, other: number) => (one + other) % 3 !== 0 || one % 3 === 0
  return isClear(opener, run) || fits(run.length, opener.length) || fits(lengthOf(run), lengthOf(opener))
}
