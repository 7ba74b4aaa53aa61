/** The blocks of lists, items, quotes and notes, with the lines that say them there. */
import type { IBlockState } from '../../types'
import { type ISourceBlock, sourcesInside } from '../markdownToState'
import { isContainer, isList } from '../siblings'
import { type IMark, linesInside, markOn, ownLead } from './containers'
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
  if (!isContainer(state)) return undefined
  if (inside && 'parts' in inside) return inside
  const source = inside ?? sourceOf(state, read(`\n${textIn([part])}\n`))
  const lead = isList(state) ? undefined : ownLead(state, lines[0]!)
  if (!source || lead === null) return undefined
  const blocks = sourcesInside(source, isList(state) ? state.children : contentOf(state))
  const content = partsOf(lead ? linesInside(lines, lead) : lines, blocks)
  return content.parts.length > 0 ? { ...content, lead } : { parts: [], lead }
}

function sourceOf(state: IBlockState, [block, ...others]: readonly ISourceBlock[]): ISourceBlock | undefined {
  const isItem = block && isList(block.state) && !isList(state)
  const own = isItem ? sourcesInside(block, block.state.children)[0] : block
  return own && others.length === 0 && isSameBlock(own.state, state) ? own : undefined
}

/** How an item begins, or a list with its first one. */
export function markIn(part: IPart | undefined): IMark | undefined {
  const [line] = part?.lines ?? []
  const lead = part?.inside && 'lead' in part.inside ? part.inside.lead : undefined
  return (line && markOn(lead ? { ...line, text: `${lead.first}.` } : line)) ?? undefined
}
