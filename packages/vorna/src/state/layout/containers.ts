/** How items, quotes and notes mark their lines, and what these are for the blocks in them. */
import type { IBlockState } from '../../types'
import type { ContainerState, ListState } from '../siblings'
import { trimEnd } from '../trim'
import { type ILine, widthOf } from './lines'

/** How an item begins. */
export interface IMark {
  indent: string
  marker: string
  /** What stands between the marker and the text; nothing where there is none. */
  space: string
}

/** What stands before the first line of a container's content, and before the others. */
export interface ILead {
  first: string
  rest: string
}

const ITEM = /^([ \t]*)([-+*]|\d{1,9}[.)])(?:([ \t]+)(?=[^ \t])|[ \t]*$)/
const QUOTE = /^[ \t]*> ?/
const NOTE = /^[ \t]*\[\^[^\]]+\]:[ \t]*/

/** What the writer puts before the lines in a container that is no item: a note has its label, all others are quoted. */
export const leadBefore = (state: IBlockState): ILead =>
  state.name === 'footnote' ? { first: `[^${state.meta.identifier}]: `, rest: '    ' } : { first: '> ', rest: '> ' }

/** Where a line begins on the page: tabs reach to every fourth column of it. */
const columnOf = ({ leads = [] }: ILine) => leads.reduceRight((start, { own }) => start + widthOf(own, start), 0)

export function markOn(line: ILine): IMark | null {
  const [start, indent = '', marker = '', space = ''] = ITEM.exec(line.text) ?? []
  return start === undefined ? null : { indent, marker, space }
}

export function leadOf({ indent, marker, space }: IMark, start = 0): ILead {
  const own = indent + marker
  // Further in stands code. A tab is as wide as the marker before it leaves it.
  const isCode = widthOf(space, start + widthOf(own, start)) > 4
  const first = own + ((!isCode && space) || ' ')
  return { first, rest: ' '.repeat(widthOf(first, start)) }
}

/** What the author of a container has put there. */
export function ownLead({ name }: Exclude<ContainerState, ListState>, line: ILine): ILead | null {
  if (name === 'list-item' || name === 'task-list-item') {
    const mark = markOn(line)
    return mark && leadOf(mark, columnOf(line))
  }
  if (name === 'footnote') {
    const [first = ''] = NOTE.exec(line.text) ?? []
    return { first: first === line.text ? `${trimEnd(first)} ` : first, rest: '    ' }
  }
  const [first = '> '] = QUOTE.exec(line.text) ?? []
  return { first, rest: first }
}

/** The indent of a line up to a width. A tab that reaches further is parted. */
function cut(line: ILine, width: number): [lead: string, text: string] {
  const start = columnOf(line)
  let lead = ''
  for (const sign of line.text) {
    if (widthOf(lead, start) >= width || !' \t'.includes(sign)) break
    lead += sign
  }
  const text = line.text.slice(lead.length)
  const surplus = widthOf(lead, start) - width
  if (surplus <= 0) return [lead, text]
  return [lead.slice(0, -1) + ' '.repeat(width - widthOf(lead.slice(0, -1), start)), ' '.repeat(surplus) + text]
}

/** Tabs that would have another width at the start of a line. */
export function withoutTabs(line: ILine): string {
  const { text } = line
  const start = columnOf(line)
  if (start % 4 === 0) return text
  const [indent = ''] = /^[ \t]*(?:(?:[-+*>]|\d{1,9}[.)])[ \t]+)*/.exec(text) ?? []
  let spaces = ''
  for (const sign of indent) spaces += sign === '\t' ? ' '.repeat(widthOf(sign, start + spaces.length)) : sign
  return spaces + text.slice(indent.length)
}

/** The lines of a container without what marks them as its own. */
export function linesInside(lines: readonly ILine[], lead: ILead): ILine[] {
  return lines.map((line, index) => {
    let [own, text] = ['', '']
    if (index === 0) [own, text] = [lead.first.slice(0, line.text.length), line.text.slice(lead.first.length)]
    else if (lead.rest.includes('>')) {
      own = QUOTE.exec(line.text)?.[0] ?? ''
      text = line.text.slice(own.length)
    } else [own, text] = cut(line, lead.rest.length)
    const from = { own, usual: index === 0 ? lead.first : lead.rest, text, whole: line.text }
    return { text, leads: [from, ...(line.leads ?? [])] }
  })
}

/** Quotes have the same mark, with a space behind it or not. */
const isSameLead = (one: string, other: string) => one.replace(/> $/, '>') === other.replace(/> $/, '>')

/** The same the other way round. What has not changed is as it was. */
export function linesAround(inner: readonly ILine[], { first, rest }: ILead): ILine[] {
  return (inner.length > 0 ? inner : [{ text: '' }]).map((line: ILine, index) => {
    const { text, leads } = line
    const usual = index === 0 ? first : rest
    const [from, ...others] = leads ?? []
    if (from?.text === text && isSameLead(from.usual, usual)) return { text: from.whole, leads: others }
    // An empty line does not tell how others begin.
    const isThere = from?.usual === usual && from.text !== ''
    const lead = isThere ? from.own : usual
    // The first space behind the mark of a quote belongs to it, and so does a part of a tab.
    const isApart = isThere && from.text.startsWith('\t')
    const space = lead.endsWith('>') && text.startsWith(' ') && !isApart ? ' ' : ''
    const moved = isThere ? text : withoutTabs(line)
    // Whoever goes on in plain text writes behind the marker of a new item.
    const empty = index === 0 && !leads && !rest.includes('>') ? lead : lead.trimEnd()
    return { text: text ? lead + space + moved : empty, leads: others }
  })
}
