/** The blocks of lists, items, quotes and notes, with the lines that say them there. */
import type { IBlockState } from '../../types'
import { type ISourceBlock, sourcesInside } from '../markdownToState'
import { isContainer, isList } from '../siblings'
import { type IMark, itemsIn, linesInside, markOf, ownLead } from './containers'
import { type IDialect, type IInside, type IPart, partsOf, textIn, told } from './parts'
import { isSameBlock } from './sameBlocks'

/** What stands in a container. The box of a task is a part of its text, whatever that looks like. */
export function contentOf(state: Extract<IBlockState, { children: unknown }>): readonly IBlockState[] {
  const content = told(state.children)
  if (state.name !== 'task-list-item') return content
  const box = `[${state.meta.checked ? 'x' : ' '}] `
  const [first, ...others] = content
  if (first?.name !== 'paragraph') return [{ name: 'paragraph', text: box }, ...content]
  return [{ ...first, text: box + first.text }, ...others]
}

/** What stands in a list, an item, a quote or a note. */
export function insideOf(part: IPart, { read }: IDialect): IInside | undefined {
  const { state, lines, inside } = part
  if (inside || !isContainer(state)) return inside
  // A long list is read item by item.
  if (isList(state)) {
    const items = itemsIn(lines)
    const parts = items.map(
      (item, at): IPart => ({
        ...item,
        gap: at > 0 ? item.gap : undefined,
        state: state.children[at]!,
      }),
    )
    return items.length === state.children.length ? { parts } : undefined
  }
  const [block, ...others] = read(`\n${textIn([part])}\n`)
  const own = block && isList(block.state) ? sourcesInside(block, block.state.children)[0] : block
  return own && others.length === 0 && isSameBlock(own.state, state) ? inSource(part, own) : undefined
}

/** With all that stands in there. */
function inSource({ state, lines }: IPart, source: ISourceBlock): IInside | undefined {
  if (!isContainer(state)) return undefined
  const blocks = sourcesInside(source, isList(state) ? state.children : contentOf(state))
  const lead = isList(state) ? undefined : ownLead(state, lines[0]!)
  if (lead === null) return undefined
  const { head, parts, tail } = partsOf(lead ? linesInside(state, lines, lead) : lines, blocks)
  return { head, parts: parts.map((part, at) => ({ ...part, inside: inSource(part, blocks[at]!) })), tail, lead }
}

/** How an item begins, or a list with its first one. */
export function markIn(part: IPart | undefined): IMark | undefined {
  const [line] = part?.lines ?? []
  const lead = part?.inside?.lead
  return (line && markOf(lead ? { ...line, text: `${lead.first}.` } : line)) ?? undefined
}
