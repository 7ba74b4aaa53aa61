/**
 * The writer knows one layout for every block; a file has its author's: other indents, text right under a heading,
 * lists with empty lines here and there. This carries the author's layout along while the document is edited. Where
 * the text would say something else than the document, the writer's form stands.
 */
import { isEqual } from 'es-toolkit'
import type { IBlockState } from '../../types'
import { sameEnds } from '../../utils/ranges'
import { getFrontMatterInfo } from '../dialect/frontMatter'
import { knownSources } from '../markdownToState'
import { isContainer } from '../siblings'
import { Arranger } from './arranger'
import { FormerParts } from './formerParts'
import { type ILine, linesOf, textOf } from './lines'
import { adopt, BLANK, type IDialect, type IPart, linesIn, partsOf, textIn, told, writtenLines } from './parts'

/** A text that nobody has edited since it was given, with its blocks as soon as they are known. */
interface IGivenText {
  readonly text: string
  states?: readonly IBlockState[]
}

/** A text as an undo step keeps it, which leads back to it letter by letter. */
export type KeptText = IGivenText | Layout

/** The text of one document through all that is done to it. */
export class AuthorsText {
  #now: KeptText = { text: '' }
  /** Undoing leads to the old forms even when the text was changed elsewhere in between. */
  #former = new FormerParts()

  constructor(private readonly dialect: () => IDialect) {}

  /** The document has this text now. It is read only when somebody edits it. */
  give(text: string, states?: readonly IBlockState[]): void {
    this.#now = states ? { text, states } : { text }
  }

  /** Before an edit: what the document is then. */
  meet(states: readonly IBlockState[]): void {
    if (!(this.#now instanceof Layout)) this.#now.states ??= states
  }

  keep(): KeptText {
    return this.#now
  }
  bringBack(kept: KeptText): void {
    this.#now = kept
  }

  write(states: readonly IBlockState[]): string {
    const before = this.#now
    this.#now = this.after(states)
    // A history holds many, and a book each time would be too much.
    if (before !== this.#now && before instanceof Layout) before.forgetText()
    return this.#now.text
  }

  /** The text taken apart, for whoever looks for a place in it. */
  layoutOf(states: readonly IBlockState[]): Layout {
    const now = this.after(states)
    return now instanceof Layout ? now : Layout.of(now.text, states, { ...this.dialect(), ownsLists: false })
  }

  /** The text for other blocks than those that it was kept with. */
  after(states: readonly IBlockState[], kept = this.#now): KeptText {
    if (kept instanceof Layout) return kept.after(states)
    const { text, states: before } = kept
    if (!before || areSame(before, states)) return kept
    return Layout.of(text, before, this.dialect(), this.#former).after(states)
  }
}

/** Some of a text, and where it begins there. */
interface IPlacedSource {
  /** Of its block among those that have a text. */
  index: number
  start: number
  source: string
}

const areSame = (one: readonly IBlockState[], other: readonly IBlockState[]) =>
  one.length === other.length && one.every((state, index) => state === other[index] || isEqual(state, other[index]))

/** A text with the blocks that it says. An edit makes another one (`after`). */
export class Layout {
  static of(given: string, states: readonly IBlockState[], dialect: IDialect, former = new FormerParts()): Layout {
    const { head, parts, tail } = partsOf(linesOf(given), knownSources(given, states) ?? dialect.read(given))
    const own = adopt(parts, told(states))
    if (!own) return new Layout('', [], [], BLANK, dialect, former).after(states)
    if (!dialect.ownsLists) return new Layout(given, own, head, tail, dialect, former)
    const written = own.map((part) =>
      isContainer(part.state) ? { ...part, lines: writtenLines(part.state, dialect), inside: undefined } : part,
    )
    const text = textOf([...head, ...linesIn(written), ...tail])
    return new Layout(text, written, head, tail, dialect, former)
  }

  #text: string | undefined

  private constructor(
    text: string,
    private readonly parts: readonly IPart[],
    private readonly head: readonly ILine[],
    private readonly tail: readonly ILine[],
    private readonly dialect: IDialect,
    private readonly former: FormerParts,
  ) {
    this.#text = text
  }

  get text(): string {
    this.#text ??= this.#textWith(this.parts)
    return this.#text
  }
  /** It is put together again for whoever asks. */
  forgetText(): void {
    this.#text = undefined
  }

  after(shown: readonly IBlockState[]): Layout {
    const { parts, head, tail, dialect, former } = this
    const states = told(dialect.hide?.(shown) ?? shown)
    if (parts.length === states.length && parts.every(({ state }, index) => state === states[index])) return this
    // What was taken back is the same, though not the same objects.
    const before = parts.map(({ state }) => state)
    if (areSame(before, states)) {
      const same = parts.map((part, index) => ({ ...part, state: states[index]! }))
      return new Layout(this.text, same, head, tail, dialect, former)
    }
    const next = withoutFrontMatter(new Arranger(dialect, former).arrange(parts, states), dialect)
    const same = sameEnds(parts, next)
    const { start } = same
    // What comes first now has no space above it.
    const end = start > 0 ? same.end : Math.min(same.end, Math.max(0, Math.min(parts.length, next.length) - 1))
    const known = new Set(next.slice(start, next.length - end))
    for (const part of parts.slice(start, parts.length - end)) if (!known.has(part)) former.add(part.own ?? part)
    return new Layout(this.#textWith(next, start, end), next, head, tail, dialect, former)
  }

  /** What is written at a place of the text, or nearest to it. */
  sourceAt(place: number): IPlacedSource | null {
    let start = lengthOf(this.head)
    let nearest: IPlacedSource | null = null
    for (const [index, { gap = [], lines }] of this.parts.entries()) {
      if (index > 0) start += lengthOf(gap)
      const above = nearest && nearest.start + nearest.source.length
      if (above !== null && place - above <= start - place) break
      nearest = { index, start, source: textOf(lines) }
      start += lengthOf(lines)
    }
    return nearest
  }

  /** What stands before and behind an edit is taken over whole: to put a book together takes longer than all the rest. */
  #textWith(next: readonly IPart[], start = 0, end = 0): string {
    const { parts, head, tail } = this
    if (next.length === 0) return ''
    const first = Math.max(0, start - 1)
    const before = first > 0 ? this.text.slice(0, lengthOf(head) + lengthIn(parts.slice(0, first))) : ''
    const gap = first > 0 ? (next[first]!.gap ?? []) : head
    if (end === 0) return before + textOf([...gap, ...linesIn(next.slice(first)), ...tail])
    const behind = next.slice(next.length - end)
    const length = lengthOf(behind[0]!.gap ?? []) + lengthIn(behind) + lengthOf(tail)
    return before + textOf([...gap, ...linesIn(next.slice(first, -end))]) + this.text.slice(-length)
  }
}

/** With the line breaks. */
const lengthOf = (lines: readonly ILine[]) => lines.reduce((length, { text }) => length + text.length + 1, 0)

const lengthIn = (parts: readonly IPart[]) =>
  parts.reduce((length, { gap = [], lines }, index) => length + (index > 0 ? lengthOf(gap) : 0) + lengthOf(lines), 0)

/** What begins a document is no front matter unless it was meant as such, however far away another line like it is. */
function withoutFrontMatter(parts: IPart[], { read }: IDialect): IPart[] {
  const [first] = parts
  if (!first || first.state.name === 'frontmatter') return parts
  if (!/^(?:---|\+\+\+|;;;|\{)$/.test(first.lines[0]?.text ?? '')) return parts
  const { token } = getFrontMatterInfo(`${textIn(parts)}\n`)
  if (!token || read(token.raw)[0]?.state.name !== 'frontmatter') return parts
  const [line, ...lines] = first.lines
  const text = first.state.name === 'thematic-break' ? '***' : `\\${line!.text}`
  return [{ ...first, lines: [{ text }, ...lines], own: first.own ?? first }, ...parts.slice(1)]
}
