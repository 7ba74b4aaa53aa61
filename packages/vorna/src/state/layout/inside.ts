/** The blocks of lists, items, quotes and notes, with the lines that say them there. */
import type { IBlockState } from '../../types'
import { isList } from '../siblings'
import { type IMark, itemsIn, linesInside, markOf, ownLead } from './containers'
import { adopt, BLANK, type IDialect, type IInside, type IPart, partsOf, told } from './parts'

/** What stands in a container. The box of a task is a part of its text, whatever that looks like. */
export function contentOf(state: Extract<IBlockState, { children: unknown }>): readonly IBlockState[] {
  const content = told(state.children)
  if (state.name !== 'task-list-item') return content
  const box = `[${state.meta.checked ? 'x' : ' '}] `
  const [first, ...others] = content
  if (first?.name !== 'paragraph') return [{ name: 'paragraph', text: box }, ...content]
  return [{ ...first, text: box + first.text }, ...others]
}

function withUsualBox([first, ...others]: readonly IPart[]): IPart[] {
  if (first?.state.name !== 'paragraph') return first ? [first, ...others] : []
  const text = first.state.text.replace(/^\[[ xX]\][ \t]*/, (box) => `${box.slice(0, 3).toLowerCase()} `)
  return [{ ...first, state: { ...first.state, text } }, ...others]
}

/** What stands in a list, an item, a quote or a note. */
export function insideOf({ state, lines, inside }: IPart, dialect: IDialect): IInside | null {
  if (inside) return inside
  if (!('children' in state) || state.name === 'table' || !lines[0]) return null
  if (isList(state)) {
    const items = itemsIn(lines)
    if (items.length !== state.children.length) return null
    return {
      parts: items.map(({ gap, lines }, at) => ({
        state: state.children[at]!,
        gap: at > 0 ? gap : undefined,
        lines,
      })),
    }
  }
  const lead = ownLead(state, lines[0])
  if (!lead) return null
  const isInItem = state.name !== 'block-quote' && state.name !== 'footnote'
  for (const hasTabs of [false, true]) {
    // Nothing in there is front matter.
    const inner = [...BLANK, ...linesInside(state, lines, lead, hasTabs)]
    const { parts, tail } = partsOf(inner, dialect, null, isInItem)
    const own = adopt(state.name === 'task-list-item' ? withUsualBox(parts) : parts, contentOf(state))
    if (!own) continue
    const [first, ...others] = own
    if (!first) return { parts: [], lead }
    return { parts: [{ ...first, gap: undefined }, ...others], head: first.gap?.slice(1) ?? [], tail, lead }
  }
  return null
}

/** How an item begins, or a list with its first one. */
export function markIn(part: IPart | undefined): IMark | undefined {
  const [line] = part?.lines ?? []
  const lead = part?.inside?.lead
  return (line && markOf(lead ? { ...line, text: `${lead.first}.` } : line)) ?? undefined
}
