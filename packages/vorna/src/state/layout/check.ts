/** Whether a text that was put together says what it should. It is read again only where the edit could reach. */

import { isEqual } from 'es-toolkit'
import type { IBlockState } from '../../types'
import { sameEnds } from '../../utils/ranges'
import { isList } from '../siblings'
import { type ILead, linesAround } from './containers'
import { contentOf } from './inside'
import { BLANK, type IDialect, type IPart, linesIn, textIn } from './parts'
import { saysSame } from './sameBlocks'

/** Parts in a row of which each is new or stands under another one than before. */
export type Cluster = readonly [start: number, end: number]

export function clustersOf(old: readonly IPart[], parts: readonly IPart[]): Cluster[] {
  const { start: head, end: tail } = sameEnds(old, parts)
  const places = new Map(old.slice(head, old.length - tail).map((part, place) => [part, head + place]))
  const clusters: Array<[number, number]> = []
  // What follows the change has another one above it.
  for (let index = head; index < Math.min(parts.length, parts.length - tail + 1); index++) {
    const part = parts[index]!
    const place = index < parts.length - tail ? places.get(part) : index - parts.length + old.length
    if (place !== undefined && (index > 0 ? parts[index - 1] === old[place - 1] : place === 0)) continue
    const last = clusters.at(-1)
    if (last && index - last[1] < 2) last[1] = index + 1
    else clusters.push([index, index + 1])
  }
  return clusters
}

/** Whether a line of a block can look like the first one of another. */
export const isLines = (state: IBlockState) => state.name === 'paragraph' || state.name === 'setext-heading'

/** Formulas begin and end far from each other. */
const DOLLARS = /^ {0,3}\${1,2}|\${1,2}[ \t]*$/m
const isOpen = ({ state }: IPart) => isLines(state) && state.text.includes('$') && DOLLARS.test(state.text)
/** No formula goes on behind an empty line with a heading below it. */
const endsFormula = ({ state, gap = [] }: IPart) => state.name === 'atx-heading' && gap.length > 0

/** What the text around some parts is read with: as much as could reach in there, or be reached. */
export function around(parts: readonly IPart[], [start, end]: Cluster): Cluster {
  let first = Math.max(0, start - 1)
  let last = Math.min(parts.length, end + 1)
  for (let index = first; index > 0 && !endsFormula(parts[index]!); index--)
    if (isOpen(parts[index - 1]!)) first = index - 1
  if (parts.slice(first, last).some(isOpen)) while (last < parts.length && !endsFormula(parts[last - 1]!)) last += 1
  return [first, last]
}

const LONG_LIST = 40

/** Of a long list the ends and what has changed, each with its neighbours: the others read as they did. */
function abridge(part: IPart): IPart {
  const { state, lines, former, inside } = part
  if (!isList(state) || state.children.length < LONG_LIST || !former || !isList(former)) return part
  if (!inside || !('parts' in inside)) return part
  const { start, end } = sameEnds<IBlockState>(former.children, state.children)
  const count = state.children.length
  const isNear = (_: unknown, place: number) =>
    place < 2 || place >= count - 2 || (place >= start - 1 && place <= count - end)
  let line = 0
  const items = inside.parts.map(({ gap = [], lines: own }, place) => {
    const first = line
    line += own.length + (place > 0 ? gap.length : 0)
    return lines.slice(first, line)
  })
  return {
    ...part,
    lines: items.filter(isNear).flat(),
    state: Object.assign({}, state, { children: state.children.filter(isNear) }),
  }
}

/** What some blocks are read as where they stand. */
export type ReadParts = (parts: readonly IPart[]) => readonly IBlockState[]

/** At the start of a text stands front matter only where that is meant. */
export const readingOf =
  ({ read }: IDialect): ReadParts =>
  (parts) =>
    read(`${parts[0]?.state.name === 'frontmatter' ? '' : '\n'}${textIn(parts)}\n`).map(({ state }) => state)

/** In a quote, an item or a note: below some other text, but for what comes first there. */
export const readingIn =
  (place: ReadParts, container: IBlockState, lead: ILead): ReadParts =>
  (parts) => {
    const isTask = container.name === 'task-list-item'
    const [first] = 'children' in container ? contentOf(container) : []
    // The box of a task is put before its text each time.
    const isFirst = isEqual(first, parts[0]?.state)
    const above = isFirst ? [] : [{ text: 'a' }, ...BLANK]
    const lines = linesAround([...above, ...linesIn(parts)], lead)
    const [state, ...others] = place([{ state: container, lines }])
    const holder = state && isList(state) ? state.children[0] : state
    if (!holder || !('children' in holder) || others.length > 0) return others
    return (isTask ? contentOf(holder) : holder.children).slice(isFirst ? 0 : 1)
  }

export function isRightAt(parts: readonly IPart[], cluster: Cluster, read: ReadParts): boolean {
  const some = parts.slice(...around(parts, cluster)).map(abridge)
  return saysSame(
    read(some),
    some.map(({ state }) => state),
  )
}
