/** The blocks of a text with the lines that say them. */
import type { IBlockState } from '../../types'
import type { ISourceBlock } from '../markdownToState'
import { isBlank } from '../siblings'
import type { ILead } from './containers'
import { type ILine, isBlankLine, linesOf, textOf } from './lines'
import { isSameBlock } from './sameBlocks'

/** How a text is read and written. */
export interface IDialect {
  read(markdown: string): readonly ISourceBlock[]
  write(states: readonly IBlockState[]): string
  /** The document with what its comments hide, where they go over several blocks. */
  hide?(states: readonly IBlockState[]): readonly IBlockState[]
  /** Whoever has chosen an indent for lists wants it everywhere. */
  ownsLists?: boolean
}

/** A block with the lines that say it. */
export interface IPart {
  readonly state: IBlockState
  /** The empty lines before it. What comes first has none. */
  readonly gap?: readonly ILine[]
  readonly lines: readonly ILine[]
  /** What it said before it was edited. */
  readonly former?: IBlockState
  /** As its author wrote it, where something around it asks for another form. */
  readonly own?: IPart
  /** What stands in it, or what that can be told from. */
  readonly inside?: IInside | ISourceBlock
}

/** The content of a list, an item, a quote or a note, with the empty lines around it. */
export interface IInside {
  readonly parts: readonly IPart[]
  readonly head?: readonly ILine[]
  readonly tail?: readonly ILine[]
  readonly lead?: ILead
}

export const BLANK: readonly ILine[] = [{ text: '' }]

export const textIn = (parts: readonly IPart[]) => textOf(linesIn(parts))

export const linesIn = (parts: ReadonlyArray<Pick<IPart, 'gap' | 'lines'>>): ILine[] =>
  parts.flatMap(({ gap = [], lines }, index) => (index > 0 ? [...gap, ...lines] : lines))

/** The blocks that some lines say, and the empty lines around them. */
export function partsOf(lines: readonly ILine[], blocks: readonly ISourceBlock[]) {
  const starts: number[] = []
  let line = 0
  for (const { source } of blocks) {
    starts.push(line + breaksIn(source, source.search(/[^ \t\n]|$/)))
    line += breaksIn(source)
  }
  const head = lines.slice(0, starts[0] ?? 0)
  let gap: readonly ILine[] | undefined
  const parts = blocks.map((source, index): IPart => {
    const own = lines.slice(starts[index], starts[index + 1])
    let end = own.length
    while (end > 0 && isBlankLine(own[end - 1]!)) end -= 1
    const part = { state: source.state, gap, lines: own.slice(0, end), inside: source.token && source }
    gap = own.slice(end)
    return part
  })
  return { head, parts, tail: gap ?? lines }
}

function breaksIn(text: string, end = text.length): number {
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) count += 1
  return count
}

/** Markdown has no word for an empty paragraph among others: nothing is written for it. */
export const told = (states: readonly IBlockState[]) => states.filter((state) => !isBlank(state))

function toldInside(state: IBlockState): IBlockState {
  if (!('children' in state) || state.name === 'table') return state
  const children = told(state.children)
  const kept = children.length > 0 ? children : state.children.slice(0, 1)
  return Object.assign({}, state, { children: kept.map(toldInside) })
}

/** The lines of a block in the writer's own form. */
export const writtenLines = (state: IBlockState, { write }: IDialect): ILine[] =>
  linesOf(write([toldInside(state)]).replace(/\n$/, ''))

/** The same parts for states that say the same; null for others. */
export function adopt(parts: readonly IPart[], states: readonly IBlockState[]): IPart[] | null {
  if (parts.length !== states.length || !parts.every(({ state }, at) => isSameBlock(state, states[at]!))) return null
  return parts.map((part, at) => (part.state === states[at] ? part : { ...part, state: states[at]! }))
}
