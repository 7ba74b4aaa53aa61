import { sumBy } from 'es-toolkit'
import diff from 'fast-diff'
import type { JSONOpList } from 'ot-json1'
import type { IBlockState, IStateOperation } from '../types'
import { sameEnds } from '../utils/ranges'
import { diffToTextOp, JSONState } from './jsonState'
import { applyOperation } from './operations'
import { rewriteBlock } from './rewriteBlock'

type States = readonly IBlockState[]

/** Stands between two texts, and in none. */
const BREAK = '\ue000'

function textsOf(states: States): string[] {
  const texts: string[] = []
  for (const state of states) rewriteBlock(state, (text) => texts[texts.push(text) - 1] ?? text)
  return texts
}

/** How much an operation brings into a document. */
export function broughtBy(operation: unknown): number {
  if (Array.isArray(operation)) return sumBy(operation, (part) => (typeof part === 'object' ? broughtBy(part) : 0))
  const { es = [], i }: { es?: readonly unknown[]; i?: unknown } = Object(operation)
  const typed = es.filter((part) => typeof part === 'string').join('')
  return typed.length + (i === undefined ? 0 : JSON.stringify(i).length)
}

/**
 * Two edits of one document, an own one and somebody else's. Where the own one joins blocks, or puts another one in their
 * place, their new words go on in the text that stands there then. Null where there is none.
 */
export function withTheirWords(before: States, own: States, theirs: States): States | null {
  const { start, end } = sameEnds(before, own)
  const runOf = (states: States) => states.slice(start, states.length - end)
  const [old = '', next = '', other = ''] = [before, own, theirs].map((states) => textsOf(runOf(states)).join(BREAK))
  const editTo = (text: string): JSONOpList => [0, 'text', { es: diffToTextOp(diff(old, text)) }]
  const edit: IStateOperation = JSONState.transform(editTo(other), editTo(next), 'right')
  const [merged] = textsOf(applyOperation<States>([{ name: 'paragraph', text: next }], edit))
  const texts = merged?.split(BREAK) ?? []
  if (theirs.length !== before.length || texts.length !== textsOf(runOf(own)).length) return null
  const run = runOf(own).map((state) => rewriteBlock(state, (text) => texts.shift() ?? text))
  return [...theirs.slice(0, start), ...run, ...theirs.slice(theirs.length - end)]
}
