import diff from 'fast-diff'

/** In place of the lines from `from` to before `to` of the old text stand others. */
interface Hunk {
  from: number
  to: number
  lines: string
}

/** Each line with its line feed as one character, so that lines are compared whole. */
function createLineCodes() {
  const codes = new Map<string, string>()
  const lines: string[] = []
  const encode = (text: string): string =>
    (text.match(/[^\n]*\n|[^\n]+$/g) ?? [])
      .map((line) => {
        const known = codes.get(line)
        if (known) return known
        // Halves of characters would be joined to others.
        const code = String.fromCharCode(lines.length < 0xd800 ? lines.length : lines.length + 0x800)
        codes.set(line, code)
        lines.push(line)
        return code
      })
      .join('')
  const decode = (code: string): string => {
    const number = code.charCodeAt(0)
    return lines[number < 0xd800 ? number : number - 0x800] ?? ''
  }
  return { encode, decode, isFull: () => lines.length > 0xf000 }
}

function findHunks(old: string, text: string, decode: (code: string) => string): Hunk[] {
  const hunks: Hunk[] = []
  let at = 0
  for (const [kind, codes] of diff(old, text)) {
    const last = hunks.at(-1)
    const hunk = last?.to === at ? last : { from: at, to: at, lines: '' }
    if (kind !== diff.EQUAL && hunk !== last) hunks.push(hunk)
    if (kind === diff.INSERT) hunk.lines += [...codes].map(decode).join('')
    else at += codes.length
    if (kind === diff.DELETE) hunk.to = at
  }
  return hunks
}

/**
 * The text with what both have changed in `base`. Undefined when they have changed the same lines, or neighbours:
 * then nobody but the writer knows what it is to be.
 */
export function mergeTexts(base: string, mine: string, theirs: string): string | undefined {
  const { encode, decode, isFull } = createLineCodes()
  const [old, own, other] = [encode(base), encode(mine), encode(theirs)]
  if (isFull()) return undefined
  const others = findHunks(old, other, decode)
  const owns = findHunks(old, own, decode).filter(
    (hunk) => !others.some(({ from, to, lines }) => from === hunk.from && to === hunk.to && lines === hunk.lines),
  )
  if (owns.some((hunk) => others.some(({ from, to }) => hunk.from <= to && from <= hunk.to))) return undefined

  let merged = ''
  let at = 0
  const keep = (to: number) => {
    for (; at < to; at++) merged += decode(old[at] ?? '')
  }
  for (const { from, to, lines } of [...owns, ...others].sort((a, b) => a.from - b.from)) {
    keep(from)
    merged += lines
    at = to
  }
  keep(old.length)
  return merged
}
