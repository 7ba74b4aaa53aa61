import { changeBetween } from '../utils/ranges'
import { divideRuns, type ICodeRun, outermost, plainRuns } from './colours'

/** Some whole lines of code. Never changed, only replaced. */
export interface ICodePart {
  text: string
  lineCount: number
  runs: readonly ICodeRun[]
  /** Whether the runs are those of this text; until then they are those of the text before. */
  isRead: boolean
  /** Whether something, such as a comment, goes on in the next part. */
  isOpen: boolean
}

/** Lines of a part. */
const LINES = 25
/** Characters of a part, unless a single line has more: that is coloured only so far. Each colour is an element. */
const LENGTH = 3000
/** Characters that are read at once: some milliseconds with the slowest grammars. */
const STRETCH = 3000

/**
 * A text and its colours, in parts: at a key most of them stay as they are. A grammar would take a tenth of a
 * second and more to read some thousand lines, so only what changed is read anew, and what follows it until that
 * reads as before.
 */
export class CodeParts {
  parts: readonly ICodePart[] = []

  get isRead(): boolean {
    return this.parts.every(({ isRead }) => isRead)
  }

  /** For another language. */
  forgetColours() {
    this.parts = this.parts.map((part) => ({ ...part, runs: plainRuns(part.text), isRead: false }))
  }

  write(text: string) {
    const { parts } = this
    let [first, start] = [0, 0]
    for (let part = parts[0]; part && text.startsWith(part.text, start); part = parts[first]) {
      // What is typed behind the last line belongs to it.
      if (first === parts.length - 1 && start + part.text.length < text.length) break
      start += part.text.length
      first += 1
    }
    let [last, end] = [parts.length, text.length]
    for (let part = parts[last - 1]; last > first && part && text.endsWith(part.text, end); part = parts[last - 1]) {
      const before = end - part.text.length
      if (before < start || (before > start && text[before - 1] !== '\n')) break
      end = before
      last -= 1
    }
    if (first === last && start === end) return
    // Lines that are put between two parts go on in one of them. The browser would type over a line feed that is all
    // there is in an element.
    if (first === last && first > 0) start -= parts[--first]?.text.length ?? 0
    else if (first === last) end += parts[last++]?.text.length ?? 0
    // What follows lines that are gone may read otherwise now.
    const next = start === end || endsEmpty(text.slice(Math.max(start, end - 2), end)) ? parts[last] : undefined
    if (next) [last, end] = [last + 1, end + next.text.length]
    const replaced = parts.slice(first, last)
    this.parts = [...parts.slice(0, first), ...rewrite(replaced, text.slice(start, end)), ...parts.slice(last)]
  }

  /** Reads the colours of one more stretch. */
  read(readRuns: (text: string) => ICodeRun[]) {
    const { parts } = this
    const unread = parts.findIndex(({ isRead }) => !isRead)
    if (unread < 0) return

    // A line can change what the one before it is, as the line under a heading does.
    let first = Math.max(0, unread - 1)
    while (first > 0 && parts[first - 1]?.isOpen) first -= 1

    for (let size = STRETCH; ; size *= 4) {
      let [end, length] = [first, 0]
      // Up to the first part that was read before, unless that turns out to be too little.
      const needsMore = () => end < unread + 2 || (length < size && (size > STRETCH || !parts[end - 1]?.isRead))
      while (end < parts.length && needsMore()) length += parts[end++]?.text.length ?? 0
      const read = readParts(parts.slice(first, end), readRuns)
      // What the end of the stretch cuts off may be something else: only what closes before it counts.
      if (end < parts.length) {
        read.pop()
        while (read.at(-1)?.isOpen) read.pop()
        if (first + read.length <= unread) continue
      }
      const next = first + read.length
      const readsOn = parts[next]?.isRead && parts[next - 1]?.isOpen
      const rest = parts.slice(next).map((part, index) => (readsOn && index === 0 ? { ...part, isRead: false } : part))
      this.parts = [...parts.slice(0, first), ...read, ...rest]
      return
    }
  }
}

function readParts(parts: readonly ICodePart[], readRuns: (text: string) => ICodeRun[]): ICodePart[] {
  const texts = parts.map(({ text }) => text.slice(0, LENGTH))
  const divided = divideRuns(
    readRuns(texts.join('')),
    texts.map(({ length }) => length),
  )
  return parts.map((part, index) => {
    const runs = [...(divided[index] ?? []), ...restOf(part.text)]
    const kind = outermost(runs.at(-1))
    const isOpen = kind !== null && kind === outermost(divided[index + 1]?.[0])
    // The same part need not be shown again.
    if (part.isRead && part.isOpen === isOpen && looksSame(part.runs, runs)) return part
    return { ...part, runs, isRead: true, isOpen }
  })
}

/** What has no colours, since its line is too long. */
const restOf = (text: string): ICodeRun[] => (text.length > LENGTH ? plainRuns(text.slice(LENGTH)) : [])

function looksSame(a: readonly ICodeRun[], b: readonly ICodeRun[]): boolean {
  return (
    a.length === b.length &&
    a.every(({ length, kind }, index) => length === b[index]?.length && kind?.path === b[index].kind?.path)
  )
}

/** Other text in place of some parts. What is new looks like what it stands in until it is read. */
function rewrite(replaced: readonly ICodePart[], text: string): ICodePart[] {
  const before = replaced.map((part) => part.text).join('')
  const { start, end, growth } = changeBetween(before, text)
  const [head = [], , tail = []] = divideRuns(
    replaced.flatMap(({ runs }) => runs),
    [start, end - start, before.length - end],
  )
  const inserted = { length: end + growth - start, kind: head.at(-1)?.kind ?? null }

  const pieces = cut(text)
  const divided = divideRuns(
    [...head, inserted, ...tail],
    pieces.map(({ text }) => text.length),
  )
  const isOpen = replaced.at(-1)?.isOpen ?? false
  return pieces.map((piece, index) => {
    const runs = divided[index] ?? []
    const [coloured = []] = divideRuns(runs, [LENGTH])
    return { ...piece, runs: [...coloured, ...restOf(piece.text)], isRead: false, isOpen }
  })
}

/** The browser takes the line feed of an empty last line for filler, and types over it. */
const endsEmpty = (text: string) => /(?:^|\n)\n$/.test(text)

/** Before a line without indentation if there is one: there things begin, and can be read without what came before. */
function cut(text: string): Array<Pick<ICodePart, 'text' | 'lineCount'>> {
  // Empty lines go with the one that follows them.
  const lines = text.match(/\n*[^\n]+\n?|\n+/g) ?? []
  const ends: number[] = []
  let start = 0
  while (lines.length - start > 2 * LINES) {
    const ahead = lines.slice(start + LINES, start + 2 * LINES).findIndex((line) => /^\n*[^\s})\]]/.test(line))
    start += LINES + Math.max(0, ahead)
    ends.push(start)
  }
  if (start < lines.length) ends.push(lines.length)
  return ends.flatMap((end, index) => {
    const parts: Array<Pick<ICodePart, 'text' | 'lineCount'>> = []
    for (const line of lines.slice(ends[index - 1] ?? 0, end)) {
      const last = parts.at(-1)
      const lineCount = line.split('\n').length - Number(line.endsWith('\n'))
      if (!last || (last.text.length + line.length > LENGTH && !endsEmpty(line))) parts.push({ text: line, lineCount })
      else Object.assign(last, { text: last.text + line, lineCount: last.lineCount + lineCount })
    }
    return parts
  })
}
