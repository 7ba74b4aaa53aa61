/**
 * Each block keeps the lines that its author wrote, with the empty lines before it, and takes them along when it moves.
 * What has changed in the writer's text is carried over to these lines, and items are laid out like the others of their
 * list. Then the text is read again: where it says something else, the writer's form stands, for the innermost blocks first.
 */

import { isEqual } from 'es-toolkit'
import { KINDS } from '../../block/kinds'
import type { IBlockState } from '../../types'
import { sameEnds } from '../../utils/ranges'
import { BLOCK_LIKE } from '../dialect/sourceText'
import { isBlank, isList, isSeparated, isWritable, type ListState, markOf } from '../siblings'
import { trimStart } from '../trim'
import { around, type Cluster, clustersOf, isRightAt, LISTS } from './check'
import type { FormerParts } from './formerParts'
import { contentOf, formOf, type IItemForm, type IItemLines, itemsIn } from './items'
import { editedLines, type ILine, inTabs, isBlankLine, isOneLine, linesOf } from './lines'
import {
  boxOf,
  columnOfLists,
  fitted,
  flush,
  gapOfItem,
  marked,
  markerOf,
  narrowed,
  nestedIn,
  numberAt,
  withBox,
} from './marks'
import { pair } from './pairs'
import { adopt, BLANK, type IDialect, type IPart, linesIn, partsOf, textIn, told, writtenLines } from './parts'
import { saysSame } from './sameBlocks'
import { editedTable } from './table'

/** Where blocks stand. */
interface IPlace {
  /** In how many others. */
  depth: number
  isTight?: boolean
  /** How a list in there begins. */
  item?: IItemForm
}

export const isContainer = ({ name }: IBlockState) => ['blocks', 'items'].includes(KINDS[name].holds)

/** Each of more blocks is not tried by itself. */
const MOST_TRIED = 20

function escaped(line: ILine): ILine {
  const [indent = ''] = /^ */.exec(line.text) ?? []
  const text = line.text.slice(indent.length)
  if (indent.length > 3 || !BLOCK_LIKE.test(text)) return line
  return { text: indent + text.replace(/^(?=\D)|(?<=^\d+)(?=\D)/, '\\') }
}

/** What the end of a list was a part of before something came into its middle. */
function cutFrom(old: readonly IPart[], state: IBlockState): IPart | undefined {
  const last = isList(state) ? state.children.at(-1) : undefined
  const list = last && old.find((part) => isList(part.state) && isEqual(part.state.children.at(-1), last))
  return list && { ...list, gap: undefined }
}

/** Nobody nests blocks deeper. */
const MOST_NESTED = 8

/** Lays out what has changed among some blocks. */
export class Arranger {
  /** What has changed so deep inside of the outermost blocks is written anew. */
  #anewFrom = Number.POSITIVE_INFINITY

  constructor(
    private readonly dialect: IDialect,
    private readonly former?: FormerParts,
  ) {}

  arrange(old: readonly IPart[], next: readonly IBlockState[]): IPart[] {
    const parts = this.#arrange(old, next)
    for (const cluster of clustersOf(old, parts)) this.#mend(old, parts, cluster)
    return parts
  }

  #arrange(old: readonly IPart[], next: readonly IBlockState[], place: IPlace = { depth: 0 }): IPart[] {
    // A book has ten thousand blocks: only the changed ones and their neighbours are looked at.
    const states = old.map(({ state }) => state)
    const same = sameEnds(states, next)
    const [head, tail] = [Math.max(0, same.start - 1), Math.max(0, same.end - 1)]
    return [
      ...old.slice(0, head),
      ...this.#arrangeSome(
        old.slice(head, old.length - tail),
        next.slice(head, next.length - tail),
        place,
        next[head - 1],
      ),
      ...old.slice(old.length - tail),
    ]
  }

  #arrangeSome(old: readonly IPart[], next: readonly IBlockState[], place: IPlace, before?: IBlockState): IPart[] {
    const pairs = pair(
      old.map(({ state }) => state),
      next,
    )
    return next.map((state, index) => {
      const known = pairs[index]
      const above = next[index - 1] ?? before
      const former = known && (old[known.place]!.own ?? old[known.place]!)
      const own = known?.isSame ? former! : this.#own(state, former ?? cutFrom(old, state), place)
      const part = own.state === state ? own : { ...own, state }
      const isBelowSame = known?.isSame && (index === 0 || pairs[index - 1]?.isSame)
      const keepsGap = part.gap && (this.#anewFrom < 0 || place.depth < this.#anewFrom || isBelowSame)
      return keepsGap || !above ? part : { ...part, gap: this.#gap(above, state, place) }
    })
  }

  #own(state: IBlockState, before: IPart | undefined, place: IPlace): IPart {
    const former = place.depth === 0 && this.former?.find(state)
    if (former) return former
    if (before && this.#anewFrom < 0)
      return { ...before, state, lines: this.#carried(before.lines, [before.state], [state], this.#anewFrom < -1) }
    if (!before || place.depth >= this.#anewFrom) return { ...before, state, lines: this.#written(state, place) }
    return { ...before, state, lines: this.#edited(before, state, place) }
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
    // From the innermost blocks outwards.
    const anew = Array.from({ length: MOST_NESTED }, (_, index) => {
      // First line by line, however it is nested.
      this.#anewFrom = index < 2 ? -1 - index : MOST_NESTED - index
      return this.#arrange(old, next).slice(first, last)
    })
    this.#anewFrom = Number.POSITIVE_INFINITY
    const forms = some.map((part, index) =>
      this.#formsOf(
        part,
        anew.map((parts) => parts[index]!.lines),
        written?.[index]?.lines,
      ),
    )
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
   * writer writes it. Last, a text that looks like another block says that it is none.
   */
  #formsOf(part: IPart, anew: ReadonlyArray<readonly ILine[]>, written?: readonly ILine[]): IPart[] {
    const former = part.own ?? part
    // What says something else by itself is nothing to come back to.
    const isOwn = saysSame(
      this.dialect.read(`${textIn([former])}\n`).flatMap(({ states }) => states),
      [part.state],
    )
    const own = isOwn ? former : undefined
    const gap = part.gap?.length ? part.gap : BLANK
    const lines = written ?? writtenLines(part.state, this.dialect)
    const text = part.state.name === 'paragraph' ? linesOf(trimStart(part.state.text)).map(escaped) : lines
    return [
      part,
      { ...part, gap, own },
      ...anew.map((lines) => ({ ...part, lines, gap, own })),
      { ...part, lines, own },
      { ...part, lines, gap, own },
      { ...part, lines: text, gap, own },
    ]
  }

  #gap(above: IBlockState, state: IBlockState, { isTight = false }: IPlace): readonly ILine[] {
    return isWritable(state) && !isSeparated(above, state, !isTight) ? [] : BLANK
  }

  /** A new block. A list in an item has its own ones as far from their markers. */
  #written(state: IBlockState, { item }: IPlace): readonly ILine[] {
    const isOwn = item && isList(state) && !this.dialect.ownsLists
    const lines = isOwn && this.#list(Object.assign({}, state, { children: [] }), [], state, 0, item)
    return lines || writtenLines(state, this.dialect)
  }

  #edited({ state: old, lines }: IPart, state: IBlockState, place: IPlace): readonly ILine[] {
    const edited = this.#inOwnForm(old, lines, state, place.depth + 1) ?? this.#written(state, place)
    return place.depth === 0 && 'children' in state ? inTabs(edited, lines) : edited
  }

  #inOwnForm(old: IBlockState, lines: readonly ILine[], state: IBlockState, depth: number): readonly ILine[] | null {
    if (this.dialect.ownsLists && isContainer(state)) return null
    if (isList(old) && isList(state)) return this.#list(old, lines, state, depth)
    if (old.name !== state.name) return null
    if (old.name === 'table' && state.name === 'table') return editedTable(lines, old, state)
    // Others that hold blocks are written anew.
    return this.#carried(lines, [old], [state])
  }

  #carried(
    lines: readonly ILine[],
    old: readonly IBlockState[],
    next: readonly IBlockState[],
    isAnew = false,
  ): ILine[] {
    return editedLines(lines, this.#linesFor(old), this.#linesFor(next), isAnew)
  }

  /** As the writer has them, but without the widths of columns, which would change with each letter. */
  #linesFor(states: readonly IBlockState[]): string[] {
    const [first, ...others] = states
    // What only looks like another block while it is typed is closed when the text is read again.
    if (first?.name === 'paragraph' && others.length === 0) return first.text.split('\n')
    return this.dialect
      .write(states)
      .replace(/\n$/, '')
      .split('\n')
      .map((line) => (/^[ >]*\|.*\|$/.test(line) ? line.replace(/ +(?= \|)|-+(?=-{3})/g, '') : line))
  }

  /** What stands behind a marker, and begins there. */
  #inside(content: readonly ILine[], old: readonly IBlockState[], next: readonly IBlockState[], place: IPlace) {
    const [before, after] = [old, next].map((states) => this.#linesFor(told(states))) as [string[], string[]]
    if (place.depth < this.#anewFrom && isOneLine(before, after)) return editedLines(content, before, after)
    const start = content.findIndex((line) => !isBlankLine(line))
    // The line that waited for words is where they stand now.
    const { parts, tail } = start < 0 ? { parts: [], tail: [] } : partsOf(content.slice(start), this.dialect)
    const own = adopt(parts, told(old))
    // Without its marks it is read in another way.
    if (!own && place.depth < this.#anewFrom) return this.#carried(content, old, next)
    const [first, ...others] = this.#arrange(own ?? [], told(next), place)
    if (!first) return BLANK
    const isFirstLine = first.lines[0]?.within && first.lines[0].within.line === content[start]?.within?.line
    const flushed = isFirstLine ? first : { ...first, lines: flush(first.lines) }
    return [...content.slice(0, Math.max(start, 0)), ...linesIn([flushed, ...others]), ...tail]
  }

  #list(
    old: ListState,
    lines: readonly ILine[],
    list: ListState,
    depth: number,
    usual?: IItemForm,
  ): readonly ILine[] | null {
    const items = LISTS.get(lines)?.items ?? itemsIn(lines)
    if (items.length !== old.children.length) return null
    const pairs = pair(old.children, list.children)
    const formAt = (place: number) => formOf(items[place]!.lines[0]!, old.name === 'task-list')!
    const listColumn = columnOfLists(items)
    const keepsMarks = old.name === list.name && markOf(old) === markOf(list)
    const result: IItemLines[] = []
    for (const [index, item] of list.children.entries()) {
      const known = pairs[index]
      const own = known && items[known.place]!
      const gap = own && known.place > 0 ? own.gap : gapOfItem(list, items, result.at(-1), pairs[index + 1]?.place)
      if (own && known.isSame && keepsMarks && numberAt(old, known.place) === numberAt(list, index)) {
        result.push(gap === own.gap ? own : { gap, lines: own.lines })
        continue
      }
      const last = result.at(-1)
      const lastForm = last && formOf(last.lines[0]!, list.name === 'task-list')
      const model = known ? formAt(known.place) : (lastForm ?? usual ?? formAt(0))
      const marker = markerOf(list, index, old, known && { place: known.place, marker: model.marker }, lastForm)
      const box = item.name === 'task-list-item' ? boxOf(item.meta.checked, model.box) : ''
      const usualForm = fitted(model, marker, !isBlank(item.children[0]))
      const form = depth >= this.#anewFrom ? narrowed(usualForm) : usualForm
      const before = known ? withBox(old.children[known.place]!.children, model.box) : []
      const next = withBox(item.children, box)
      const written = own ? contentOf(own.lines, model) : []
      const place = { depth, isTight: !list.meta.loose, item: nestedIn(form, listColumn) }
      const content = own && isEqual(before, next) ? written : this.#inside(written, before, next, place)
      result.push({ gap, lines: marked(content, form, own?.lines[0]) })
    }
    // A blank paragraph in an item has no lines yet: those around its words will tell that the list is loose.
    const isAwaited = list.children.some(({ children }) => children.some((child, index) => index > 0 && isBlank(child)))
    // Items that have come from another list bring the gaps of that one.
    for (const index of isAwaited ? [] : misspaced(result, list.meta.loose)) {
      result[index] = { gap: list.meta.loose ? BLANK : [], lines: result[index]!.lines }
    }
    const edited = linesIn(result)
    LISTS.set(edited, { items: result, changed: [...result.keys()].filter((index) => result[index] !== items[index]) })
    return edited
  }
}

/** The items whose gaps make a list read as loose though it is not, or the other way round. */
function misspaced(items: readonly IItemLines[], isLoose: boolean): number[] {
  const [, ...following] = items.keys()
  const spaced = following.filter((index) => items[index]!.gap.length > 0)
  if (!isLoose) return spaced
  const isTold = spaced.length > 0 || items.some(({ lines }) => lines.some(isBlankLine))
  return isTold ? [] : following
}
