/**
 * Each block keeps the lines that its author wrote, with the empty lines before it, and takes them along when it moves.
 * What has changed in the writer's text is carried over to these lines. Then the text is read again: where it says
 * something else, the writer's form stands, first for the changed lines alone.
 */

import { isEqual } from 'es-toolkit'
import { KINDS } from '../../block/kinds'
import type { IBlockState } from '../../types'
import { sameEnds } from '../../utils/ranges'
import { plainText } from '../plainText'
import { isBlank, isList, isSeparated, isWritable, type ListState } from '../siblings'
import { around, type Cluster, clustersOf, isRightAt, LONG_LIST } from './check'
import type { FormerParts } from './formerParts'
import { editedLines, type ILine, inTabs, linesOf, textOf } from './lines'
import { pair } from './pairs'
import { adopt, BLANK, type IDialect, type IPart, itemsIn, linesIn, partsOf, textIn, writtenLines } from './parts'
import { saysSame } from './sameBlocks'
import { editedTable } from './table'

export const isContainer = ({ name }: IBlockState) => ['blocks', 'items'].includes(KINDS[name].holds)

/** Each of more blocks is not tried by itself. */
const MOST_TRIED = 20

/** What the end of a list was a part of before something came into its middle. */
function cutFrom(old: readonly IPart[], state: IBlockState): IPart | undefined {
  const last = isList(state) ? state.children.at(-1) : undefined
  const list = last && old.find((part) => isList(part.state) && isEqual(part.state.children.at(-1), last))
  return list && { ...list, gap: undefined }
}

const hasBlank = (state: IBlockState): boolean =>
  'children' in state &&
  state.name !== 'table' &&
  state.children.some((child, index) => (index > 0 && isBlank(child)) || hasBlank(child))

/** Some items of a list, with the numbers that they have there. */
function itemsOf(list: ListState, start: number, end: number): IBlockState {
  const children = list.children.slice(start, end)
  if (list.name !== 'order-list' || list.meta.repeatsNumber) return Object.assign({}, list, { children })
  return Object.assign({}, list, { children, meta: { ...list.meta, start: list.meta.start + start } })
}

/** Lays out what has changed among some blocks. */
export class Arranger {
  constructor(
    private readonly dialect: IDialect,
    private readonly former?: FormerParts,
  ) {}

  arrange(old: readonly IPart[], next: readonly IBlockState[]): IPart[] {
    const parts = this.#arrange(old, next)
    for (const cluster of clustersOf(old, parts)) this.#mend(old, parts, cluster)
    return parts
  }

  /** With `isAnew` the lines that have changed are as the writer has them. */
  #arrange(old: readonly IPart[], next: readonly IBlockState[], isAnew = false): IPart[] {
    // A book has ten thousand blocks: only the changed ones and their neighbours are looked at.
    const states = old.map(({ state }) => state)
    const same = sameEnds(states, next)
    const [head, tail] = [Math.max(0, same.start - 1), Math.max(0, same.end - 1)]
    const [some, others] = [old.slice(head, old.length - tail), next.slice(head, next.length - tail)]
    const pairs = pair(
      some.map(({ state }) => state),
      others,
    )
    const edited = others.map((state, index) => {
      const known = pairs[index]
      const above = next[head + index - 1]
      const former = known && (some[known.place]!.own ?? some[known.place]!)
      const own = known?.isSame ? former! : this.#own(state, former ?? cutFrom(some, state), isAnew)
      const part = own.state === state ? own : { ...own, state }
      if (part.gap || !above) return part
      return { ...part, gap: isWritable(state) && !isSeparated(above, state, true) ? [] : BLANK }
    })
    return [...old.slice(0, head), ...edited, ...old.slice(old.length - tail)]
  }

  #own(state: IBlockState, before: IPart | undefined, isAnew: boolean): IPart {
    return (
      this.former?.find(state) ?? {
        ...before,
        state,
        former: before?.state,
        lines: (before && this.#edited(before, state, isAnew)) ?? writtenLines(state, this.dialect),
      }
    )
  }

  /** Where the text says something else, the writer's form stands for the least that mends it. */
  #mend(old: readonly IPart[], parts: IPart[], cluster: Cluster): void {
    const { read, write } = this.dialect
    const isRight = () => isRightAt(parts, cluster, this.dialect)
    if (isRight()) return
    const [first, last] = around(parts, cluster)
    const some = parts.slice(first, last)
    const states = some.map(({ state }) => state)
    const text = write(states)
    const written = adopt(partsOf(linesOf(text), this.dialect).parts, states)
    const next = parts.map(({ state }) => state)
    const anew = this.#arrange(old, next, true).slice(first, last)
    const forms = some.map((part, index) => this.#formsOf(part, anew[index]!.lines, written?.[index]?.lines))
    // Nothing says it, such as HTML that is just being typed: the text says what the writer's would.
    const statesOf = (text: string) => read(first > 0 ? `\n${text}` : text).flatMap(({ states }) => states)
    const isAsWritten = () => saysSame(statesOf(`${textIn(parts.slice(first, last))}\n`), statesOf(text))
    for (const isFine of [isRight, isAsWritten]) {
      for (const [start, end] of [cluster, [first, last] as const]) {
        let most = 0
        const take = (form: number) => {
          for (const [index, all] of forms.entries())
            parts[first + index] = all[start <= first + index && first + index < end ? form : 0]!
          return isFine()
        }
        while (most < forms[0]!.length && !take(most)) most += 1
        if (most === forms[0]!.length) continue
        for (let index = start; index < end && end - start > 1 && end - start <= MOST_TRIED; index++) {
          const form = forms[index - first]!
          form.slice(0, most + 1).some((part) => {
            parts[index] = part
            return isFine()
          })
        }
        return
      }
    }
  }

  /**
   * A block as its author wrote it and with an empty line above it, then with ever more of what has changed in it as the
   * writer writes it. Last, in a form that is taken for no other block, whatever stands above.
   */
  #formsOf(part: IPart, anew: readonly ILine[], written?: readonly ILine[]): IPart[] {
    const former = part.own ?? part
    // What says something else by itself is nothing to come back to.
    const isOwn = saysSame(
      this.dialect.read(`${textIn([former])}\n`).flatMap(({ states }) => states),
      [part.state],
    )
    const own = isOwn ? former : undefined
    const gap = part.gap?.length ? part.gap : BLANK
    const lines = written ?? writtenLines(part.state, this.dialect)
    const text = this.#unmistakable(part.state, lines)
    return [
      part,
      { ...part, gap, own },
      { ...part, lines: anew, gap, own },
      { ...part, lines, own },
      { ...part, lines, gap, own },
      { ...part, lines: text, gap, own },
    ]
  }

  /**
   * Dollars begin a formula wherever others follow, and a bracket in a line with a backslash at its end an address. An
   * indent can make code a part of the list above.
   */
  #unmistakable(state: IBlockState, lines: readonly ILine[]): readonly ILine[] {
    if (state.name === 'paragraph')
      return linesOf(plainText(textOf(lines), (text) => !/^ {0,3}(?:\$|\[.*\\$)/m.test(text)))
    if (state.name !== 'code-block') return lines
    return writtenLines({ ...state, meta: { ...state.meta, type: 'fenced' } }, this.dialect)
  }

  #edited({ state: old, lines }: IPart, state: IBlockState, isAnew: boolean): readonly ILine[] | null {
    if (this.dialect.ownsLists && isContainer(state)) return null
    if (isList(old) ? !isList(state) : old.name !== state.name) return null
    if (old.name === 'table' && state.name === 'table' && !isAnew) return editedTable(lines, old, state)
    // An empty paragraph has no lines yet: only its words will tell that the list is loose.
    if (hasBlank(state) && saysSame([old], [state])) return lines
    const edited = this.#inLongList(old, lines, state, isAnew) ?? this.#carried(old, lines, state, isAnew)
    return 'children' in state ? inTabs(edited, lines) : edited
  }

  #carried(old: IBlockState, lines: readonly ILine[], state: IBlockState, isAnew: boolean): readonly ILine[] {
    return editedLines(lines, this.#linesFor(old), this.#linesFor(state), isAnew)
  }

  /** Of a long list what has changed, with its neighbours. Null when that is all of it. */
  #inLongList(old: IBlockState, lines: readonly ILine[], state: IBlockState, isAnew: boolean) {
    if (!isList(old) || !isList(state) || old.children.length < LONG_LIST || !isEqual(old.meta, state.meta)) return null
    const items = itemsIn(lines)
    const same = sameEnds<IBlockState>(old.children, state.children)
    const start = Math.max(0, same.start - 1)
    // What follows a new item has another number.
    const isMoved = state.name === 'order-list' && old.children.length !== state.children.length
    const end = isMoved ? 0 : Math.max(0, same.end - 1)
    if (items.length !== old.children.length || start + end === 0) return null
    const [before, after] = [old, state].map((list) => itemsOf(list, start, list.children.length - end))
    const edited = this.#carried(before!, linesIn(items.slice(start, items.length - end)), after!, isAnew)
    const [head, tail] = [items.slice(0, start), end > 0 ? items.slice(-end) : []]
    return linesIn([...head, { gap: items[start]!.gap, lines: edited }, ...tail])
  }

  /** As the writer has it, but without the widths of columns, which would change with each letter. */
  #linesFor(state: IBlockState): string[] {
    return writtenLines(state, this.dialect).map(({ text }) =>
      /^(?:[ >]|[-+*] |\d+[.)] )*\|.*\|$/.test(text) ? text.replace(/(?<=[^ >]) +(?= \|)|-+(?=-{3})/g, '') : text,
    )
  }
}
