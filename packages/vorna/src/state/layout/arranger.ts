/**
 * Each block keeps the lines that its author wrote, with the empty lines before it, and takes them along when it moves,
 * also out of an item or into one: each list, item and quote lays out what stands in it. Then the text is read again.
 * Where it says something else, the writer's form stands for the least that mends it.
 */

import { isEqual, pick } from 'es-toolkit'
import type { IBlockState } from '../../types'
import { sameEnds } from '../../utils/ranges'
import { plainText } from '../plainText'
import { type ItemState, isContainer, isList, isSeparated, isWritable, type ListState } from '../siblings'
import { trimStart } from '../trim'
import { around, type Cluster, clustersOf, isLines, isRightAt, type ReadParts, readingIn, readingOf } from './check'
import { type ILead, type IMark, leadBefore, leadOf, linesAround, withoutTabs } from './containers'
import type { FormerParts } from './formerParts'
import { contentOf, insideOf, markIn } from './inside'
import { editedLines, type ILine, inTabs, isBlankLine, linesOf, textOf, widthOf } from './lines'
import { keyOf, pair } from './pairs'
import { BLANK, type IDialect, type IInside, type IPart, linesIn, writtenLines } from './parts'
import { saysSame } from './sameBlocks'
import { editedTable } from './table'

/** Each of more blocks is not tried by itself. */
const MOST_TRIED = 20

/** What some blocks stand in. */
interface IPlace {
  /** An item, whose list can be loose. */
  list?: { isLoose: boolean; mark: IMark; nested: () => IMark | undefined }
  depth: number
  /** Where its lines begin on the page. */
  column: number
  /** The list above or below a new one. */
  beside?: IPart
  read: ReadParts
  /** With the writer's form for what has changed where the author's does not say the same. */
  isCareful: boolean
}

type Lines = Pick<IPart, 'lines' | 'inside'>

/** Lays out what has changed among some blocks. */
export class Arranger {
  #old: readonly IPart[] = []
  #next: readonly IBlockState[] = []
  #gone: IPart[] | undefined

  constructor(
    private readonly dialect: IDialect,
    private readonly former?: FormerParts,
  ) {}

  arrange(old: readonly IPart[], next: readonly IBlockState[]): IPart[] {
    this.#old = old
    this.#next = next
    return this.#checked(old, next, { depth: 0, column: 0, read: readingOf(this.dialect), isCareful: false })
  }

  #checked(old: readonly IPart[], next: readonly IBlockState[], place: IPlace): IPart[] {
    const parts = this.#arrange(old, next, { ...place, isCareful: false })
    for (const cluster of clustersOf(old, parts)) this.#mend(old, parts, cluster, place)
    return parts
  }

  #arrange(old: readonly IPart[], next: readonly IBlockState[], place: IPlace): IPart[] {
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
      const near = [pairs[index - 1], pairs[index + 1]].map((pair) => pair && some[pair.place])
      const beside = near.find((part) => part && isList(part.state))
      const own = known?.isSame ? former! : this.#own(state, former, { ...place, beside })
      const part = own.state === state ? own : { ...own, state }
      if (part.gap || !above) return part
      const isApart = !isWritable(state) || isSeparated(above, state, place.list?.isLoose ?? true)
      return { ...part, gap: isApart ? BLANK : [] }
    })
    return [...old.slice(0, head), ...edited, ...old.slice(old.length - tail)]
  }

  #own(state: IBlockState, before: IPart | undefined, place: IPlace): IPart {
    const known = place.depth === 0 ? this.former?.find(state, before) : undefined
    if (known) return known
    const gone = this.#find(state)
    const { lines, inside } = gone ??
      this.#lines(state, before, place) ?? { lines: writtenLines(state, this.dialect), inside: undefined }
    const isTabbed = before && 'children' in state && place.depth === 0 && !place.isCareful
    const shown = isTabbed ? inTabs(lines, before.lines) : lines
    return { ...before, state, former: before?.state, inside, lines: shown }
  }

  /** What stood somewhere in the blocks that have changed, and may have moved. */
  #find(state: IBlockState): IPart | undefined {
    if (!this.#gone) {
      this.#gone = []
      this.#collect(this.#old, this.#next)
    }
    const key = keyOf(state)
    return this.#gone.find((part) => keyOf(part.state) === key && isEqual(part.state, state))
  }

  #collect(old: readonly IPart[], next: readonly IBlockState[]): void {
    const { start, end } = sameEnds(
      old.map(({ state }) => state),
      next,
    )
    for (const [index, part] of old.slice(start, old.length - end).entries()) {
      this.#gone!.push(part)
      const other = next[start + index]
      const isOther = !other || !('children' in other) || start + index >= next.length - end
      this.#collect(insideOf(part, this.dialect)?.parts ?? [], isOther ? [] : other.children)
    }
  }

  #lines(state: IBlockState, before: IPart | undefined, place: IPlace): Lines | null {
    if (this.dialect.ownsLists && isContainer(state)) return null
    if (isList(state)) return this.#list(state, before, place)
    const isLike = before?.state.name === state.name
    if (isContainer(state)) return this.#container(state, isLike ? before : undefined, place)
    if (!isLike) return null
    if (before.state.name === 'table' && state.name === 'table') {
      const lines = editedTable(before.lines, before.state, state)
      return lines && { lines }
    }
    if (place.isCareful) return null
    const [old, next] = [before.state, state].map((state) => writtenLines(state, this.dialect)) as [ILine[], ILine[]]
    const own = [...before.lines]
    // Nothing closes the author's code, and empty lines at its end are none of its own.
    if (own.length < old.length) {
      for (const lines of [old, next]) lines.pop()
      while (own.length < old.length) own.push({ text: '' })
    }
    // Empty lines around code that are not shown are no part of what was edited.
    const hidden = own.length - old.length
    if (state.name === 'code-block' && hidden > 0) {
      const above = Math.min(
        hidden,
        own.slice(1).findIndex((line) => !isBlankLine(line)),
      )
      for (const lines of [old, next]) {
        lines.splice(1, 0, ...own.slice(1, 1 + above))
        lines.splice(-1, 0, ...own.slice(-1 - hidden + above, -1))
      }
    }
    return { lines: editedLines(own, textOf(old), textOf(next)) }
  }

  #container(
    state: IBlockState,
    before: IPart | undefined,
    place: IPlace,
    lead?: ILead,
    list?: IPlace['list'],
  ): Lines | null {
    if (!('children' in state)) return null
    const inside = before && insideOf(before, this.dialect)
    if (before && !inside) return null
    const { parts, head = [], tail = [], lead: own }: IInside = inside ?? { parts: [] }
    const usual = leadBefore(state)
    // A note can have another name now.
    const isSame = before && isEqual(leadBefore(before.state), usual)
    const marks = lead ?? (isSame ? own : undefined) ?? usual
    const column = place.column + widthOf(marks.rest, place.column)
    const read = readingIn(place.read, state, marks)
    const inner: IPlace = { list, depth: place.depth + 1, column, read, isCareful: place.isCareful }
    const children = contentOf(state)
    const next = place.isCareful ? this.#checked(parts, children, inner) : this.#arrange(parts, children, inner)
    const [first] = next
    if (first && list) next[0] = outdented(first)
    return {
      lines: linesAround([...head, ...linesIn(next), ...tail], marks),
      inside: { parts: next, head, tail, lead: marks },
    }
  }

  #list(state: ListState, before: IPart | undefined, place: IPlace): Lines | null {
    const old = before && isList(before.state) ? before.state : undefined
    const items = (old && insideOf(before!, this.dialect)?.parts) ?? []
    if (old && items.length === 0) return null
    const pairs = pair(
      items.map(({ state }) => state),
      state.children,
    )
    const nested = () => {
      const holder = items.find(({ state }) => 'children' in state && state.children.some(isList))
      const list = holder && insideOf(holder, this.dialect)?.parts.find(({ state }) => isList(state))
      return markIn(list)
    }
    const isSpacing = old?.meta.loose !== state.meta.loose && isEqual(old?.children, state.children)
    // A new item goes with the one above it.
    let above = 0
    const parts = state.children.map((item, index): IPart => {
      above = pairs[index - 1]?.place ?? above
      const known = pairs[index]
      const source = known ? items[known.place] : this.#find(item)
      const before = old && known ? markerFor(old, known.place) : ''
      const marker = markerFor(state, index)
      if (known?.isSame && before === marker) return source!.state === item ? source! : { ...source!, state: item }
      const own = markIn(source)
      const usual = markIn(items[above] ?? place.beside) ?? (items.length === 0 ? place.list?.nested() : undefined)
      const wasAt = source?.lines[0]?.leads?.length ?? 0
      const spaces = [usual?.space, place.list?.mark.space]
      if (known || own?.marker.at(-1) === marker.at(-1)) spaces.unshift(own?.space)
      const mark: IMark = {
        indent: (known || wasAt === place.depth ? own?.indent : undefined) ?? usual?.indent ?? '',
        marker: movedNumber(marker, before, own?.marker),
        space: spaces.find(Boolean) || ' ',
      }
      const list = { isLoose: state.meta.loose, mark, nested }
      const lines = this.#container(item, source, place, leadOf(mark, place.column), list)
      return { state: item, gap: known && source?.gap, ...(lines ?? { lines: this.#writtenItem(state, item, mark) }) }
    })
    const usualGap = state.meta.loose ? BLANK : []
    const spaced = parts.map((part, index) => {
      if (part.gap && !isSpacing) return part
      const near = isSpacing ? undefined : (parts.slice(index).find(({ gap }) => gap) ?? parts[index - 1])
      return { ...part, gap: near?.gap ?? usualGap }
    })
    return { lines: linesIn(spaced), inside: { parts: spaced } }
  }

  #writtenItem(list: ListState, item: ItemState, mark: IMark): ILine[] {
    const meta = list.name === 'order-list' ? { ...list.meta, start: Number.parseInt(mark.marker, 10) } : list.meta
    const state = Object.assign({}, list, { children: [item], meta })
    return writtenLines(state, this.dialect).map(({ text }) => ({ text: text && mark.indent + text }))
  }

  /** Where the text says something else, the writer's form stands for the least that mends it. */
  #mend(old: readonly IPart[], parts: IPart[], cluster: Cluster, place: IPlace): void {
    // Where a neighbour changes as well, so can what stands beside that.
    const isRight = (some: Cluster) => isRightAt(parts, some, place.read)
    if (isRight(cluster)) return
    const near = around(parts, cluster)
    const [first, last] = around(parts, near)
    const some = parts.slice(first, last)
    const written = { ...some[0]!, lines: linesOf(this.dialect.write(some.map(({ state }) => state))) }
    const next = parts.map(({ state }) => state)
    const anew = this.#arrange(old, next, { ...place, isCareful: true }).slice(first, last)
    const forms = some.map((part, index) => this.#formsOf(part, pick(anew[index]!, ['lines', 'inside']), place))
    const settle = (some: Cluster, isFine: (some: Cluster) => boolean): boolean => {
      const [start, end] = some
      const take = (form: number) => {
        for (const [index, all] of forms.entries())
          parts[first + index] = all[start <= first + index && first + index < end ? form : 0]!
        return isFine(some)
      }
      const most = forms[0]!.findIndex((_, form) => take(form))
      for (let index = start; most > 0 && index < end && end - start > 1 && end - start <= MOST_TRIED; index++) {
        forms[index - first]!.slice(0, most + 1).some((part) => {
          parts[index] = part
          return isFine(some)
        })
      }
      return most >= 0
    }
    // Nothing says it, such as HTML that is just being typed: the text says what the writer's would.
    const isAsWritten = () => saysSame(place.read(parts.slice(first, last)), place.read([written]))
    for (const isFine of [isRight, isAsWritten])
      for (const some of [cluster, near, [first, last] as const]) if (settle(some, isFine)) return
    settle([first, last], () => true)
    for (let index = cluster[0]; index < cluster[1]; index++) parts[index] = forms[index - first]!.at(-1)!
  }

  /**
   * A block as its author wrote it and with an empty line above it, then with ever more of what has changed in it as the
   * writer writes it. Last, in a form that is taken for no other block, whatever stands above.
   */
  #formsOf(part: IPart, anew: Lines, { read }: IPlace): IPart[] {
    const former = part.own ?? part
    // What says something else by itself is nothing to come back to.
    const isOwn = saysSame(read([former]), [part.state])
    const own = isOwn ? former : undefined
    const other = this.#closed(part) ?? anew
    const gap = part.gap?.length ? part.gap : BLANK
    const written = { lines: this.#unmistakable(part.state, read), inside: undefined, own }
    const out = outdented(part)
    return [
      part,
      { ...part, gap, own },
      { ...out, own },
      { ...out, gap, own },
      { ...part, ...other, own },
      { ...part, ...other, gap, own },
      { ...part, ...written },
      { ...part, ...written, gap },
    ]
  }

  /** Code that nothing closes, with its author's fence below it. */
  #closed({ state, lines }: IPart): Lines | undefined {
    const [fence] = (!isLines(state) && /^ *(?:`{3,}|~{3,})/.exec(lines[0]!.text)) || []
    const missing = fence && writtenLines(state, this.dialect).slice(lines.length, -1)
    return missing ? { lines: [...lines, ...missing, { text: fence }] } : undefined
  }

  /** Dollars begin a formula wherever others follow, and an indent can make a block a part of the list above. */
  #unmistakable(state: IBlockState, read: ReadParts): readonly ILine[] {
    if (state.name === 'code-block')
      return writtenLines({ ...state, meta: { ...state.meta, type: 'fenced' } }, this.dialect)
    const isRead = (text: string, meant = state) => saysSame(read([{ state, lines: linesOf(text) }]), [meant])
    if (state.name === 'thematic-break') {
      const text = trimStart(state.text)
      // Behind an item's marker the same signs would be one break with it.
      return linesOf(isRead(text) ? text : '___')
    }
    if (!isLines(state)) return writtenLines(state, this.dialect)
    const text = textOf(writtenLines({ ...state, text: trimStart(state.text) }, this.dialect))
    const isText = (text: string) => state.name !== 'paragraph' || isRead(text, { ...state, text })
    return linesOf(plainText(text, (text) => !/^ {0,3}\$/m.test(text) && isText(text)))
  }
}

/** As the writer has it. */
function markerFor(list: ListState, index: number): string {
  if (list.name !== 'order-list') return list.meta.marker
  return `${list.meta.start + (list.meta.repeatsNumber ? 0 : index)}${list.meta.delimiter}`
}

/** Numbers may have a sense of their own: those behind a new item move on from there. */
function movedNumber(marker: string, before: string, own = ''): string {
  const [number, old, there] = [marker, before, own].map((text) => Number.parseInt(text, 10)) as [
    number,
    number,
    number,
  ]
  const moved = there + number - old
  if (Number.isNaN(moved)) return marker
  // Where several have the same number, none of them goes below the first.
  return `${moved < Math.min(1, number) ? there : moved}${marker.at(-1)}`
}

/** Behind a marker spaces would move all that belongs to the item. */
function outdented(part: IPart): IPart {
  const { state, lines } = part
  const [indent = ''] =
    (isList(state) || state.name === 'paragraph') && lines[0] ? (/^ */.exec(lines[0].text) ?? []) : []
  if (!indent) return part
  const isIn = (line: ILine, index: number) => (index === 0 || isList(state)) && line.text.startsWith(indent)
  const moved = (line: ILine) => ({ ...line, text: withoutTabs(line).slice(indent.length) })
  return { ...part, lines: lines.map((line, index) => (isIn(line, index) ? moved(line) : line)) }
}
